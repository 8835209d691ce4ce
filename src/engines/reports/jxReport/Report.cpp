/*
 * Holds the data and parameters of one report and prints, previews, exports, mails or publishes
 * it. The processor that transforms the data is built by GetProcessor() when first needed and kept
 * until other data is loaded. Building it settles the language, reads the definition and fills in
 * the site, in that order, with the data's parameters as the state these steps share. Renderers
 * get the processor through a callback. Export() offers the formats the processor accepts and
 * leaves the writing to save().
 */
#include "core/Coreinst.h"
#include "jxRenderer/Routines.h"
#include "jxReport/DataProcessor.h"
#include "jxReport/Definitions.h"
#include "jxReport/Message.h"
#include "jxReport/NewReport.h"
#include "jxReport/Publish.h"
#include "jxReport/Registry.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/threads/ServeWindows.h"
#include "zqExport/SaveDlgEx.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include <QCheckBox>
#include <QDesktopServices>
#include <QMessageBox>
#include <QThread>
#include <QUrl>

using jxFactory::IjxData;
using jxFactory::IjxPersistObject;

namespace jxReport {
namespace {

// The kind is what the processor is asked about, while the renderer does the writing. Two entries
// may share a kind: web page and web archive are both "html" and so are offered or refused
// together.
struct ExportFormat
{
    const char *kind, *filter;
    Guid renderer;
};
constexpr ExportFormat ExportFormats[] = {
    {"html", "Web page (*.htm)", IreportRendererHTML::iid},
    {"html", "Web archive (*.mht)", IreportRendererMHT::iid},
    {"csv", "Comma-Separated Values (*.csv)", IreportRendererCSV::iid},
    {"excel", "Microsoft Excel Sheet (*.xls)", IreportRendererExcel::iid},
};

bool wantsRetry(const QString &text)
{
    return QMessageBox::warning(nullptr, tr("Export report"), text, QMessageBox::Retry | QMessageBox::Cancel) == QMessageBox::Retry;
}

class TjxReport : public Publishable<Object<IreportProcessorHolder, IjxPersistObject, IjxReport>>
{
public:
    explicit TjxReport(const QString &reportId) : m_data(core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData())
    {
        const auto params = m_data->Params();
        params->SetValue("report::id", reportId);
        params->SetValue("corepath", jxRenderer::ExpandReportMacros("%corepath%"));
        params->SetValue("viewer", jxRenderer::ExpandReportMacros("%viewer%"));
    }

    Ref<IjxData> GetData() override { return m_data; }
    Ref<IInterface> GetRenderer(const Guid &format) override
    {
        // The processor is passed as a callback, so it is built after NewRenderer() has found the
        // export for the format.
        return NewRenderer(format, [this] { return GetProcessor(); });
    }
    Ref<IreportDataProcessor> GetProcessor() override;

    void Print() override { show(zqHtmlPreview::HtmlPrint); }
    void Preview() override { show(zqHtmlPreview::HtmlPreview); }
    void Export() override;
    void Mail(const Letter &letter) override { MailReport(self<IjxReport>(), letter); }
    QString Publish(bool ask, std::stop_token stop) override
    {
        // The transform id it returns is not needed here. The call is made for the parameters it
        // writes into m_data before the data is handed over, and it throws if the report has no
        // transform.
        loadDefinition();
        return PublishData(m_data, ask, stop);
    }

    void LoadFromStream(QIODevice &stream) override
    {
        // Dropped before loading, so that the next GetProcessor() builds a processor for the new
        // data even if the load throws halfway.
        forgetTables();
        persist()->LoadFromStream(stream);
    }
    void LoadFromFile(const QString &fileName) override
    {
        forgetTables();
        persist()->LoadFromFile(fileName);
    }
    void SaveToStream(QIODevice &stream) override { persist()->SaveToStream(stream); }
    void SaveToFile(const QString &fileName) override { persist()->SaveToFile(fileName); }

private:
    void forgetTables() // new data is transformed anew
    {
        // GetProcessor() hands out shared references, so a renderer may still hold this processor
        // after the reset. Forget() reaches that one too.
        if (m_processor)
            m_processor->Forget();
        m_processor.reset();
    }
    Ref<IjxPersistObject> persist() const { return query<IjxPersistObject>(m_data); }
    QString param(const char *name) const { return m_data->Params()->GetValue(name).toString(); }
    void setDefault(const char *name, const QString &value) // where the tool gave none
    {
        if (param(name).isEmpty())
            m_data->Params()->SetValue(name, value);
    }
    QString loadDefinition(); // gives the transform id
    void describeSite();
    Ref<IreportTranslation> translation();
    void show(void (*window)(const QString &fileName));
    void save(const ExportFormat &format, const QString &fileName);

