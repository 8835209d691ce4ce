#include "Announcer/AutoPages.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QStackedWidget>

using namespace zqStSkinCtrls;

namespace Announcer {
namespace {

const TSubData &engineOf(const TNode &row)
{
    return *reinterpret_cast<const TSubData *>(row.data);
}

// Sorts by the names, or by a column's figures; a row that has none stays last in both directions.
void sortRows(TTree &tree, std::function<QString(const TNode &)> nameOf, std::function<std::optional<double>(const TNode &, int column)> figureOf)
{
    tree.Items().OnNodeCompare = [=, &tree](const TNode &a, const TNode &b, int column) {
        if (column == 0)
            return nameOf(a).compare(nameOf(b), Qt::CaseInsensitive);
        const std::optional<double> first = figureOf(a, column), second = figureOf(b, column);
        if (first && second)
            return (*first > *second) - (*first < *second);
        return (!first - !second) * (tree.Items().sortOf(column) == zqStSkinTree::stDesc ? -1 : 1);
    };
}

std::optional<double> figureOfLast(TDateTime date, bool result, int column)
{
    return !date ? std::nullopt : std::optional(column == 1 ? date : double(result));
}

class TSubmissionPage : public TSessionPage
{
public:
    TSubmissionPage(TSession &session, std::function<void()> submit, std::function<void(const QString &)> showResponses);

private:
    void Rebuild(int changes) override;
    void showDetails();

