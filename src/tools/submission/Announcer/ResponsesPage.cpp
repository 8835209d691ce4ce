/*
 * Lists the chosen engines with the pages submitted to each, as a tree of two levels, and shows
 * beside it the stored answer to the focused page. Rebuild copies the history into m_rows and
 * gives each node the index of its row; the focused row then decides which buttons are enabled,
 * what the commands act on and which answer is loaded. Marking and excluding change the history
 * and announce HistoryChanged, by which this page and others are brought up to date. Pointers to
 * rows do not survive that.
 */
#include "Announcer/AutoPages.h"
#include "Announcetask/Answers.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqie/Browser.h"
#include <QMenu>
#include <QScrollBar>
#include <QStackedWidget>

using namespace zqStSkinCtrls;

namespace Announcer {
namespace {

class TResponses : public TResponsesPage
{
public:
    TResponses(TSession &session, std::function<void()> submit);
    void FocusEngine(const QString &name) override;

private:
    struct Row
    {
        QString engine, url; // an engine's own row has no address
        TDateTime date;
        // On an engine's own row it is false as soon as one of its submissions has failed.
        bool result;
    };

    void Rebuild(int changes) override;
    // Null without a focused node. The pointer leads into m_rows and is void after the next
    // Rebuild.
    const Row *focused() const;
    QStringList focusedUrls() const;
    void updateActions();
    void showAnswer();
    void showTemplate(const QString &name);
    void markAsSubmitted();
    void exclude();

