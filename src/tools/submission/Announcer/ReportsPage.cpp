/*
 * Shows a project's submission results as two trees, a summary and a detailed one, both narrowed
 * by the filter chosen for the project, and hands the tree in view to the report manager on
 * request. Rebuild is the centre: it reads the active filter, computes the rows of both trees and
 * swaps in an HTML page when there are none. The filter frame's callbacks store a filter and then
 * call Rebuild where the rows may differ. The report commands are enabled only while the page is
 * shown and has rows, so each change of either must end in updateReportActions.
 */
#include "Announcer/ReportsPage.h"
#include "Announcer/ReportRows.h"
#include "core/Coreinst.h"
#include "framework/contracts/Profframe.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "jxReportTree/Sources.h"
#include "zqBase/uKernelConsts.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqUTF/EncodingUtils.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqdlgs/Dialogs.h"
#include <QStackedWidget>

using namespace zqStSkinCtrls;
using Profframe::IProfileItem, zqVaxoCtrls::ReportAction;

namespace Announcer {
namespace {

// Edits the caller's filter in place, through references to its four flags. The caller therefore
// passes a copy and saves it only after OK; on Cancel that copy is dropped.
class TfrmEditFilter : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmEditFilter(TFilter &filter) : TdlgSimple3(tr("Filtered submission results settings"), plain(filter.Name), 6012)
    {
        setWindowTitle(tr("Filter"));
        const auto box = [&](const char *name, bool &value, const QString &caption) {
            QCheckBox *made = named(name, editor(value, caption));
            // OK needs at least one mode and one result: with Auto ticked but both results off the
            // filter would admit nothing. The test reads the filter's fields and not the boxes, so
            // the editor must have written its value before this slot runs.
            connect(made, &QCheckBox::toggled, this,
                    [&] { button(QDialogButtonBox::Ok)->setEnabled((filter.Auto || filter.Manual) && (filter.Success || filter.Failed)); });
            return made;
        };
        setContent(column({
            text(tr("Use filter to customize your submission reports, e.g. check the options 'Auto submissions' and 'Show successful' to see all "
                    "successful submissions performed in the automatic mode.")),
            row({group(tr("Submission modes"), column({box("cbAuto", filter.Auto, tr("&Auto submissions")),
                                                       box("cbManual", filter.Manual, tr("&Manual submissions"))})),
                 group(tr("Submission results"), column({box("cbSuccess", filter.Success, tr("Show &successful")),
                                                         box("cbFailed", filter.Failed, tr("Show &failed"))}))})}));
    }
};

class TReportsPage : public TSessionPage
{
public:
    TReportsPage(TSession &session, QWidget &window);

private:
    struct Report
    {
        TTree *tree;
        // A tree node carries only an index into these rows, so nodes and rows have to be replaced
        // together, as fill does.
        TReportRows shown{};
    };

    void makeFilters();
    void loadFilterList();
    TFilter filterOf(const QString &id) const;
    void Rebuild(int changes) override;
    void fill(Report &report, TReportRows rows);
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *) override { updateReportActions(false); }
    void updateReportActions(bool isShown);
    Ref<IInterface> reportMgrGetReport();

    Report m_summary{named("SummaryReportTree", new TTree)}, m_details{named("DetailedReportTree", new TTree)};
    // The filters as last put into the frame; showEvent compares them with the stored ones to
    // notice edits made elsewhere.
    QList<TFilter> m_known;
    const Ref<Profframe::IProfframe> m_filters = core::manager<Profframe::IProfframeFactory>("Profframe")->CreateFrame();
    ViewSwitch *const m_switch = named("pgcXReports", viewSwitch({tr("Summary"), tr("Details")}));
    QStackedWidget *const m_views = new QStackedWidget;
    zqHtmlPreview::HtmlView *const m_nothing = named("HTMLViewerRep", new zqHtmlPreview::HtmlView);
    zqVaxoCtrls::TjxReportMgr *const m_commands;
};

