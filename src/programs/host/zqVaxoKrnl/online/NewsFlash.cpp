/*
 * Shows the NEWS table in a modal window, with the list above and the chosen message below. The
 * list is loaded once without the bodies; a body is read from the database when its message
 * becomes current, previewed, printed or saved. A change of the current row leads to showCurrent,
 * which shows the message and starts a timer that marks it as read. Marking and deleting write to
 * the database first and adjust the list afterwards, and updateCommands then brings the buttons
 * and actions in line.
 */
#include "zqVaxoKrnl/online/NewsFlash.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/window/HostMessages.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include <QFileDialog>
#include <QHeaderView>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTimer>
#include <QTreeWidget>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {

using platform::Query, platform::Registry, platform::Transaction;

namespace {

// A row of the list, standing for one row of NEWS. The constructor relies on the column order of
// the query in load: ID, POST_DATE, SUBJECT, WASREAD.
class Message : public QTreeWidgetItem
{
public:
    enum Column { Date, Subject };
    explicit Message(const Query &row) : id(row.integer(0))
    {
        // The database gives the time without a zone, so its digits are taken as UTC before they
        // are converted: 18:30 is shown as 19:30 where local time is one hour ahead.
        const QDateTime stored = row.dateTime(1);
        setText(Date, QLocale().toString(QDateTime(stored.date(), stored.time(), Qt::UTC).toLocalTime(), QLocale::ShortFormat));
        setText(Subject, row.text(2));
        showAsRead(row.boolean(3));
    }
    bool wasRead() const { return m_read; }
    // Changes the flag and the font only; the database is written by change, which markRead calls
    // beforehand.
    void showAsRead(bool read)
    {
        m_read = read;
        QFont letters;
        letters.setWeight(read ? QFont::Normal : QFont::DemiBold);
        for (const int column : {Date, Subject})
            setFont(column, letters);
    }
    // Read anew at each call, so the list need not hold the texts. Empty if the row no longer
    // exists.
    QByteArray body() const
    {
        Transaction transaction(ProjectsDatabase(), Transaction::Read);
        Query query(transaction, "SELECT BODY FROM NEWS WHERE ID = :ID");
        return query.bind(0, id).next() ? query.bytes(0) : QByteArray();
    }
    QByteArray asFile() const { return "\xEF\xBB\xBF" + body(); } // with the mark of UTF-8, which the page may not declare

    const int id;

private:
    bool m_read = false;
};

// Runs the statement once per message inside one transaction. It must have the ID as its only
// parameter, which is bound by position 0; an empty list changes nothing.
void change(const char *sql, const QList<Message *> &messages)
{
    Transaction transaction(ProjectsDatabase());
    Query query(transaction, sql);
    for (const Message *message : messages)
        query.bind(0, message->id).execute();
    transaction.commit();
}

class TfrmNewsFlash : public zqdlgs::TdlgSimple1
{
public:
    TfrmNewsFlash();
    void done(int result) override;

private:
    static QString key() { return UiKey() + "\\TfrmNewsFlash"; }
    // The cast relies on load, which puts nothing but Message items into the list. Null when the
    // list has no current row.
    Message *current() const { return static_cast<Message *>(m_list->currentItem()); }
    QList<Message *> selected() const;
    QAction *command(const char *name, const QString &text, const QString &picture, std::function<bool()> enabled, Action action);
    QLayout *commands();
    void load();
    void showCurrent();
    void updateCommands();
    void markRead(const QList<Message *> &messages);
    void deleteSelected();
    void withFile(void (*use)(const QString &file));
    void saveAs();