    TTree *const m_engines = named("SEListSubmitTree", new TTree), *const m_pages = named("SiteListSubmitTree", new TTree);
    QList<TPage> m_rows;
    QString m_engine; // whose records the pages show
    QStackedWidget *const m_views = new QStackedWidget;
    zqHtmlPreview::HtmlView *const m_nothing = new zqHtmlPreview::HtmlView([this](const QString &) { ChooseEngines(m_session); });
    NoticeBar *const m_notice = named("SubmissionNotice", notice(Notice::Warning, {})->closable());
    QLabel *const m_perDay = named("lbSubmitMaxPerDay", styled("bold", new QLabel)), *const m_resubmitIn = named("lbResubmitIn", styled("bold", new QLabel));
    QGroupBox *m_details = nullptr;
    QPushButton *m_submit = nullptr, *m_stop = nullptr;
};

TSubmissionPage::TSubmissionPage(TSession &session, std::function<void()> submit, std::function<void(const QString &)> showResponses)
    : TSessionPage(session, 6007, ~DirectoriesChanged)
{
    const auto ofState = [this](auto cellOf) {
        return [=, this](const TNode &row, TCell &cell) { cell = cellOf(m_session.GetEngineSubmitState(engineOf(row))); };
    };
    const auto count = [&](const QString &caption, auto numberOf) {
        return zqStSkinTree::TColumn{.caption = caption, .width = 76, .align = Qt::AlignRight, .fill = ofState([=](const TEngineSubmitState &state) {
            const int number = int(std::invoke(numberOf, state));
            return number ? TCell{.value = number} : TCell{};
        })};
    };
    m_engines->setColumns({
        {.caption = tr("Search Engines"), .stretch = true},
        {.caption = tr("Last submitted"), .width = 150, .fill = ofState([](const auto &state) { return DateCell(state.LastDate); })},
        {.caption = tr("Status"), .width = 70, .fill = ofState([](const auto &state) {
            TCell cell = ResultCell(state.LastDate, !state.Failed);
            cell.link = state.LastDate ? "responses" : "";
            return cell;
        })},
        count(tr("Pages"), &TEngineSubmitState::Pages), count(tr("Pending"), &TEngineSubmitState::Pending),
        count(tr("Ready"), [](const TEngineSubmitState &state) { return state.Ready.size(); }),
    });
    sortRows(*m_engines, [](const TNode &row) { return engineOf(row).SENAME; }, [this](const TNode &row, int column) {
        const TEngineSubmitState &state = m_session.GetEngineSubmitState(engineOf(row));
        return column < 3 ? figureOfLast(state.LastDate, !state.Failed, column)
                          : std::optional<double>(column == 3 ? state.Pages : column == 4 ? state.Pending : int(state.Ready.size()));
    });
    m_engines->Sort(0);
    connect(m_engines, &TTree::OnNodeFocus, this, &TSubmissionPage::showDetails);
    connect(m_engines, &TTree::OnNodeActiveExecute, this, [=](TNode *row) { showResponses(engineOf(*row).SENAME); });

    const auto record = [this](const TNode &row) { return Data().History().ReadStatistic(m_engine, m_rows[row.data].Address); };
    m_pages->setColumns({
        {.caption = tr("Pages"), .stretch = true,
         .fill = [this](const TNode &row, TCell &cell) { cell = PageCell(m_rows[row.data].Path, m_rows[row.data].Path.Url); }},
        {.caption = tr("Last submitted"), .width = 150, .fill = [=](const TNode &row, TCell &cell) { cell = DateCell(record(row).ADate); }},
        {.caption = tr("Status"), .width = 70, .fill = [=](const TNode &row, TCell &cell) { cell = ResultCell(record(row).ADate, record(row).Result); }},
    });
    sortRows(*m_pages, [this](const TNode &row) { return m_rows[row.data].Path.Url; }, [=](const TNode &row, int column) {
        const TStatistic last = record(row);
        return figureOfLast(last.ADate, last.Result, column);
    });
    for (TTree *tree : {m_engines, m_pages})
        tree->setIndentation(0);

    m_details = named("pnlSubmissionDetails", group(" ", {grow(m_pages), row({tr("Submit max.:"), m_perDay, space(16), tr("Resubmit:"), m_resubmitIn, stretch})}));
    QSplitter *both = named("SubmissionSplitter", split(Qt::Horizontal, {group(tr("Selected Search Engines"), grow(m_engines)), m_details}));
    both->setSizes({580, 420});
    m_views->addWidget(group(tr("Selected Search Engines"), grow(m_nothing)));
    m_views->addWidget(both);
    m_submit = named("acSubmit", mainButton(tr("&Submit"), submit, "main/colored-buttons/start"));
    m_stop = named("acSubmitStop", stopButton(tr("&Stop"), [this] {
        m_session.StopAutoSubmission();
        m_stop->setEnabled(false);
    }, "main/colored-buttons/stop"));
    for (QPushButton *each : {m_submit, m_stop})
        each->setMinimumWidth(120);
    setLayout(column({m_notice, grow(m_views), row({stretch, m_submit, m_stop, stretch})}));
    m_notice->hide();
    connect(&session, &TSession::notice, m_notice, [this](const QString &text) { m_notice->tell(Notice::Warning, plain(text)); });
}

void TSubmissionPage::Rebuild(int changes)
{
    const bool isRunning = m_session.AutoRunning();
    if (changes & ProjectChanged || (changes & RunChanged && isRunning))
        m_notice->hide();
    if (changes & ProjectChanged)
        m_nothing->LoadFromFile(TemplateFile(Data().Site.IsDemo ? "4.NoSubmissionDataDemo.html" : "4.NoSubmissionData.html"));
    if (changes & (ProjectChanged | PagesChanged)) {
        m_pages->Clear();
        m_rows = Data().Settings().OnlyMain ? QList<TPage>{{0, HomePagePath(Data().Site.Url), Data().HomeUrl}} : Data().Pages();
        m_pages->addRows(int(m_rows.size()));
    }
    if (changes & (ProjectChanged | EnginesChanged)) {
        m_engines->Clear();
        for (const TSubData *engine : m_session.ChosenEngines())
            m_engines->add({engine->SENAME}, qintptr(engine));
        m_engines->Items().update();
        if (!m_engines->Root()->shown().empty())
            m_engines->SetNodeFocused(m_engines->Root()->shown().front());
    }
    const bool hasEngines = !m_engines->Root()->children().empty(), hadFocus = m_submit->hasFocus() || m_stop->hasFocus();
    m_views->setCurrentIndex(hasEngines);
    m_engines->repaintCells();
    showDetails();
    m_submit->setEnabled(hasEngines);
    m_stop->setEnabled(!m_session.IsStopping());
    (isRunning ? m_stop : m_submit)->show();
    if (hadFocus)
        (isRunning ? m_stop : m_submit)->setFocus();
    (isRunning ? m_submit : m_stop)->hide();
}

void TSubmissionPage::showDetails()
{
    const TNode *row = m_engines->GetNodeFocused();
    if (!row)
        return;
    const TRules rules = Data().RulesOf(engineOf(*row));
    m_engine = engineOf(*row).SENAME;
    m_details->setTitle(tr("View submission details") + tr(" for ") + m_engine);
    m_perDay->setText(rules.OnlyMain ? tr("Home page only") : tr("%1 page(s) per day").arg(rules.MaxVal));
    m_resubmitIn->setText(!rules.CanResubmit ? tr("never") : rules.ResubmitVal == 1 ? tr("in 1 day") : tr("in %1 days").arg(rules.ResubmitVal));
    m_pages->repaintCells();
}

} // namespace

QWidget *NewSubmissionPage(TSession &session, std::function<void()> submit, std::function<void(const QString &)> showResponses)
{
    return new TSubmissionPage(session, std::move(submit), std::move(showResponses));
}

} // namespace Announcer