    std::vector<Row> m_rows;
    TTree *const m_tree = named("SEResponsesTree", new TTree);
    QAction *const m_markAction = new QAction(tr("Mark as OK"), this);
    QPushButton *const m_mark = named("acMarkAsSubmitted", button(tr("&Mark as OK"), [this] { markAsSubmitted(); }));
    QPushButton *m_resubmit = nullptr;
    QCheckBox *const m_failedOnly = named("cbShowFailedReportsOnly", new QCheckBox(tr("Show &failed only")));
    NoticeBar *const m_summary = named("AnswerSummary", notice(Notice::Information, {}));
    QStackedWidget *const m_answers = new QStackedWidget;
    zqHtmlPreview::HtmlView *const m_page = named("HTMLViewerRRep", new zqHtmlPreview::HtmlView);
    zqie::BrowserView *m_browser = nullptr; // once there is an answer to show
};

TResponses::TResponses(TSession &session, std::function<void()> submit)
    : TResponsesPage(session, 6013, EnginesChanged | PagesChanged | HistoryChanged)
{
    m_tree->setColumns({
        {.caption = tr("Pages"), .stretch = true, .fill = [this](const TNode &node, TCell &cell) {
            const Row &row = m_rows[size_t(node.data)];
            if (row.url.isEmpty()) {
                cell.text = row.engine;
                return;
            }
            // An address that cannot be made relative to the site is shown whole, with its form
            // taken from its home page so that PageCell can still mark a secure one.
            const TPagePath page = RemoveBase(row.url, Data().Site.Url).value_or(TPagePath{row.url, HomePagePath(row.url).Form});
            cell = PageCell(page, page.Url);
        }},
        {.caption = tr("Status"), .width = 80,
         .fill = [this](const TNode &node, TCell &cell) { cell = ResultCell(m_rows[size_t(node.data)].date, m_rows[size_t(node.data)].result); }},
    });
    // The buttons follow the focus directly, while loading an answer is left to the timed signal.
    connect(m_tree, &TTree::OnNodeFocus, this, &TResponses::updateActions);
    connect(m_tree, &TTree::OnNodeTimedFocus, this, &TResponses::showAnswer);
    // Listens to clicked and not to toggled, because Rebuild itself calls setChecked, which would
    // emit toggled and start Rebuild again.
    connect(m_failedOnly, &QCheckBox::clicked, this, [this] { Rebuild(0); });
    // Goes through the button, whose click does nothing while it is disabled.
    connect(m_markAction, &QAction::triggered, m_mark, &QPushButton::click);
    auto menu = new QMenu(this);
    named("acExclude", menu->addAction(tr("Exclude"), this, &TResponses::exclude));
    menu->addAction(m_markAction);
    m_tree->setNodePopupMenu(menu);
    m_tree->setEmptyText(tr("Nothing has been submitted to the selected search engines yet."));

    // Made here and not at its declaration, since it needs the constructor's argument.
    m_resubmit = named("acResubmit", button(tr("&Resubmit Erroneous"), submit));
    m_answers->addWidget(m_page);
    QSplitter *both = named("ResponsesSplitter", split(Qt::Horizontal, {
        group(tr("Selected Search Engines"), {grow(m_tree), row({m_mark, m_resubmit, stretch, m_failedOnly})}),
        group(tr("Submission result pages"), {m_summary, grow(m_answers)})}));
    both->setSizes({420, 580});
    setLayout(column({both}));
}

// Works in three steps: it notes the focus, the scroll position and the closed engines, builds
// rows and nodes anew from the history, then restores what it noted. The kind of change makes no
// difference.
void TResponses::Rebuild(int)
{
    QList<const TSubData *> engines = m_session.ChosenEngines();
    std::ranges::sort(engines, {}, &TSubData::SENAME);
    const auto hasFailed = [this](const TSubData *engine) { return m_session.GetEngineSubmitState(*engine).Failed > 0; };
    const bool anyFailed = std::ranges::any_of(engines, hasFailed);
    m_resubmit->setEnabled(anyFailed);
    m_failedOnly->setEnabled(anyFailed);
    // Unticks the box once nothing has failed; otherwise it would be disabled but still active,
    // and the tree would stay empty with no way to change that.
    m_failedOnly->setChecked(anyFailed && m_failedOnly->isChecked());

    // The focused row's index in the old rows, or 0 without focus. It has to be taken before
    // m_rows is emptied, as focused() points into it.
    const size_t place = focused() ? size_t(focused() - m_rows.data()) : 0;
    const int scrolled = m_tree->verticalScrollBar()->value();
    // The closed engines are remembered rather than the open ones, so an engine that appears for
    // the first time starts open.
    QStringList closed;
    for (const TNode *head : m_tree->Root()->children()) {
        if (!head->isOpen())
            closed += m_rows[size_t(head->data)].engine;
    }
    // The nodes go before the rows that they index.
    m_tree->Clear();
    const std::vector<Row> before = std::exchange(m_rows, {});
    // Finds a node by engine and address; an engine's own node has an empty address.
    QHash<std::pair<QString, QString>, TNode *> nodes;
    {
        const TTree::TUpdate update(*m_tree);
        // The row is appended first, so its index is the new size less one.
        const auto add = [&](TNode *parent, const Row &row) {
            m_rows.push_back(row);
            return nodes[{row.engine, row.url}] = parent->add({}, qintptr(m_rows.size() - 1));
        };
        for (const TSubData *engine : std::as_const(engines)) {
            const TCliHistory::Records records = Data().History().All().value(engine->SENAME);
            // Engines without records are left out, and with the box ticked also those without a
            // failure.
            if (records.isEmpty() || (m_failedOnly->isChecked() && !hasFailed(engine)))
                continue;
            const TEngineSubmitState &state = m_session.GetEngineSubmitState(*engine);
            // The engine's row sums up its pages: with two failures among five it counts as
            // failed, with none as good.
            TNode *head = add(m_tree->Root(), {engine->SENAME, {}, state.LastDate, !state.Failed});
            head->setOpen(!closed.contains(engine->SENAME));
            QStringList urls = records.keys();
            urls.sort();
            for (const QString &url : std::as_const(urls)) {
                if (const TStatistic record = records[url]; !m_failedOnly->isChecked() || !record.Result)
                    add(head, {engine->SENAME, url, record.ADate, record.Result});
            }
        }
    }
    const auto nodeOf = [&](const Row &row) { return nodes.value({row.engine, row.url}); };
    // The first choice is the same row as before, if it still exists. Without earlier rows there
    // is nothing to look up, and place 0 would be out of range.
    TNode *again = before.empty() ? nullptr : nodeOf(before[place]);
    // After a page that has gone comes the next one, never an engine: a further command would be meant for all its pages.
    for (size_t next = place + 1; !again && next < before.size(); ++next)
        again = before[next].url.isEmpty() ? nullptr : nodeOf(before[next]);
    // Nothing follows, so the search goes back from the row before: place 2 tries 1 and then 0.
    // Here an engine's row is accepted as well.
    for (size_t last = place; !again && last-- > 0;)
        again = nodeOf(before[last]);
    // Reached on the first fill, or when none of the old rows is left.
    if (!again && !m_rows.empty())
        again = m_tree->Root()->shown().front();
    if (again)
        m_tree->SetNodeFocused(again);
    // The scroll bar's range must cover the new rows before the value is set, or the value would
    // be cut to the old range. It also comes after the focus, which may scroll.
    if (scrolled)
        m_tree->doItemsLayout();
    m_tree->verticalScrollBar()->setValue(scrolled);
    // Called outright and not left to the focus signals: the tree may now be empty, or the same
    // row may have a new result.
    updateActions();
    showAnswer();
}

// Focuses the engine's first failed page, or the engine's own row if none failed. If the engine is
// not in the tree, the focused row stays as it was.
void TResponses::FocusEngine(const QString &name)
{
    for (TNode *node : m_tree->Root()->shown()) {
        if (m_rows[size_t(node->data)].engine != name)
            continue;
        // The answer to a page that has failed is what one comes for.
        const auto pages = node->shown();
        const auto failed = std::ranges::find_if(pages, [this](const TNode *page) { return !m_rows[size_t(page->data)].result; });
        m_tree->SetNodeFocused(failed == pages.end() ? node : *failed);
    }
    m_tree->setFocus();
}

const TResponses::Row *TResponses::focused() const
{
    const TNode *node = m_tree->GetNodeFocused();
    return node ? &m_rows[size_t(node->data)] : nullptr;
}

// Needs a focused row. For an engine it returns all addresses in the history, including those that
// the tree hides while only failures are shown.
QStringList TResponses::focusedUrls() const
{
    return focused()->url.isEmpty() ? Data().History().All().value(focused()->engine).keys() : QStringList{focused()->url};
}

// Only a failed row can be marked; for an engine that means at least one failed page.
void TResponses::updateActions()
{
    m_mark->setEnabled(focused() && !focused()->result);
    m_markAction->setEnabled(m_mark->isEnabled());
}

void TResponses::showTemplate(const QString &name)
{
    m_page->LoadFromFile(TemplateFile(name));
    m_answers->setCurrentWidget(m_page);
}

// Picks what to show by the first case that applies: an engine or no row, a demo site, no usable
// answer, and last the answer itself. It reads everything from the focused row, so it can be
// called again at any time.
void TResponses::showAnswer()
{
    const Row *row = focused();
    // Hidden up front so that no summary of an earlier answer remains beside a template.
    m_summary->hide();
    if (!row || row->url.isEmpty())
        return showTemplate("arc.html");
    if (Data().Site.IsDemo)
        return showTemplate("demorep.html");
    const std::optional<TAnswer> answer = LoadAnswer(Data().Site.Id, row->engine, row->url);
    // The summary is told even if the answer has no page to show, in which case it stands above
    // the template.
    if (answer)
        m_summary->tell(row->result ? Notice::Success : Notice::Error, plain(answer->Summary));
    if (!answer || answer->Html.size() < 5)
        return showTemplate("not.html");
    // The browser is made at the first answer. The focus may have moved by the time the engine
    // runs, so the callback starts showAnswer afresh instead of using this answer, and tests
    // m_browser again because several calls may have been waiting.
    if (!m_browser) {
        return zqie::BrowserView::whenEngineRuns(this, [this] {
            if (!m_browser) {
                m_answers->addWidget(m_browser = named("WB", new zqie::BrowserView));
                m_browser->setContextMenu(zqie::BrowserView::NoMenu);
                // The comma expression hands the address to OpenLink and then yields false, so the
                // view itself stays on the answer.
                m_browser->mayFollow = [](const QString &address) { return zqHtmlPreview::OpenLink(address), false; };
            }
            showAnswer();
        });
    }
    m_browser->showPage(answer->Html, answer->Address);
    m_answers->setCurrentWidget(m_browser);
}

// Runs only from the enabled button, so a row is focused. For an engine with five pages of which
// two failed it writes two results, in a single save.
void TResponses::markAsSubmitted()
{
    QList<TCliHistory::TResult> results;
    for (const QString &url : focusedUrls()) {
        if (!Data().History().ReadStatistic(focused()->engine, url).Result) // the others keep their date
            results += {focused()->engine, url, true, 1, "Manual OK"};
    }
    Data().History().SaveStatistic(results);
    m_session.Tell(HistoryChanged);
}

void TResponses::exclude()
{
    if (!focused())
        return;
    // Engine and addresses are copied before the question is asked: the message box runs an event
    // loop, in which a Rebuild can replace m_rows and move the focus.
    const QString engine = focused()->engine;
    const QStringList urls = focusedUrls();
    const QString question = focused()->url.isEmpty()
        ? tr("All records related to this search engine will also be removed from the submission report.\r\nDo you want to continue?")
        : tr("The selected record will also be removed from the submission report.\r\nDo you want to continue?");
    if (!Confirm(this, question, true))
        return;
    // The stored answers are removed along with the records that they belong to.
    Data().History().RemoveStatistic(engine, urls);
    for (const QString &url : urls)
        RemoveAnswer(Data().Site.Id, engine, url);
    m_session.Tell(HistoryChanged);
}

} // namespace

TResponsesPage *NewResponsesPage(TSession &session, std::function<void()> submit)
{
    return new TResponses(session, std::move(submit));
}

} // namespace Announcer
