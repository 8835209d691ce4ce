// Feeds the blocks of site monitoring and visitor statistics, whose data come from the online service.
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "dashboard/Catalogue.h"
#include "framework/contracts/Report.h"
#include "jxReportOnline/Online.h"
#include "jxReportOnline/Periods.h"
#include "jxReportOnline/Statistics.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QStandardItemModel>

using namespace zqStSkinCtrls;
using core::InamedValues, jxReportOnline::DefinitionList, zqxml::TXmlNode;

namespace dashboard {
namespace {

using Options = QList<std::pair<QString, QVariant>>; // captions and values

// Gives an empty node as soon as one step is missing: the definition, its ctrls element or the
// control. Callers test the result instead of the steps.
TXmlNode controlOf(const InamedValues &values, const char *name)
{
    const TXmlNode definition = DefinitionOf(values.GetValue("report::id").toString());
    const TXmlNode controls = definition ? definition.FirstElement("ctrls") : TXmlNode();
    return controls ? controls.FirstElement(name) : TXmlNode();
}

Ref<core::ISiteGeneric> projectOf(const InamedValues &values)
{
    return core::SiteManager()->ById(values.GetValue("project::localid").toInt());
}

// Everything but Monitoring counts as Pomvia, including a report without a definition. The result
// serves both as the name of the owner plugin and as a word in a message to the user.
QString toolOf(const InamedValues &values)
{
    const TXmlNode definition = DefinitionOf(values.GetValue("report::id").toString());
    return definition && !definition.GetAttrValue("plugin").compare(u"Monitoring", Qt::CaseInsensitive) ? "Monitoring" : "Pomvia";
}

Options optionsOf(TXmlNode control)
{
    Options options;
    if (control) {
        const QStringList captions = DefinitionList(control.GetAttrValue("text"));
        // The ids decide how many options there are, and captions are matched by position. Three
        // ids with two captions give a third option with an empty caption, which TfrmMonDashExt_B
        // drops.
        for (const QString &id : DefinitionList(control.GetAttrValue("mask")))
            options.append({captions.value(options.size()), id.toInt()});
    }
    return options;
}

// Offers the options and writes each change straight into the values. When no option matches the
// stored value, the box shows the first one while the values stay as they are.
QComboBox *optionBox(const char *control, const Ref<InamedValues> &values, const QString &name, const Options &options)
{
    auto box = named(control, new QComboBox);
    for (const auto &[caption, value] : options) {
        box->addItem(caption, value);
        const QString stored = values->GetValue(name).toString();
        if (!value.toString().compare(stored.isEmpty() ? "0" : stored, Qt::CaseInsensitive)) // as the report takes a missing number
            box->setCurrentIndex(box->count() - 1);
    }
    // Connected after the filling, so choosing the initial item isn't taken for a change by the
    // user.
    QObject::connect(box, &QComboBox::currentIndexChanged, box, [=] { values->SetValue(name, box->currentData()); });
    return box;
}

QComboBox *periodBox(const Ref<InamedValues> &values)
{
    QComboBox *box = optionBox("cbPeriod", values, "period", {{tr("Day"), "day"}, {tr("Week"), "week"}, {tr("Month"), "month"}, {tr("Year"), "year"}});
    const TXmlNode calendar = controlOf(*values, "calendar");
    bool isNumber = false;
    const int mask = calendar ? calendar.GetAttrValue("mask").toInt(&isNumber) : 0;
    // Bit n of the mask allows entry n of the box. A mask of 6, binary 110, allows Week and Month
    // but neither Day nor Year. Without a numeric mask every period is allowed.
    const auto isAllowed = [&](int period) { return !isNumber || mask >> period & 1; };
    const int stored = box->findData(values->GetValue("period").toString());
    int period = stored < 0 ? 1 : stored;
    // An unknown period starts as Week. From there it moves on to the next longer allowed one:
    // with a mask of 8 and Week stored it passes Month and ends at Year, where it stops in any
    // case.
    while (period < 3 && !isAllowed(period))
        ++period;
    // optionBox has already connected the box, so a period that had to be moved is also written to
    // the values.
    box->setCurrentIndex(period);
    for (int each = 0; each < box->count(); ++each)
        static_cast<QStandardItemModel *>(box->model())->item(each)->setEnabled(isAllowed(each));
    return box;
}

// For all projects.
QWidget *TfrmMonDashExt_A(const Ref<InamedValues> &values)
{
    const auto origins = radioButtons({tr("Current"), tr("Previous")}, values->GetValue("period::origin").toInt() != 0,
                                      [values](int origin) { values->SetValue("period::origin", origin); });
    if (const auto project = projectOf(*values); project && project == DemoProject()) {
        for (QRadioButton *each : origins)
            each->setEnabled(false);
    }
    QList<FormLine> lines{{tr("Reporting period:"), row({periodBox(values), origins[0], origins[1], stretch})}};
    if (const Options ratios = optionsOf(controlOf(*values, "ratio")); !ratios.isEmpty())
        lines += {tr("Show:"), optionBox("cbRatio", values, "ratio", ratios)};
    Options series;
    if (const TXmlNode chart = controlOf(*values, "chart")) {
        for (const TXmlNode set : chart.Elements("set"))
            series.append({set.GetAttrValue("title"), set.GetAttrValue("series")});
    }
    if (!series.isEmpty()) {
        // optionBox would show the first series without storing it, so a missing choice is written
        // here. What is shown and what is stored then agree.
        if (values->GetValue("xChart::visible_series").toString().isEmpty())
            values->SetValue("xChart::visible_series", series.first().second);
        lines += {tr("Chart:"), optionBox("cbChart", values, "xChart::visible_series", series)};
    }
    return panel(form(lines));
}

// For one.
QWidget *TfrmMonDashExt_B(const Ref<InamedValues> &values)
{
    const auto project = projectOf(*values);
    // The value 0 is also what optionBox takes for a missing entry, so a project without a choice
    // starts with all transactions.
    Options transactions{{tr("All Transactions"), 0}};
    for (const auto &[id, name] : project ? jxReportOnline::SiteTransactions(project->GetServerId()) : QList<jxReportOnline::TTransaction>())
        transactions.append({name, id});
    transactions += optionsOf(controlOf(*values, "transactions"));
    transactions.removeIf([](const auto &option) { return option.first.isEmpty(); });
    QWidget *editor = panel(column({text(project ? plain(project->GetDescription()) : QString(), "bold"),
                                    form({{tr("For:"), optionBox("cbTrans", values, "page_trans", transactions)}})}));
    // The project's id in the name tells the editors of several projects apart.
    editor->setObjectName("site_editor_" + values->GetValue("project::localid").toString());
    return editor;
}

// Answers for the blocks through one data source that all its methods share. The parameters live
// in the report's own data, and InitParams completes them before the source is asked for a date. A
// project id of 0 in the values means the settings for all projects, any other id those of one
// project.
class TOnlineDashboardExtension : public core::TPluginExtension<core::IDashboardExtension, core::IDashboardExtensionAlias>
{
public:
    using TPluginExtension::TPluginExtension;

