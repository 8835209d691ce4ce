/*
 * Replaces a text in the chosen pages in a background job and, if wanted, has the user decide on
 * each match. start() builds the pattern, asks for consent and hands the files to ReplaceInPages
 * on a worker thread, which reaches the panel only through posted actions and the shared Run. In a
 * stepwise run the worker posts a step and blocks until answer() sets the event. Results gather in
 * Run under its mutex until report() takes them out on the main thread. At last end() shows the
 * rest, drops the Run and tells which pages have changed.
 */
#include "Headedit/FindReplace.h"
#include "platform/objects/Text.h"
#include "platform/threads/Sync.h"
#include "zqBase/BaseThread.h"
#include "zqSourceEdit/PlainText.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>
#include <QPointer>
#include <mutex>

namespace Headedit {

using namespace zqStSkinCtrls;
using zqSourceEdit::TextOf;

// Held by shared_ptr from both sides, so it outlives a panel that is destroyed while a page is
// still being written. `answer` and `after` need no lock: the panel writes them before it sets
// `answered`, and the job reads them only after its wait has returned.
struct TFindReplacePanel::Run
{
    // Read by the job without the mutex, after each wait and after each result, hence atomic.
    std::atomic<bool> stopped = false;
    platform::Event answered{platform::Event::Automatic};
    ReplaceAnswer answer = ReplaceAnswer::Cancel;
    QString after;

    std::mutex mutex;
    std::vector<ReplaceResult> results; // not shown yet
};

// As in a single line: what Tab finds there, typing replaces. Or the text to find, copied, would stay beside the new one.
// So does the first click into a copy that nobody has edited; the second one sets the cursor.
class Memo : public QPlainTextEdit
{
    void focusInEvent(QFocusEvent *event) override
    {
        QPlainTextEdit::focusInEvent(event);
        // The press that brings the focus comes before its release, so the flag tells
        // mouseReleaseEvent() that this very click entered the field.
        m_isClickedInto = event->reason() == Qt::MouseFocusReason;
        if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
            selectAll();
    }
    void mouseReleaseEvent(QMouseEvent *event) override
    {
        QPlainTextEdit::mouseReleaseEvent(event);
        // The exchange makes the flag last for one click. Text put in by setPlainText() leaves the
        // document unmodified, which is how an untouched copy is recognised. A selection dragged
        // with the mouse is kept.
        if (std::exchange(m_isClickedInto, false) && !document()->isModified() && !textCursor().hasSelection())
            selectAll();
    }

