#include "JXSEBaseDlg/ReportOutput.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Gradecommon/TemplateParser.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSECmn/Comparison.h"
#include "JXSEDlg/TreeCommon.h"
#include "JXSEPars/PlainText.h"
#include "platform/network/Urls.h"
#include "XLSWritePackage/Workbook.h"
#include "XSvxPack/SvxCharts.h"
#include "jxReport/Templates.h"
#include "jxReportTree/CssStyles.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/ServeWindows.h"
#include "zqEmail/ExportMail.h"
#include "zqExport/ExportSave.h"
#include "zqExport/Branding.h"
#include "zqExport/Logo.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqStTreeExports/TreeExports.h"
#include "zqUtils/Csv.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoUtils/ReportStyles.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QPointer>
#include <QRegularExpression>

using zqVaxoCtrls::ReportAction;

namespace JXSEBaseDlg {
namespace {

QVariant setting(const QString &name)
{
    const auto settings = Crawlcfg::ConfigManager();
    return settings ? settings->GetRoot()->GetValue(name) : QVariant();
}

QString plainText(const QString &html)
{
    return JXSEPars::RemoveHtmlFmt(html, true);
}

} // namespace

TReportFiles::TReportFiles(JXSEIntf::IJXSEPlugin &plugin, const JXSEIntf::TMainReportData &data)
    : m_plugin(plugin), m_data(data), m_language(JXSECmn::LocalizeInit(plugin.GetLocalProjectId())), m_folder(zqVaxoUtils::ReportCache("JXSE") + "/report")
{
    if (!m_folder.isValid())
        throw Exception(tr("Cannot create a folder for the report: %1").arg(m_folder.errorString()));
}

QString TReportFiles::logoFile()
{
    return setting("Rpt_Logo_Enabled").toBool() ? setting("Rpt_Logo").toString() : QString();
}

QString TReportFiles::logoImage()
{
    const QString file = logoFile(), address = QUrl::fromLocalFile(file).toString(QUrl::FullyEncoded);
    return QFileInfo(file).isFile() ? QString("<img sorvaneid=\"True\" src=\"%1\" alt=\"\">").arg(address.toHtmlEscaped()) : QString();
}

void TReportFiles::tellMissingBranding() const
{
    QStringList files{logoFile()};
    for (const QString part : {"Rpt_Header", "Rpt_Footer"}) {
        if (setting(part + "_Enabled").toBool() && setting(part + "_File").toBool())
            files += setting(part).toString();
    }
    for (const QString &file : std::as_const(files)) {
        if (!file.isEmpty() && !QFileInfo(file).isFile()) {
            m_plugin.ShowMsg(core::withLinks(tr("File \"%1\" not found.<br>Please open the Sorvane settings (<a href=\"settings://general\">Maintenance &gt; "
                "Settings &gt; General &gt; Reports</a>) and check logo, header and footer settings."), file), core::LogWarning);
        }
    }
}

bool TReportFiles::hasTree() const
{
    return m_data.Tree && !m_data.Tree->isHidden();
}

QString TReportFiles::description() const
{
    return m_data.PlainDescription ? m_data.Description : localize(m_data.Description).toHtmlEscaped();
}

QString TReportFiles::summary(bool asHtml) const
{
    QStringList counts;
    for (const TChangeKind &kind : ChangeKinds()) {
        const int count = m_data.Summary.*kind.count;
        if (count <= 0)
            continue;
        QString name = localize(kind.name);
        if (asHtml && kind.picture) {
            const QString file = QString("%1.png").arg(kind.label);
            zqStSkins::icon(kind.picture).pixmap(16).save(m_folder.filePath(file));
            name = QString("%1 (<img sorvaneid=\"True\" src=\"%2\" align=\"absmiddle\">)").arg(name.toHtmlEscaped(), file);
        } else if (asHtml) {
            name = name.toHtmlEscaped() + " ( - )";
        }
        counts += QString("%1: %2").arg(name).arg(count);
    }
    const QString caption = localize(m_data.SummaryCaption);
    return counts.isEmpty() ? QString() : (asHtml ? caption.toHtmlEscaped() : caption) + u' ' + counts.join(", ");
}

QByteArray TReportFiles::chartPicture() const
{
    if (!m_data.Chart || m_data.Chart->isHidden())
        return {};
    PlotwiseImpl::TXChart &chart = m_data.Chart->Chart();
    XSvxPack::SvxChartSettings().PrepareForPrinting(chart);
    const auto restore = qScopeGuard([&] { XSvxPack::TXSvxSettings::RestoreForScreen(chart); });
    PlotwiseImpl::TXGraphicExporter picture(chart, "PNG");
    picture.SetSize(800, 500);
    return picture.Bytes();
}

zqStTreeExports::TExportOptions TReportFiles::treeOptions() const
{
    return {.imageName = zqStTreeExports::PicturesInto(m_folder.path()), .folder = m_folder.path(),
        .translator = [this](const QString &text) { return localize(text); }, .locale = m_language.Locale};
}

QString TReportFiles::WritePage(const TProgress &progress)
{
    const QByteArray place = "<!--table-->"; // put in at the end: it may be long, and its texts are no variables
    QByteArray table;
    if (hasTree()) {
        auto options = treeOptions();
        options.progress = progress;
        table = zqStTreeExports::ustTreeExportHTM::ContentToHTMLAsUTF8(*m_data.Tree, options);
        if (table.isEmpty())
            return {};
    }
    const QByteArray chart = chartPicture();
    if (!chart.isEmpty())
        platform::writeFile(m_folder.filePath("chart.png"), chart);
    tellMissingBranding();
    const QString logo = logoImage(), header = zqExport::BrandingText("Header"), changes = summary(true);

    Gradecommon::TWideTemplateParser parser;
    parser.BlocDic = "RUD_";
    parser.TemplFileName = platform::programFile("Templates/JXSETemplate.htm");
    parser.OutFileName = m_folder.filePath("JXSE_report.htm");
    parser.Blocs.Add("EMPTY");
    const auto block = [&](const char *name, const char *alternatives, bool shown, const QStringList &names = {}, const QStringList &values = {}) {
        Gradecommon::TBloc &made = parser.Blocs.Add(name, Gradecommon::btCycle);
        made.LocalVariables = names;
        made.CycleVarValues = values;
        made.IterCount = 1;
        if (alternatives)
            parser.AlterLists.Add(alternatives, {name, "EMPTY"}).SelectedBloc = shown ? name : "EMPTY";
    };
    block("LOGO_PRESENT", "EmptyLOGO", !logo.isEmpty() || !header.isEmpty());
    block("SELECTOR", "EmptySELECTOR", !m_data.Compare && !m_data.SelectorValue.isEmpty(), {"var_SelectorName", "var_Selector"},
        {localize(m_data.SelectorName).toHtmlEscaped(), m_data.SelectorValue.toHtmlEscaped()});
    block("TBLDATA", "EmptyTBLDATA", hasTree());
    block("BL_STAT", nullptr, true, {"var_tabledata"}, {QString::fromLatin1(place)});
    block("Grph", "EmptyGrph", !chart.isEmpty(), {"var_gradd", "var_chrt"}, {"", "chart.png"});
    block("Summary", "EmptySummary", !changes.isEmpty(), {"var_smr"}, {changes});

    QMap<QString, QString> variables{{"VAR_ReportName", Title().toHtmlEscaped()},
        {"VAR_ReportSiteName", m_plugin.GetProjectDescription().toHtmlEscaped()},
        {"VAR_ReportSiteLink", platform::readableUrl(m_plugin.GetProjectUrl()).toHtmlEscaped()},
        {"VAR_ReportCreationDateTime", m_language.Locale.toString(QDateTime::currentDateTime(), QLocale::ShortFormat)},
        {"VAR_ReportDate", JXSECmn::FormatDateShort(m_data.LastScanDate, m_language.Locale)}, {"Var_ReportDescription", description()},
        {"%ZUZ_CSS_STYLE_FILE%", zqVaxoUtils::GetCSSFilename(true)}, {"%ReportTopTitle%", header},
        {"%ReportBottomTitle%", zqExport::BrandingText("Footer")}, {"%Logo%", logo}};
    for (const auto &[name, value] : m_data.Variables.asKeyValueRange())
        variables.insert(u'%' + name + u'%', value);
    if (m_data.Compare)
        variables.insert("%Compare%", m_data.Compare(m_language));
    static const QRegularExpression placeholder("%[A-Za-z_]+%");
    for (const auto &found : placeholder.globalMatch(QString::fromUtf8(platform::readFile(parser.TemplFileName))))
        variables.insert(found.captured(), variables.value(found.captured()));
    for (const auto &[name, value] : variables.asKeyValueRange())
        parser.VariableList += name + u'=' + value;
    if (parser.ParsTemplate() < 0)
        throw Exception(tr("The template %1 is damaged.").arg(parser.TemplFileName));

    const QString page = m_folder.filePath("render.htm");
    const auto render = platform::exported<decltype(RenderHTMLFile)>("jxReport", "RenderHTMLFile");
    platform::writeFile(page, render(parser.OutFileName, m_language.Translator).replace(place, table));
    return page;
}

void TReportFiles::WriteCsv(const QString &fileName) const
{
    zqUtils::WriteCsv(fileName, JXSEDlg::TreeToCSV(*m_data.Tree));
}

void TReportFiles::WriteWorkbook(const QString &fileName) const
{
    XLSWritePackage::TWorkbook book;
    XLSWritePackage::TWorksheet &sheet = book.addSheet(Title());
    int row = 0;
    const auto write = [&](const QString &text) { return sheet.cell(0, row++).setValue(text); };
    const auto sentence = [&](const char *format, const QString &value) { write(localize(format).replace("%s", value)); };

    if (const QString logo = logoFile(); QFileInfo(logo).isFile()) {
        sheet.setRowHeight(0, sheet.addPicture(0, 0, zqExport::LogoOf(platform::readFile(logo)).Picture).height());
        ++row;
    } else if (!logo.isEmpty()) {
        m_plugin.ShowMsg(core::withLinks(tr("The file \"%1\" that stands for your Logo is not found! Please check the file availability at the specified path, "
                            "or change the path in your Sorvane settings (<a href=\"settings://general/logo\">Maintenance &gt; Settings &gt; "
                            "General &gt; Reports &gt; Logo</a>)."), logo), core::LogWarning);
    }
    ++row;
    const QString css = zqVaxoUtils::GetCSSFilename();
    jxReportTree::TcellStyles styles(QFileInfo(css).isFile() ? QString::fromUtf8(platform::readFile(css)) : QString());
    const XLSWritePackage::TCellStyle heading = styles.style({.classes = "headertitle"});
    write(Title()).restyle([&](XLSWritePackage::TCellStyle &style) {
        style.bold = true;
        style.color = heading.color;
        style.background = heading.background;
    });
    sentence("Description: %s", plainText(description()));
    ++row;
    sentence("For: %s", m_plugin.GetProjectDescription());
    auto site = write(platform::readableUrl(m_plugin.GetProjectUrl()));
    if (IsWebAddress(m_plugin.GetProjectUrl()))
        site.setLink(m_plugin.GetProjectUrl());
    ++row;
    sentence("Created on: %s", m_language.Locale.toString(QDateTime::currentDateTime(), QLocale::ShortFormat));
    if (m_data.Compare) {
        for (const QString &line : m_data.Compare(m_language).split("<br/>"))
            write(plainText(line));
    } else if (!m_data.SelectorValue.isEmpty()) {
        write(localize(m_data.SelectorName) + u' ' + m_data.SelectorValue);
    }
    ++row;
    if (hasTree())
        row = zqStTreeExports::ustTreeExportXLS::xlsExportLocalized(sheet, 0, row, *m_data.Tree, treeOptions()).y() + 1;
    if (const QByteArray chart = chartPicture(); !chart.isEmpty())
        row += sheet.addPicture(0, row, chart).height() / sheet.rowHeight(row) + 2;
    write(summary(false));
    book.save(fileName);
}

// Empty when the user has stopped it.
static QString writePage(TReportFiles &files, const TBaseForm &window, QWidget *over)
{
    bool stopped = false;
    zqDialogUtils::Splash splash(tr("Generating report... Please wait."), tr("Stop"), [&] { stopped = true; }, over);
    return files.WritePage([&](bool &cancel, int total, int done) {
        splash.setProgress(int(done * 100LL / qMax(1, total)));
        platform::serveWindows(); // a click on "Stop", and the other windows
        cancel = stopped || window.isClosing();
    });
}

void GenerateReport(TBaseForm &window, ReportAction action, std::shared_ptr<TReportFiles> files)
{
    const JXSEIntf::TMainReportData data = window.GetMainReportData();
    const QPointer<QWidget> over = data.Form ? data.Form : &window; // the program's end takes a dialog away, whatever it does
    if (data.OnLockInterface)
        data.OnLockInterface();
    std::shared_ptr<void> lock(&window, [over, unlock = data.OnUnLockInterface, locked = window.Lock()](void *) {
        if (unlock && over)
            unlock();
    });

    if (!files)
        files = std::make_shared<TReportFiles>(window, data);
    zqExport::TReportPage page{.Name = files->Name(), .Project = window.GetLocalProjectId()};
    files->ForPaper = action == ReportAction::Preview || action == ReportAction::Print;
    if (action != ReportAction::Export) {
        page.FileName = writePage(*files, window, over);
        if (page.FileName.isEmpty())
            return;
        if (action == ReportAction::Preview)
            return zqHtmlPreview::HtmlPreview(page.FileName);
        if (action == ReportAction::Print)
            return zqHtmlPreview::HtmlPrint(page.FileName);
        return void(zqEmail::SendReport(page, window.GetPluginHelper()->Info().name, over));
    }

    // A worker saves it; what belongs to the main thread is let go of there.
    struct TSaving
    {
        std::shared_ptr<void> lock;
        std::shared_ptr<TReportFiles> files;
        std::optional<zqDialogUtils::Splash> splash{};
    };
    const auto saving = new TSaving{std::move(lock), std::move(files)};
    const zqExport::TExportSteps steps{
        .OnExport = [saving, over, &window](zqExport::TExportOptions &options) {
            options.IsWritten = options.Format == zqExport::CommaSeparated || options.Format == zqExport::ExcelSheet;
            platform::callMain([&] {
                if (!over)
                    throw Abort();
                if (!options.IsWritten) // a long page takes a minute, which the others needn't wait for
                    options.Report.FileName = writePage(*saving->files, window, over);
                saving->splash.emplace(tr("Report is being saved... Please wait."), over);
                if (options.Format == zqExport::CommaSeparated)
                    saving->files->WriteCsv(options.TargetFile);
                else if (options.Format == zqExport::ExcelSheet)
                    saving->files->WriteWorkbook(options.TargetFile);
            });
            if (!options.IsWritten && options.Report.FileName.isEmpty())
                throw Abort();
        },
        .OnAfterExport = [saving] { delete saving; }};
    auto unused = qScopeGuard([saving] { delete saving; });
    if (SaveReport(page, {zqExport::WebPage, zqExport::WebArchive, zqExport::CommaSeparated, zqExport::ExcelSheet}, steps, over))
        unused.dismiss();
}

} // namespace JXSEBaseDlg
