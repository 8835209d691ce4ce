/*
 * Offers the search phrases of one source as a chain of three exporters and lets the user edit the
 * options behind them. The extension builds the chain for the project in the named values, and
 * each exporter reads the stored options again when its data is asked for, fetches the report and
 * copies it into a data object with one table. Options are stored per project and per source, so
 * editing those of one source leaves the other alone.
 */
#include "Statexport/KeywordExport.h"
#include "JXSECmn/Exporter.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "core/StoredSettings.h"
#include "framework/contracts/Host.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "zqdlgs/Dialogs.h"

using namespace zqStSkinCtrls;
using jxReportOnline::KeywordSource;

namespace Statexport {
namespace {

struct TSourceNames
{
    const char *Group, *Prefix, *Banner;
};

// Every source but Pomvia gets the Google Analytics names. Group is where the options are stored;
// Prefix keeps the values of both sources apart when they land in the same named values.
TSourceNames namesOf(KeywordSource source)
{
    return source == KeywordSource::Pomvia ? TSourceNames{"KERNEL/Pomvia/v032", "v032:", "Configure Pomvia options"}
                                           : TSourceNames{"KERNEL/GAnalytics/GA032", "ga032:", "Configure Google Analytics options"};
}

struct TOptions
{
    // These apply until a project has stored its own: of 2300 phrases the full list then exports
    // 2000.
    int MinVisits = 3, MaxKeywords = 2000;

    // Hands each option's name and field to a visitor. EditOptions publishes through it, so an
    // option that isn't listed here never reaches the named values.
    void fields(auto &&field)
    {
        field("min_visits", MinVisits);
        field("max_keywords", MaxKeywords);
    }
};

TOptions readOptions(KeywordSource source, int project)
{
    TOptions options;
    core::loadSettings(options, project, namesOf(source).Group);
    return options;
}

class TfrmOpt : public zqdlgs::TdlgSimple3
{
public:
    TfrmOpt(KeywordSource source, const TOptions &options) : TdlgSimple3(tr("Options"), tr(namesOf(source).Banner)), Edited(options)
    {
        Choices<int> counts;
        for (const int count : {1500, 2000, 2500, 3000, 4000, 5000, 6000, 7000, 8000, 9000, 10000})
            counts.append({QString::number(count), count});
        // Caption and field are separate widgets in the row, so the caption is repeated as the
        // field's accessible name.
        const auto line = [](const QString &caption, QWidget *field, const QString &after, int helpContext) {
            field->setAccessibleName(caption);
            field->setProperty("helpContext", helpContext);
            const auto help = [helpContext] { core::Host()->openHelp(helpContext); };
            return row({caption, field, after, stretch, toolButton("main/dialog/help", tr("Help"), help)});
        };
        setContent(column({
            line(tr("Max number of keywords shown in \"All search keywords\" report:"), named("edKeywords", choice(Edited.MaxKeywords, counts)), {}, 25201),
            line(tr("Show only keywords that bring to my site more than"), named("edVisits", editor(Edited.MinVisits, 0, INT_MAX)), tr("visits."), 25202)}));
    }

    // A copy of the caller's options, which therefore stay as they were if the dialog is
    // cancelled.
    TOptions Edited;
};

class TKeywordExporter : public JXSECmn::TExporter
{
public:
    TKeywordExporter(const char *name, const QString &caption, KeywordSource source, const core::InamedValues &values, int limit)
        : TExporter(name, caption), m_source(source), m_type(values.GetValue("data_type").toString()),
          m_project(values.GetValue("project_id").toInt()), m_limit(limit)
    {
    }

    // Promises data without looking; whether there is any shows only when GetData returns an empty
    // reference.
    bool HasData() override { return true; }
    // Puts a fresh stop source in place and stops the former one. A GetData that is already
    // running holds a token of the former and ends, while a later one starts unstopped.
    void Cancel() override { m_stop.exchange(std::make_shared<std::stop_source>())->request_stop(); } // it may be asked again

