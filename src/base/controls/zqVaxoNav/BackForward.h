#pragma once
// Two buttons that go through what a window has shown, as in a browser. Each has a menu of the places on its side.
//
//     m_history->OnRestore = [this](TPlace &place) { show(static_cast<Shown &>(place)); };
//     m_history->Add(std::make_shared<Shown>(report));
#include <QWidget>
#include <functional>
#include <memory>

class QToolButton;

namespace zqVaxoNav {

struct TPlace
{
    virtual ~TPlace() = default;
    virtual QString caption() const = 0; // asked when a menu opens; a tab begins the second column
    virtual QString toolTip() const { return {}; }
    virtual bool isSame(const TPlace &) const { return false; } // then the history has only one of the two
};

class TBackForward : public QWidget
{
public:
    explicit TBackForward(const QIcon &picture); // of the places in the menus

    int Limit = 0;             // of places, beyond which the oldest go; 0: none
    bool NearestFirst = false; // in the menu of the way back, which else begins with the oldest

    std::function<void(TPlace &left)> OnSaveState; // before the buttons or menus go elsewhere
    std::function<void(TPlace &place)> OnRestore;

    // It becomes the current one, without an event: in place of the same one, else in place of all that lie forward.
    void Add(const std::shared_ptr<TPlace> &place);
    void RemoveIf(const std::function<bool(const TPlace &)> &goes); // never the current one
    void Clear();
    TPlace *Current() const { return m_places.value(m_current).get(); }
    const QList<std::shared_ptr<TPlace>> &Places() const { return m_places; } // the oldest first

    bool CanGoBack() const { return m_current > 0; }
    bool CanGoForward() const { return m_current + 1 < m_places.size(); }
    void GoBack() { navigate(m_current - 1); }
    void GoForward() { navigate(m_current + 1); }

private:
    QToolButton *newButton(bool forward, const QIcon &picture);
    void navigate(qsizetype index);
    void enable();

    QList<std::shared_ptr<TPlace>> m_places;
    qsizetype m_current = -1;
    QToolButton *m_back, *m_forward;
};

} // namespace zqVaxoNav
