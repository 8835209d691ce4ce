#pragma once
// What the user does with baskets and their keywords, with the questions that go with it.
#include "Termcore/Dat.h"
#include <functional>

class QMenu;
class QWidget;

namespace Termhunter {

class TBasketMenus
{
public:
    TBasketMenus(QWidget &window, Termcore::TDat &dat) : m_window(window), m_dat(dat) {}

    QMenu *NewProfileMenu();    // the baskets; new, rename, save as, delete
    QMenu *NewImportFromMenu(); // "Add keywords"
    // "Copy to ..." or "Move to ...", for the keywords that `selected` gives then.
    QMenu *NewTransferMenu(bool move, Termcore::TView view, std::function<QList<int>()> selected);

    void AddManually();
    void Delete(const QList<int> &keywords);

    std::function<void()> OnChanged; // the basket or its keywords
    std::function<void()> OnRefreshWanted, OnOwnKeywordsWanted; // runs, which are the window's

private:
    std::function<void()> change(std::function<void()> command);
    void addBaskets(QMenu &menu, const QList<Termcore::TBasket> &baskets, std::function<void(int basket)> choose);
    std::optional<QString> askName(const QString &title, bool renames);
    void addParsed(const QStringList &phrases, const QString &source);

    QWidget &m_window;
    Termcore::TDat &m_dat;
};

QString MenuText(QString text); // shows its "&"

} // namespace Termhunter
