#pragma once
// A session on the knowledge base of search engines.
//
//     TJXSEKBWork engines;
//     const int group = engines.AddValuesToCacheId(chosen);
//     engines.CheckSEExistsIds(group, -1659, true);
//     const QList<TSEInfo> rows = engines.GetDescriptionsForCacheIdGroup(group, &images);
//     engines.DeleteValuesFromCacheId(group);
#include "platform/database/Database.h"
#include <QIcon>
#include <optional>

namespace JXSEJobCmn {

struct TSEInfo
{
    int Id = 0;
    QString Name, Hint;
    int DebugLevel = 0;  // others than 0 aren't offered to users
    int ImageIndex = -1; // in the list of pictures that the caller gave
    QString Country, Language, GroupName;
};

class TJXSEKBWork
{
public:
    TJXSEKBWork();

    int AddValuesToCacheId(const QList<int> &ids); // the number of a new group
    QList<int> GetValuesFromCacheId(int group);    // ascending
    void DeleteValuesFromCacheId(int group);

    // Drops the engines that the tool id doesn't have, with `ignoreDebug` also those with a debug level.
    void CheckSEExistsIds(int group, int toolId, bool ignoreDebug);
    bool ChecSEExistsId(int id, int toolId, bool ignoreDebug);
    QList<int> GetSEIdsForPlugin(int toolId); // ascending
    // They come in the order of the ids; the engines' pictures are added to the list.
    QList<TSEInfo> GetDescriptionsForCacheIdGroup(int group, QList<QIcon> *images = nullptr);
    std::optional<TSEInfo> GetDescriptionsForSEId(int id, QList<QIcon> *images = nullptr);

    QString GetVarValue(const QString &name); // the user's value first
    std::optional<QString> GetRules(int id, int toolId, int mode); // how to ask it; none: it can't be asked that
    quint32 GetResultKinds(int toolId); // bit k: some engine's rules tell results of kind k from others, see kindNumber()

private:
    platform::Database m_database;
    std::unique_ptr<platform::Database> m_user; // once it is needed
};

QIcon PictureOfEngine(const QByteArray &data); // as the knowledge base keeps it

} // namespace JXSEJobCmn
