/*
 * Stores the agreements of a project's partner sites and sums them up for reports. Terms pass
 * between TAgreement and their AGREEMENT row through forEachTerm, the one list of columns that
 * ReadTerms and AgreementSetData both walk. Before new terms are written, they are compared with
 * the stored ones, and check results that no longer fit are dropped. Reports on checked agreements
 * share one SQL tail, so they agree on which agreements count.
 */
#include "Allycore/KernelPartners.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"
#include "platform/objects/Text.h"
#include <numeric>

namespace Allycore {
namespace {

// Starts at FROM, so that a caller puts its columns before it and more conditions or an ORDER BY
// behind. The caller binds :P. An agreement counts only if it is active itself and its site is an
// active partner, which is status 4.
const QString checkedAgreements = " FROM AGREEMENT A JOIN PROJECT_SITE P ON P.ID_PROJECT = A.ID_PROJECT AND P.ID_SITE = A.ID_SITE "
                                  "JOIN SITE S ON S.ID = A.ID_SITE "
                                  "WHERE A.ID_PROJECT = :P AND A.CHECKED <> 0 AND P.ACTIVE_PARTNER <> 0 AND P.STATUS = 4";

// A term that isn't listed here is neither loaded nor saved. ReadTerms passes terms that it fills,
// AgreementSetData constant ones that it reads, hence the auto parameters.
void forEachTerm(auto &terms, auto &&field)
{
    field("CHECKED", terms.Active);
    field("COMPLEXION", terms.Kind);
    field("PARTNER_FROM", terms.PartnerFrom);
    field("PARTNER_TO", terms.PartnerTo);
    field("PARTNER_TYPE", terms.PartnerType);
    field("MY_CHECK", terms.MyCheck);
    field("MY_FROM", terms.MyFrom);
    field("MY_TO", terms.MyTo);
    field("CHECK_NOFOLLOW", terms.CheckNofollow);
    field("CHECK_ROBOTS", terms.CheckRobots);
    field("CHECK_TINYTEXT", terms.CheckTinyText);
    field("CHECK_AGENTS", terms.CheckAgents);
    field("CHECK_SECONDARY", terms.CheckSecondary);
    field("CHECK_LINK_TEXT", terms.CheckLinkText);
    field("LINK_TEXT", terms.LinkText);
    field("LINK_KEYWORDS", terms.LinkKeywords);
    field("CHECK_TITLE", terms.CheckTitle);
    field("TITLE_TEXT", terms.TitleText);
    field("TITLE_KEYWORDS", terms.TitleKeywords);
    field("CHECK_LINKS_CNT", terms.CheckLinksCnt);
    field("MAX_LINKS", terms.MaxLinks);
    field("CHECK_PR", terms.CheckPR);
    field("MIN_PR", terms.MinPR);
    field("CHECK_INDEX", terms.CheckIndex);
}

// A page that counts as loaded while its links are forgotten would read as one that has lost them.
void forgetStaleResults(int agreementId, const TAgreement &old, const TAgreement &terms)
{
    const QVariantMap id{{"ID", agreementId}};
    const auto forget = [&](const QString &columns) { ExecSql("UPDATE CHECKDATA SET " + columns + " WHERE ID_AGREEMENT = :ID", id); };
    // These values describe the partner's page itself, so a new PartnerTo alone leaves them valid.
    if (old.PartnerFrom != terms.PartnerFrom) {
        forget("PARTNER_PAGE_TITLE = NULL, CLOAK_ROBOTS = NULL, OUTBOUND_LINKS_CNT = NULL, GOOGLE_PR = NULL");
        ExecSql("UPDATE AGREEMENT_INDEXSE SET PAGES_COUNT = NULL WHERE ID_AGREEMENT = :ID", id);
    }
    // Whether the link was found depends on both its ends, so a change of either one drops it.
    if (old.PartnerFrom != terms.PartnerFrom || old.PartnerTo != terms.PartnerTo) {
        forget("PARTNER_PAGE_IS = NULL");
        ExecSql("DELETE FROM LINK WHERE ID_AGREEMENT = :ID AND MY_LINK = 0", id);
    }
    if (old.MyFrom != terms.MyFrom || old.MyTo != terms.MyTo) {
        forget("MY_PAGE_IS = NULL");
        ExecSql("DELETE FROM LINK WHERE ID_AGREEMENT = :ID AND MY_LINK <> 0", id);
    }
    // Only the robots result depends on this switch; the title and the counts stay.
    if (old.CheckRobots != terms.CheckRobots)
        forget("CLOAK_ROBOTS = NULL");
}

// The rows that stay keep their results.
void setMembers(const QString &table, const QString &column, int agreementId, const QList<int> &wanted)
{
    // Goes through both lists and touches only members that are in one of them. With 0 and 2
    // stored and 0 and 3 wanted, 0 is skipped twice, 2 is deleted and 3 inserted. An empty wanted
    // list deletes all. The stored list isn't updated on the way, so wanted has to name a member
    // once.
    Write([&] {
        const QList<int> stored = SelectIds(QString("SELECT %2 FROM %1 WHERE ID_AGREEMENT = :ID").arg(table, column), {{"ID", agreementId}});
        for (const int member : stored + wanted) {
            if (stored.contains(member) == wanted.contains(member))
                continue;
            const QString sql = wanted.contains(member) ? "INSERT INTO %1 (ID_AGREEMENT, %2) VALUES (:ID, :MEMBER)"
                                                        : "DELETE FROM %1 WHERE ID_AGREEMENT = :ID AND %2 = :MEMBER";
            ExecSql(sql.arg(table, column), {{"ID", agreementId}, {"MEMBER", member}});
        }
    });
}

} // namespace

QString AgreementKindToText(int kind)
{
    // The texts stand in the order of TAgreementKind; a kind outside it gives an empty text.
    return QStringList{tr("Reciprocal"), tr("Inbound"), tr("Outbound"), tr("No partnership")}.value(kind);
}

QString LinkTypeToText(int type)
{
    return QStringList{tr("Any"), tr("Text"), tr("Image"), tr("Image map"), tr("Object"), tr("Frame")}.value(type);
}

TAgreement ReadTerms(const Query &row)
{
    TAgreement terms;
    // Columns are found by name, so their order in the row doesn't matter. What isn't text is read
    // as a number and converted to the field's type: a COMPLEXION of 2 becomes akOutbound.
    forEachTerm(terms, [&]<class Value>(const char *name, Value &value) {
        if constexpr (std::is_same_v<Value, QString>)
            value = row.text(row.column(name));
        else
            value = Value(row.integer(row.column(name)));
    });
    // NULL means that the check is on, while a stored 0 keeps it off. It has to follow the loop,
    // which assigns the field.
    terms.CheckAgents |= row.isNull(row.column("CHECK_AGENTS"));
    return terms;
}

std::vector<TjxPartnerDomain> GetPartners(int projectId)
{
    std::vector<TjxPartnerDomain> partners;
    Select("SELECT S.ID, S.SITE_DOMAIN, P.NOTES, P.ACTIVE_PARTNER FROM PROJECT_SITE P JOIN SITE S ON S.ID = P.ID_SITE "
           "WHERE P.ID_PROJECT = :P AND P.STATUS = 4 ORDER BY 2",
        {{"P", projectId}}, [&](const Query &row) { partners.push_back({{row.integer(0), row.text(1), ssPartner, row.text(2)}, row.boolean(3)}); });
    return partners;
}

void PartnerSetActive(int projectId, const QString &domain, bool active)
{
    // Agreements of an inactive partner stay stored, but drop out of what checkedAgreements
    // selects. A site that isn't in the project matches no row.
    ExecSql("UPDATE PROJECT_SITE SET ACTIVE_PARTNER = :ACTIVE WHERE ID_PROJECT = :P AND ID_SITE = :S",
        {{"ACTIVE", int(active)}, {"P", projectId}, {"S", GetSiteId(domain)}});
}

bool PartnerIs(int projectId)
{
    return !SelectValue("SELECT 1 FROM PROJECT_SITE WHERE ID_PROJECT = :P AND ACTIVE_PARTNER <> 0 AND STATUS = 4", {{"P", projectId}}).isNull();
}

int AddAgreement(int projectId, const QString &domain)
{
    int id = 0;
    Write([&] {
        id = InsertRow("INSERT INTO AGREEMENT (ID_SITE, ID_PROJECT, ADD_DATE) VALUES (:S, :P, :NOW) RETURNING ID",
            {{"S", GetSiteId(domain)}, {"P", projectId}, {"NOW", QDateTime::currentDateTime()}});
        // Even an empty list makes the CHECKDATA row of agent 0, the one in which
        // GetOldestCheckDate looks for the agreement.
        AgreementSetAgents(id, {});
    });
    return id;
}

void AgreementSetData(int agreementId, const TAgreement &terms)
{
    QStringList columns;
    QVariantMap values{{"ID", agreementId}};
    // One walk makes both the SET list and the bound values, so their names can't differ. Flags
    // and enums are bound as int, texts as they are.
    forEachTerm(terms, [&]<class Value>(const QString &name, const Value &value) {
        columns += name + " = :" + name;
        values[name] = std::conditional_t<std::is_same_v<Value, QString>, QString, int>(value);
    });
    Write([&] {
        // The old terms have to be read before the UPDATE replaces them. Without a row the
        // exception comes before anything is changed.
        std::optional<TAgreement> old;
        Select("SELECT * FROM AGREEMENT WHERE ID = :ID", {{"ID", agreementId}}, [&](const Query &row) { old = ReadTerms(row); });
        if (!old)
            throw Exception(tr("No such Agreement in Database"));
        forgetStaleResults(agreementId, *old, terms);
        ExecSql("UPDATE AGREEMENT SET " + columns.join(", ") + " WHERE ID = :ID", values);
    });
}

void AgreementSetAgents(int agreementId, const QList<int> &agents)
{
    Write([&] {
        // Agent 0 is the default one and can't be dropped: 3 and 5 become 0, 3 and 5.
        setMembers("CHECKDATA", "ID_AGENT", agreementId, agents.contains(0) ? agents : QList{0} + agents);
        // Links found by agents that were just removed go too. The subquery reads the new list of
        // agents, so this has to come second.
        ExecSql("DELETE FROM LINK WHERE ID_AGREEMENT = :ID AND ID_AGENT NOT IN (SELECT ID_AGENT FROM CHECKDATA WHERE ID_AGREEMENT = :ID)",
            {{"ID", agreementId}});
    });
}

void AgreementSetIndexEngines(int agreementId, const QList<int> &engines)
{
    setMembers("AGREEMENT_INDEXSE", "ID_INDEXSE", agreementId, engines);
}

void DeleteAgreement(int agreementId)
{
    ExecSql("DELETE FROM AGREEMENT WHERE ID = :ID", {{"ID", agreementId}});
}

QList<int> GetIndexEngines()
{
    CheckSeIndexList();
    return SelectIds("SELECT ID FROM INDEXSE");
}

QList<int> GetCheckedAgreements(int projectId)
{
    return SelectIds("SELECT A.ID" + checkedAgreements + " ORDER BY 1", {{"P", projectId}});
}

QDateTime GetLastCheckAgreementDate(int projectId)
{
    // Counts inactive agreements as well. The + 0 keeps the engine from using the index on A.ID
    // here, so that it starts from the project's agreements.
    return SelectValue("SELECT MAX(C.SCAN_DATE) FROM AGREEMENT A JOIN CHECKDATA C ON C.ID_AGREEMENT = A.ID + 0 WHERE A.ID_PROJECT = :P",
        {{"P", projectId}}).toDateTime();
}

QDateTime GetOldestCheckDate(int projectId)
{
    // MIN would skip the NULL of an agreement that was never checked. Sorted first, that NULL is
    // the value taken and becomes an invalid date; so does an empty result.
    return SelectValue("SELECT FIRST 1 SCAN_DATE FROM CHECKDATA WHERE ID_AGENT = 0 AND ID_AGREEMENT IN (SELECT A.ID" + checkedAgreements
        + ") ORDER BY SCAN_DATE NULLS FIRST", {{"P", projectId}}).toDateTime();
}

std::vector<TSummaryRow> GetSummaryReport(int projectId, TSummaryKind kind)
{
    // Indexed by TSummaryKind, so the order has to match it. Sites with status 0 are in none of
    // them.
    static const QString statuses[] = {"(1, 2, 4, 5)", "(1, 2)", "(4)", "(5)"};
    const QVariantMap project{{"P", projectId}};
    std::vector<TSummaryRow> rows;
    QHash<int, size_t> places;
    // The first column of the SQL has to be the site's id. Sites outside the chosen kind are
    // passed over, and a site without a result keeps its defaults. The places are indexes, as rows
    // may move in memory while the vector grows.
    const auto addToRows = [&](const QString &sql, const auto &add) {
        Select(sql, project, [&](const Query &row) {
            if (const auto place = places.constFind(row.integer(0)); place != places.cend())
                add(rows[*place], row);
        });
    };
    Read([&] {
        Select("SELECT S.ID, S.SITE_DOMAIN, P.STATUS, P.NOTES FROM PROJECT_SITE P JOIN SITE S ON S.ID = P.ID_SITE "
               "WHERE P.ID_PROJECT = :P AND P.STATUS IN " + statuses[kind] + " ORDER BY 2", project, [&](const Query &row) {
            places[row.integer(0)] = rows.size();
            rows.push_back({{row.integer(0), row.text(1), row.integer(2), row.text(3)}});
        });
        addToRows("SELECT ID_SITE, COUNT(*), MAX(DATE_ON) FROM LETTER WHERE ID_PROJECT = :P GROUP BY ID_SITE", [](TSummaryRow &site, const Query &row) {
            site.Letters = row.integer(1);
            site.LastLetter = row.dateTime(2);
        });
        // The range keeps the index within the four elements of HasAgreement. The partner needn't
        // be active here, unlike in checkedAgreements.
        addToRows("SELECT ID_SITE, COMPLEXION FROM AGREEMENT WHERE ID_PROJECT = :P AND CHECKED <> 0 AND COMPLEXION BETWEEN 0 AND 3",
            [](TSummaryRow &site, const Query &row) { site.HasAgreement[row.integer(1)] = true; });
    });
    return rows;
}

TPartnersSummary GetPartnersSummary(int projectId)
{
    TPartnersSummary summary;
    Select("SELECT S.SITE_DOMAIN, A.COMPLEXION" + checkedAgreements + " AND A.COMPLEXION BETWEEN 0 AND 3 ORDER BY 1", {{"P", projectId}},
        [&](const Query &row) {
            summary.Domains += row.text(0);
            ++summary.Agreements[row.integer(1)];
        });
    // A domain comes once for each of its agreements. One with two and another with one give three
    // entries, of which two remain, while the counts still add up to 3.
    summary.Domains.removeDuplicates();
    summary.Summary = tr("Partner domains: ") + FormatCount(summary.Domains.size()) + ", " + tr("Agreements: ")
        + FormatCount(std::reduce(summary.Agreements.begin(), summary.Agreements.end()));
    return summary;
}

} // namespace Allycore
