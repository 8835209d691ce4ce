/*
 * Explains in one dialog why meta tags stayed as they were. ShowFailedChanges() joins a passage
 * for each reason found among the failures, and failureTree() folds their flat list into pages
 * with the tags of each below them.
 */
#include "Headedit/ShowFailedMeta.h"
#include "platform/objects/Text.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"

namespace Headedit {

static zqStSkinTree::TTree *failureTree(const std::vector<MetaFailure> &failures, const QString &root)
{
    auto tree = zqStSkinCtrls::named("FailedMetaTree", new zqStSkinTree::TTree);
    tree->setColumns({{.caption = tr("Page"), .stretch = true}});
    tree->setHeaderHidden(true);
    // The inner loop moves i on, by one at least, as failures[i] matches its own name. The
    // failures of a page have to be neighbours: A, A, B gives two nodes, but A, B, A would give
    // three.
    for (size_t i = 0; i < failures.size();) {
        const QString &page = failures[i].fileName;
        QStringList tags;
        for (; i < failures.size() && failures[i].fileName == page; ++i)
            tags += failures[i].tag;
        // The slash keeps similar folders apart: with the root "/site", "/site/a/b.html" is shown
        // as "a/b.html", while "/site2/c.html" keeps its whole path.
        zqStSkinTree::TNode *node = tree->add({page.startsWith(root + '/') ? page.mid(root.size() + 1) : page});
        node->add({tags.join(", ")});
        node->setOpen(true);
    }
    return tree;
}

void ShowFailedChanges(QWidget *parent, const std::vector<MetaFailure> &failures, const QString &root)
{
    QStringList reasons;
    const auto any = [&](MetaFailure::Reason reason) { return std::ranges::count(failures, reason, &MetaFailure::reason) > 0; };
    if (any(MetaFailure::NotWritten))
        reasons += tr("Some of the selected pages could not be written, for the reasons in the log. What you have entered is still there: mend "
                      "the cause and save again.");
    if (any(MetaFailure::Locked))
        reasons += tr("Not all tags were changed on some of the selected pages, since they are located within non-editable region(s) "
                      "and the Dreamweaver compatibility mode is used.");
    if (any(MetaFailure::NoHead))
        reasons += tr("Some of the selected files have no head of their own, as a menu that pages include, or a page that is put together from "
                      "several files. Such a page has its tags in the file that holds the head, or in the lines at its top that fill it. "
                      "A whole page gets a head once it has an “html” tag.");
    reasons += tr("To view the list of pages where tags were not modified, click the “Show details” button below.");
    auto buttons = zqStSkinCtrls::named("btnCancel", new QDialogButtonBox(QDialogButtonBox::Close));
    zqdlgs::TdlgDetails1 dialog("main/large/exclamation", tr("META tags were not changed on some pages"),
        reasons.join('\n'), buttons, failureTree(failures, root));
    dialog.setWindowTitle(tr("Editor"));
    // setParent() with the parent alone would clear the window flags and make the dialog a plain
    // child inside it, so its own flags are handed back.
    dialog.setParent(parent, dialog.windowFlags());
    dialog.exec();
}

} // namespace Headedit