    const Ref<IjxData> m_data;
    Ref<IreportTransformStorage> m_storage;
    std::shared_ptr<TreportDataProcessor> m_processor;
};

Ref<IreportDataProcessor> TjxReport::GetProcessor()
{
    // Without a report id the result is null, which Export() has to expect.
    if (m_processor || param("report::id").isEmpty())
        return m_processor;
    // The language is settled before loadDefinition() writes the overrides. Swapping the two would
    // let an override of the language parameters decide it.
    const auto language = translation();
    const QString transformId = loadDefinition();
    describeSite();
    // The storage outlives the processor: forgetTables() leaves it open for the next one.
    if (!m_storage)
        m_storage = OpenDefinitions();
    m_processor = std::make_shared<TreportDataProcessor>(self<IjxReport>(), m_storage, transformId, language);
    return m_processor;
}

// Gives none unless the report asks to be localized. A language that is already set wins;
// otherwise the project's is taken and written back, so that the parameters name the language in
// use.
Ref<IreportTranslation> TjxReport::translation()
{
    const auto params = m_data->Params();
    if (!params->GetValue("report::localize").toBool())
        return {};
    if (param("report::language").isEmpty())
        params->SetValue("report::language", ReportLanguage(params->GetValue("project::localid").toInt()));
    return NewTranslation(param("report::language"));
}

// Completes the parameters from the report's definition. Name, description and plugin fill in just
// what is still empty, whereas the "override" section replaces values that are already set. The
// parameters have been written by the time a missing transform throws.
QString TjxReport::loadDefinition()
{
    const QString reportId = param("report::id");
    const zqxml::TXmlNode report = GetReportNode(reportId);
    setDefault("report::fullname", report.GetAttrValue("name"));
    setDefault("report::description", report.GetAttrValue("description"));
    setDefault("report::plugin", report.GetAttrValue("plugin"));
    // Within this loop param is the XML node and hides the method of the same name.
    for (const zqxml::TXmlNode param : report.FirstElement("override").Elements())
        if (param.GetName().compare(QLatin1StringView("param"), Qt::CaseInsensitive) == 0)
            m_data->Params()->SetValue(param.GetAttrValue("name"), param.GetAttrValue("value"));
    const zqxml::TXmlNode transform = report.FirstElement("transform");
    if (!transform)
        throw Exception(tr("Transform section is missing for report id \"%1\"").arg(reportId));
    if (const QString id = transform.GetAttrValue("id"); !id.isEmpty())
        return id;
    throw Exception(tr("Unknown report id \"%1\"").arg(reportId));
}

void TjxReport::describeSite()
{
    const auto params = m_data->Params();
    const int project = params->GetValue("project::localid").toInt();
    // Project 0 stands for no project. The manager and the site may be null as well, and then the
    // site parameters stay as they are.
    const auto sites = project ? core::SiteManager() : nullptr;
    const auto site = sites ? sites->ById(project) : nullptr;
    if (!site)
        return;
    // Tests for a missing value, not an empty one: a name set to empty text is kept. The address
    // below is treated alike.
    if (params->GetValue("site::name").isNull())
        params->SetValue("site::name", site->GetDescription());
    if (params->GetValue("site::url").isNull())
        params->SetValue("site::url", site->GetUrl());
}

// Print and preview render the same temporary HTML page and differ in the window function that
// gets its first file.
void TjxReport::show(void (*window)(const QString &fileName))
{
    const auto renderer = Renderer<IreportRendererHTML>();
    window(jxRenderer::RenderTemporary(*renderer, "report.htm")->GetFiles().first());
}

void TjxReport::Export()
{
    const auto processor = GetProcessor();
    QList<ExportFormat> formats;
    QStringList filters;
    // Both lists grow together, so the dialog's filter index is also the index into formats. If
    // "csv" alone is refused, Excel moves from index 3 to 2 in both.
    for (const ExportFormat &format : ExportFormats)
        if (processor && processor->CheckRender(QString::fromLatin1(format.kind), {})) {
            formats << format;
            filters << tr(format.filter);
        }
    zqExport::TSaveDialogEx dialog(tr("Export report"), m_data->Params()->GetValue("project::localid").toInt(), nullptr, true);
    dialog.setNameFilters(filters);
    const QString site = platform::readableHost(QUrl::fromUserInput(param("site::url")).host());
    // When the host is empty the text begins with the joining space, which trimmed() removes.
    dialog.selectFile(jxRenderer::FileNameFor((site + u' ' + TitleOf(self<IjxReport>())).trimmed()));
    // Goes round again only after an error answered with Retry, with the same dialog and thus the
    // user's last choices. Success, an abort, a missing filter and Cancel all leave.
    while (dialog.exec() == QDialog::Accepted) {
        const QString fileName = dialog.FileName();
        try {
            const int chosen = dialog.FilterIndex();
            if (chosen < 0)
                return;
            save(formats[chosen], fileName);
            if (dialog.CheckBox().isChecked())
                QDesktopServices::openUrl(QUrl::fromLocalFile(fileName));
            return;
        } catch (const Abort &) {
            // An abort ends the export without a message or an offer to retry.
            return;
        } catch (const Exception &error) {
            if (!wantsRetry(tr("Error occurred:\r\n%1").arg(error.text())))
                return;
        }
    }
}

void TjxReport::save(const ExportFormat &format, const QString &fileName)
{
    // The renderer is fetched first, so an error in creating it is thrown before the splash
    // appears.
    const auto renderer = query<IreportRendererFile>(GetRenderer(format.renderer));
    // The variable is not used again, but it holds the splash until the report is written or an
    // error leaves the method.
    const auto splash = core::manager<jxFactory::IjxSplashFactory>("jxFactory")->NewSplash(tr("Report is being saved... Please wait."));
    QThread::msleep(50); // the window manager's answer: else the file dialog stays in sight until all is written
    // Lets the windows repaint while clicks and keys wait, so that the user can't start something
    // else in the middle of the export.
    platform::serveWindows(QEventLoop::ExcludeUserInputEvents);
    renderer->SetFileName(fileName);
    renderer->Render();
}

} // namespace

Ref<IjxReport> NewReport(const QString &reportId)
{
    return std::make_shared<TjxReport>(reportId);
}

} // namespace jxReport
