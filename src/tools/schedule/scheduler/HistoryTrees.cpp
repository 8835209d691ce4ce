/*
 * Fills the two lists of the history from the database: the sessions that pass a filter, and the
 * messages of one session. In both trees a row's data is an index into a vector beside it, so rows
 * and vector must change together. Sessions are read at once and replaced as a whole. Messages are
 * only appended, after the last known id: showSession() reads the first portion directly, and a
 * timer and a worker thread fetch the rest, handing each portion back to the window's thread.
 */
#include "scheduler/HistoryTrees.h"
#include "Timetabstub/Schedulerutils.h"
#include "core/Coreinst.h"
#include "scheduler/SchedulerIcons.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTextDocumentFragment>

namespace scheduler {

using Timetabstub::TimeStamp;
using zqStSkinTree::TCell, zqStSkinTree::TNode;

namespace {

// The value is one number that grows with time: day 2 at 1000 ms gives 172801000. The LL keeps the
// product in 64 bits, as 32 would overflow from day 25. A null stamp has an empty value.
TCell timeCell(const TimeStamp &stamp)
{
    return {.text = TimeStampToStr(stamp), .value = stamp.isNull() ? QVariant() : stamp.day() * 86400000LL + stamp.milliseconds()};
}

// Text without '<' or '&' can hold neither tags nor entities, so it skips the costly HTML parser
// and stays as it is, untrimmed.
QString plainText(const QString &html)
{
    return html.contains('<') || html.contains('&') ? QTextDocumentFragment::fromHtml(html).toPlainText().trimmed() : html;
}

// A column whose texts take as many lines as they need.
class WrappedText : public QStyledItemDelegate
{
public:
    explicit WrappedText(QTreeView *tree) : QStyledItemDelegate(tree), m_tree(tree) {}

    // Font, flags and margins must match those of sizeHint(), or the text won't fit the height
    // measured for it.
    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        m_tree->style()->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, m_tree);
        painter->setFont(look().Font);
        painter->setPen(look().Text);
        painter->drawText(option.rect - Margins, Flags, index.data().toString());
    }

    // The column's present width decides where lines break: 300 pixels leave 284 for text after
    // margins of 8 on each side. The height of 100 is no limit, since boundingRect() grows beyond
    // it; the margins are added back at the end.
    QSize sizeHint(const QStyleOptionViewItem &, const QModelIndex &index) const override
    {
        const QRect room = QRect(0, 0, m_tree->columnWidth(index.column()), 100) - Margins;
        return QFontMetrics(look().Font).boundingRect(room, Flags, index.data().toString()).size().grownBy(Margins);
    }

private:
    static constexpr QMargins Margins{8, 3, 8, 3};
    static constexpr int Flags = Qt::TextWordWrap;
    static const zqStSkins::TSliceStateStyle &look() { return zqStSkins::getStyle("row")->Normal; }

    QTreeView *m_tree;
};

} // namespace

SessionsTree::SessionsTree()
{
    // Turns a function from a Session to a cell into the callback that a column expects, looking
    // the session up by the row's index.
    const auto from = [this](auto fill) { return [this, fill](const TNode &row, TCell &cell) { cell = fill(m_sessions[size_t(row.data)]); }; };
    setColumns({
        {.width = 32, .fill = from([](const Session &run) {
             // The exit code is the index of the text, so 0 is "Running" and 3 "With errors".
             // value() gives an empty tooltip for a code outside the list.
             const QStringList results{tr("Running"), tr("Successful"), tr("With additional info"), tr("With errors"), tr("Failed or cancelled")};
             return TCell{.text = " ", .value = run.exitCode, .pictures = {resultPicture(run.exitCode)}, .toolTip = results.value(run.exitCode)};
         }), .id = "Result"},
        {.caption = tr("Start time"), .fill = from([](const Session &run) { return timeCell(run.start); })},
        {.caption = tr("End time"), .fill = from([](const Session &run) { return run.exitCode ? timeCell(run.end) : TCell{.text = tr("(running)")}; })},
        {.caption = tr("Project"), .width = 240, .fill = from([this](const Session &run) {
             return m_projects.contains(run.project) ? TCell{.text = m_projects[run.project]} : TCell{.text = tr("(deleted)"), .style = "gray_text"};
         })},
        {.caption = tr("Tool"), .width = 110, .fill = from([this](const Session &run) { return TCell{.text = m_tools.value(run.plugin, run.plugin)}; })},
        {.caption = tr("Description"), .stretch = true, .fill = from([](const Session &run) { return TCell{.text = run.description}; })},
        {.caption = tr("Reporting"), .width = 180, .fill = from([](const Session &run) {
             // Each picture tests one bit of sendResult, while the tooltip below uses the whole
             // number as its index: 3 reads "Mailed and published".
             const auto mark = [&](int bit, const char *name) { return picture(run.sendResult & bit ? name : "TASK_DONE_UNKNOWN"); };
             return TCell{.text = run.clients.isEmpty() ? " " : run.clients, .value = run.sendResult,
                          .pictures = {mark(Timetabstub::Mailed, "MAIL"), mark(Timetabstub::Published, "PUBLISH")},
                          .toolTip = QStringList{{}, tr("Published"), tr("Mailed"), tr("Mailed and published")}.value(run.sendResult)};
         })},
    });
    setRootIsDecorated(false);
    setAccessibleName(tr("Sessions"));
    const auto plugins = core::PluginManager();
    // Maps a plugin's name to its caption. A session whose plugin isn't found here shows the
    // recorded name instead.
    for (int i = 0; i < plugins->Count(); ++i)
        m_tools[plugins->ByIndex(i)->Info().name] = plugins->ByIndex(i)->Info().shortCaption;
}

