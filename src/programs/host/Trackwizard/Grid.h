#pragma once
// The wizard's tables.
#include "Trackwizard/TrackedSite.h"
#include "zqStSkinTree/TreeCtrl.h"

class QLineEdit;
class QPushButton;

namespace Trackwizard {

using zqStSkinTree::TCell, zqStSkinTree::TColumn, zqStSkinTree::TNode;

// Rows without children that are edited in place. Enter begins that, and never reaches the dialog.
class TGrid : public zqStSkinTree::TTree
{
public:
    TGrid();

    int CurrentRow() const; // its data; -1: none
    void Refill(int count, int current = 0);
    void EditCurrent(int column);
    void Post(); // ends the editing

    // A command of the rows' menu, and of a button. `enabled` is asked by UpdateCommands(), which follows the selection.
    QAction *AddCommand(const char *name, const QString &text, std::function<void()> run, std::function<bool()> enabled = {});
    QMenu &Menu() const { return *m_menu; }
    void UpdateCommands();

    std::function<bool(int row, int column)> mayEdit;
    std::function<void(QLineEdit &editor)> prepare;
    std::function<QString(const QString &text)> whyWrong; // with a reason the editor stays open
    bool entersNextRow = false;

protected:
    bool edit(const QModelIndex &cell, EditTrigger trigger, QEvent *event) override;
    void commitData(QWidget *editor) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    QMenu *m_menu;
    QList<std::pair<QAction *, std::function<bool()>>> m_commands;
    bool m_refused = false;
};

QPushButton *commandButton(QAction *command, const QString &text = {}); // for one of AddCommand()

// Those pages of the site that pass.
class TPageGrid : public TGrid
{
public:
    TPageGrid(TTrackedSite &site, const char *name, std::function<bool(const TPage &)> passes);

    void Reload(); // the selection stays
    TPage &PageOf(qintptr row) const;
    TPage *CurrentPage() const;
    std::vector<TPage *> SelectedPages() const;
    TColumn Column(TColumn column, std::function<void(const TPage &page, TCell &cell)> fill) const;

private:
    TTrackedSite &m_site;
    const std::function<bool(const TPage &)> m_passes;
    QMap<qintptr, QString> m_shown; // by the page's index: what tells it from the others
    mutable TPage m_none;
};

} // namespace Trackwizard