    Ref<IInterface> GetData() override
    {
        // Taken before the options are read, so that a Cancel during the reading still stops the
        // request.
        const std::stop_token stop = m_stop.load()->get_token();
        const TOptions options = readOptions(m_source, m_project);
        jxReportOnline::TKeywordReport report;
        try {
            // A fixed limit of 500 or 1000 wins over the stored maximum and 0 falls back to it,
            // but the minimum of visits holds for all three lists.
            report = ReadKeywordReport(m_source, {.project = m_project, .maxKeywords = m_limit ? m_limit : options.MaxKeywords,
                                                  .minVisits = options.MinVisits, .stop = stop});
        } catch (const core::ENoData &) {
        }
        // No data and no rows both give an empty reference. A report that is empty but limited
        // still yields an object, because its rows_limited mark would be lost otherwise. Errors
        // other than ENoData go on to the caller.
        if (report.Rows.isEmpty() && !report.Limited)
            return {};
        const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
        data->Params()->SetValue("data_type", m_type);
        data->Params()->SetValue("rows_count", int(report.Rows.size()));
        if (report.Limited)
            data->Params()->SetValue("rows_limited", true);
        const auto table = data->Table("data");
        for (const auto &[phrase, visits] : std::as_const(report.Rows)) {
            const auto row = table->AddRow();
            row->SetValue("value", phrase);
            row->SetValue("visits", visits);
        }
        return data;
    }

private:
    const KeywordSource m_source;
    const QString m_type;
    const int m_project, m_limit; // 0: as the options say
    // Atomic, so that Cancel may replace it while GetData loads it in another thread. The token
    // shares the stop state and outlives the replaced source.
    std::atomic<std::shared_ptr<std::stop_source>> m_stop = std::make_shared<std::stop_source>();
};

class TKeywordExportExtension : public core::TPluginExtension<core::IExportExtension, core::IExportExtensionOptions>
{
public:
    TKeywordExportExtension(const Ref<core::IPluginHelper> &helper, KeywordSource source) : TPluginExtension(helper), m_source(source) {}

    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override
    {
        if (values->GetValue("project_id").isNull())
            throw Exception(tr("ProjectID is missing"));
        // Arguments are built first, so the chain grows from its end: "all" has no successor,
        // "top1000" leads to it, and "top500" is returned as the head.
        const auto list = [&](const char *name, const QString &caption, int limit, const Ref<core::IExporter> &next) {
            const auto exporter = std::make_shared<TKeywordExporter>(name, caption, m_source, *values, limit);
            exporter->Next = next;
            return exporter;
        };
        return list("top500", tr("Top 500 search keywords"), 500,
                    list("top1000", tr("Top 1000 search keywords"), 1000, list("all", tr("All search keywords"), 0, {})));
    }

    QString GetLinkCaption() const override { return tr("Options"); }
    QString GetLinkStyle() const override { return "link"; }

    bool EditOptions(const Ref<core::InamedValues> &values, bool show) override
    {
        const int project = values->GetValue("project_id").toInt();
        TOptions options = readOptions(m_source, project);
        // Without a dialog the answer is true and the stored options are published.
        bool accepted = true;
        if (show) {
            TfrmOpt dialog(m_source, options);
            if ((accepted = dialog.exec() == QDialog::Accepted))
                core::saveSettings(options = dialog.Edited, project, namesOf(m_source).Group);
        }
        // Runs after a cancelled dialog too, so the values then carry the stored options, under
        // names such as v032:max_keywords.
        options.fields([&](const QString &name, int value) { values->SetValue(namesOf(m_source).Prefix + name, value); });
        return accepted;
    }

private:
    const KeywordSource m_source;
};

} // namespace

Ref<core::IPluginExtension> NewKeywordExport(const Ref<core::IPluginHelper> &helper, KeywordSource source)
{
    return std::make_shared<TKeywordExportExtension>(helper, source);
}

} // namespace Statexport
