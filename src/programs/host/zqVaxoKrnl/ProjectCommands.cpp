#include "zqVaxoKrnl/ProjectCommands.h"
#include "platform/Text.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/Resources.h"
#include "zqVaxoKrnl/uSiteAdd.h"

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction;

int AddFolder()
{
    const QList<TFolder> folders = ReadFolders();
    const auto name = AskName(tr("New Folder"), tr("Enter the name for the new folder:"),
                              QString("Folder%1").arg(folders.size() + 1, 2, 10, QChar('0')), MaxFolderName, [&](const QString &typed) {
        if (typed.isEmpty())
            return tr("Please name this folder");
        const bool known = std::any_of(folders.begin(), folders.end(), [&](const TFolder &folder) {
            return folder.name.compare(typed, Qt::CaseInsensitive) == 0;
        });
        return known ? tr("This folder already exists in the folders list") : QString();
    });
    if (!name)
        return 0;
    int folder = 0;
    ChangeProjects(zqBase::pufFolders, [&](Transaction &transaction) {
        Query add(transaction, "INSERT INTO FOLDERS (ID_FOLDER, DESCRIPTION, FOLDERTYPE) VALUES (GEN_ID(GEN_FOLDER_ID, 1), :NAME, :TYPE)"
                               " RETURNING ID_FOLDER");
        add.bind("NAME", *name).bind("TYPE", name->compare(u"Main", Qt::CaseInsensitive) == 0 ? 1 : 0).execute();
        folder = add.integer(0);
    });
    return folder;
}

void AddProjectCommands(THostForm &form)
{
    form.AddCommand("acSiteAdd", {.text = tr("New site"), .hint = tr("Add new Site"), .picture = "main/site-new", .shortcut = QKeySequence("Ctrl+N")},
                    [](const QString &) { ShowSiteWizard(0); });
}

} // namespace zqVaxoKrnl
