#pragma once
// The user's own directories and engines, which all projects share.
#include "Announcetask/Engines.h"
#include "platform/database/Database.h"

namespace Announcer {

struct TUserSE
{
    int ID = 0;
    int Category = 0; // 0: none
    QString Name{}, HomePage{}, SubmissionPage{};
    QString GeneralInfo{}, CostInfo{}, TipsInfo{};
};

struct TUserGroup
{
    int ID = 0;
    QString Name{};
};

inline constexpr int LongestName = 100;
inline constexpr char DirectoriesChannel[] = "submission::directories"; // posted after each change

class TUsersSE
{
public:
    explicit TUsersSE(const Announcetask::TEngineData &shipped);
    void Read();

    QList<TUserSE> Entries;
    QList<TUserGroup> Groups; // by name; that with the id 0 stands for none
    const TUserSE *Find(const QString &name) const;
    bool IsNameFree(const QString &name, int ownId) const; // records go by the name, so it is no shipped engine's either

    // These two give the id, a new one for 0. An entry's records follow it to a new name.
    int Save(const TUserSE &entry);
    int Save(const TUserGroup &group);
    void Delete(const TUserSE &entry);
    void Delete(const TUserGroup &group); // with its entries
    // Lines of name and address; how many were taken. `leftOut`: those without an address.
    int Import(const QString &text, QChar delimiter, int category, QStringList &leftOut);

private:
    void change(const std::function<void(platform::Transaction &)> &work);

    const Announcetask::TEngineData &m_shipped;
    const std::shared_ptr<platform::Database> m_database;
};

} // namespace Announcer
