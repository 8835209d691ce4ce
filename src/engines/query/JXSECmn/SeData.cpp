#include "JXSECmn/SeData.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSECmn/Pictures.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Values.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqUtils/CRC32.h"
#include <QStringBuilder>
#include <QtEndian>

namespace JXSECmn {
namespace {

constexpr int longestName = 252;

void save(TFib &fib, const QString &sql, const auto &...values)
{
    const TFibOpen open(fib);
    fib.QueryExec(sql, values...);
    fib.Commit();
}

// The value of the column V; invalid without a row.
QVariant valueOf(TFib &fib, const QString &sql, const auto &...values)
{
    const TFibOpen open(fib);
    QVariant value;
    for (fib.QueryBegin(sql, values...); fib.Next();)
        value = fib.Field(u"V"_qs);
    return value;
}

template<class Convert>
QMap<int, QString> textsById(TFib &fib, const QString &sql, const QList<int> &ids, Convert convert)
{
    const TFibOpen open(fib);
    QMap<int, QString> texts;
    for (const int id : ids) {
        for (fib.QueryBegin(sql, id); fib.Next();)
            texts[id] = convert(fib.Field(u"V"_qs));
    }
    return texts;
}

// A zlib stream, or a zero byte and the text as it is when that is shorter.
QByteArray packed(const QString &text)
{
    const QByteArray plain = text.toUtf8(), stream = qCompress(plain, 9).sliced(4);
    return stream.size() <= plain.size() ? stream : QByteArray(1, '\0').append(plain);
}

QString unpacked(const QVariant &stored)
{
    const QByteArray bytes = stored.toByteArray();
    if (bytes.isEmpty() || bytes[0] == '\0')
        return QString::fromUtf8(bytes.mid(1));
    QByteArray guess(4, Qt::Uninitialized); // of the length; qUncompress() goes beyond it
    qToBigEndian(quint32(4 * bytes.size()), guess.data());
    return QString::fromUtf8(qUncompress(guess.append(bytes)));
}

QByteArray variable(TFib &fib, const QString &name)
{
    return valueOf(fib, u"SELECT VARVALUE AS V FROM GETVAR_PROC(:A)"_qs, name).toByteArray();
}

void setVariable(TFib &fib, const QString &name, const QByteArray &value)
{
    save(fib, u"EXECUTE PROCEDURE SETVAR_PROC(:A, :B)"_qs, name, value);
}

TDescription readDescription(const TFib &fib)
{
    return {fib.Field(u"ID"_qs).toInt(), fib.Field(u"NAME"_qs).toString(), fib.Field(u"HINT"_qs).toString(),
            fib.Field(u"DESCRIPTION"_qs).toString(), VarToInt(fib.Field(u"IMAGE"_qs), -1),
            GetColorIndex(VarToInt(fib.Field(u"COLOR"_qs), -1)), fib.Field(u"PICTURE_DATA"_qs).toByteArray()};
}

// `ids` is a query. With JOIN, or with ID IN, the database engine would look through the descriptions of all projects.
TDescriptions descriptions(TFib &fib, const QString &ids, const auto &...values)
{
    const TFibOpen open(fib);
    TDescriptions rows;
    for (fib.QueryBegin(u"SELECT V.* FROM (SELECT DISTINCT %1) C LEFT JOIN DESCRIPTIONFULLPICTURE_VIEW V ON V.ID = C.ID "
                        "WHERE V.ID IS NOT NULL ORDER BY V.ID"_qs.arg(ids), values...); fib.Next();)
        rows += readDescription(fib);
    return rows;
}

const QString inGroup = QStringLiteral("ID FROM CACHEID WHERE GROUP_ID = :A");

void savePhrase(TFib &fib, int project, int phraseType, TDescription &phrase)
{
    if (phrase.State == TDescription::New) {
        phrase.Id = db_GetGenValue(fib, u"DESCRIPTION_GEN"_qs);
        phrase.Name.truncate(longestName);
        fib.QueryExec(u"INSERT INTO DESCRIPTION (ID) VALUES (:A)"_qs, phrase.Id);
        fib.QueryExec(u"INSERT INTO DESCRIPTION_NAME (ID, NAME) VALUES (:A, :B)"_qs, phrase.Id, phrase.Name);
        fib.QueryExec(u"INSERT INTO SEPHRASE (ID, PHRASE_TYPE) VALUES (:A, :B)"_qs, phrase.Id, phraseType);
        fib.QueryExec(u"INSERT INTO SEPHRASE_PROJECT (SEPHRASE_ID, PROJECT_ID) VALUES (:A, :B)"_qs, phrase.Id, project);
    } else {
        fib.QueryExec(u"DELETE FROM DESCRIPTION_DESCRIPTION WHERE ID = :A"_qs, phrase.Id);
        fib.QueryExec(u"DELETE FROM DESCRIPTION_IMAGE WHERE ID = :A"_qs, phrase.Id);
    }
    if (!phrase.Description.isEmpty())
        fib.QueryExec(u"INSERT INTO DESCRIPTION_DESCRIPTION (ID, DESCRIPTION) VALUES (:A, :B)"_qs, phrase.Id, phrase.Description);
    if (phrase.Image >= 0)
        fib.QueryExec(u"INSERT INTO DESCRIPTION_IMAGE (ID, IMAGE) VALUES (:A, :B)"_qs, phrase.Id, phrase.Image);
    phrase.State = TDescription::Stored;
}

QString activeName(const TProfileGroup &group)
{
    return group.Name() + u"Active"_qs;
}

} // namespace

int db_GetGenValue(TFib &fib, const QString &generator, int step)
{
    return valueOf(fib, u"SELECT GEN_ID(%1, %2) AS V FROM RDB$DATABASE"_qs.arg(generator).arg(step)).toInt();
}

int db_SetCache(TFib &fib, const QList<int> &ids)
{
    if (ids.isEmpty())
        return 0;
    const TFibOpen open(fib);
    const int group = db_GetGenValue(fib, u"CACHEID_GEN"_qs);
    for (const int id : QSet(ids.begin(), ids.end()))
        fib.QueryExec(u"INSERT INTO CACHEID (GROUP_ID, ID) VALUES (:A, :B)"_qs, group, id);
    return group;
}

QMap<int, QString> db_GetUrls(TFib &fib, const QList<int> &ids)
{
    return textsById(fib, u"SELECT URL AS V FROM URLCACHE WHERE ID = :A"_qs, ids, std::mem_fn(&QVariant::toString));
}

QMap<int, QString> db_GetSites(TFib &fib, const QList<int> &ids)
{
    return textsById(fib, u"SELECT SITEDOMAIN AS V FROM SITEDOMAINCACHE WHERE ID = :A"_qs, ids, std::mem_fn(&QVariant::toString));
}

QMap<int, QString> db_GetPackText(TFib &fib, const QList<int> &ids)
{
    return textsById(fib, u"SELECT DATA AS V FROM CRCDATA WHERE ID = :A"_qs, ids, unpacked);
}

int db_AddPackText(TFib &fib, const QString &text)
{
    if (text.isEmpty())
        return 0;
    const QByteArray data = packed(text);
    quint32 state = ~0u;
    zqUtils::CalcCRC32(data, state);
    const int crc = int(~state);

    const TFibOpen open(fib);
    int id = 0;
    for (fib.QueryBegin(u"SELECT ID, DATA FROM CRCDATA WHERE CRC = :A"_qs, crc); fib.Next();) {
        if (fib.Field(u"DATA"_qs).toByteArray() == data)
            id = fib.Field(u"ID"_qs).toInt();
    }
    if (id) {
        fib.QueryExec(u"UPDATE CRCDATA SET CNT = CNT + 1 WHERE ID = :A"_qs, id);
    } else {
        id = db_GetGenValue(fib, u"CRCDATA_GEN"_qs);
        fib.QueryExec(u"INSERT INTO CRCDATA (ID, CRC, DATA, CNT) VALUES (:A, :B, :C, 1)"_qs, id, crc, data);
    }
    return id;
}

QString db_GetDataStore(TFib &fib, const QString &name)
{
    return valueOf(fib, u"SELECT DATATEXT AS V FROM READDATASTORE(:A)"_qs, name).toString();
}

void db_SetDataStore(TFib &fib, const QString &name, const QString &text)
{
    save(fib, u"EXECUTE PROCEDURE WRITEDATASTORE(:A, :B, NULL)"_qs, name, text);
}

QString db_GetVarValue(TFib &fib, const QString &name)
{
    return QString::fromUtf8(variable(fib, name));
}

void db_SetVarValue(TFib &fib, const QString &name, const QString &text)
{
    setVariable(fib, name, text.toUtf8());
}

QStringList db_GetVarList(TFib &fib, const QString &name)
{
    return db_GetVarValue(fib, name).split(u"\r\n"_qs, Qt::SkipEmptyParts);
}

void db_SetVarList(TFib &fib, const QString &name, const QStringList &lines)
{
    db_SetVarValue(fib, name, lines.join(u"\r\n"));
}

Ref<zqDataStore::IIdStore> db_GetVarIdStore(TFib &fib, const QString &name)
{
    const auto value = zqDataStore::IdStore_Create();
    if (const QByteArray bytes = variable(fib, name); !bytes.isEmpty() && !IdStore_LoadFromMem(value, bytes))
        throw Exception(tr("The stored setting \"%1\" is damaged.").arg(name));
    return value;
}

void db_SetVarIdStore(TFib &fib, const QString &name, const Ref<zqDataStore::IIdStore> &value)
{
    using zqDataStore::TIdStoreInfo;
    setVariable(fib, name, IdStore_SaveToMem(value, {7, TIdStoreInfo::Deflate | TIdStoreInfo::Checksum}));
}

int db_GetActiveZaraziReport(TFib &fib)
{
    return VarToInt(db_GetDataStore(fib, u"ActiveZaraziReport"_qs), -10111);
}

int db_GetProjectId(TFib &fib, const QString &pluginName, const QString &projectUrl)
{
    return doCheckProject(fib, pluginName % u'_' % projectUrl, true);
}

int db_GetProjectId(TFib &fib, const ReportStore &store)
{
    SetProjectLocalId(store, db_GetProjectId(fib, GetPluginName(store), GetProjectUrl(store)));
    return GetProjectLocalId(store);
}

int TDescription::SortKey() const
{
    return Image < 0 ? INT_MAX : Image < 256 ? INT_MAX - 256 + Image : Image - 256;
}

TDescriptions db_LoadDescription(TFib &fib, int group)
{
    return descriptions(fib, inGroup, group);
}

TDescriptions db_SelectDescription(TFib &fib, const QList<int> &ids)
{
    const TFibOpen open(fib);
    return descriptions(fib, inGroup + u" AND ID NOT IN (SELECT ID FROM DESCRIPTION_MORE WHERE DEBUG_LEVEL > 0)"_qs, db_SetCache(fib, ids));
}

TDescriptions db_LoadPhrases(TFib &fib, const ReportStore &store, int phraseType)
{
    return descriptions(fib, u"S.ID FROM SEPHRASE S JOIN SEPHRASE_PROJECT P ON P.SEPHRASE_ID = S.ID "
                             "WHERE S.PHRASE_TYPE = :A AND P.PROJECT_ID = :B"_qs,
                        phraseType, GetProjectLocalId(store));
}

void CheckDescriptionsIds(TFib &fib, int group, int project, int phraseType)
{
    fib.QueryExec(u"DELETE FROM CACHEID C WHERE C.GROUP_ID = :A AND NOT EXISTS (SELECT 1 FROM SEPHRASE S JOIN SEPHRASE_PROJECT P "
                  "ON P.SEPHRASE_ID = S.ID WHERE S.ID = C.ID AND S.PHRASE_TYPE = :B AND P.PROJECT_ID = :C)"_qs,
                  group, phraseType, project);
}

QList<TJXSEDescription> GetDescriptionsForCacheIdGroup(TFib &fib, int group, QList<QIcon> &images, QHash<int, int> *marks)
{
    TDescriptions rows = db_LoadDescription(fib, group);
    std::ranges::stable_sort(rows, {}, &TDescription::SortKey);
    QHash<int, int> pictures; // by mark
    QList<TJXSEDescription> all;
    for (const TDescription &row : std::as_const(rows)) {
        if (row.Image >= 0 && !pictures.contains(row.Image))
            pictures[row.Image] = AddIdImageToList(row.Image, images);
        if (row.Image >= 0 && marks)
            marks->insert(row.Id, row.Image);
        const bool isDescribed = !row.Description.isEmpty();
        all.append({row.Id, row.Name, isDescribed ? row.Description : row.Name, isDescribed ? row.Name : row.Hint, row.Description,
                    pictures.value(row.Image, -1)});
    }
    std::ranges::sort(all, {}, &TJXSEDescription::Id);
    return all;
}

bool db_SavePhrase(TFib &fib, const ReportStore &store, int phraseType, TDescriptions &phrases)
{
    if (std::ranges::count(phrases, TDescription::Stored, &TDescription::State) == phrases.size())
        return false;
    TDescriptions stored;
    {
        const TFibOpen open(fib);
        for (TDescription phrase : std::as_const(phrases)) {
            if (phrase.State == TDescription::Deleted) {
                fib.QueryExec(u"DELETE FROM DESCRIPTION WHERE ID = :A"_qs, phrase.Id);
                continue;
            }
            if (phrase.State != TDescription::Stored)
                savePhrase(fib, GetProjectLocalId(store), phraseType, phrase);
            stored += phrase;
        }
        if (fib.CheckStop())
            return false;
        fib.Commit();
    }
    phrases = stored;
    return true;
}

TDescriptions db_GetReportsInfo(TFib &fib, const ReportStore &store)
{
    const TFibOpen open(fib);
    TDescriptions reports;
    const QString sql = u"SELECT V.*, P.FILENAME FROM PACKAGES P JOIN DESCRIPTIONFULLPICTURE_VIEW V ON V.ID = P.ID "
        "WHERE P.SEPLUGIN_ID = :A AND P.PACKAGE_TYPE = 0 ORDER BY P.SORT_ORDER, P.ID"_qs;
    for (fib.QueryBegin(sql, GetPluginCode(store)); fib.Next();) {
        TDescription report = readDescription(fib);
        const qsizetype bar = report.Name.indexOf(u'|');
        report.Hint = report.Name.mid(bar + 1);
        report.Name.truncate(std::max<qsizetype>(bar, 0));
        report.Description = fib.Field(u"FILENAME"_qs).toString();
        reports += report;
    }
    return reports;
}

QString TProfileGroup::Name() const
{
    return u"Profile%1_%2_%3"_qs.arg(PluginCode).arg(ProjectLocalId).arg(ReportCode);
}

TProfileGroup ProfileGroupOf(const ReportStore &store)
{
    return {GetPluginCode(store), GetProjectLocalId(store), GetReportCode(store)};
}

QList<TTextProfile> db_GetProfiles(TFib &fib, const TProfileGroup &group)
{
    const TFibOpen open(fib);
    QList<TTextProfile> profiles;
    for (fib.QueryBegin(u"SELECT ID, NAME, PROFILEDATA, IMAGE FROM PROFILE WHERE PROFILENAME = :A ORDER BY ID"_qs, group.Name()); fib.Next();) {
        profiles.append({fib.Field(u"ID"_qs).toInt(), fib.Field(u"NAME"_qs).toString(),
                         Crawlcommon::SplitCommaText(fib.Field(u"PROFILEDATA"_qs).toString()), VarToInt(fib.Field(u"IMAGE"_qs), -1)});
    }
    return profiles;
}

std::optional<QStringList> db_ProfileLoad(TFib &fib, int profileId)
{
    const QVariant text = valueOf(fib, u"SELECT PROFILEDATA AS V FROM PROFILE WHERE ID = :A"_qs, profileId);
    return text.isValid() ? std::optional(Crawlcommon::SplitCommaText(text.toString())) : std::nullopt;
}

QStringList db_ProfileLoad(TFib &fib, const ReportStore &store)
{
    const auto lines = db_ProfileLoad(fib, GetProfileId(store));
    if (!lines)
        throw Exception(tr("The %1 profile was not found in the database.").arg(GetProfileId(store)));
    SetProfile(store, *lines);
    return *lines;
}

int db_ProfileSave(TFib &fib, const TProfileGroup &group, const QString &name, const QStringList &lines, int image)
{
    const TFibOpen open(fib);
    fib.QueryExec(u"EXECUTE PROCEDURE INSERTPROFILE_PROC(:A, :B, :C, :D)"_qs,
                  name.left(longestName), group.Name(), lines.isEmpty() ? QVariant() : QVariant(Crawlcommon::CommaText(lines)), image);
    fib.Commit();
    return fib.Field(u"ID"_qs).toInt();
}

void db_ProfileSave(TFib &fib, int profileId, const QStringList &lines)
{
    save(fib, u"UPDATE PROFILE SET PROFILEDATA = :A WHERE ID = :B"_qs, Crawlcommon::CommaText(lines), profileId);
}

int db_GetActiveProfile(TFib &fib, const TProfileGroup &group, int wantedId)
{
    const TFibOpen open(fib);
    for (const int id : {wantedId, db_GetDataStore(fib, activeName(group)).toInt()}) {
        if (db_ProfileLoad(fib, id))
            return id;
    }
    return db_GetProfiles(fib, group).value(0).Id;
}

void db_SetActiveProfile(TFib &fib, const ReportStore &store, int profileId, const QStringList &lines)
{
    db_SetDataStore(fib, activeName(ProfileGroupOf(store)), QString::number(profileId));
    SetProfileId(store, profileId);
    SetProfile(store, lines);
}

} // namespace JXSECmn