void SessionsTree::list(const SessionFilter &filter)
{
    const int focused = focusedSession(), scrolled = verticalScrollBar()->value();
    // Read before anything is cleared, so the old rows and their sessions stay intact if reading
    // throws.
    std::vector<Session> sessions = readSessions(filter);
    m_projects = zqVaxoCtrls::ProjectCaptions();
    const QSignalBlocker quiet(this); // the focus leaves the session only for a moment
    // The rows go before m_sessions is replaced, because their indexes refer to the old vector.
    Clear();
    m_sessions = std::move(sessions);
    addRows(int(m_sessions.size()));
    if (focusSession(focused))
        verticalScrollBar()->setValue(scrolled);
    else if (!m_sessions.empty())
        SetNodeFocused(Root()->shown().front());
}

int SessionsTree::focusedSession() const
{
    const TNode *row = GetNodeFocused();
    return row ? m_sessions[size_t(row->data)].id : 0;
}

// Searches by id, since a session's index shifts when newer ones are listed above it.
bool SessionsTree::focusSession(int session)
{
    const auto rows = Root()->shown();
    const auto found = std::ranges::find(rows, session, [this](const TNode *row) { return m_sessions[size_t(row->data)].id; });
    if (found != rows.end())
        SetNodeFocused(*found);
    return found != rows.end();
}

DetailsTree::DetailsTree()
{
    setColumns({
        {.caption = tr("Date and time"), .width = 180, .fill = [this](const TNode &row, TCell &cell) {
             const SessionMessage &message = m_messages[size_t(row.data)];
             cell = timeCell(message.time);
             cell.pictures = {levelPicture(message.level)};
         }},
        {.caption = tr("Details message"), .stretch = true,
         .fill = [this](const TNode &row, TCell &cell) { cell.text = plainText(m_messages[size_t(row.data)].html); }},
    });
    setRootIsDecorated(false);
    setRowAutoHeight(true);
    setVerticalScrollMode(ScrollPerItem); // then only rows on the screen are measured
    setItemDelegateForColumn(1, new WrappedText(this));
    setEmptyText(tr("This session has no messages."));
    m_reading.setSingleShot(true);
    connect(&m_reading, &QTimer::timeout, this, &DetailsTree::readPortion);
    // One thread at most, because the reads share m_transaction.
    m_reader.setMaxThreadCount(1);
}

void DetailsTree::showSession(int session)
{
    if (std::exchange(m_session, session) != session) {
        Clear();
        m_messages.clear();
    }
    // The worker may be using m_transaction, so this waits until it is done. Its result can still
    // be queued by then; readPortion() checks it on arrival. For the same session the rows stay
    // and just newer messages are added.
    m_reader.waitForDone();
    append(readMessages(m_transaction, m_session, lastId(), Portion));
}

void DetailsTree::readNew()
{
    if (!m_reading.isActive())
        m_reading.start(100);
}

// On a worker: the pages that it needs are locked while the engine writes them to the disk.
void DetailsTree::readPortion()
{
    m_reader.clear();
    // The session and last id are copied here, on the window's thread, so the worker never touches
    // m_messages.
    m_reader.start([this, session = m_session, after = lastId()] {
        try {
            // The capture "more" is evaluated on the worker, so the reading happens there and the
            // body alone runs on the window's thread.
            QMetaObject::invokeMethod(this, [=, this, more = readMessages(m_transaction, session, after, Portion)] {
                // A portion that no longer fits is dropped. If it was read after id 250 and
                // showSession() has since added messages up to 300, appending it would repeat
                // rows, so reading starts again after 300.
                session == m_session && after == lastId() ? append(more) : readNew();
            }, Qt::QueuedConnection);
        } catch (...) {
            // An exception must not leave the worker's function, so it is carried over and thrown
            // on the window's thread.
            QMetaObject::invokeMethod(this, [error = std::current_exception()] { std::rethrow_exception(error); }, Qt::QueuedConnection);
        }
    });
}

void DetailsTree::append(const std::vector<SessionMessage> &more)
{
    // A full portion means that there may be more. With exact portions, 600 messages arrive as
    // 250, 250 and 100, and the short one ends the chain. The test is >= because readMessages()
    // may return more than it was asked for.
    if (more.size() >= Portion)
        m_reading.start(0);
    const TUpdate update(*this);
    for (const SessionMessage &message : more) {
        m_messages.push_back(message);
        add({}, qintptr(m_messages.size()) - 1);
    }
}

} // namespace scheduler
