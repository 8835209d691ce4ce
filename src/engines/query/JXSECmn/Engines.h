#pragma once
// The search engines that are offered to users, and the order of what reports list.
#include "zqDataStore/uIdStore.h"
#include <QIcon>
#include <map>

namespace JXSECmn {

// By engine id: 0 name, 1 hint, 2 index in getSesImages(), 3 its tool ids (a child with true for each), 4 language, 5 country,
// 6 group, 7 true when it takes locations. Read once a process; each call gives a copy.
Ref<zqDataStore::IIdStore> getSesInfo();
Ref<zqDataStore::IIdStore> getSesPlug(int toolId); // those of a tool id
const QList<QIcon> &getSesImages();
QString NameOfEngine(zqDataStore::IIdStore &engines, int id); // also of one that they lack because it was withdrawn

struct TJXSEDescription // an engine, page or competitor
{
    int Id = 0;
    QString Name{}, DisplayName{}, Hint{}, Text{};
    int ImageIndex = -1;
};

// Those of the ids that are offered to the tool, in the order given; their pictures are added to the list.
QList<TJXSEDescription> GetSEIds(int toolId, const QList<int> &ids, QList<QIcon> &images);
QList<TJXSEDescription> GetSEIds(int toolId, const QString &ids, QList<QIcon> &images); // "-1604,-1381"
QList<int> StringToIdsArray(const QString &text);

// The order in which engines are shown, as their places in the list: the main ones first, then by name.
QList<int> SesSortByName(const QList<TJXSEDescription> &descriptions);
std::map<int, int> SesInvert(const QList<int> &order, const QList<TJXSEDescription> &descriptions); // from id to place

// Below 0: `a` comes first. The groups: 1 with a picture, else 0.
int CompareDescription(const TJXSEDescription &a, const TJXSEDescription &b, int &groupA, int &groupB);

// The place in the list, of ids an ascending one. Without it -1, and the other two throw.
int FindIndexInIdsArray(const QList<int> &ids, int id);
int FindIndexInIdsArrayWithCheck(const QList<int> &ids, int id);
int FindIndexInDescrArrayWithCheck(const QList<TJXSEDescription> &descriptions, int id);

// Adds a keyword's mark (0 to 15), a user's (256 to 271) or a picture of the knowledge base; its index, or -1 without such a one.
int AddIdImageToList(int id, QList<QIcon> &images);

// The same as in TJXSEKBWork, but for joins in SEDATA. Group -1 is none.
int AddValuesToCacheId(const QList<int> &ids);
QList<int> GetValuesFromCacheId(int group);
void DeleteValuesFromCacheId(int group);

} // namespace JXSECmn