// Follows every change except DetailsChanged. The manager is built on the window and asks this
// page for a report through the callback, at the time a command is used.
TReportsPage::TReportsPage(TSession &session, QWidget &window)
    : TSessionPage(session, 6014, ~DetailsChanged), m_commands(new zqVaxoCtrls::TjxReportMgr(&window, [this] { return reportMgrGetReport(); }))
{
    // The lambdas keep the pointer to the member and not a copy of it, so that they see the rows
    // of each later fill.
    for (Report *report : {&m_summary, &m_details}) {
        // A negative width marks a column that stretches: -220 gives a width of 220 with stretch
        // on, 150 gives a fixed 150.
        const auto column = [report](const char *caption, int width, auto cellOf) {
            return zqStSkinTree::TColumn{.caption = tr(caption), .width = std::abs(width), .stretch = width < 0, .fill = [=](const TNode &node, TCell &cell) {
                cell = cellOf(report->shown.Rows[size_t(node.data)]);
            }, .translate = true};
        };
        // In the summary the engine's name takes the spare room; in the details it stays at 220
        // and the page's address stretches instead.
        const auto name = column("Search Engines", report == &m_summary ? -220 : 220, [](const TReportRow &row) { return TCell{.text = row.Engine}; });
        const auto date = [](const TReportRow &row) { return DateCell(row.Date); };
        // A status set by hand takes precedence; without one the cell is derived from the date and
        // result of the automatic submission.
        const auto status = column("Status", 150, [](const TReportRow &row) {
            return row.ManualStatus.isEmpty() ? ResultCell(row.Date, row.Result) : TCell{.text = row.ManualStatus, .translate = true};
        });
        const auto notes = column("Notes", -160, [](const TReportRow &row) { return TCell{.text = row.Notes}; });
        auto pages = column("Pages submitted", 130, [](const TReportRow &row) { return TCell{.value = row.Pages}; });
        pages.align = Qt::AlignRight;
        // Notes must stay the fifth column in both sets, because fill hides it by its index, 4.
        if (report == &m_summary)
            report->tree->setColumns({name, column("Last submitted", 160, date), status, pages, notes});
        else
            report->tree->setColumns({name, column("Page", -260, [](const TReportRow &row) { return TCell{.text = zqUTF::ReadableUrl(row.Page)}; }), status,
                                      column("Submission date", 160, date), notes});
        report->tree->setIndentation(0);
        // The object name is part of the key, so the two trees keep separate header settings, and
        // a renamed tree would not find its earlier ones.
        report->tree->Header().setSettingsPath(zqBase::RegSorvaneRoot() + "\\Submitter\\UI", report->tree->objectName());
    }
    // Seen when the details have rows but the summary has none; if the details are empty too, the
    // HTML page covers both trees. The link leads to the second tab.
    m_summary.tree->setEmptyText(tr("You are trying to view the data that are hidden by the active filter.") + "<br>" + tr("To see this report, please switch to")
                                 + " <a href='details'>" + tr("another report") + "</a>.");
    connect(m_summary.tree, &TTree::OnEmptyLink, this, [this] { m_switch->setCurrent(1); });
    makeFilters();
    // The order matters: index 0 is the HTML page and index 1 the trees. Rebuild passes a bool as
    // the index, and updateReportActions reads the index as a bool.
    m_views->addWidget(m_nothing);
    m_views->addWidget(pages(m_switch, {m_summary.tree, m_details.tree}));
    setLayout(zqStSkinCtrls::column({row({m_filters->GetControl(), stretch, m_switch}), grow(m_views)}));
    updateReportActions(false);
}

