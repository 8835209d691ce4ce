/*
 * Answers questions about search engines from the database SEKB: which of them a tool id has, how
 * they are described, and by which rules they are asked. Callers with many ids put them into a
 * cache group first, let CheckSEExistsIds() thin it out and then read the descriptions by joining
 * with what is left. A single id needs no group. Variables may also come from a second database,
 * SEDATA, which is opened when the first one is asked for.
 */
#include "JXSEJobCmn/KBWork.h"
#include "JXSEJobCmn/CacheId.h"
#include "JXSEJobCmn/Records.h"
#include "zqStSkins/Pictures.h"
#include <QPixmap>
#include <QRegularExpression>

using platform::Query, platform::Transaction;

namespace JXSEJobCmn {
namespace {

// readInfo() takes the columns by position, so their order here and there must stay the same. The
// left joins keep an engine that lacks a hint, a picture or another part. The blank at the end
// lets callers append their JOIN or WHERE.
const QString descriptions = u"SELECT S.ID, N.NAME, H.HINT, D.DEBUG_LEVEL, S.COUNTRY, S.LANGUAGE, S.GROUP_NAME, I.PICTURE_DATA "
    "FROM SE S LEFT JOIN DESCRIPTION_NAME N ON N.ID = S.ID LEFT JOIN DESCRIPTION_HINT H ON H.ID = S.ID "
    "LEFT JOIN DESCRIPTION_DEBUG D ON D.ID = S.ID LEFT JOIN DESCRIPTION_PICTURE P ON P.DESCRIPTION_ID = S.ID "
    "LEFT JOIN PICTURE_IMAGE I ON I.ID = P.PICTURE_ID "_qs;

TSEInfo readInfo(const Query &row, QList<QIcon> *images)
{
    TSEInfo info{row.integer(0), row.text(1), row.text(2), row.integer(3), -1, row.text(4), row.text(5), row.text(6)};
    if (images && !row.isNull(7)) {
        // The index is the list's size before the picture is added: with 4 pictures in it, this
        // engine gets 4. Lists that already hold pictures can thus be passed on from call to call.
        // Without a list or a picture the index stays -1.
        info.ImageIndex = int(images->size());
        images->append(PictureOfEngine(row.bytes(7)));
    }
    return info;
}

} // namespace

TJXSEKBWork::TJXSEKBWork() : m_database(platform::openDatabase(u"SEKB"_qs)) {}

int TJXSEKBWork::AddValuesToCacheId(const QList<int> &ids)
{
    return AddCacheGroup(m_database, ids);
}

QList<int> TJXSEKBWork::GetValuesFromCacheId(int group)
{
    return ReadCacheGroup(m_database, group);
}

void TJXSEKBWork::DeleteValuesFromCacheId(int group)
{
    DeleteCacheGroup(m_database, group);
}

void TJXSEKBWork::CheckSEExistsIds(int group, int toolId, bool ignoreDebug)
{
    // Removes rows of this group only; the engines themselves stay. An engine without a row in
    // DESCRIPTION_DEBUG counts as one without a debug level and is kept.
    execute(m_database, u"DELETE FROM CACHEID C WHERE GROUP_ID = :GROUP_ID AND (NOT EXISTS (SELECT 1 FROM SE_SEPLUGIN P "
        "WHERE P.SE_ID = C.ID AND P.SEPLUGIN_ID = :TOOL) OR (:IGNORE_DEBUG = 1 AND EXISTS (SELECT 1 FROM DESCRIPTION_DEBUG D "
        "WHERE D.ID = C.ID AND D.DEBUG_LEVEL <> 0)))"_qs,
        {{u"GROUP_ID"_qs, group}, {u"TOOL"_qs, toolId}, {u"IGNORE_DEBUG"_qs, int(ignoreDebug)}});
}

bool TJXSEKBWork::ChecSEExistsId(int id, int toolId, bool ignoreDebug)
{
    Transaction transaction(m_database, Transaction::Read);
    // The same rule as in CheckSEExistsIds(), for one id and without a group. No row means that
    // the tool id doesn't have the engine; a missing debug level is read as 0 and passes.
    Query row(transaction, u"SELECT COALESCE(D.DEBUG_LEVEL, 0) FROM SE_SEPLUGIN P LEFT JOIN DESCRIPTION_DEBUG D ON D.ID = P.SE_ID "
                           "WHERE P.SE_ID = :ID AND P.SEPLUGIN_ID = :TOOL"_qs,
              id, toolId);
    return row.next() && !(ignoreDebug && row.integer(0));
}

QList<int> TJXSEKBWork::GetSEIdsForPlugin(int toolId)
{
    QList<int> ids;
    Transaction transaction(m_database, Transaction::Read);
    for (Query row(transaction, u"SELECT SE_ID FROM SE_SEPLUGIN WHERE SEPLUGIN_ID = :TOOL ORDER BY SE_ID"_qs, toolId); row.next();)
        ids += row.integer(0);
    return ids;
}

QList<TSEInfo> TJXSEKBWork::GetDescriptionsForCacheIdGroup(int group, QList<QIcon> *images)
{
    QList<TSEInfo> infos;
    Transaction transaction(m_database, Transaction::Read);
    // The inner join drops ids of the group that SE doesn't know, so the answer can be shorter
    // than the group. Match its entries by Id, not by place.
    for (Query row(transaction, descriptions + u"JOIN CACHEID C ON C.ID = S.ID WHERE C.GROUP_ID = :GROUP_ID ORDER BY S.ID"_qs, group); row.next();)
        infos += readInfo(row, images);
    return infos;
}

std::optional<TSEInfo> TJXSEKBWork::GetDescriptionsForSEId(int id, QList<QIcon> *images)
{
    Transaction transaction(m_database, Transaction::Read);
    Query row(transaction, descriptions + u"WHERE S.ID = :ID"_qs, id);
    return row.next() ? std::optional(readInfo(row, images)) : std::nullopt;
}

QString TJXSEKBWork::GetVarValue(const QString &name)
{
    if (!m_user)
        m_user.reset(new platform::Database(platform::openDatabase(u"SEDATA"_qs)));
    // A row in the user's database wins even when its value is empty, as the search ends with the
    // first row found. A name that neither database has gives a null string.
    for (platform::Database *database : {m_user.get(), &m_database}) {
        Transaction transaction(*database, Transaction::Read);
        Query row(transaction, u"SELECT VARVALUE FROM VARS WHERE VARNAME = :NAME"_qs, name);
        if (row.next())
            return QString::fromUtf8(row.bytes(0));
    }
    return {};
}

std::optional<QString> TJXSEKBWork::GetRules(int id, int toolId, int mode)
{
    Transaction transaction(m_database, Transaction::Read);
    // Rules stored under mode -1 serve where the mode has none of its own. For mode 2 the rows can
    // be 2 and -1; the descending order puts 2 first, and only the first row is read.
    Query row(transaction, u"SELECT RULES FROM SE_QUERY WHERE SE_ID = :ID AND SEPLUGIN_ID = :TOOL AND MODE IN (:MODE, -1) "
                           "ORDER BY MODE DESC"_qs,
              id, toolId, mode);
    return row.next() ? std::optional(row.text(0)) : std::nullopt;
}

quint32 TJXSEKBWork::GetResultKinds(int toolId)
{
    // Multiline lets ^ match at the start of each line of the rules, not just at the start of the
    // text.
    static const QRegularExpression rule(u"^result (\\w) *="_qs, QRegularExpression::MultilineOption);
    quint32 kinds = 0;
    Transaction transaction(m_database, Transaction::Read);
    for (Query row(transaction, u"SELECT RULES FROM SE_QUERY WHERE SEPLUGIN_ID = :TOOL"_qs, toolId); row.next();) {
        // Rules with "result a =" and "result v =" set bits 1 and 3, which makes 10. An unknown
        // letter has number -1 and is raised to 0, natural, since a shift by a negative number is
        // undefined.
        for (const QRegularExpressionMatch &match : rule.globalMatch(row.text(0)))
            kinds |= 1u << std::max(0, kindNumber(match.captured(1).front().toLatin1()));
    }
    return kinds;
}

QIcon PictureOfEngine(const QByteArray &data)
{
    // Only data that begins with the tag itself is drawn as SVG. For the rest Qt finds out the
    // format; if it can't, the pixmap stays null and the icon is empty.
    if (data.startsWith("<svg"))
        return zqStSkins::PictureFromSvg(data);
    QPixmap picture;
    picture.loadFromData(data);
    return QIcon(picture);
}

} // namespace JXSEJobCmn
