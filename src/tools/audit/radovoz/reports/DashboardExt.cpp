// The audit's block on the dashboard: some rows of its reports.
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "jxFactory/Data.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/reports/ReportFile.h"
#include "radovoz/reports/Reports.h"
#include <QFile>

namespace radovoz {
namespace {

// A project can get another address; its reports are then those of another site.
bool isOfProject(const QVariantMap &report)
{
    // An ID that no longer finds a project, or a missing site manager, leaves nothing to compare
    // with, so the report passes.
    const auto projects = core::SiteManager();
    const auto project = projects ? projects->ById(report["project::localid"].toInt()) : nullptr;
    // Only the site names are compared, each made by SiteNameOf; the project's address is trimmed
    // and made canonical before that.
    return !project || SiteNameOf(platform::canonicalUrl(project->GetUrl().trimmed())) == SiteNameOf(report["site::url"].toString());
}

// One column of one table of a report, by the names of the rows.
struct TFigures
{
    // Throws ENoData for a file that doesn't exist or that belongs to another site, so a TFigures
    // that was built always holds figures of this project's site.
    TFigures(const QString &fileName, const QString &table, const char *column)
    {
        if (!QFile::exists(fileName))
            throw core::ENoData();
        // Rows of other tables are skipped. Of two rows with the same name the later one wins, so
        // the table must have unique names.
        params = ReadReportFile(fileName, [&](const QString &id, const QXmlStreamAttributes &row) {
            if (id == table)
                values[row.value("name").toString()] = row.value(column).toString();
        });
        // Can only be asked after reading, as the site's address is among the file's parameters.
        if (!isOfProject(params))
            throw core::ENoData();
    }

    QVariantMap params;
    // Keyed by the row name as it stands in the report, which is translated text. A lookup finds
    // it only with the same wording in the same language.
    QHash<QString, QString> values;
};

// `marker`: the icon when there are some, "-" for errors and "?" for warnings; `none`: when there are none.
void addRow(jxFactory::IjxTable &table, const QString &name, const QString &value, const char *marker, const char *none, bool indent = false)
{
    // A value is one of three things: the text for "Not checked", a dash for none, or a number
    // above 0. Anything else ends in ENoData, also the empty text that a lookup gives for a row
    // the report lacks.
    const bool isUnknown = value == tr("Not checked"), isNone = value == u"-";
    if (!isUnknown && !isNone && value.toInt() <= 0)
        throw core::ENoData();
    const auto row = table.AddRow();
    row->SetValue("name", name);
    row->SetValue("value", value);
    row->SetValue("icon", isUnknown ? " " : isNone ? none : marker);
    if (indent)
        row->SetValue("indent", true);
}

// Works from the saved report files alone and opens no TSite. GetDataTime() tells how old they
// are, FillReport() copies a few of their rows.
class TDashboardExtension : public core::TPluginExtension<core::IDashboardExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    QDateTime GetDataTime(const Ref<IInterface> &report) override
    {
        const QString overview = fileOf(report, OverviewReport);
        try {
            // No row handler: the date and the flags are among the parameters.
            const QVariantMap params = ReadReportFile(overview, {});
            const bool isMissing = !isOfProject(params) || params["site::isunread"].toBool(); // a smart rescan tries again
            // A partial scan counts as a day older when the caller asks for measuring: one of the
            // 10th is given as the 9th. Without that request it keeps its own date.
            const bool isHalfDone = params["site::ispartial"].toBool() && dataOf(report)->Params()->GetValue(core::AsksForMeasuring).toBool();
            return isMissing ? QDateTime() : params["period::date"].toDateTime().addDays(isHalfDone ? -1 : 0);
        } catch (const Exception &) { // missing or damaged: the next scan makes it anew
            return {};
        }
    }

    void FillReport(const Ref<IInterface> &report) override
    {
        // Both files are read before the table is touched, so a missing one throws while the block
        // is still empty.
        const TFigures errors(fileOf(report, OverviewReport), "errors", "value");
        TFigures redirects(fileOf(report, RedirectsReport), "table", "total");
        const auto table = dataOf(report)->Table("table");
        const QString warning = errors.params["report::warning"].toString();
        const char *fine = warning.isEmpty() ? "+" : " "; // nobody knows what the rest of the site holds
        // The name is at once the key in the report and the label on the dashboard, so it has to
        // match the text that TAuditReporter::addOverview() writes. As `errors` is const, an
        // unknown name gives an empty text and adds nothing to the hash.
        const auto addOverviewRow = [&](const QString &name, const char *marker, bool indent = false) {
            addRow(*table, name, errors.values[name], marker, fine, indent);
        };
        // Put in directly, since addRow() would refuse the empty value.
        if (!warning.isEmpty()) {
            const auto row = table->AddRow();
            row->SetValue("name", warning);
            row->SetValue("value", "");
            row->SetValue("icon", "?");
        }
        addOverviewRow(tr("Broken links"), "-");
        addOverviewRow(tr("Internal"), "-", true);
        addOverviewRow(tr("External"), "-", true);
        addOverviewRow(tr("Broken anchors"), "-");
        addOverviewRow(tr("Pages missing Title tags"), "?");
        addOverviewRow(tr("Pages missing META Description tag"), "?");
        dataOf(report)->Params()->SetValue("period::date", errors.params["period::date"]);

        // The report may hold a message in place of figures. Two of them have a meaning here, no
        // redirects and not checked, and each becomes the value of both rows below. They are
        // recognised by their translated wording.
        const QString message = redirects.params.value("message").toString();
        const QString none = message == tr("There are no redirects for your pages.") ? QStringLiteral("-")
            : message == tr("Redirects check was not performed") ? tr("Not checked") : QString();
        // Any other message says nothing about the number of redirects, so the block ends with the
        // overview rows.
        if (!message.isEmpty() && none.isEmpty())
            return;
        // A figure from the table comes before `none`, which only fills in for a row that isn't
        // there.
        addRow(*table, tr("Temporary redirects"), redirects.values.value(tr("Temporary Redirect"), none), "?", fine);
        addRow(*table, tr("Other redirects"), redirects.values.value(tr("Other Redirect"), none), "?", fine);
    }

    Ref<core::InamedValues> GetOpenParams(const Ref<core::InamedValues> &) override
    {
        const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
        values->SetValue("TopPageControl.PageIndex", 1); // the reports
        return values;
    }
    Ref<core::InamedValues> GetTitleParams(const Ref<core::InamedValues> &values) override { return values; }
    // FillReport() does its reading within the call, so there is nothing to cancel.
    void CancelData() override {}
    QByteArray WriteTaskConfig(const Ref<IInterface> &) override { return {}; }
    bool HasOptions(const Ref<core::InamedValues> &) override { return false; }
    void CreateOptionsEditor(QWidget *, const Ref<core::InamedValues> &) override {}

private:
    static Ref<jxFactory::IjxData> dataOf(const Ref<IInterface> &report) { return query<jxReport::IjxReport>(report)->GetData(); }
    static QString fileOf(const Ref<IInterface> &report, QStringView name)
    {
        return ReportFolderOf(dataOf(report)->Params()->GetValue("project::localid").toInt()) + u'/' + name.toString();
    }
};

} // namespace
} // namespace radovoz

// C linkage keeps the exported name free of C++ mangling, so it can be looked up as plain text.
extern "C" Ref<core::IPluginExtension> CreateDashboardExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<radovoz::TDashboardExtension>(helper);
}
