/*
 * Lets the user browse the folders of an FTP server and returns the connection options with the
 * chosen folder in them. The current item of the folder tree is the one state that the rest
 * follows: the combo box, the list and the level-up button all go through select(), and the change
 * of selection then brings a queued showFolder(), which asks the server and refills the list and
 * the combo box. Tree items are found by path in m_nodes, which must be emptied together with the
 * tree. Both dialogs work on a copy of the options, which counts only when the dialog is accepted.
 */
#include "radovoz/window/FTPdirSelect.h"
#include "platform/network/Ftp.h"
#include "radovoz/scan/OrphanSearch.h"
#include "zqDialogUtils/Validator.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkins/Pictures.h"
#include "zqctrls/uSTComboEdits.h"
#include "zqdlgs/Dialogs.h"
#include <QAction>
#include <QListWidget>
#include <QMessageBox>
#include <QShortcut>
#include <QTreeWidget>

namespace radovoz {
namespace {

using namespace zqStSkinCtrls;

// Items of the tree, the list and the combo box carry their full path as bytes under this role.
// Code must use that and not the visible text, which for a link also holds its target.
constexpr int HelpContext = 5011, PathRole = Qt::UserRole;

// Edits its own copy of the options. The caller takes over edited only after Accepted, so a
// cancelled dialog changes nothing.
class TfrmFTPoptions : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmFTPoptions(const TRadovozFtpOptions &options)
        : TdlgSimple3(tr("FTP connection settings"), tr("The connection is not encrypted."), HelpContext), edited(options)
    {
        const auto port = named("edPort", editor(edited.Host_Port, QStringLiteral("21")));
        // The highest port, 65535, has five digits.
        port->setMaxLength(5);
        const auto password = named("edPass", editor(edited.Pass));
        password->setEchoMode(QLineEdit::Password);
        zqctrls::editButton(password, "ftp/show-password", tr("Show password"), [password] {
            password->setEchoMode(password->echoMode() == QLineEdit::Normal ? QLineEdit::Password : QLineEdit::Normal);
        });
        const auto host = named("edHost", editor(edited.Host_Name));
        // A port typed along with the server name is moved to the port field.
        zqDialogUtils::splitPort(host, [port](const QString &typed) { port->setText(typed); });
        setContent(form({{tr("Server"), host},
                         {tr("Port"), row({port, named("cbxPASV", editor(edited.PassiveMode, tr("PASV")))})},
                         {tr("User name"), named("edUser", editor(edited.User_Name))},
                         {tr("Password"), password},
                         {tr("Initial directory"), named("edInitDir", editor(edited.FTPStartDir))}}));
    }

    TRadovozFtpOptions edited;
};

class TfrmFTPdir : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmFTPdir(const TRadovozFtpOptions &options)
        : TdlgSimple3(tr("Select initial directory"), tr("Choose the folder that holds the files of the site."), HelpContext), edited(options)
    {
        DirTree->setHeaderHidden(true);
        DirTree->setMinimumWidth(180);
        // The text comes from the server, and without this, markup in it would be rendered.
        StatusLabel->setTextFormat(Qt::PlainText);
        // With its width ignored, a long reply can't force the dialog to grow.
        StatusLabel->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
        m_client.onLine = [this](const QString &line) { StatusLabel->setText(line); };
        const auto cbxDebug = named("cbxDebug", new QCheckBox(tr("Show server response")));
        cbxDebug->setChecked(true);
        connect(cbxDebug, &QCheckBox::toggled, StatusLabel, &QWidget::setVisible);

        // Queued: a listing serves messages, and must not do so in the middle of a view's own work.
        connect(DirTree, &QTreeWidget::itemSelectionChanged, this, [this] { showFolder(); }, Qt::QueuedConnection);
        // Unlike currentIndexChanged, activated comes only from the user's choice, so refilling
        // the box in showFolder() does not select another folder.
        connect(cbDir, &QComboBox::activated, this, [this] { select(cbDir->currentData().toByteArray()); });
        connect(DirView, &QListWidget::itemDoubleClicked, this, &TfrmFTPdir::enter);
        // Left to the dialog, Enter on a folder would choose the one that holds it.
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter}) {
            // Works only while the list has the focus. On a folder, or on "..", Enter opens it; on
            // a file, or with no item, it accepts the dialog.
            new QShortcut(key, DirView, [this] {
                if (!enter(DirView->currentItem()))
                    accept();
            }, Qt::WidgetShortcut);
        }
        btnLevelUp = named("btnLevelUp", toolButton("ftp/level-up", tr("Up one level"), [this] { select(parentOf(chosen())); }));
        const auto btnCfg = named("btnCfg", zqStSkinCtrls::button(tr("Connection"), [this] {
            // The new settings stay in edited, so they are returned with the folder if the main
            // dialog is accepted later.
            if (TfrmFTPoptions dialog(edited); dialog.exec() == Accepted) {
                edited = dialog.edited;
                connectToServer();
            }
        }));
        const auto btnRefresh = named("TBXButton1", zqStSkinCtrls::button(tr("Refresh"), [this] { connectToServer(); }));
        // The controls that could start another request or accept the dialog in the middle of one.
        // Filled only now, because the buttons have to exist first.
        m_waiting = {DirTree, DirView, cbDir, btnLevelUp, btnCfg, btnRefresh, button(QDialogButtonBox::Ok)};
        setContent(column({row({tr("Directory"), grow(cbDir), btnLevelUp}), grow(split(Qt::Horizontal, {DirTree, DirView})),
                           row({cbxDebug, grow(StatusLabel)})}), {btnCfg, btnRefresh});
        resize(680, 480);
        // Queued, so that connecting begins from the event loop and not inside the constructor,
        // before the dialog can be shown.
        QMetaObject::invokeMethod(this, [this] { connectToServer(); }, Qt::QueuedConnection);
    }

    void done(int result) override
    {
        // Without a current item, as after a failed connection, the previous start folder is kept,
        // where chosen() would give "/".
        if (result == Accepted && DirTree->currentItem())
            edited.FTPStartDir = QString::fromUtf8(chosen());
        m_client.abort();
        TdlgSimple3::done(result);
    }

    TRadovozFtpOptions edited;

