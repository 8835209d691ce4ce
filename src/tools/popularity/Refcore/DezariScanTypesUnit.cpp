/*
 * Turns a profile, kept as name=value lines, into the record that a scan or report works from, and
 * holds the conversions around it. ReadScanRecord() is the main path: it takes the checked engines
 * through GetSeIds3(), the checked pages or competitors through a temporary id group in SEDATA,
 * and builds parallel lists of ids and descriptions. The record's own methods then turn a phrase
 * into an address or into the text to ask about, depending on whether it is a page of the project
 * or a competitor.
 */
#include "Refcore/DezariScanTypesUnit.h"
#include "Crawlcommon/MasksAdv.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Tools.h"
#include "JXSEJobCmn/KBWork.h"
#include "core/Fields.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlApi.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/EncodingUtils.h"
#include <QRegularExpression>

using namespace JXSECmn;

namespace Refcore {
namespace {

bool isLineOf(const QString &line, const QString &name)
{
    return line.startsWith(QString(name).append(u'='), Qt::CaseInsensitive);
}

bool isSwitchedOn(const QVariant &value)
{
    // A value that isn't set converts to 0 and so counts as off; among texts just the three words
    // below switch on.
    if (value.typeId() != QMetaType::QString)
        return value.toInt() != 0;
    return QStringList{"1", "true", "on"}.contains(value.toString(), Qt::CaseInsensitive);
}

QString joined(const QString &base, const QString &page)
{
    // Avoids a doubled slash: "example.com/" and "/a.html" give "example.com/a.html". The page "/"
    // is the base itself and adds nothing.
    if (base.isEmpty() || page == u"/")
        return base.isEmpty() ? page : base;
    return QString(base.endsWith(u'/') ? base : QString(base).append(u'/')).append(page.startsWith(u'/') ? page.sliced(1) : page);
}

} // namespace

int PhraseKindOf(TScanCode scan)
{
    return IsOfCompetitors(scan) ? ptLinkCompetitor : ptOwnPage;
}

QString ReportIdOf(TScanCode scan)
{
    const QList<TScanCode> order{scanMySite, scanCompetitors, scanLinkingPages, scanLinkTexts, scanLinkingSites};
    return QString("LK0%1").arg(order.indexOf(scan) + 1);
}

QString SourceName(int id)
{
    switch (id) {
    case seTrafficRank: return tr("Traffic Rank");
    case seIndexHistoric: return tr("Majestic SEO (Historic index)");
    case seIndexFresh: return tr("Majestic SEO (Fresh index)");
    case seWebmasterTools: return tr("Google Webmaster Tools");
    default: return {};
    }
}

bool CanAskRank(int id)
{
    return JXSEJobCmn::TJXSEKBWork().GetRules(id, toolRanks, 0).has_value();
}

bool CanAskSource(int id)
{
    using namespace zqScanUtils;
    return IsUrlApi(id) && UrlApiMgr()->Provider(id == seWebmasterTools ? upWebmasterTools : upIndex);
}

qint32 Int64to32(qint64 count)
{
    if (count <= INT32_MAX)
        return qint32(count);
    const qint64 thousands = count / 1000;
    // The top two bits 10 mark a number of thousands, which leaves 30 bits for it: 3,000,000,999
    // is stored as 0x80000000 | 3,000,000 and read back as 3,000,000,000.
    return qint32(thousands < 0x40000000 ? 0x80000000 | thousands : 0xB0000000);
}

qint64 Int32to64(qint32 stored)
{
    const auto bits = quint32(stored);
    return bits >> 30 == 2 ? qint64(bits & 0x3FFFFFFF) * 1000 : bits;
}

int DezariProjectId(const QString &projectUrl)
{
    return CheckProject(QString("Dezari_").append(projectUrl));
}

TProfileGroup ProfileGroupOf(int projectId, TScanCode scan)
{
    return {toolLinks, projectId, TabOfScan(scan)};
}

QString GetProfileParam(const QStringList &profile, const QString &path)
{
    const QString name = path.section(u'\\', 0, 0), rest = path.section(u'\\', 1);
    const auto line = std::ranges::find_if(profile, [&](const QString &each) { return isLineOf(each, name); });
    const QString value = line == profile.end() ? QString() : line->sliced(name.size() + 1);
    // For "a\b" the value found for a is split as comma text and searched again for b. A name that
    // isn't there gives an empty text at any depth.
    return rest.isEmpty() ? value : GetProfileParam(Crawlcommon::SplitCommaText(value), rest);
}

bool IsSiteMask(const QString &text)
{
    static const QRegularExpression inNoDomain(R"([\s,/:])");
    try {
        const Crawlcommon::TMaskAdv mask(text);
        // The constructor above throws for a malformed mask. Spaces are refused as well, because
        // IgnoredSites() splits the stored value at them.
        return !text.contains(inNoDomain);
    } catch (const Exception &) {
        return false;
    }
}

void SetProfileParam(QStringList &profile, const QString &name, const QString &value)
{
    const QString text = QString("%1=%2").arg(name, value);
    if (const auto line = std::ranges::find_if(profile, [&](const QString &each) { return isLineOf(each, name); }); line != profile.end())
        *line = text;
    else
        profile += text;
}

void NoteProfileChange(QStringList &profile)
{
    // The LL keeps the product in 64 bits; from day number 24856 on it wouldn't fit into 31.
    SetProfileParam(profile, "Date", QString::number(DayNumber(QDate::currentDate()) * 86400LL + QTime::currentTime().msecsSinceStartOfDay() / 1000));
}

QList<int> LinkEngineIds()
{
    const QVariantMap debug = core::readValues("Dezari\\SeDebug");
    const auto engines = getSesInfo();
    QList<int> ids = engines->GetIds();
    // debug is const, so asking for an absent id gives an empty value, which means off, and adds
    // nothing to the map.
    ids.removeIf([&](int id) { return !engines->GetChild(id)->GetChild(3)->IsValue(toolLinks) && !isSwitchedOn(debug[QString::number(id)]); });
    return ids;
}

static bool isOffered(int id, const QList<int> &engines)
{
    return engines.contains(id) || !SourceName(id).isEmpty();
}

QList<TJXSEDescription> GetSeIds3(const QString &checked, QList<QIcon> *images)
{
    const auto engines = getSesInfo();
    const QList<int> offered = LinkEngineIds();
    QList<int> ids = StringToIdsArray(checked);
    // One engine or source that is still offered is enough to drop the withdrawn ones. Without any
    // they stay, but a rank that isn't offered goes in both cases.
    const bool isWithdrawn = std::ranges::none_of(ids, [&](int id) { return !SeIsRank(id) && isOffered(id, offered); });
    ids.removeIf([&](int id) { return !isOffered(id, offered) && (!isWithdrawn || SeIsRank(id)); });
    // The map removes duplicates and brings the ids into the ascending order that
    // TDezariScanRecord promises.
    QMap<int, TJXSEDescription> found;
    for (const int id : std::as_const(ids)) {
        if (const QString name = SourceName(id); !name.isEmpty()) {
            found[id] = {.Id = id, .Name = name, .Hint = name};
        } else if (!found.contains(id)) {
            found[id] = {.Id = id, .Name = NameOfEngine(*engines, id)};
            const auto engine = engines->GetChild(id);
            found[id].Hint = engine->GetValue(1).toString();
            if (const int picture = engine->GetValue(2, -1).toInt(); images && picture >= 0) {
                // Taken before the picture is added, so it is that picture's own index in the
                // shared list.
                found[id].ImageIndex = int(images->size());
                *images += getSesImages()[picture];
            }
        }
    }
    return found.values();
}

bool TDezariScanRecord::HasReport() const
{
    // Ranks count as something to ask in the count scans; the other scans need at least one engine
    // or source that names links.
    return !PhraseIds.isEmpty() && !(IsCountScan(ReportCode) ? SeIds : LinkSourceIds()).isEmpty();
}

QList<int> TDezariScanRecord::LinkSourceIds() const
{
    QList<int> ids = SeIds;
    ids.removeIf(SeIsRank);
    return ids;
}

QString TDezariScanRecord::PhraseUrl(int index) const
{
    using namespace zqScanUtils;
    const QString url = IsOfCompetitors(ReportCode) ? PhraseText(index) : joined(ProjectUrl, PhraseDescriptions[index].Name);
    return UrlNormW(url.left(10).contains(u"://") ? url : QString("http://").append(url), uoAddress, upAll);
}

QString TDezariScanRecord::PhraseText(int index) const
{
    const QString &name = PhraseDescriptions[index].Name;
    return IsOfCompetitors(ReportCode) ? zqScanUtils::WithoutStartPage(name) : joined(zqScanUtils::RemoveHttpSlash(ProjectUrl), name);
}

QStringList IgnoredSites(const QStringList &profile)
{
    return GetProfileParam(profile, "DBDomainFilter").simplified().split(u' ', Qt::SkipEmptyParts);
}

TDezariScanRecord ReadScanRecord(TScanCode scan, int projectId, const QString &projectUrl, const QStringList &profile)
{
    TDezariScanRecord record{.ReportCode = scan, .ProjectId = projectId, .ProjectUrl = projectUrl};
    record.SeDescriptions = GetSeIds3(GetProfileParam(profile, "SEsChecked"), &record.SeImages);
    for (const TJXSEDescription &engine : std::as_const(record.SeDescriptions))
        record.SeIds += engine.Id;
    // One such engine proves that no other engine or source is left to ask, as GetSeIds3() keeps
    // withdrawn engines just in that case.
    record.IsWithdrawn = std::ranges::any_of(record.SeIds, [offered = LinkEngineIds()](int id) { return !isOffered(id, offered); });

    TFib fib("SEDATA");
    const TFibOpen open(fib); // the group goes with the rollback
    const int group = db_SetCache(fib, StringToIdsArray(GetProfileParam(profile, "URLsChecked")));
    CheckDescriptionsIds(fib, group, projectId, PhraseKindOf(scan));
    record.PhraseDescriptions = GetDescriptionsForCacheIdGroup(fib, group, record.SeImages, &record.PhraseMarks);
    for (TJXSEDescription &phrase : record.PhraseDescriptions) {
        record.PhraseIds += phrase.Id;
        if (phrase.Text.isEmpty())
            phrase.DisplayName = zqUTF::ReadableUrl(phrase.Name);
    }

    // For the other scans the filter stays empty, so they leave out no linking site.
    if (scan == scanLinkingPages || scan == scanLinkTexts)
        record.DomainFilter = IgnoredSites(profile);
    return record;
}

} // namespace Refcore
