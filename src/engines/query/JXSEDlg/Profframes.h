#pragma once
// The buttons that choose among the rows of one group of SEDATA's table PROFILE: a report's profiles, or its filters. Each command is
// stored at once. Main thread only; errors of the database are thrown.
#include "platform/objects/Interface.h"
#include <QString>
#include <functional>
#include <optional>

class QWidget;

namespace Profframe {
class IProfframe;
struct IProfileItem;
}

namespace JXSEDlg {

// The bare button, with the texts for profiles or for filters. Throws without its library.
Ref<Profframe::IProfframe> NewSelector(bool filters);

struct TProfileRow
{
    int Id = 0; // 0: it isn't stored yet
    QString Name{}, Data{};
    int Image = -1; // its mark
    bool operator==(const TProfileRow &) const = default;
};

// Lets the user choose a profile, makes, edits, renames, copies and deletes them, and remembers the active one.
class TProfframe
{
public:
    enum Kind { Profiles, Filters }; // of filters there is always one
    explicit TProfframe(Kind kind = Profiles);
    virtual ~TProfframe();

    QWidget *Control() const;
    // Lists the group. The active one is the wanted one, else the one that was active last, else the first. Raises nothing.
    void StartUp(const QString &group, int wantedId = 0);
    void RefreshProfileList() { StartUp(m_group); }
    bool IsOutdated() const; // another window has made or deleted some

    const TProfileRow &Active() const { return m_active; } // without any its id is 0
    int ActiveId() const { return m_active.Id; }
    void EditActive(); // without any, a new one
    int Store(const TProfileRow &row) const; // its data, or a new row; gives the id

    std::function<void()> OnAfterProfileChange; // another is active, or this one has changed
    // Lets the user edit it, and stores it. Gives its id; none: nothing has changed.
    std::function<std::optional<int>(const TProfileRow &row)> OnEdit;

protected:
    virtual bool remembers() const { return true; }
    const Ref<Profframe::IProfframe> m_frame;

private:
    QList<TProfileRow> readRows() const;
    TProfileRow rowOf(const Profframe::IProfileItem &item) const;
    void activate(int id);

    const Kind m_kind;
    QString m_group;
    TProfileRow m_active;
    bool m_filling = false;
};

// Only chooses, for settings that name a profile; the one that the tool's window shows stays as it is.
class TMiniProfframe : public TProfframe
{
public:
    TMiniProfframe();

private:
    bool remembers() const override { return false; }
};

} // namespace JXSEDlg
