/*
 * Shows the modal dialogs behind the link reports: the pages of one site that link to a target,
 * the day by day history of one link text, and the errors of a scan. The first two are history
 * tables whose fill() builds columns and rows from what the choosers currently hold. Link details
 * come from the links already in memory, while the text history is read in a worker thread. The
 * forms hold the links and the scan by reference, so the caller must keep both alive until the
 * dialog has closed.
 */
#include "Refreports/LinkDialogs.h"
#include "JXSEBaseDlg/TableHistory.h"
#include "JXSECmn/Tools.h"
#include "platform/threads/Worker.h"
#include "Refprofile/uRefprofile.h"
#include "Refreports/LinkReport.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/threads/ServeWindows.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqdlgs/Dialogs.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace JXSEDlg;
using namespace Refcore;
using namespace zqStSkinCtrls;
using JXSEIntf::IJXSEReportDataAction;
using zqTreeTable::ITreeTable;

namespace Refreports {
namespace {

// An entry of a chooser. Id is the place in the full list of names, such as Sites or Texts, and is
// what currentData() gives back.
struct TChoice
{
    int Id;
    QString Name;
};

// The places in `names` that links of the scanned queries have.
template<class Place>
QList<TChoice> choicesOf(const TLinks &links, const QStringList &names, Place placeOf)
{
    std::vector<bool> isUsed(size_t(names.size()));
    for (const auto &[key, query] : links.Queries) {
        for (const TLink &link : query.Links) {
            // Links that are lpOpen or ltUnread are passed over before their place is used as an
            // index. For the others that place must lie within `names`.
            if (link.Presence != lpOpen && link.Type != ltUnread)
                isUsed[size_t(link.*placeOf)] = true;
        }
    }
    QList<TChoice> choices;
    for (int place = 0; place < names.size(); ++place) {
        // Unused names are left out but the rest keep their place: of a, b and c with links on a
        // and c, the choices are 0 for a and 2 for c.
        if (isUsed[size_t(place)])
            choices.append({place, names[place]});
    }
    return choices;
}

// Serves both the project's own pages and its competitors. m_competitor is null in the first case,
// and the rest of the class tells the two apart by that.
class TLinkDetailsForm : public TTableHistory
{
public:
    // setupOf and isOwn are static because they are called for the base class, before this
    // object's own members exist.
    TLinkDetailsForm(IJXSEReportDataAction &window, int hostProject, const TLinks &links, int site, int competitor)
        : TTableHistory(window, setupOf(links.Record.ReportCode), isOwn(links.Record.ReportCode) ? "Dezari\\UI\\AdvAnHistory" : "Dezari\\UI\\CompAdvAnHistory"),
          m_links(links), m_hostProject(hostProject), m_site(chooser("cbDomain", choicesOf(links, links.Sites, &TLink::Site), &TChoice::Name, site))
    {
        if (isOwn(links.Record.ReportCode)) {
            setWindowTitle(tr("Pages linking to your site"));
            SetControls(row({captionOf(m_site, tr("&Website:")), grow(m_site)}));
        } else {
            setWindowTitle(tr("Link details for competition"));
            m_competitor = chooser("boxCompetition", links.Record.PhraseDescriptions, &TJXSEDescription::DisplayName, competitor);
            SetControls(row({captionOf(m_competitor, tr("&Competition:")), grow(m_competitor), captionOf(m_site, tr("&Domain:")), grow(m_site)}));
            setTabOrder(m_competitor, m_site);
        }
        connect(&Tree(), &zqStSkinTree::TTree::OnNodeDblClick, this, [this](const zqStSkinTree::TNode *row, int column) {
            // A double click on a cell whose link is empty or no web address does nothing.
            if (const QString url = Tree().Items().cell(*row, column).link; IsWebAddress(url))
                zqHtmlPreview::OpenLink(url);
        });
    }

private:
    static bool isOwn(TScanCode analysis) { return analysis == scanLinkingPages; }
    static THistorySetup setupOf(TScanCode analysis) // its caption is the subject of mails
    {
        return {.Caption = isOwn(analysis) ? tr("Who links to me") : tr("Linking sites overview"), .SettingsName = "DezariLinkDetailsSettings",
                .NoDataPage = "Templates/Dezari/PagesLinkingToYourSite.htm",
                .NoDataStatus = tr("Details not available because no linking pages were found or scan was not performed."),
                .HelpContext = Refprofile::HelpContextOf(analysis)};
    }