    QDateTime GetDataTime(const Ref<IInterface> &report) override
    {
        // Completes the parameters first, since the cached date is looked up for the data that
        // holds them.
        m_source->InitParams(*dataOf(report)->Params());
        return m_source->CachedDate(dataOf(report));
    }
    void FillReport(const Ref<IInterface> &report) override
    {
        const auto data = dataOf(report);
        if (const auto project = projectOf(*data->Params())) {
            // Whatever the service answered would be another one's. It has figures for the demo project.
            const QString tool = toolOf(*data->Params());
            const auto state = [&](const char *service) { return project->Value(service).toInt(); };
            // A positive value in the tool's own field is enough. With MONITOR at 0, a monitoring
            // report is refused when STAT_ACTIVATED is 1 but let through when it is 4, the value
            // by which DemoProject finds its project. When the project isn't found, this check is
            // skipped.
            if (state(tool == u"Monitoring" ? "MONITOR" : "STAT_ACTIVATED") <= 0 && state("STAT_ACTIVATED") != 4)
                throw core::ENotConfigured(tr("Please activate %1 for this project to be able to view the report.").arg(tool));
        }
        m_source->FillUntil(data, m_stop.get_token());
        // Figures of a period that still lasts tell their day the next morning: half a day would look like an outage.
        if (const QVariant fetched = data->Params()->GetValue("report::created_date"); fetched.toDateTime() < data->Params()->GetValue("date::to").toDateTime())
            data->Params()->SetValue("period::date", fetched);
        // 0 stands for all transactions and needs no remark.
        if (data->Params()->GetValue("page_trans").toInt())
            data->Params()->SetValue(core::Remark, tr("For: %1").arg(data->Params()->GetValue("trans::name").toString()));
    }
    // A stop can't be taken back: once requested, each later FillReport of this object passes on a
    // token that is already stopped.
    void CancelData() override { m_stop.request_stop(); }
    QByteArray WriteTaskConfig(const Ref<IInterface> &) override { return {}; }