    bool m_isClickedInto = false;
};

static QPlainTextEdit *memo(const QString &hint)
{
    auto made = new Memo;
    // The hints quote HTML, which a tool tip would otherwise render as rich text.
    made->setToolTip(plain(hint));
    made->setTabChangesFocus(true);
    made->setFixedHeight(96);
    return made;
}

static QString aboutExpressions()
{
    return tr("Without \"Exact match\" the text is a regular expression: characters such as [ ] ( ) ? and * don't stand for themselves.");
}

TFindReplacePanel::TFindReplacePanel(core::JobGroup group, std::function<ReplacePages()> pages)
    : m_group(group), m_pages(std::move(pages)),
      m_find(named("edFindText",
          memo(tr("Enter the exact search string, e.g. <b>My Best Product</b> with a <i>discount</i>.")))),
      m_with(named("edReplaceText",
          memo(tr("Enter the exact HTML code with which you want to replace found matches,\n"
                  "e.g. <b>My Very Best Product</b> with a <i>whopping discount!</i>")))),
      m_exact(named("cbMatchWord", hinted(aboutExpressions(), new QCheckBox(tr("Exact match ( site <> sites )"))))),
      m_case(named("cbMatchCase", new QCheckBox(tr("Match case ( SITE <> site )")))),
      m_stepwise(named("btnStepByStepReplace", button(tr("Replace step-by-step"), [this] { start(true); }))),
      m_all(named("btnReplaceAllGlobal", mainButton(tr("Replace All"), [this] { start(false); }))),
      m_report(named("reReplaceTree", new zqStSkinTree::TTree))
{
    m_exact->setChecked(true); // "TL" stands in many a Turkish word
    m_report->setColumns({{.stretch = true}});
    m_report->setHeaderHidden(true);
    m_report->Sort(0);
    auto texts = row(
        {grow(field(tr("Find in selected page(s):"), m_find)), space(8), grow(field(tr("and replace it with:"), m_with))});
    auto sheet = zqStSkinCtrls::group(
        tr("Find && Replace"), {texts, row({m_exact, space(8), m_case, stretch, m_stepwise, m_all})});
    auto all = fill(column({sheet, makeSteps(), grow(zqStSkinCtrls::group(tr("Report"), grow(m_report)))}));
    setLayout(all);

    connect(m_find, &QPlainTextEdit::textChanged, this, [this] {
        const QString text = TextOf(m_find);
        // A text with a space is only searched for exactly: the box is checked and locked. Once
        // the space is gone it can be changed again, but stays checked.
        m_exact->setEnabled(!text.contains(' '));
        if (text.contains(' '))
            m_exact->setChecked(true);
        // The replacement follows the text to find until the user types one of his own, so a small
        // correction needs only a small edit.
        if (!m_withIsOwn)
            m_with->setPlainText(text);
        updateButtons();
    });
    // The focus tells typing from the copying above, which happens while the other field is being
    // edited. Once set, the flag stays for the life of the panel.
    connect(m_with, &QPlainTextEdit::textChanged, this, [this] { m_withIsOwn |= m_with->hasFocus(); });
    // This already calls m_pages, so the callback must work while the panel is still being
    // constructed.
    updateButtons();
}

// Doesn't wait for the job: Cancel marks the run as stopped and wakes a worker that waits for an
// answer. The widgets that answer() hides still exist here, as QWidget deletes its children after
// this body.
TFindReplacePanel::~TFindReplacePanel()
{
    if (m_run)
        answer(ReplaceAnswer::Cancel);
}

QWidget *TFindReplacePanel::makeSteps()
{
    m_before = named("reReplacingBefore", new QPlainTextEdit);
    m_before->setReadOnly(true);
    // Left editable: what the user changes here is passed on in place of the proposed text, see
    // answer().
    m_after = named("reReplacingAfter", new QPlainTextEdit);
    for (QPlainTextEdit *view : {m_before, m_after}) {
        view->setFixedHeight(120);
        view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // one that came with the text would wrap it anew, and move the match away
    }
    auto views = row(
        {grow(field(tr("Before replacement:"), m_before)), space(8), grow(field(tr("After replacement:"), m_after))});
    views->setContentsMargins(10, 12, 10, 12);
    m_views = panel(views);
    m_progress = new QLabel;
    const auto answerButton = [this](const char *name, const QString &text, ReplaceAnswer given) {
        return named(name, button(text, [this, given] { answer(given); }));
    };
    // The order counts: showStep() gives the focus to the first one. Cancel isn't in the list,
    // because it stays visible when these three are hidden.
    m_answers = {answerButton("btnReplace", tr("Replace"), ReplaceAnswer::Replace),
        answerButton("btnIgnore", tr("Ignore"), ReplaceAnswer::Ignore),
        answerButton("btnReplaceAll", tr("Replace All"), ReplaceAnswer::ReplaceAll)};
    auto cancel = named("btnCancelReplace", stopButton(tr("Cancel"), [this] { answer(ReplaceAnswer::Cancel); }));
    m_steps = zqStSkinCtrls::group({}, {m_views, row({m_progress, stretch, m_answers[0], m_answers[1], m_answers[2], cancel})});
    m_steps->hide();
    return m_steps;
}

// Asks m_pages anew each time. The text to find can be entered as soon as there are pages and no
// run; the replacement and both buttons also need a text to find.
void TFindReplacePanel::updateButtons()
{
    const bool hasPages = !m_pages().files.isEmpty(), canStart = !m_run && hasPages && !m_find->document()->isEmpty();
    m_find->setReadOnly(m_run || !hasPages);
    m_with->setReadOnly(!canStart);
    m_stepwise->setEnabled(canStart);
    m_all->setEnabled(canStart);
}

void TFindReplacePanel::clearReport()
{
    m_report->Clear();
}

// All that can fail or be declined comes before the Run is made, so an early return leaves the
// buttons and the last report as they were.
void TFindReplacePanel::start(bool stepwise)
{
    const ReplacePages pages = m_pages();
    ReplaceTask task{{}, TextOf(m_with), pages.keepsLocked, pages.project};
    try {
        task.find = FindPattern(TextOf(m_find), (m_exact->isChecked() ? ExactMatch : 0) | (m_case->isChecked() ? MatchCase : 0));
    } catch (const Exception &error) {
        tellWrong(m_find, error.text());
        return;
    }
    // A "12" followed by line breaks becomes "12". A replacement of nothing but line breaks stays,
    // since no other sign stands before them.
    static const QRegularExpression copiedEnd("(?<=\\S)\\n+$"); // of a table's cell: in a script it would end the new number's string
    if (m_exact->isChecked())
        task.with.remove(copiedEnd);
    static const QRegularExpression special(R"([\\^$|?*+(\[{])"); // "[year]" would replace each of the four letters
    const bool isExpression = !m_exact->isChecked() && TextOf(m_find).contains(special);
    // Three cases: a regular expression gets the note on its special characters, a text that
    // counts as code gets none, and any other is told that only visible text changes, with a word
    // on longer words if "Exact match" is off.
    const QString warning = isExpression ? aboutExpressions() + "\n\n" : IsCode(TextOf(m_find)) ? QString()
        : tr("Only what visitors read is changed. To change code or addresses, enter the text with its signs, as \"color:red\" or \"/shop/\".")
            + "\n\n" + (m_exact->isChecked() ? QString() : tr("Without \"Exact match\" it is replaced within longer words, too.") + "\n\n");
    // nameOf() cuts this off, so it has to be set before the names are listed.
    m_root = pages.root;
    QStringList names;
    std::ranges::transform(pages.files, std::back_inserter(names), [this](const QString &file) { return nameOf(file); });
    // A stepwise run needs no consent here, because each match is asked about.
    if (!stepwise && !zqdlgs::MayLose(this, window()->windowTitle(), warning
            + tr("This operation cannot be undone.\nAre you sure you want to replace all matches?"), names))
        return;

    const auto run = std::make_shared<Run>();
    const QPointer<TFindReplacePanel> panel(this);
    const auto post = [panel](auto action) { // on the main thread, if the panel still is there
        zqBase::TBaseThread::AsyncPost([panel, action] {
            if (panel)
                action(*panel);
        });
    };
    m_run = run;
    m_asks = stepwise;
    // Captures copies and the Run but not `this`, as the panel may be gone while the job goes on.
    const auto work = [=, files = pages.files](zqBase::TBaseThread &thread) {
        const auto ask = [&](ReplaceStep &step) {
            post([step](TFindReplacePanel &shown) { shown.showStep(step); });
            // The order gives the result its meaning: 1 is the thread's own request to stop, 0 an
            // answer. A user's cancel comes as an answer too, and is told by `stopped`.
            platform::Waitable *const waits[] = {&run->answered, &thread.BrakeEvent};
            if (platform::waitFor(waits, {}, platform::Serve::Nothing) == 1 || run->stopped)
                return ReplaceAnswer::Cancel;
            // The step is a reference, and this is how the user's own wording gets back to
            // ReplaceInPages.
            step.after = run->after;
            return run->answer;
        };
        ReplaceInPages(files, task, stepwise ? ReplaceQuestion(ask) : ReplaceQuestion(), [&](const ReplaceResult &result) {
            const std::lock_guard lock(run->mutex);
            run->results.push_back(result);
            // Only the first result in an empty list posts a report, and report() takes the whole
            // list. Three pages finished before it runs make one post and three entries, so a fast
            // job doesn't flood the main thread.
            if (run->results.size() == 1)
                post([](TFindReplacePanel &shown) { shown.report(); });
            return !run->stopped && !thread.GetStopped();
        });
        return true;
    };
    core::runJob(m_group, work, [panel](const std::optional<bool> &) {
        if (panel)
            panel->end();
    });
    // The job may already be running, but what it posts is run by the main thread, which is still
    // busy here.
    m_count = int(pages.files.size());
    m_done = 0;
    m_changed.clear();
    m_report->Clear();
    m_views->hide();
    for (QPushButton *each : m_answers)
        each->hide();
    m_progress->clear();
    m_steps->show();
    updateButtons();
    Q_EMIT started();
}

// With the root "C:/site", "C:/site/a/b.htm" becomes "a/b.htm". The added slash keeps a file in
// "C:/site2" from being cut.
QString TFindReplacePanel::nameOf(const QString &fileName) const
{
    return fileName.startsWith(m_root + '/') ? fileName.mid(m_root.size() + 1) : fileName;
}

static void mark(QPlainTextEdit *edit, const QString &text, int place, int length)
{
    edit->setCurrentCharFormat({}); // else it is that of the last match
    edit->setPlainText(text);
    QTextCursor cursor(edit->document());
    cursor.setPosition(place);
    cursor.setPosition(place + length, QTextCursor::KeepAnchor);
    QTextCharFormat format;
    format.setFontWeight(QFont::Bold);
    format.setForeground(edit->palette().link());
    cursor.mergeCharFormat(format);
    cursor.clearSelection();
    edit->setTextCursor(cursor);
    // Formatting counts as a modification, too. With the flag cleared, answer() can tell whether
    // the user has edited the text.
    edit->document()->setModified(false);
}

void TFindReplacePanel::showStep(const ReplaceStep &step)
{
    m_step = step;
    m_views->show();
    for (QPushButton *each : m_answers)
        each->show();
    m_progress->setText(nameOf(step.fileName));
    mark(m_before, step.before, step.place, step.length);
    // The same place serves both views, as they differ only from the match on; the marked length
    // is that of the replacement.
    mark(m_after, step.after, step.place, step.newLength);
    passFocus(m_answers[0]); // in another tool the next key would replace
}

// Taking the step out of m_step gives each match one answer. Cancel is accepted without a step,
// because it also ends a run that doesn't ask.
void TFindReplacePanel::answer(ReplaceAnswer answer)
{
    const auto step = std::exchange(m_step, {});
    if (answer == ReplaceAnswer::Cancel) {
        m_run->stopped = true;
    } else if (step) {
        m_run->answer = answer;
        // Only an edited view is read back; otherwise the proposal is passed on as it came.
        m_run->after = m_after->document()->isModified() ? TextOf(m_after) : step->after;
    } else { // a second click: the next match isn't shown yet
        return;
    }
    m_run->answered.set();
    if (answer == ReplaceAnswer::ReplaceAll || answer == ReplaceAnswer::Cancel) {
        // From now on replacesAll() is true, and with the views hidden report() shows the count of
        // pages.
        m_asks = false;
        m_views->hide();
        for (QPushButton *each : m_answers)
            each->hide();
    }
}

void TFindReplacePanel::report()
{
    std::vector<ReplaceResult> results;
    {
        // The lock is held just for the swap, so the worker doesn't wait while the tree is filled.
        const std::lock_guard lock(m_run->mutex);
        results.swap(m_run->results);
    }
    const zqStSkinTree::TTree::TUpdate update(*m_report);
    for (const ReplaceResult &result : results) {
        QString counts = tr("Found: %1, Replaced: %2").arg(result.found).arg(result.replaced);
        if (result.found != result.replaced)
            counts += tr(", Not replaced: %1").arg(result.found - result.replaced);
        zqStSkinTree::TNode *page = m_report->add({nameOf(result.fileName)});
        page->add({counts});
        page->setOpen(true);
        if (result.replaced)
            m_changed += result.fileName;
    }
    m_done += int(results.size());
    // While a match is shown, the label holds the name of its page.
    if (!m_views->isVisible())
        m_progress->setText(tr("%1 of %2 pages").arg(m_done).arg(m_count));
}

// The order matters: report() needs the Run for the last results, and updateButtons() allows a new
// start only once it is gone.
void TFindReplacePanel::end()
{
    report();
    m_run.reset();
    m_steps->hide();
    updateButtons();
    Q_EMIT finished(m_changed);
}

} // namespace Headedit

#include "moc_FindReplace.cpp"