    // Makes one row for each pair of linking page and page linked to, and one column for each
    // engine. A first pass marks what was found, and a second one marks what was not scanned.
    TFilled fill(ITreeTable &table) override
    {
        const TDezariScanRecord &record = m_links.Record;
        const QList<int> phrases = m_competitor ? QList{m_competitor->currentData().toInt()} : record.PhraseIds;
        // The cell holds the index in Urls, and std::identity sorts by that index instead of the
        // address text.
        AddDrawnColumn(table, 0, m_competitor ? tr("Page") : tr("Link from:"), 260,
                       Draw([urls = m_links.Urls](qintptr url, TCell &cell) { FillAddress(cell, urls[url], false); }, std::identity()));
        if (!m_competitor)
            AddDrawnColumn(table, 1, tr("Link to:"), 150, PhraseDraw(record));
        // A cell has three states: true is "Found", false is "Not scanned", and one without a
        // value stays empty, which means that the engine was scanned but did not give this link.
        const auto fillMark = [](qintptr isFound, TCell &cell) {
            isFound ? void(cell = {.text = "Found", .pictures = {ChangeImage(ciFound)}, .translate = true}) : FillNotScanned(cell);
        };
        QHash<std::pair<int, int>, int> rows; // by linking page and page linked to
        for (const TJXSEDescription &engine : ShownEngines(record)) {
            if (SeIsRank(engine.Id))
                continue;
            AddDrawnColumn(table, engine.Id, engine.Name, 140, Draw(fillMark, std::identity()));
            for (const int phrase : phrases) {
                // With an empty chooser currentData().toInt() would be 0, which is the place of a
                // real site, so -1 is passed instead.
                for (const TLink &link : m_links.OfSite({engine.Id, phrase}, m_site->count() ? m_site->currentData().toInt() : -1)) {
                    // Presence is a set of bits. Without lpNew the link does not belong to the
                    // last day.
                    if (!(link.Presence & lpNew))
                        continue;
                    // A known pair gets its old number back, a new one the current size. The first
                    // pair gets 0, the same pair from another engine again 0, and the next new
                    // pair 1. So engines that found the same link share a row.
                    table.Row(*rows.insert({link.Url, phrase}, rows.value({link.Url, phrase}, int(rows.size()))));
                    table.Cell(0).SetValue(link.Url);
                    if (!m_competitor)
                        table.Cell(1).SetValue(phrase);
                    table.Cell(engine.Id).SetValue(true);
                }
            }
        }
        // This has to wait until all engines are through, as a later engine can still add rows.
        // Without it an engine that was not scanned would look like one that found nothing.
        for (const auto &[link, number] : rows.asKeyValueRange()) {
            for (const int engine : record.LinkSourceIds()) {
                if (!m_links.IsScanned({engine}, {link.second}) && table.Locate(number))
                    table.Cell(engine).SetValue(false);
            }
        }
        return {description()};
    }

    // Serves as the status text under the table and as the description in the exported report, so
    // the two agree.
    QString description() const
    {
        return m_competitor ? tr("Link details for '%1' on '%2'.").arg(m_competitor->currentText(), m_site->currentText())
                            : tr("Details for '%1'").arg(m_site->currentText());
    }

    Ref<IInterface> CreateJXReport() override
    {
        const auto report = NewJXReport("tree");
        const QVariantMap values{{"report::localize", ReportsLocalization()}, {"report::fullname", windowTitle()}, {"report::description", description()},
                                 {"report::filterdescr", "-"}, {"report::plugin", "Dezari"}, {"project::localid", m_hostProject}};
        for (const auto &[name, value] : values.asKeyValueRange())
            report->GetData()->Params()->SetValue(name, value);
        const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportTree::IreportDataSourceTree>();
        // The report is filled from the tree on screen, so it shows the site and competitor chosen
        // at that moment.
        source->SetTree(Tree());
        source->FillAs(report->GetData(), "tree");
        return report;
    }

