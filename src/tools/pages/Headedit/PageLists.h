#pragma once
// The sheet at the left of every tab: the project's own pages or its competitors' ones, of which the tab shows those chosen.
#include "Headedit/DataModule.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace Headedit {

class PageLists : public QWidget
{
    Q_OBJECT

public:
    explicit PageLists(TmtDat &data);

    void fill(); // after changes of the lists; keeps the chosen pages
    void refresh() { m_lists[0]->Items().update(); } // after changes of a page's row
    enum Use { ForSetup, ForOnePage, ForManyPages };
    void setUse(Use use);
    void setFocus() { list()->setFocus(); }

    bool isCompetition() const { return m_side->current() == 1; }
    void setCompetition(bool competition);
    void setCompetitionAllowed(bool allowed) { m_side->button(1)->setEnabled(allowed); }
    void setFullPaths(bool full);
    bool hasFullPaths() const { return m_fullPaths; }

    int current() const; // its index in the list that is shown, -1: none
    std::vector<int> selected() const;
    void select(const std::vector<int> &pages, int current);
    QString status() const; // "Total: 26   Selected: 1"

Q_SIGNALS:
    void chosen(); // other pages than before, when that stays for a moment
    void competitionWanted(bool competition);
    void manageWanted();
    void uploadWanted();
    void deleteWanted(); // the chosen competitor
    void fullPathsWanted(bool full);

private:
    zqStSkinTree::TTree *makeList(const char *name);
    zqStSkinTree::TTree *list() const { return m_lists[isCompetition()]; }
    void updateTexts();
    void updateButtons();

    TmtDat &m_data;
    QGroupBox *m_sheet;
    zqStSkinCtrls::ViewSwitch *m_side;
    zqStSkinTree::TTree *m_lists[2]; // own pages, competitors
    QWidget *m_buttons;
    QPushButton *m_selectAll, *m_selectOne, *m_manage, *m_delete, *m_upload;
    Use m_use = ForSetup;
    bool m_fullPaths = false;
    QTimer m_calm{this};
};

} // namespace Headedit
