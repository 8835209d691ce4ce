#pragma once
// The reports by their categories, of which one is open at a time, below the user's favourites.
#include "Statcore/StatTypes.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace Pomvia {

class TReportList : public zqStSkinTree::TTree
{
public:
    explicit TReportList(const Statcore::TCatalogue &catalogue);

    std::function<void(const Statcore::TOneReport &report)> OnChosen; // by the user

    enum Place { Anywhere, InCategory };
    void FocusReport(const Statcore::TOneReport &report, Place place); // a hidden one is listed until another is current
    void ShowFavoriteCopies();

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *) override {} // its second half may be on another row

private:
    using TNode = zqStSkinTree::TNode;
    const Statcore::TOneReport *reportOf(const TNode *node) const;
    bool isListed(const TNode &node) const;
    void makeCurrent(TNode *node);
    void choose(TNode *node);
    void closeOthers(const TNode *opened);

    const Statcore::TCatalogue &m_catalogue;
    TNode *m_favorites, *m_current = nullptr;
    std::vector<TNode *> m_reports; // from the top
    bool m_isOurs = false;          // the change of the focus
    bool m_isPressed = false;
};

} // namespace Pomvia