void TReportsPage::makeFilters()
{
    m_filters->Settings.ProfileCaption = tr("filter");
    m_filters->Params[R"(\\options\use_images)"] = false;
    // Each action gets its own set of texts in the frame's parameters, for instance the header of
    // "create" under \\data\create\header.
    for (const auto &[action, header] : {std::pair{"create", tr("Create new filter")}, {"rename", tr("Rename filter")}, {"saveas", tr("Save filter")}}) {
        const QString path = QString(R"(\\data\%1\)").arg(action);
        m_filters->Params.insert(QVariantMap{{path + "caption", tr("Filter")}, {path + "header", header}, {path + "info", ""}, {path + "helpcontext", 0}});
    }
    Profframe::IProfframeEvents &events = m_filters->Events;
    // Choosing the filter that is already stored neither writes the settings nor refills the
    // trees. Rebuild(0) carries no ProjectChanged, so the rows are computed anew but the list of
    // filters is left alone.
    events.OnChangeProfile = [this] {
        const int id = m_filters->GetActiveId().toInt();
        if (id == Data().Settings().ReportFilterId)
            return;
        Data().WriteSiteSetting([id](TSiteSettings &settings) { settings.ReportFilterId = id; });
        Rebuild(0);
    };
    events.OnCreateProfile = [](IProfileItem &item) { item.Id = "0"; }; // it is stored when its editor is left with OK
    // The dialog works on a copy, so returning false leaves the store untouched. After OK the item
    // takes the id that SaveFilter returns, since a new item had only "0" until then.
    events.OnEditProfile = [this](IProfileItem &item) {
        TFilter filter = filterOf(item.Id);
        filter.Name = item.Name;
        if (!TfrmEditFilter(filter).exec())
            return false;
        item.Id = QString::number(SaveFilter(filter));
        Rebuild(0);
        return true;
    };
    // The stored filter is read first so that its flags survive and only the name changes. The
    // rows do not depend on the name, hence no Rebuild.
    events.OnRenameProfile = [this](IProfileItem &item) {
        TFilter filter = filterOf(item.Id);
        filter.Name = item.Name;
        SaveFilter(filter);
    };
    // The copy is made from the active filter, not from the new item. Its ID is reset to 0 so that
    // it no longer carries the id of the filter it came from.
    events.OnSaveProfileAs = [this](IProfileItem &item) {
        TFilter copy = filterOf(m_filters->GetActiveId());
        copy.ID = 0;
        copy.Name = item.Name;
        item.Id = QString::number(SaveFilter(copy));
        item.Data.clear();
    };
    events.OnDeleteProfile = [](IProfileItem &item) { DeleteFilter(item.Id.toInt()); };
}

void TReportsPage::loadFilterList()
{
    m_filters->ClearProfiles();
    m_known = ReadFilters();
    for (const TFilter &filter : std::as_const(m_known)) {
        // A negative ID marks a filter that the user can select but not edit, rename or delete; 0
        // and above are the user's own.
        const bool isOwn = filter.ID >= 0;
        *m_filters->NewItem() = {QString::number(filter.ID), filter.Name, {{"edit", isOwn}, {"delete", isOwn}, {"rename", isOwn}, {"group", filter.Order}}};
    }
    // Comes last, when the items exist among which the project's stored choice is to be found.
    m_filters->Initialize(QString::number(Data().Settings().ReportFilterId));
}

// One that another window has deleted admits all.
TFilter TReportsPage::filterOf(const QString &id) const
{
    // Reads the store afresh instead of using m_known, which may be out of date. An id that is no
    // number becomes 0 through toInt.
    const QList<TFilter> filters = ReadFilters();
    const auto found = std::ranges::find(filters, id.toInt(), &TFilter::ID);
    return found == filters.end() ? TFilter() : *found;
}