    QTreeWidget *m_list = named("Grid", new QTreeWidget);
    zqHtmlPreview::HtmlView *m_view = named("WB", new zqHtmlPreview::HtmlView(OpenHostLink));
    QCheckBox *m_gotoLast = named("cbGotoLastNews", new QCheckBox(tr("Show the last read news on &opening")));
    QTimer *m_reading = named("Timer", new QTimer(this));
    QWidget *m_listPane;
    // Each action with the condition under which it is enabled; updateCommands evaluates them all.
    QList<std::pair<QAction *, std::function<bool()>>> m_commands;
};

TfrmNewsFlash::TfrmNewsFlash()
    : TdlgSimple1(tr("News Flash"), tr("News from the world of Sorvane, alerts and updates."), 20105, QDialogButtonBox::Close)
{
    m_list->setHeaderLabels({tr("Date/Time"), tr("Subject")});
    m_list->setRootIsDecorated(false);
    m_list->setUniformRowHeights(true);
    m_list->setAllColumnsShowFocus(true);
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    zqStSkinCtrls::copiesSelected(m_list);
    m_list->setColumnWidth(Message::Date, 170);
    m_reading->setSingleShot(true);
    m_reading->setInterval(2000);
    // The message current after two seconds is the one the timer was started for, because
    // showCurrent restarts or stops it whenever the current row changes.
    m_reading->callOnTimeout([this] { markRead({current()}); });

    const auto push = [](const char *name, const QString &text, Action action) {
        QPushButton *made = named(name, zqStSkinCtrls::button(text, std::move(action)));
        // Otherwise Enter could press one of these buttons, as a dialog makes its push buttons
        // automatic defaults.
        made->setAutoDefault(false);
        return made;
    };
    m_listPane = panel(fill(column({grow(m_list), row({push("btnSelectAll", tr("Select &All"), [this] { m_list->selectAll(); }),
                                                       push("btnDeselectAll", tr("&Deselect All"), [this] { m_list->clearSelection(); }),
                                                       push("btnRead", tr("&Mark as read"), [this] { markRead(selected()); }), stretch, m_gotoLast})})));
    QSplitter *panes = named("Splitter", split(Qt::Vertical, {grow(m_listPane, 2), grow(m_view, 3)}));
    setContent(column({commands(), grow(panes)}));
    setMinimumSize(510, 374);
    resize(800, 600);
    panes->setSizes({190, 260});
    zqUtils::storePlacement(this, "Core\\UI\\TfrmNewsFlash", {"cbGotoLastNews.checked", "Grid", "Splitter"});
    // Follows storePlacement, which is given the check box by name, because load asks that box
    // whether to return to the last message. The signals are connected only afterwards, so filling
    // the list does not show message after message; showCurrent is called once instead.
    load();
    connect(m_list, &QTreeWidget::currentItemChanged, this, &TfrmNewsFlash::showCurrent);
    connect(m_list, &QTreeWidget::itemSelectionChanged, this, &TfrmNewsFlash::updateCommands);
    showCurrent();
    m_list->setFocus();
}

QAction *TfrmNewsFlash::command(const char *name, const QString &text, const QString &picture, std::function<bool()> enabled, Action action)
{
    auto *made = named(name, new QAction(zqStSkins::icon(picture), text, this));
    connect(made, &QAction::triggered, this, std::move(action));
    m_commands.append({made, std::move(enabled)});
    return made;
}

QLayout *TfrmNewsFlash::commands()
{
    const auto any = [this] { return current() != nullptr; };
    // Null beyond either end, which disables the command: with three messages and row 2 current, a
    // step of 1 asks for row 3, and there is none.
    const auto neighbour = [this](int step) { return m_list->topLevelItem(m_list->currentIndex().row() + step); };
    const auto go = [=, this](const char *name, const QString &text, const char *picture, int step) {
        return command(name, text, picture, [=] { return neighbour(step) != nullptr; }, [=, this] { m_list->setCurrentItem(neighbour(step)); });
    };
    const QList<QAction *> ofMessage{
        command("acDeleteRecord", tr("Delete"), "main/edit/delete", [this] { return !selected().isEmpty(); }, [this] { deleteSelected(); }),
        command("acSaveAs", tr("Save As..."), "main/edit/save", any, [this] { saveAs(); }),
        command("acPreview", tr("Preview"), "main/edit/preview", any, [this] { withFile(zqHtmlPreview::HtmlPreview); }),
        command("acPrint", tr("Print"), "main/edit/print", any, [this] { withFile(zqHtmlPreview::HtmlPrint); }),
    };
    // The shortcuts are given by position in the list above, so they must be adapted when its
    // order changes.
    ofMessage[0]->setShortcut(QKeySequence::Delete);
    ofMessage[1]->setShortcut(QKeySequence::Save);
    ofMessage[3]->setShortcut(QKeySequence::Print);
    // The same actions serve as the context menu of both panes, and below as tool buttons, so one
    // enabled state applies everywhere.
    for (QWidget *pane : {static_cast<QWidget *>(m_list), static_cast<QWidget *>(m_view)}) {
        pane->addActions(ofMessage);
        pane->setContextMenuPolicy(Qt::ActionsContextMenu);
    }
    QList<LayoutItem> buttons;
    for (QAction *action : QList{go("acPrior", tr("Previous"), "main/navigate/previos", -1), go("acNext", tr("Next"), "main/navigate/next", 1)} + ofMessage) {
        QToolButton *made = toolButton({}, {});
        made->setDefaultAction(action);
        buttons += made;
    }
    return row(buttons << stretch);
}

void TfrmNewsFlash::load()
{
    const int last = m_gotoLast->isChecked() ? Registry::value(key(), "ID", -1).toInt() : -1;
    Transaction transaction(ProjectsDatabase(), Transaction::Read);
    for (Query news(transaction, "SELECT ID, POST_DATE, SUBJECT, WASREAD FROM NEWS ORDER BY POST_DATE DESC, ID DESC"); news.next();) {
        auto *message = new Message(news);
        m_list->addTopLevelItem(message);
        // The first row, the newest, becomes current at once and gives way if the remembered one
        // turns up. With IDs 9, 7, 4 and 7 remembered, 9 is chosen first and then 7; if 7 was
        // deleted, 9 stays.
        if (!current() || message->id == last)
            m_list->setCurrentItem(message);
    }
}

// Closing by button, Escape or window frame ends here. The timer is stopped so that nothing is
// marked after this, and -1 is remembered when the list is empty.
void TfrmNewsFlash::done(int result)
{
    m_reading->stop();
    platform::remember(key(), "ID", current() ? current()->id : -1);
    QDialog::done(result);
}

QList<Message *> TfrmNewsFlash::selected() const
{
    QList<Message *> found;
    for (QTreeWidgetItem *item : m_list->selectedItems())
        found += static_cast<Message *>(item);
    return found;
}

void TfrmNewsFlash::showCurrent()
{
    const Message *message = current();
    m_listPane->setVisible(m_list->topLevelItemCount() > 0);
    // The message is shown as a page of the service's: it reaches no file here, and nothing is fetched for it.
    m_view->setHtml(message ? QString::fromUtf8(message->body()) : "<p align=center style='margin-top: 80px'>" + tr("&nbsp;No new messages") + "</p>",
                    platform::serverUrl(zqVaxoUtils::GetHost()) + u'/');
    // Starting a running timer begins its two seconds again, so leafing quickly through the list
    // marks nothing.
    message && !message->wasRead() ? m_reading->start() : m_reading->stop();
    updateCommands();
}

void TfrmNewsFlash::updateCommands()
{
    for (const auto &[action, enabled] : std::as_const(m_commands))
        action->setEnabled(enabled());
    const QList<Message *> chosen = selected();
    findChild<QWidget *>("btnDeselectAll")->setEnabled(!chosen.isEmpty());
    // all_of is true for an empty selection, so the button is disabled both with nothing selected
    // and when everything selected has been read.
    findChild<QWidget *>("btnRead")->setEnabled(!std::all_of(chosen.begin(), chosen.end(), std::mem_fn(&Message::wasRead)));
}

void TfrmNewsFlash::markRead(const QList<Message *> &messages)
{
    change("UPDATE NEWS SET WASREAD = 1 WHERE ID = :ID", messages);
    for (Message *message : messages)
        message->showAsRead(true);
    updateCommands();
}

void TfrmNewsFlash::deleteSelected()
{
    if (QMessageBox::question(this, tr("Confirmation"), tr("Do you want to delete this news?"), QMessageBox::Ok | QMessageBox::Cancel,
                              QMessageBox::Cancel) != QMessageBox::Ok)
        return;
    const QList<Message *> gone = selected();
    // Needs the IDs of the items, so it must run before they are destroyed.
    change("DELETE FROM NEWS WHERE ID = :ID", gone);
    {
        // Destroying items moves the current row, and each move would load and show another
        // message. With the signals blocked, showCurrent has to be called by hand at the end.
        const QSignalBlocker quiet(m_list);
        qDeleteAll(gone);
        // Keeps the row that the tree has moved to, or else takes the first; with an empty list
        // this is null, and showCurrent shows its notice.
        m_list->setCurrentItem(current() ? current() : m_list->topLevelItem(0));
    }
    showCurrent();
}

// The folder and the file vanish when this returns, so use must have finished with the file by
// then. A current message is required, which the condition of the commands ensures.
void TfrmNewsFlash::withFile(void (*use)(const QString &))
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("news.htm");
    platform::writeFile(file, current()->asFile());
    use(file);
}

void TfrmNewsFlash::saveAs()
{
    // A slash would be taken for a folder: "A/B news" is proposed as "A-B news.htm". The subject
    // is cut to 80 characters.
    const QString name = current()->text(Message::Subject).replace(u'/', u'-').left(80) + ".htm";
    const QString file = QFileDialog::getSaveFileName(this, tr("Save As"), QDir::home().filePath(name), tr("Web pages (*.htm *.html)"));
    if (!file.isEmpty())
        platform::writeFile(file, current()->asFile());
}

} // namespace

void ShowNewsFlash()
{
    TfrmNewsFlash().exec();
}

} // namespace zqVaxoKrnl
