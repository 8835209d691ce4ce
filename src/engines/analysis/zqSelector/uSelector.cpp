/*
 * Builds the dialog in which folders and files are checked in a tree, with a field for the masks
 * that filter it. The constructor applies the masks, sets the marks and then picks the start
 * folder. The caller sets what is visible by showFiles() and reads marks() and masks() after
 * exec().
 */
#include "zqSelector/uSelector.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QAction>
#include <QApplication>
#include <QDir>
#include <QPushButton>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;

namespace zqSelector {

TfrmSelector::TfrmSelector(const SelectorTexts &texts, const zqFileCtrls::FolderMarks &marks, const QString &startFolder,
                           const QString &masks)
    : QDialog(QApplication::activeWindow()), m_tree(named("DirTree", new zqFileCtrls::TShellTree)),
      m_masks(named("edFileMask", new QLineEdit(masks)))
{
    setWindowTitle(texts.caption);
    const QString label = tr("Enter file types and masks (separated by ; ) to show in the list above:");
    m_filter = named("pnlFilter", panel(field(label, m_masks)));
    auto *buttons = okCancel(this);
    setLayout(dialogLayout(nullptr, column({text(texts.description), grow(m_tree), m_filter}), {stretch, buttons}));
    resize(420, 520);

    // Enter shows the files that match and leaves the dialog open.
    auto *set = new QAction(this);
    // Limited to the field by the widget context below, so Enter elsewhere in the dialog keeps its
    // usual meaning.
    set->setShortcuts({Qt::Key_Return, Qt::Key_Enter});
    set->setShortcutContext(Qt::WidgetShortcut);
    m_masks->addAction(set);
    const auto apply = [this] { m_tree->SetFileMask(this->masks()); };
    connect(set, &QAction::triggered, this, apply);
    connect(m_masks, &QLineEdit::editingFinished, this, apply);
    apply();

    m_tree->SetMarks(marks);
    // A start folder that isn't found leads to the home folder, which is only shown and not
    // checked. One that is found gets checked if there are no marks yet.
    const bool found = m_tree->SelectPath(startFolder);
    if (!found)
        m_tree->SelectPath(QDir::homePath());
    else if (marks.isEmpty())
        m_tree->SetChecked(m_tree->Path(), true);
    const auto updateOk = [this, ok = buttons->button(QDialogButtonBox::Ok)] { ok->setEnabled(!m_tree->Marks().isEmpty()); };
    connect(m_tree, &zqFileCtrls::TShellTree::OnCheckBoxChanged, this, updateOk);
    // Sets the button for the first time; later the signal does it. OK stays disabled while
    // nothing is checked.
    updateOk();
    m_tree->setFocus();
}

void TfrmSelector::showFiles(bool files, bool filter)
{
    m_tree->ShowFiles(files);
    m_filter->setVisible(filter);
}

QString TfrmSelector::masks() const
{
    return m_masks->text().trimmed();
}

} // namespace zqSelector
