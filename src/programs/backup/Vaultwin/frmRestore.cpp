#include "Vaultcommon/BackupList.h"
#include "Vaultcommon/Config.h"
#include "Vaultwin/Windows.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include "zqDialogUtils/Waiting.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqSelector/ShellSelect.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"
#include <QFileInfo>
#include <QMenu>

using namespace Vaultcommon;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Vaultwin {
namespace {

const QString ParkedPicture = QStringLiteral("vaultry/parked");

QString FormatListDate(const QDateTime &date)
{
    return QLocale().toString(date, QLocale::ShortFormat);
}

class TfrmArcInfo : public zqdlgs::TdlgSimple1
{
public:
    explicit TfrmArcInfo(const BackupInfo &backup)
        : TdlgSimple1(tr("Sorvane backup details"), plain(QFileInfo(backup.fileName).fileName()), 0, QDialogButtonBox::Close)
    {
        const auto value = [](const char *name, const QString &content) {
            const auto label = named(name, text({}));
            label->setTextFormat(Qt::PlainText);
            label->setText(content);
            return label;
        };
        const QFileInfo file(backup.fileName);
        const QString size = tr("%L1 Mb (%L2 bytes)").arg(double(file.size()) / 1024 / 1024, 0, 'f', 3).arg(file.size());
        const auto lines = form({
            {tr("File name: "), value("edFileName", backup.fileName)},
            {tr("Created: "), value("edCreated", FormatListDate(backup.date))},
            {tr("File size: "), value("edSize", file.exists() ? size : tr("the file is no longer there"))},
            {tr("Protection: "), value("edProtection", backup.encrypted ? tr("protected by password") : tr("not protected by password"))},
            {tr("Parking: "), value("edParked", backup.parked ? tr("the backup is marked as \"Parked\" and will not be deleted automatically.")
                                                              : tr("the backup file may be deleted automatically after a new one has been created."))},
            {tr("Comment: "), value("mComments", backup.comment)},
        });
        lines->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
        setContent(lines);
        setMinimumWidth(640);
        resize(640, heightForWidth(640));
    }
};

class TfrmRestore : public zqdlgs::TdlgSimple1
{
public:
    explicit TfrmRestore(const Config &config)
        : TdlgSimple1(tr("Restore from backup"), tr("Restore your Sorvane data files from backup"), RestoreHelp, QDialogButtonBox::Close),
          m_config(config)
    {
        setWindowTitle(tr("Sorvane Vaultry - Restore from backup"));
        setUpTree();
        m_noFiles->LoadFromFile(platform::programFile("Templates/Vaultry/NoFiles.htm"));

        const auto menu = new QMenu(this);
        const auto command = [&](const char *name, const QString &caption, const QKeySequence &key, void (TfrmRestore::*run)(), const QString &picture = {}) {
            const auto action = named(name, menu->addAction(picture.isEmpty() ? QIcon() : zqStSkins::icon(picture), caption, key));
            connect(action, &QAction::triggered, this, [=, this] { guarded(run); });
            // Space and Del belong to whatever has the keyboard.
            const bool ofTree = key == Qt::Key_Space || key == Qt::Key_Delete;
            action->setShortcutContext(ofTree ? Qt::WidgetShortcut : Qt::WindowShortcut);
            (ofTree ? static_cast<QWidget *>(m_tree) : this)->addAction(action);
            return action;
        };
        const auto actRestore = command("actRestore", tr("Restore Sorvane data from the selected backup"), {}, &TfrmRestore::restore);
        const auto actDelete = command("actDelete", tr("Delete the selected backup file"), Qt::Key_Delete, &TfrmRestore::remove);
        menu->addSeparator();
        const auto actTogglePark = command("actTogglePark", tr("Toggle the \"Parked\" mark"), Qt::ALT | Qt::Key_P, &TfrmRestore::togglePark, ParkedPicture);
        menu->addSeparator();
        const auto actInfo = command("actInfo", tr("Display backup file details"), Qt::Key_Space, &TfrmRestore::showDetails);
        menu->addSeparator();
        const auto actFind = command("actFind", tr("Search for backup files and add to list..."), Qt::Key_F3, &TfrmRestore::find, "main/edit/find1");
        menu->setDefaultAction(actRestore);
        m_tree->setNodePopupMenu(menu);
        m_ofBackup = {actRestore, actDelete, actTogglePark, actInfo};
        connect(m_tree, &TTree::doubleClicked, actRestore, &QAction::trigger, Qt::QueuedConnection); // Enter presses the button

        const auto buttonOf = [](const char *name, const QString &caption, QAction *action) {
            const auto result = named(name, zqStSkinCtrls::button(caption, [action] { action->trigger(); }));
            result->setToolTip(action->text().remove("..."));
            connect(action, &QAction::enabledChanged, result, &QWidget::setEnabled);
            return result;
        };
        const auto btnRestore = buttonOf("btnRestore", tr("Restore"), actRestore);
        setContent(row({
            grow(named("boxGrid", group(tr("Backup files"), m_views))),
            column({btnRestore, buttonOf("btnDelete", tr("Delete"), actDelete), buttonOf("btnInfo", tr("Details..."), actInfo),
                buttonOf("btnFind", tr("Find..."), actFind), stretch}),
        }));
        button(QDialogButtonBox::Close)->setDefault(false);
        btnRestore->setDefault(true);
        resize(780, 486);
        refreshList();
        m_tree->setFocus();
    }

private:
    void setUpTree()
    {
        const auto from = [this](void (*fill)(const BackupInfo &, TCell &)) {
            return [=, this](const TNode &row, TCell &cell) { fill(m_list[row.data], cell); };
        };
        m_tree->setColumns({
            {.caption = tr("Parked"), .width = 70, .fill = from([](const BackupInfo &backup, TCell &cell) {
                 cell = {.text = " ", .value = int(backup.parked)};
                 if (backup.parked)
                     cell.pictures = {zqStSkins::icon(ParkedPicture)};
             })},
            {.caption = tr("Created"), .width = 165, .fill = from([](const BackupInfo &backup, TCell &cell) {
                 cell = {.text = FormatListDate(backup.date), .value = backup.date};
             })},
            {.caption = tr("File name"), .width = 230, .fill = from([](const BackupInfo &backup, TCell &cell) {
                 cell = {.text = QFileInfo(backup.fileName).fileName(), .toolTip = plain(backup.fileName)};
             })},
            {.caption = tr("Comment"), .stretch = true, .fill = from([](const BackupInfo &backup, TCell &cell) {
                 cell.text = backup.comment.simplified();
             })},
        });
        m_tree->setIndentation(0);
        m_tree->Sort(1, stDesc);
        m_views->addWidget(m_tree);
        m_views->addWidget(m_noFiles);
    }

    // The focus goes to that backup, else to the first.
    void refreshList(const QString &fileName = {})
    {
        m_tree->Clear();
        m_list = LoadBackupList();
        m_tree->addRows(int(m_list.size()));
        m_tree->Items().Sort(m_tree->Items().sorts());
        m_views->setCurrentWidget(m_list.isEmpty() ? static_cast<QWidget *>(m_noFiles) : m_tree);
        for (QAction *action : m_ofBackup)
            action->setEnabled(!m_list.isEmpty());
        for (TNode *row : m_tree->Root()->children()) {
            if (row == m_tree->Root()->children().front() || m_list[row->data].fileName == fileName)
                m_tree->SetNodeFocused(row);
        }
    }

    BackupInfo selected() const
    {
        const TNode *row = m_tree->GetNodeFocused();
        return row ? m_list[row->data] : BackupInfo();
    }

    void guarded(void (TfrmRestore::*run)())
    try {
        (this->*run)();
    } catch (...) {
        Ask(QMessageBox::Critical, Title(), platform::currentExceptionText());
    }

    bool confirmed(const QString &question) const
    {
        const QString text = question.arg(selected().fileName, FormatListDate(selected().date));
        return Ask(QMessageBox::Question, Title(), text, QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
    }

    void restore()
    {
        if (!confirmed(tr("You are about to restore data files from the backup file \"%1\" created on %2\r\n\r\nImportant! All your current "
                          "Sorvane data and reports, if any, will be REPLACED with the data from your backup, even if the backup file is "
                          "outdated.\r\n\r\nDo you want to continue?")))
            return;
        const auto options = m_config->GetOptions();
        const auto back = qScopeGuard([&, before = options->GetValue("storage_backup").toString()] { options->SetValue("storage_backup", before); });
        options->SetValue("storage_backup", selected().fileName);
        RunOperation(Restore | Update, m_config);
    }

    void remove()
    {
        if (!confirmed(tr("Delete the backup file \"%1\" created %2?\r\n\r\nWarning: the backup file will be deleted from your computer, not "
                          "only from the list!")))
            return;
        DeleteBackupFile(selected().fileName);
        m_tree->GetNodeFocused()->remove(); // its neighbour gets the focus, and keeps it
        refreshList(selected().fileName);
    }

    void togglePark()
    {
        BackupInfo backup = selected();
        backup.parked = !backup.parked;
        auto list = LoadBackupList();
        SetBackupListEntry(list, backup);
        SaveBackupList(list);
        refreshList(backup.fileName);
    }

    void showDetails() { TfrmArcInfo(selected()).exec(); }

    void find()
    {
        const auto factory = core::manager<zqSelector::IShellFactory>("zqSelector");
        const auto selector = factory->CreateSelector();
        const QVariantMap attributes{{"filemask", "*.vfm"}, {"c_attr_startdir", ExpandPathMacros("%BACKUPS%") + u'/'}, {"c_attr_showfiles", false},
            {"c_attr_showfilters", false}, {"c_attr_descr", tr("Check folders to scan")}};
        for (const auto &[name, value] : attributes.asKeyValueRange())
            selector->GetAttrs()->SetValue(name, value);
        const auto chosen = selector->Execute();
        if (!chosen)
            return;

        const auto scanner = factory->CreateScanner();
        scanner->SetSelections(chosen->Table("selections"));
        scanner->GetAttrs()->SetValue("filemask", "*.vfm");
        scanner->GetAttrs()->SetValue("c_attr_usethread", true);
        QList<BackupInfo> found;
        QStringList unreadable;
        {
            const zqDialogUtils::TWaiting waiting(*this, tr("Searching for backup files..."), tr("Cancel"), [&] { scanner->Stop(); });
            scanner->Scan({.found = [&](const zqSelector::ShellItem &file) {
                if (const auto backup = ReadBackupInfo(file.path))
                    found << *backup;
                else
                    unreadable << file.path;
            }});
        }
        auto list = LoadBackupList();
        for (BackupInfo backup : found) {
            const auto known = std::ranges::find(list, backup.fileName, &BackupInfo::fileName);
            backup.parked = known == list.end() || known->parked; // whoever looks for old backups doesn't want them deleted
            SetBackupListEntry(list, backup);
        }
        SaveBackupList(list);
        refreshList(selected().fileName);
        m_tree->setFocus();
        if (!unreadable.isEmpty())
            Ask(QMessageBox::Warning, Title(), tr("These backups can't be read. They may have been copied only in part, or belong to another user.\n\n%1")
                                                   .arg(unreadable.mid(0, 10).join(u'\n')));
    }

    Config m_config;
    QList<BackupInfo> m_list;
    QList<QAction *> m_ofBackup;
    QStackedWidget *m_views = new QStackedWidget;
    TTree *m_tree = new TTree;
    zqHtmlPreview::HtmlView *m_noFiles = new zqHtmlPreview::HtmlView;
};

} // namespace

void ShowRestoreWindow(const Config &config)
{
    TfrmRestore(config).exec();
}

} // namespace Vaultwin