private:
    // "/a/b" has its last slash at 2 and gives "/a". "/a" has it at 0, which is raised to 1 and
    // gives "/". The root is its own parent.
    static QByteArray parentOf(const QByteArray &path) { return path.left(std::max<qsizetype>(path.lastIndexOf('/'), 1)); }
    static QIcon folderPicture() { return zqStSkins::icon("main/folders/folder-closed"); }
    QByteArray chosen() const { return DirTree->currentItem() ? DirTree->currentItem()->data(0, PathRole).toByteArray() : "/"; }

    void connectToServer()
    {
        // The hash holds bare pointers to items that DirTree->clear() deletes, so it must not
        // outlive them.
        m_nodes.clear();
        DirTree->clear();
        DirView->clear();
        cbDir->clear();
        ApplyFtpOptions(m_client, edited);
        bool replaced = false;
        {
            // The inner scope opens the controls again and removes the splash before the message
            // box and before the tree gets the focus.
            const zqDialogUtils::Closed closed(m_waiting);
            const zqDialogUtils::Splash splash(tr("Connecting to %1 ...").arg(m_client.host), this);
            if (!m_client.open())
                return tellFailure();
            // A start folder that can't be opened does not end the connection: the folder in which
            // the server has put the client is shown instead.
            replaced = !m_client.changeFolder(edited.FTPStartDir.toUtf8());
        }
        // node() climbs to "/" through parentOf(), which needs a leading slash. A path like "pub"
        // would become "p" and then stay "p", and the recursion would never end.
        const QByteArray folder = m_client.folder().startsWith('/') ? m_client.folder() : "/";
        // Waiting for the server may serve messages, so the dialog can have been closed by now.
        if (replaced && isVisible()) {
            const QString text = tr("Error opening \"%1\",\r\n\"%2\" will be opened instead.").arg(edited.FTPStartDir, QString::fromUtf8(folder));
            QMessageBox box(QMessageBox::Information, tr("Information"), text, QMessageBox::Ok, this);
            box.exec();
        }
        select(folder);
        DirTree->setFocus();
    }

    void tellFailure()
    {
        StatusLabel->setText(m_client.replyText());
        StatusLabel->show();
    }

    // Made when it is missing, with those above it.
    QTreeWidgetItem *node(const QByteArray &path)
    {
        if (QTreeWidgetItem *known = m_nodes.value(path))
            return known;
        // The recursion ends at "/". For "/a/b" in an empty tree it makes "/", then "/a", then
        // "/a/b".
        const auto made = path == "/" ? new QTreeWidgetItem(DirTree) : new QTreeWidgetItem(node(parentOf(path)));
        made->setText(0, QString::fromUtf8(path == "/" ? path : path.mid(path.lastIndexOf('/') + 1)));
        made->setIcon(0, folderPicture());
        made->setData(0, PathRole, path);
        return m_nodes[path] = made;
    }

    // A closing slash is cut off, so that "/pub/" and "/pub" share one item. The root keeps its
    // slash.
    void select(const QByteArray &path) { DirTree->setCurrentItem(node(path.size() > 1 && path.endsWith('/') ? path.chopped(1) : path)); }

    bool enter(const QListWidgetItem *entry) // false: no folder
    {
        // Files carry no path, and a null entry counts like one.
        const QByteArray path = entry ? entry->data(PathRole).toByteArray() : QByteArray();
        if (!path.isEmpty())
            select(path);
        return !path.isEmpty();
    }

    void showFolder()
    {
        // The call is queued, so by the time it runs the tree may have been cleared, or disabled
        // by another request.
        if (!DirTree->currentItem() || !DirTree->isEnabled())
            return;
        const QByteArray folder = chosen();
        // Stays empty when a request fails, which tells a failure from a folder that has nothing
        // in it.
        std::optional<QByteArray> listing;
        if (const zqDialogUtils::Closed closed(m_waiting); m_client.changeFolder(folder))
            listing = m_client.list();
        DirView->clear();
        cbDir->clear();
        // Lists the folder first and then each one above it: "/a/b", "/a", "/". The first entry
        // thus shows where the user is.
        for (QTreeWidgetItem *above = node(folder); above; above = above->parent())
            cbDir->addItem(folderPicture(), above->data(0, PathRole).toString(), above->data(0, PathRole));
        // Comes after the request, because the button is among those closed and reopened around
        // it.
        btnLevelUp->setEnabled(folder != "/");
        if (listing)
            showEntries(folder, *listing);
        else
            tellFailure();
    }

    void showEntries(const QByteArray &folder, const QByteArray &listing)
    {
        QList<platform::TFtpParse> entries;
        // Worked out from the listing as a whole, and then needed to parse each line.
        const int padding = platform::FtpPadding(listing);
        for (const QByteArray &line : listing.split('\n')) {
            // Lines that can't be parsed are dropped. So are the server's own "." and "..", since
            // an entry for the way up is added below.
            if (const auto entry = platform::FtpParse(line, padding); entry && !entry->Name.isEmpty() && entry->Name != "." && entry->Name != "..")
                entries += *entry;
        }
        std::ranges::sort(entries, {}, [](const platform::TFtpParse &entry) {
            // False sorts before true, so entries that can't be retrieved as files, such as plain
            // folders, come first. Within each part, case does not matter.
            return std::pair(entry.TryRetr, QString::fromUtf8(entry.Name).toCaseFolded());
        });
        if (folder != "/")
            (new QListWidgetItem(zqStSkins::icon("ftp/level-up"), "..", DirView))->setData(PathRole, parentOf(folder));
        for (const platform::TFtpParse &entry : entries) {
            const bool isLink = !entry.Link.isEmpty();
            const auto item = new QListWidgetItem(isLink ? zqStSkins::icon("ftp/link") : entry.TryCwd ? folderPicture() : zqStSkins::icon("ftp/file"),
                                                  QString::fromUtf8(isLink ? entry.Name + "   -> " + entry.Link : entry.Name), DirView);
            // Only an entry that may be entered gets a path, by which enter() knows it, and an
            // item in the tree.
            if (entry.TryCwd) {
                // The root already ends in a slash: "/" and "a" give "/a", while "/pub" and "a"
                // give "/pub/a".
                const QByteArray path = (folder == "/" ? folder : folder + '/') + entry.Name;
                item->setData(PathRole, path);
                // node() names an item by the last part of its path and gives it a folder picture.
                // A link should look the same here as in the list.
                node(path)->setText(0, item->text());
                node(path)->setIcon(0, item->icon());
            }
        }
        // Done once, after all entries are in. Items that node() made earlier on the way to a deep
        // folder are sorted in with them.
        node(folder)->sortChildren(0, Qt::AscendingOrder);
        node(folder)->setExpanded(true);
    }

    platform::FtpClient m_client;
    QHash<QByteArray, QTreeWidgetItem *> m_nodes;
    QList<QWidget *> m_waiting; // closed while the server is asked
    QComboBox *cbDir = named("cbDir", new QComboBox);
    QTreeWidget *DirTree = named("DirTree", new QTreeWidget);
    QListWidget *DirView = named("DirView", new QListWidget);
    QLabel *StatusLabel = named("StatusLabel", new QLabel);
    QToolButton *btnLevelUp;
};

} // namespace

std::optional<TRadovozFtpOptions> SelectFtpFolder(const TRadovozFtpOptions &options)
{
    TfrmFTPdir dialog(options);
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.edited) : std::nullopt;
}

} // namespace radovoz