    // Has to split the cases as CreateOptionsEditor does: transactions for one project, the period
    // for all of them.
    bool HasOptions(const Ref<InamedValues> &values) override
    {
        if (values->GetValue("project::localid").toInt()) {
            const TXmlNode transactions = controlOf(*values, "transactions");
            return transactions && transactions.GetAttrValue("enabled").toInt();
        }
        return hasPeriod(*values);
    }
    void CreateOptionsEditor(QWidget *window, const Ref<InamedValues> &values) override
    {
        QWidget *editor = values->GetValue("project::localid").toInt() ? TfrmMonDashExt_B(values) : TfrmMonDashExt_A(values);
        fill(editor->layout());
        window->layout()->addWidget(editor);
    }

    Ref<InamedValues> GetOpenParams(const Ref<InamedValues> &values) override
    {
        // Completes a copy, so the caller's values don't take on the parameters that InitParams
        // fills in.
        const auto completed = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
        completed->CopyFrom(values);
        m_source->InitParams(*completed);
        return completed;
    }
    Ref<InamedValues> GetTitleParams(const Ref<InamedValues> &values) override
    {
        const auto completed = GetOpenParams(values);
        // Only a report with a period gets this title. The text is made from the completed copy,
        // where date::from is looked up after InitParams has run.
        if (hasPeriod(*values)) {
            const auto period = jxReportOnline::PeriodByName(completed->GetValue("period").toString());
            completed->SetValue("report::dashtitle", jxReportOnline::PeriodText(period, completed->GetValue("date::from").toDate()));
        }
        return completed;
    }
    Ref<core::IPluginHelper> GetOwnerPlugin(const Ref<InamedValues> &values) override { return core::PluginManager()->ByName(toolOf(*values)); }

private:
    // A report has a period unless its calendar says otherwise: no calendar, or one without the
    // attribute visible, counts as yes, and any value but 1 as no. Without a definition the answer
    // is no.
    static bool hasPeriod(const InamedValues &values)
    {
        const TXmlNode calendar = controlOf(values, "calendar");
        return DefinitionOf(values.GetValue("report::id").toString())
            && (!calendar || !calendar.AttributeExists("visible") || calendar.GetAttrValue("visible") == u"1");
    }
    static Ref<jxFactory::IjxData> dataOf(const Ref<IInterface> &report) { return query<jxReport::IjxReport>(report)->GetData(); }

    const Ref<jxReportOnline::IreportDataSourceOnline> m_source =
        core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportOnline::IreportDataSourceOnline>();
    // Links CancelData to a running FillReport, which hands its token to the source.
    std::stop_source m_stop;
};

} // namespace
} // namespace dashboard

extern "C" Ref<core::IPluginExtension> CreateOnlineReportsExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<dashboard::TOnlineDashboardExtension>(helper);
}
