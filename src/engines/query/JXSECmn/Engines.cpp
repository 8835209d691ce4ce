/*
 * Reads the offered engines and their pictures from SEKB once, through zqBase::Knowledge, and
 * hands out copies that callers may cut down, as getSesPlug() does for one tool. GetSEIds() turns
 * ids into descriptions whose picture numbers count in the caller's own list, not in the common
 * one. The sorting and searching functions work on such descriptions or on bare ids, without the
 * database. The last three functions keep groups of ids in SEDATA.
 */
#include "JXSECmn/Engines.h"
#include "JXSECmn/Fib.h"
#include "JXSECmn/Pictures.h"
#include "JXSEJobCmn/CacheId.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/objects/Text.h"
#include "zqBase/Knowledge.h"

using zqDataStore::IIdStore;

namespace JXSECmn {
namespace {

// The order counts: SesSortByName() ranks these engines by their place here.
constexpr std::array mainEngines{-10299, -10240, -1604, -1415, -1381};

struct Offered
{
    Ref<IIdStore> engines;
    QList<QIcon> images;
};

Offered readOffered()
{
    static QList<QIcon> images; // grows only: open windows have the places of the former ones
    const Ref<IIdStore> engines = zqDataStore::IdStore_Create();
    JXSEJobCmn::TJXSEKBWork work;
    TFib fib(u"SEKB"_qs);
    const TFibOpen open(fib);
    // The left joins keep engines that have no hint, picture or location. If a join gives several
    // rows for one engine, they fill the same entry, and the last row's texts stay.
    const QString sql = u"SELECT S.ID, S.VARCHECKNAME, S.LANGUAGE, S.COUNTRY, S.GROUP_NAME, N.NAME, H.HINT, K.LOCATION_ID, I.PICTURE_DATA "
        "FROM SE S JOIN DESCRIPTION_NAME N ON N.ID = S.ID LEFT JOIN DESCRIPTION_HINT H ON H.ID = S.ID "
        "LEFT JOIN DESCRIPTION_DEBUG D ON D.ID = S.ID LEFT JOIN KB K ON K.SE_ID = S.ID "
        "LEFT JOIN DESCRIPTION_PICTURE P ON P.DESCRIPTION_ID = S.ID LEFT JOIN PICTURE_IMAGE I ON I.ID = P.PICTURE_ID "
        "WHERE COALESCE(D.DEBUG_LEVEL, 0) = 0 AND TRIM(N.NAME) <> ''"_qs;
    for (fib.QueryBegin(sql); fib.Next();) {
        const QString variable = fib.Field(u"VARCHECKNAME"_qs).toString();
        // An engine that names a variable is offered only while that variable has a value.
        if (!variable.isEmpty() && work.GetVarValue(variable).isEmpty())
            continue;
        const Ref<IIdStore> engine = engines->GetChild(fib.Field(u"ID"_qs).toInt());
        engine->SetValue(0, fib.Field(u"NAME"_qs).toString());
        engine->SetValue(1, fib.Field(u"HINT"_qs).toString());
        const QByteArray picture = fib.Field(u"PICTURE_DATA"_qs).toByteArray();
        // The number is taken before the picture is added: with 12 pictures so far, the new one
        // gets 12.
        engine->SetValue(2, picture.isEmpty() ? -1 : int(images.size()));
        if (!picture.isEmpty())
            images += JXSEJobCmn::PictureOfEngine(picture);
        engine->SetValue(4, fib.Field(u"LANGUAGE"_qs).toString());
        engine->SetValue(5, fib.Field(u"COUNTRY"_qs).toString());
        engine->SetValue(6, fib.Field(u"GROUP_NAME"_qs).toString());
        if (fib.Field(u"LOCATION_ID"_qs).toInt())
            engine->SetValue(7, true);
    }
    for (fib.QueryBegin(u"SELECT SE_ID, SEPLUGIN_ID FROM SE_SEPLUGIN"_qs); fib.Next();) {
        const int id = fib.Field(u"SE_ID"_qs).toInt();
        // Without IsChild() an engine left out above would come back here as an entry with tool
        // ids but no name.
        if (engines->IsChild(id))
            engines->GetChild(id)->GetChild(3)->SetValue(fib.Field(u"SEPLUGIN_ID"_qs).toInt(), true);
    }
    return {engines, images};
}

const Offered &offered()
{
    return zqBase::Knowledge<readOffered>();
}

int checked(int index)
{
    if (index < 0)
        throw Exception(tr("Incorrect index found."));
    return index;
}

} // namespace

Ref<IIdStore> getSesInfo()
{
    // A copy, since callers change it; the original serves the whole process.
    return offered().engines->Clone();
}

Ref<IIdStore> getSesPlug(int toolId)
{
    const Ref<IIdStore> engines = getSesInfo();
    for (const int id : engines->GetIds()) {
        if (!engines->GetChild(id)->GetChild(3)->IsValue(toolId))
            engines->Delete(id);
    }
    return engines;
}

QString NameOfEngine(IIdStore &engines, int id)
{
    const QString name = engines.GetChild(id)->GetValue(0).toString();
    return name.isEmpty() ? tr("Search engine %1").arg(std::abs(id)) : name;
}

const QList<QIcon> &getSesImages()
{
    return offered().images;
}

// Ids that the tool isn't offered are skipped, so places in the result can differ from those in
// `ids`. An id given twice gives two descriptions and adds its picture twice.
QList<TJXSEDescription> GetSEIds(int toolId, const QList<int> &ids, QList<QIcon> &images)
{
    const Ref<IIdStore> engines = getSesPlug(toolId);
    QList<TJXSEDescription> descriptions;
    for (const int id : ids) {
        if (!engines->IsChild(id))
            continue;
        const Ref<IIdStore> engine = engines->GetChild(id);
        TJXSEDescription description{.Id = id, .Name = engine->GetValue(0).toString(), .Hint = engine->GetValue(1).toString()};
        if (const int image = engine->GetValue(2).toInt(); image >= 0) {
            // The place in the caller's list: if that holds 3 pictures, common picture 7 becomes 3
            // here.
            description.ImageIndex = int(images.size());
            images += getSesImages()[image];
        }
        descriptions += description;
    }
    return descriptions;
}

QList<TJXSEDescription> GetSEIds(int toolId, const QString &ids, QList<QIcon> &images)
{
    return GetSEIds(toolId, StringToIdsArray(ids), images);
}

QList<int> StringToIdsArray(const QString &text)
{
    QList<int> ids;
    for (const QString &part : text.split(u',')) {
        bool isNumber = false;
        // What isn't a number is passed over: "-1604, x,-1381" gives -1604 and -1381, and an empty
        // text gives an empty list.
        if (const int id = part.trimmed().toInt(&isNumber); isNumber)
            ids += id;
    }
    return ids;
}

QList<int> SesSortByName(const QList<TJXSEDescription> &descriptions)
{
    QList<int> order(descriptions.size());
    std::iota(order.begin(), order.end(), 0);
    // An engine that isn't a main one gets the rank 5, the size of the array, so these come last
    // and are sorted by name among themselves. The ids -7, -1381, -10240 have the ranks 5, 4, 1
    // and give the order 2, 1, 0.
    const auto rank = [&](int place) { return std::ranges::find(mainEngines, descriptions[place].Id) - mainEngines.begin(); };
    std::ranges::stable_sort(order, [&](int a, int b) {
        return rank(a) != rank(b) ? rank(a) < rank(b) : descriptions[a].Name.localeAwareCompare(descriptions[b].Name) < 0;
    });
    return order;
}

// The reverse of SesSortByName(): the order 2, 1, 0 of the ids -7, -1381, -10240 gives -10240
// place 0, -1381 place 1 and -7 place 2. Of an id that occurs twice the later place stays.
std::map<int, int> SesInvert(const QList<int> &order, const QList<TJXSEDescription> &descriptions)
{
    std::map<int, int> places;
    for (qsizetype i = 0; i < order.size(); ++i)
        places[descriptions[order[i]].Id] = int(i);
    return places;
}

int CompareDescription(const TJXSEDescription &a, const TJXSEDescription &b, int &groupA, int &groupB)
{
    groupA = a.ImageIndex >= 0;
    groupB = b.ImageIndex >= 0;
    // Without a picture the index is -1, so such entries come before those with one; names decide
    // between equal indexes.
    return a.ImageIndex != b.ImageIndex ? a.ImageIndex - b.ImageIndex : a.Name.localeAwareCompare(b.Name);
}

int FindIndexInIdsArray(const QList<int> &ids, int id)
{
    // A binary search, so in an unsorted list it can miss an id that is there. In -1604, -1381 the
    // search for -1500 stops at -1381, which isn't equal, and gives -1.
    const auto found = std::ranges::lower_bound(ids, id);
    return found != ids.end() && *found == id ? int(found - ids.begin()) : -1;
}

int FindIndexInIdsArrayWithCheck(const QList<int> &ids, int id)
{
    return checked(FindIndexInIdsArray(ids, id));
}

int FindIndexInDescrArrayWithCheck(const QList<TJXSEDescription> &descriptions, int id)
{
    const auto found = std::ranges::find(descriptions, id, &TJXSEDescription::Id);
    return checked(found != descriptions.end() ? int(found - descriptions.begin()) : -1);
}

int AddIdImageToList(int id, QList<QIcon> &images)
{
    // Local marks are tried first, and SEKB is opened just for ids that have none. If both fail,
    // the list stays as it was.
    QIcon picture = ImageToLocal(id);
    if (picture.isNull()) {
        TFib fib(u"SEKB"_qs);
        const TFibOpen open(fib);
        fib.QueryBegin(u"SELECT PICTURE_DATA FROM PICTURE_IMAGE WHERE ID = :ID"_qs, id);
        if (fib.Next())
            picture = JXSEJobCmn::PictureOfEngine(fib.Field(u"PICTURE_DATA"_qs).toByteArray());
    }
    if (picture.isNull())
        return -1;
    images += picture;
    return int(images.size()) - 1;
}

int AddValuesToCacheId(const QList<int> &ids)
{
    // The pointer that ToolDatabase() returns lives to the end of the statement, and so keeps the
    // connection for the call.
    return JXSEJobCmn::AddCacheGroup(*ToolDatabase(u"SEDATA"_qs), ids);
}

QList<int> GetValuesFromCacheId(int group)
{
    return group == -1 ? QList<int>() : JXSEJobCmn::ReadCacheGroup(*ToolDatabase(u"SEDATA"_qs), group);
}

void DeleteValuesFromCacheId(int group)
{
    if (group != -1)
        JXSEJobCmn::DeleteCacheGroup(*ToolDatabase(u"SEDATA"_qs), group);
}

} // namespace JXSECmn
