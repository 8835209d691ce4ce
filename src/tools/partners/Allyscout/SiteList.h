#pragma once
// The list of every tab: a tree whose rows belong to sites, with what can be done to any site.
//
//     m_list = new TSiteList(*this, [this](const TNode &row) { return &m_rows[row.data]; });
//     m_list->SetColumns("SummaryColumns", {m_list->DomainColumn(), {.caption = tr("Letters"), .fill = …}, m_list->NotesColumn()});
//     setLayout(column({row({m_kinds, stretch, m_list->Buttons()}), grow(m_list)}));
//     …
//     m_list->Refill([&] { m_rows = …; m_list->addRows(int(m_rows.size())); });
//
// After each command it calls the tab's Reload().
#include "Allycore/PartnerDBKernelUnit.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace Allyscout {

class TPartnerTab;

class TSiteList : public zqStSkinTree::TTree
{
public:
    using TSiteOf = std::function<const Allycore::TSiteRow *(const zqStSkinTree::TNode &)>; // none for a row without a site
    TSiteList(TPartnerTab &tab, TSiteOf siteOf);

    zqStSkinTree::TColumn DomainColumn() const;
    zqStSkinTree::TColumn NotesColumn() const;
    void SetColumns(const QString &layoutKey, std::vector<zqStSkinTree::TColumn> columns); // the user's layout is kept under that key
    void Refill(const std::function<void()> &fill); // empties it first; the same sites stay selected, and the focus at its place

    QList<Allycore::TSiteRow> SelectedSites() const; // each once
    QWidget *Buttons();                              // "Move to", Notes, Details, Delete; to be called once
    QMenu &Menu() const { return *m_menu; }          // of the rows, for more commands
    std::function<void()> OnOpen;                    // Enter and double click; Details without it

    void MoveTo(int status);
    void EditNotes();
    void ShowDetails();
    void DeleteSites();

private:
    void enableCommands();

    TPartnerTab &m_tab;
    const TSiteOf m_siteOf;
    QMenu *const m_menu, *const m_moves;
    QAction *m_notes, *m_details, *m_browse, *m_delete;
};

} // namespace Allyscout
