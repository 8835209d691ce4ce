/*
 * Keeps one list of places, the oldest first, and the index of the current one, which is -1 while
 * the list is empty. Add and navigate move that index, RemoveIf finds it again, and each change
 * ends in enable(), so the buttons follow the list. The menus read the list only when they open.
 * Only navigate calls the two handlers.
 */
#include "zqVaxoNav/BackForward.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QMenu>

namespace zqVaxoNav {

using namespace zqStSkinCtrls;

TBackForward::TBackForward(const QIcon &picture)
    : m_back(named("btnPrevious", newButton(false, picture))), m_forward(named("btnForward", newButton(true, picture)))
{
    setLayout(fill(row({m_back, m_forward})));
    enable();
}

QToolButton *TBackForward::newButton(bool forward, const QIcon &picture)
{
    auto *menu = new QMenu;
    menu->setToolTipsVisible(true);
    connect(menu, &QMenu::aboutToShow, this, [=, this] {
        menu->clear();
        for (qsizetype n = 0; n < (forward ? m_places.size() - m_current - 1 : m_current); ++n) {
            // With five places and the current one at 2, forward lists 3 and 4; back lists 0 and
            // 1, or 1 and 0 with NearestFirst.
            const qsizetype i = forward ? m_current + 1 + n : NearestFirst ? m_current - 1 - n : n;
            // A single & would mark a short-cut letter, so it is doubled to be shown.
            QAction *item = menu->addAction(picture, m_places[i]->caption().replace('&', "&&"), this, [this, i] { navigate(i); });
            item->setToolTip(m_places[i]->toolTip());
        }
    });
    QToolButton *made = splitButton({}, [=, this] { forward ? GoForward() : GoBack(); }, menu,
                                    forward ? "main/navigate/next" : "main/navigate/previos");
    made->setToolButtonStyle(Qt::ToolButtonIconOnly);
    made->setToolTip(forward ? tr("Forward") : tr("Previous"));
    made->setAccessibleName(made->toolTip());
    made->setShortcut(Qt::ALT | (forward ? Qt::Key_Right : Qt::Key_Left));
    return made;
}

void TBackForward::Add(const std::shared_ptr<TPlace> &place)
{
    const auto same = std::ranges::find_if(m_places, [&](const auto &known) { return known->isSame(*place); });
    // A same place is exchanged where it stands, so what lies forward of it stays.
    if (same != m_places.end()) {
        *same = place;
    } else {
        // Cuts off all that lies forward; at -1 this leaves an empty list.
        m_places.resize(m_current + 1);
        m_places << place;
        while (Limit > 0 && m_places.size() > Limit)
            m_places.removeFirst();
    }
    // Searched anew, as removing the oldest places shifts the indexes.
    m_current = m_places.indexOf(place);
    enable();
}

void TBackForward::RemoveIf(const std::function<bool(const TPlace &)> &goes)
{
    const auto current = m_places.value(m_current);
    m_places.removeIf([&](const auto &place) { return place != current && goes(*place); });
    // Places removed before the current one lower its index. In an empty list the null pointer is
    // not found, which gives -1 again.
    m_current = m_places.indexOf(current);
    enable();
}

void TBackForward::Clear()
{
    m_places.clear();
    m_current = -1;
    enable();
}

void TBackForward::navigate(qsizetype index)
{
    // Null for an index outside the list, so going beyond either end does nothing. The copy keeps
    // the place alive through both handlers.
    const auto place = m_places.value(index);
    if (!place)
        return;
    // Must come before the index moves, while Current() is still the place being left.
    if (OnSaveState)
        OnSaveState(*Current());
    m_current = index;
    enable();
    if (OnRestore)
        OnRestore(*place);
}

void TBackForward::enable()
{
    m_back->setEnabled(CanGoBack());
    m_forward->setEnabled(CanGoForward());
}

} // namespace zqVaxoNav