    const TLinks &m_links;
    const int m_hostProject;
    QComboBox *const m_site;
    QComboBox *m_competitor = nullptr;
};

// Shows how many links had one text and one type on each day, in total and for each engine, as a
// table with a chart.
class TDezariTextHistorySubReportForm : public TTableHistory
{
public:
    TDezariTextHistorySubReportForm(IJXSEReportDataAction &window, const TLinks &links, int text, TLinkType type)
        : TTableHistory(window, {.Caption = tr("Keyword theme analysis"), .SettingsName = "DezariTextHistorySubReportSettings",
                                 .NoDataPage = "Templates/Dezari/LinkTextHistory.htm",
                                 .NoDataStatus = tr("Data is unavailable because no linking pages were found."), .HelpContext = 10011}, "Dezari\\UI\\TextHistory"),
          m_links(links), m_text(chooser("TextComboBox", choicesOf(links, links.Texts, &TLink::Text), &TChoice::Name, text)),
          m_type(named("LinkTypeComboBox", new QComboBox)), m_changesOnly(named("ShowOnlyChangedTBXCheckBox", new QCheckBox(tr("Show &changes only"))))
    {
        // fill() draws its lines into this chart, so it is made before anything can be filled.
        View().ChartCreate();
        for (const TLinkType each : {ltNoLink, ltText, ltImage, ltMap, ltObject, ltFrame})
            m_type->addItem(LinkTypeName(each), int(each));
        // findData gives -1 for a type that is not offered, such as ltUnread; the first entry is
        // chosen then.
        m_type->setCurrentIndex(std::max(0, m_type->findData(int(type))));
        // The type and this stored state are set before the signals are connected, so opening the
        // dialog neither reloads the table nor writes the setting back.
        m_changesOnly->setChecked(stored("ShowOnlyChangedChecked"));
        connect(m_type, &QComboBox::currentIndexChanged, this, [this] { reload(); });
        connect(m_changesOnly, &QCheckBox::toggled, this, [this](bool on) { store({{"ShowOnlyChangedChecked", on}}); });
        SetControls(row({captionOf(m_text, tr("Link &text:")), grow(m_text), captionOf(m_type, tr("Link t&ype:")), m_type, m_changesOnly}));
    }

private:
    // A common text has a row on every day for each of thousands of pages.
    QList<TTextDay> read()
    {
        QList<TTextDay> days;
        // The choosers are read here and not in the worker, because widgets may be used on the
        // main thread only.
        const int text = m_links.TextIds[m_text->currentData().toInt()];
        const auto type = TLinkType(m_type->currentData().toInt());
        // The worker writes to `days` by reference. Nothing here may touch that list until wait()
        // has returned true.
        platform::Worker worker([&](platform::Worker &self) { days = TextHistory(m_links.Record, text, type, self.stopToken()); });
        // A quick read ends within 200 ms and shows no splash. After that the loop keeps the
        // windows painted in steps of 30 ms but holds back user input, so the choosers cannot
        // change during the read.
        if (!worker.wait(std::chrono::milliseconds(200))) {
            // Before the dialog is visible the splash belongs to the parent window.
            const zqDialogUtils::Splash splash(tr("Updating report... Please wait."), isVisible() ? this : parentWidget());
            while (!worker.wait(std::chrono::milliseconds(30)))
                platform::serveWindows(QEventLoop::ExcludeUserInputEvents);
        }
        // An error in the worker does not reach this thread by itself, so it is thrown again here,
        // before the incomplete days are used.
        if (!worker.error().isEmpty())
            throw Exception(worker.error());
        return days;
    }