// Reloads the filter list only for another project or on request from showEvent, and does so
// first, because the active id read below comes from that list. During a run both trees are left
// empty and a page says which kind of submission is going on.
void TReportsPage::Rebuild(int changes)
{
    if (changes & ProjectChanged)
        loadFilterList();
    const bool isAuto = m_session.AutoRunning(), isManual = m_session.ManualRunning();
    const TFilter filter = filterOf(m_filters->GetActiveId());
    fill(m_summary, isAuto || isManual ? TReportRows() : SummaryRows(m_session, filter));
    fill(m_details, isAuto || isManual ? TReportRows() : DetailedRows(m_session, filter));
    // The details decide: the summary may be empty under the filter while there is still something
    // to show.
    const bool hasRows = !m_details.shown.Rows.empty();
    if (!hasRows) {
        m_nothing->LoadFromFile(TemplateFile(isAuto && isManual ? "nodata_auto_and_manual.htm" : isAuto ? "NoDataAutoSubmission.html"
                                             : isManual ? "NoDataManualSubmission.html" : "NoSubmissionReportData.html"));
    }
    m_views->setCurrentIndex(hasRows);
    m_switch->setEnabled(hasRows);
    // Must follow setCurrentIndex, whose result it reads.
    updateReportActions(true);
}

// Clears the tree before the rows are replaced, since old nodes would otherwise index the new
// rows: the tenth node of a former list has no row among three new ones. The Notes column is
// hidden when no row has a note, which includes the case of no rows at all.
void TReportsPage::fill(Report &report, TReportRows rows)
{
    report.tree->Clear();
    report.shown = std::move(rows);
    report.tree->addRows(int(report.shown.Rows.size()));
    report.tree->setColumnHidden(4, std::ranges::all_of(report.shown.Rows, &QString::isEmpty, &TReportRow::Notes));
}

void TReportsPage::showEvent(QShowEvent *event)
{
    // The base class catches up first, which may already reload the filters; the comparison below
    // then finds them equal and saves a second Rebuild.
    TSessionPage::showEvent(event);
    if (m_known != ReadFilters()) // they are shared with other projects' windows
        Rebuild(ProjectChanged);
    // Needed even if nothing was rebuilt, because hideEvent has switched the commands off.
    updateReportActions(true);
}

void TReportsPage::updateReportActions(bool isShown)
{
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail, ReportAction::Publish})
        m_commands->SetEnabled(action, isShown && m_views->currentIndex());
}

// Builds the report from the tree of the current tab, so it holds what the user sees, filter
// included. The result is empty if the report manager or its tree source is not available.
Ref<IInterface> TReportsPage::reportMgrGetReport()
{
    const auto manager = core::manager<jxReport::IreportManager>("jxReport");
    const auto source = manager ? manager->DataSource<jxReportTree::IreportDataSourceTree>() : nullptr;
    if (!source)
        return {};
    // Index 0 is the summary, in the order in which the constructor gives the trees to the switch.
    // The same choice sets the data's name and the "presentation" parameter, so the three must
    // agree.
    const bool isSummary = m_switch->current() == 0;
    const Report &shown = isSummary ? m_summary : m_details;
    const auto report = manager->CreateReport("SM02");
    source->SetTree(*shown.tree);
    source->FillAs(report->GetData(), isSummary ? "tree" : "tree2");
    shown.shown.Head.AddTo(*report->GetData());
    const QVariantMap params{{"report::localize", AreReportsLocalized()}, {"report::fullname", "Submission Report"}, {"report::plugin", PluginName},
        {"report::description", isSummary ? "Submission summary report" : "Submission detailed report"}, {"site::url", Data().HomeUrl},
        {"presentation", isSummary ? "su" : "de"}, {"project::localid", Data().Site.Id}};
    for (const auto &[name, value] : params.asKeyValueRange())
        report->GetData()->Params()->SetValue(name, value);
    if (const TFilter filter = filterOf(m_filters->GetActiveId()); !filter.AdmitsAll()) // else "failed 0" would stand for those that it hides
        jxReport::AddFact(*report->GetData()->Params(), "Filter:", filter.Name);
    return report;
}

} // namespace

// The page has no parent yet, so the caller has to place it in a widget. It keeps a reference to
// the session, which must outlive it.
QWidget *NewReportsPage(TSession &session, QWidget &window)
{
    return new TReportsPage(session, window);
}

} // namespace Announcer
