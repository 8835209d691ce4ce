#pragma once
// The buttons above a report that choose, make, edit, rename, copy and delete its profiles and its filters. Each command changes the
// stored document at once, and nothing else of it.
#include "Posicore/ProjectStore.h"

class QWidget;

namespace Profframe {
class IProfframe;
}

namespace Posicore {

class TSelector
{
public:
    enum Kind { Profiles, Filters };
    explicit TSelector(Kind kind);

    QWidget *Control() const;
    void Fill(const TProjectStore &store, const TProfileDocument &document, int report, int current); // raises nothing

    std::function<void(int id)> OnChoose; // by the user, and after each command that has changed the current one
    // Lets the user edit it, and stores it. An id of 0 is a new one of that name. Gives its id; none: cancelled.
    std::function<std::optional<int>(int id, const QString &name)> OnEdit;

private:
    void change(const std::function<void(const Ref<zqDataStore::IIdStore> &list, TProfileDocument &)> &work) const;
    Ref<zqDataStore::IIdStore> listOf(const TProfileDocument &document) const;
    int copyCurrent(TProfileDocument &document) const;

    const Kind m_kind;
    const Ref<Profframe::IProfframe> m_frame;
    std::optional<TProjectStore> m_store;
    int m_report = 0;
    bool m_filling = false;
};

} // namespace Posicore