    TFilled fill(ITreeTable &table) override
    {
        const QList<TTextDay> days = read();
        const bool changesOnly = m_changesOnly->isChecked();
        // The first day always counts as changed. A later one does if a count differs from the one
        // before, or if the set of engines differs from the previous day's. A day with 5 pages
        // before and after is thus still shown when an engine was added on it.
        const auto hasChanged = [&](qsizetype day) {
            const auto &counts = days[day].Counts;
            return !day || counts.keys() != days[day - 1].Counts.keys() || std::ranges::any_of(counts, [](const auto &count) { return count.Pages != count.Before; });
        };
        AddDrawnColumn(table, 0, tr("Date"), 120, zqTreeTable::DateDraw());
        TChangeSummary summary;
        QList<THistoryLine> lines;
        // The count over all engines goes in front as an entry with id 0, the key under which
        // Counts holds it.
        for (const TJXSEDescription &engine : QList<TJXSEDescription>{{.Name = tr("Unique link count")}} + ShownEngines(m_links.Record)) {
            const auto countOf = [days, id = engine.Id](qintptr day) { return days[day].Counts.value(id); };
            const auto fillCount = [countOf](qintptr day, TCell &cell) { FillChangesCell(cell, countOf(day).Pages, countOf(day).Before); };
            // Column 0 is taken by the date, so the unique count moves to column 1, while an
            // engine uses its own id.
            const int column = engine.Id ? engine.Id : 1;
            AddDrawnColumn(table, column, engine.Name, 150, Draw(fillCount, [countOf](qintptr day) { return countOf(day).Pages; }), Qt::AlignRight);
            THistoryLine line{engine.Name, {}};
            for (qsizetype day = 0; day < days.size(); ++day) {
                // The chart gets a point for each day, even for those whose rows are left out
                // below.
                line.Points.append({days[day].Day, countOf(day).Pages});
                if (changesOnly && !hasChanged(day))
                    continue;
                addDay(table, days[day].Day);
                // The cell holds the day's position in `days`. Drawing and sorting look the counts
                // up from it, and so work on their own copy of the list.
                table.Cell(column).SetValue(day);
                if (!engine.Id) // the engines find the same links
                    Count(summary, GetChangesImageIndex(countOf(day).Pages, countOf(day).Before, false));
            }
            // The unique count has no line in the chart.
            if (engine.Id)
                lines += line;
        }
        BuildChartByInt(lines);
        const QString status = changesOnly ? tr("History for '%1' (type: %2) (changes only).") : tr("History for '%1' (type: %2).");
        return {status.arg(m_text->currentText(), m_type->currentText()), summary};
    }

    const TLinks &m_links;
    QComboBox *const m_text, *const m_type;
    QCheckBox *const m_changesOnly;
};

class TTextAnScanErrorForm : public zqdlgs::TdlgSimple1
{
public:
    explicit TTextAnScanErrorForm(const TDezariScan &scan)
        : TdlgSimple1(tr("Errors that occurred during scanning"), tr("Press the corresponding button to see error list"), 10000, QDialogButtonBox::Close)
    {
        setWindowTitle(tr("Errors during scanning"));
        const QList<TScanItem> errors = scan.Errors();
        // Errors of any other kind count as those of the engines. With 5 errors, 2 of them of
        // pages, both buttons work; with 5 of 5, only that for pages does.
        const qsizetype ofPages = std::ranges::count(errors, TScanItem::Page, &TScanItem::Kind);
        QPushButton *const engines = named("SEErrorTBXButton", zqStSkinCtrls::button(tr("&SE scanning errors"), [&scan] { scan.ShowQueryErrors(); }));
        QPushButton *const pages = named("PageErrorTBXButton", zqStSkinCtrls::button(tr("&Page scanning errors"), [&scan] { scan.ShowPageErrors(); }));
        engines->setEnabled(ofPages < errors.size());
        pages->setEnabled(ofPages > 0);
        setContent(form({{tr("Errors during SE scanning:"), engines}, {tr("Errors during pages scanning:"), pages}}));
    }
};

} // namespace

void ShowLinkDetails(IJXSEReportDataAction &window, int hostProject, const TLinks &links, int site, int competitor)
{
    // The form is a temporary that lives until Run() returns, so `links` has to outlast just this
    // call.
    TLinkDetailsForm(window, hostProject, links, site, competitor).Run();
}

void ShowTextHistory(IJXSEReportDataAction &window, const TLinks &links, int text, TLinkType type)
{
    TDezariTextHistorySubReportForm(window, links, text, type).Run();
}

void ShowTextScanErrors(const TDezariScan &scan)
{
    TTextAnScanErrorForm(scan).exec();
}

} // namespace Refreports
