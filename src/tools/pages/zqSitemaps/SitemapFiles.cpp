/*
 * Lists a project's generated sitemaps by type, shows their text, and opens, deletes or uploads
 * them. Load() sets the project and calls reload(), which reads m_files and builds the tree; a
 * file's row carries its index in m_files, and focused() turns that back into the file, so tree
 * and list must be renewed together. The text shown comes from the stored data, while the copies
 * in m_folder are checked apart from it and can be written anew.
 */
#include "zqSitemaps/SitemapFiles.h"
#include "Coreforms/DSAMsg.h"
#include "Coreforms/Plugform.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "zqFileUtils/STItemProp.h"
#include "zqSitemaps/QuickUpload.h"
#include "zqSitemaps/uSitemapGeneration.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/TypedText.h"
#include <QAction>
#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QMenu>

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace zqSitemaps {

static QString captionOf(TMapType type)
{
    switch (type) {
    case mtXML:
        return tr("XML Sitemap (for Google, Bing and Yahoo!)");
    case mtTXT:
        return tr("TXT Sitemap (for Yahoo! and optionally for Google)");
    case mtROR:
        return tr("ROR Sitemap (for other search engines)");
    default:
        return tr("HTML Sitemap (for your site visitors)");
    }
}

TSitemapFiles::TSitemapFiles(TSitemapDat &data, Coreforms::TPluginForm *window)
    : m_data(data), m_window(window), m_tree(named("SitemapsTree", new TTree)), m_notice(notice(Notice::Information, {})->closable()),
      m_memo(named("memSitemap", new QPlainTextEdit)), m_hint(text(tr("Choose a file to see what is in it."), "gray_text")),
      m_content(new QStackedWidget)
{
    m_notice->hide();
    m_tree->setColumns({{.stretch = true}});
    m_tree->setHeaderHidden(true);
    setFocusProxy(m_tree);
    auto menu = new QMenu(this);
    // A widget shortcut works only while a widget that has the action is focused, so each action
    // is added to the tree as well as to the menu.
    const auto command = [&](const QString &text, const QKeySequence &key, void (TSitemapFiles::*act)()) {
        QAction *action = menu->addAction(text);
        action->setShortcut(key);
        action->setShortcutContext(Qt::WidgetShortcut);
        m_tree->addAction(action);
        connect(action, &QAction::triggered, this, act);
    };
    command(tr("Open sitemap"), {}, &TSitemapFiles::open);
    command(tr("Delete"), Qt::Key_Delete, &TSitemapFiles::remove);
    // Type headings are no files, so the commands are off while one has the focus.
    connect(m_tree, &TTree::OnNodeFocus, this, [this, menu] { // for their keys as well
        for (QAction *action : menu->actions())
            action->setEnabled(focused());
    });
    m_tree->setNodePopupMenu(menu);
    connect(m_tree, &TTree::OnNodeTimedFocus, this, &TSitemapFiles::display);
    connect(m_tree, &TTree::OnNodeDblClick, this, &TSitemapFiles::open);

    m_memo->setReadOnly(true);
    m_memo->setFont(QFont({"Noto Sans Mono", "DejaVu Sans Mono"}));
    m_memo->setLineWrapMode(QPlainTextEdit::NoWrap);
    m_memo->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    // The menu then consists of the memo's own actions, Copy and Find, in place of the standard
    // one.
    m_memo->setContextMenuPolicy(Qt::ActionsContextMenu);
    auto *copy = new QAction(tr("Copy"), m_memo), *search = new QAction(tr("Find"), m_memo);
    copy->setShortcut(QKeySequence::Copy);
    // Nothing is selected at first, and copyAvailable reports only later changes.
    copy->setEnabled(false);
    search->setShortcut(QKeySequence::Find);
    for (QAction *action : {copy, search})
        action->setShortcutContext(Qt::WidgetShortcut);
    m_memo->addActions({copy, search});
    connect(m_memo, &QPlainTextEdit::copyAvailable, copy, &QAction::setEnabled);
    connect(copy, &QAction::triggered, m_memo, &QPlainTextEdit::copy);
    connect(search, &QAction::triggered, this, &TSitemapFiles::find);

    m_hint->setAlignment(Qt::AlignCenter);
    m_content->addWidget(m_hint);
    m_content->addWidget(m_memo);
    m_memo->setFrameShape(QFrame::NoFrame);
    m_sheet = group(tr("Sitemap content"), grow(m_content));
    m_place = named("lblPlace", text({}, "hint_text"));
    QWidget *uploading = named("btnUpload", button(tr("Quick Upload"), [this] { upload(); }));
    // Looked up once, when the widget is built: a plugin that appears later doesn't bring the
    // button back.
    if (!CanUpload()) {
        m_place->hide();
        uploading->hide();
    }
    auto sheets = split(Qt::Horizontal, {group(tr("Generated Sitemaps"), {grow(m_tree), row({grow(m_place), uploading})}), m_sheet});
    // Extra width goes to the content, not to the list of files.
    sheets->setStretchFactor(1, 1);
    sheets->setSizes({408, 972});
    setLayout(column({m_notice, grow(sheets)}));
}

void TSitemapFiles::Load(const TProject &project)
{
    m_project = project;
    // A project may be a folder of a site, whose root holds the sitemap of another one.
    const QString folder = platform::readableUrl(project.url).section(u'/', 3);
    // Cut at its slashes, the address has the scheme, an empty piece and the host as pieces 0 to
    // 2, so the rest is the path: shop/ for a project in the folder shop, nothing for one at the
    // root.
    m_place->setText(folder.isEmpty() ? tr("Upload generated Sitemaps into root directory") : tr("Upload generated Sitemaps into /%1").arg(folder));
    reload();
}

// Chosen is the id of a file, which still fits after the list is read anew, as an index might not.
// Pointers got from focused() before this call are invalid after it.
void TSitemapFiles::reload(int chosen)
{
    m_folder = m_data.Settings(m_project.id).value_or(TSettings()).folder;
    m_tree->Clear();
    m_files = m_data.Sitemaps(m_project.id);
    TNode *type = nullptr, *again = nullptr;
    for (size_t i = 0; i < m_files.size(); ++i) {
        // A heading starts wherever the type differs from the file before: XML, XML, TXT gives
        // two. Files of one type must therefore come next to each other, or their heading is
        // repeated.
        if (!i || m_files[i].type != m_files[i - 1].type) {
            // The -1 marks a heading; focused() takes only rows from 0 up for files.
            type = m_tree->add({captionOf(m_files[i].type)}, -1);
            type->setOpen(true);
        }
        TNode *row = type->add({m_files[i].fileName}, qintptr(i));
        again = m_files[i].id == chosen ? row : again;
    }
    // If the chosen file isn't found, the first heading gets the focus, and the hint is shown
    // instead of a text.
    if (HasFiles())
        m_tree->SetNodeFocused(again ? again : m_tree->Root()->children().front());
    display();
}

const TSitemap *TSitemapFiles::focused() const
{
    const TNode *row = m_tree->GetNodeFocused();
    return row && row->data >= 0 ? &m_files[size_t(row->data)] : nullptr;
}

// An index file is known by the start of its name alone, and its counter is then worded as files,
// not pages.
static QString contentOf(const TSitemap &file)
{
    if (file.fileName.startsWith(u"sitemap_index"))
        return file.counter == 1 ? tr(" (1 file included)") : tr(" (%1 files included)").arg(file.counter);
    return file.counter == 1 ? tr(" (1 page included)") : tr(" (%1 pages included)").arg(file.counter);
}

void TSitemapFiles::display()
{
    const TSitemap *file = focused();
    m_sheet->setTitle(tr("Sitemap content") + (file ? contentOf(*file) : QString()));
    m_memo->setPlainText(file ? QString::fromUtf8(m_data.Content(file->id)) : QString());
    m_content->setCurrentWidget(file ? static_cast<QWidget *>(m_memo) : m_hint);
    // Comes after the text is set, so the content is already there if this asks about a missing
    // copy. A refusal changes nothing here.
    if (file)
        restore(*file);
}

QString TSitemapFiles::pathOf(const TSitemap &file) const
{
    return QDir(m_folder).filePath(file.fileName);
}

// False only if the user declines to restore the copy. A path that doesn't respond isn't taken for
// a missing file, so it brings no question and gives true.
bool TSitemapFiles::restore(const TSitemap &file)
{
    const QString path = pathOf(file);
    if (!platform::responds(path) || QFileInfo::exists(path))
        return true;
    const auto answer = Coreforms::DSAMessage("missingsitemap_prompt", QMessageBox::Information, m_window->windowTitle(),
        tr("Sorvane has detected that the copy of this sitemap is missing from your PC. Having a sitemap copy is obligatory. You should upload it "
           "to your server, and submit it to the search engines.\r\n\r\nWould you like to restore the sitemap?"),
        QMessageBox::Yes | QMessageBox::No, QMessageBox::Yes, this);
    if (answer != QMessageBox::Yes)
        return false;
    // The folder may be gone along with the file.
    QDir().mkpath(m_folder);
    SaveToFile(path, m_data.Content(file.id));
    return true;
}

void TSitemapFiles::open()
{
    const TSitemap *file = focused();
    if (file && restore(*file))
        zqFileUtils::PerformDefaultAction({pathOf(*file)});
}

// A missing file belongs to nobody else, so it gives false.
bool TSitemapFiles::isOthers(const TSitemap &file) const
{
    return QFileInfo::exists(pathOf(file)) && !IsAsGenerated(m_data, file, m_folder);
}

void TSitemapFiles::upload()
{
    platform::requireAnswer(m_folder);
    QStringList others;
    // Only files named like one of the project's sitemaps are looked at; others in the folder go
    // unmentioned.
    for (const TSitemap &file : m_files) {
        if (isOthers(file))
            others += file.fileName;
    }
    QuickUpload(m_project.id, m_folder, this, others);
}

void TSitemapFiles::remove()
{
    const TSitemap *file = focused();
    if (!file)
        return;
    platform::requireAnswer(m_folder);
    QFile copy(pathOf(*file));
    // Settled before the question, because both its wording and the deletion below depend on it.
    const bool stays = isOthers(*file);
    const QString question = tr("Do you really want to remove the selected sitemap file?") + "\r\n\r\n"
        + (stays ? tr("The file of that name in the folder is not the one that Sorvane wrote, and stays there.")
                 : tr("Please note that it will be also deleted from your computer."));
    if (!zqdlgs::MayLose(this, m_window->windowTitle(), question, {file->fileName}))
        return;
    // The copy goes before the stored record: if it can't be deleted, the exception leaves the
    // record and the row as they were. A copy that is already missing is no failure.
    if (!stays && copy.exists() && !copy.remove())
        throw Exception(tr("Cannot delete %1: %2").arg(copy.fileName(), copy.errorString()));
    m_data.DeleteSitemap(file->id);
    // m_files is still the old list here, so the remaining rows' indexes hold and the neighbour's
    // id can be read before reload() replaces it. If a heading has the focus, 0 is passed.
    m_tree->GetNodeFocused()->remove(); // its neighbour gets the focus, and keeps it
    reload(focused() ? focused()->id : 0);
    if (!HasFiles())
        OnEmpty();
}

void TSitemapFiles::find()
{
    if (m_memo->document()->isEmpty())
        return;
    auto dialog = new QDialog(this);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowTitle(tr("Find"));
    dialog->setMinimumWidth(320);
    auto sought = new QLineEdit(m_memo->textCursor().selectedText());
    // The search runs from the cursor to the end and doesn't start over; a beep tells that nothing
    // more was found.
    auto next = mainButton(tr("Find Next"), [this, sought] {
        if (!m_memo->find(sought->text(), QTextDocument::FindCaseSensitively))
            QApplication::beep();
    });
    dialog->setLayout(dialogLayout(nullptr, field(tr("Find what:"), sought), {stretch, next, button(tr("Cancel"), [dialog] { dialog->close(); })}));
    connect(m_window, &Coreforms::TPluginForm::OnPluginFormDeactivate, dialog, &QWidget::close);
    // Not modal, so the text stays usable beside it. As a direct child of this widget it is also
    // found and closed by hideEvent().
    dialog->show();
}

void TSitemapFiles::hideEvent(QHideEvent *)
{
    for (QDialog *dialog : findChildren<QDialog *>(Qt::FindDirectChildrenOnly))
        dialog->close();
}

// Tells of a split once: balloonMode picks the text and is then stored as 0, so the next call
// returns early. Mode 2 takes texts[1], the one on TXT files; a value above 3 is treated as 3, so
// the index stays inside the array.
void TSitemapFiles::TellSplit()
{
    TSettings settings = m_data.Settings(m_project.id).value_or(TSettings());
    if (!settings.balloonMode)
        return;
    const QString tooLarge = tr("Since you have included more than 50000 pages and / or the size of the created file would exceed 10 MB (which is "
                                "unacceptable for some search engines), ");
    const QString texts[] = {
        tooLarge + tr("the XML file has been split. Sorvane has also created a sitemap index file containing references to all parts of the sitemap."),
        tr("Since you have included more than 50000 pages, the TXT file has been split."),
        tooLarge + tr("both XML and TXT files have been split. Sorvane has also created a sitemap index file containing references to all parts of "
                      "the XML sitemap."),
    };
    m_notice->tell(Notice::Information, "<b>" + tr("Multiple sitemaps have been created") + "</b><br>" + texts[std::clamp(settings.balloonMode, 1, 3) - 1]);
    settings.balloonMode = 0;
    m_data.SaveSettings(m_project.id, settings);
}

} // namespace zqSitemaps
