/*
 * Reads and writes what the SITE table knows about a domain: figures, directory listings and the
 * owner's contact data. Lists that pair columns with members drive the reading, the clearing and
 * the contact update, so names and fields stay in step. Counts and ranks go through raise(), which
 * by default keeps the higher number, while texts go through setColumns() and replace what was
 * there.
 */
#include "Allycore/KernelEvaluation.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"

namespace Allycore {
namespace {

// The pointers lead into `info`, so the result must not outlive it. A column added here is read by
// GetSiteInfo(), counts towards `Complete` and is cleared by DeleteSiteInfo().
std::vector<std::pair<QString, QString *>> evaluationOf(TSiteInfo &info)
{
    std::vector<std::pair<QString, QString *>> fields{{"TITLE", &info.Title}, {"DESCRIPTION", &info.Description}, {"KEYWORDS", &info.Keywords},
        {"PAGE_RANK", &info.PageRank}, {"TRAFFIC_RANK", &info.TrafficRank}, {"OUTBOUND_LINKS", &info.OutboundLinks},
        {"BACKLINKS_GOOGLE", &info.BacklinksGoogle}, {"BACKLINKS_YAHOO", &info.BacklinksYahoo}, {"BACKLINKS_MSN", &info.BacklinksMSN},
        {"PAGEINDEXED_GOOGLE", &info.PagesIndexedGoogle}, {"PAGEINDEXED_YAHOO", &info.PagesIndexedYahoo}, {"PAGEINDEXED_MSN", &info.PagesIndexedMSN}};
    // The directory is the ending of three column names: "DMOZ" gives CATEGORY_DMOZ, NAME_DMOZ and
    // DESCRIPTION_DMOZ.
    for (const auto &[name, listing] : {std::pair<QString, TListingInfo *>("ALEXA", &info.Alexa), {"DMOZ", &info.DMOZ}, {"YAHOO", &info.Yahoo}})
        fields.insert(fields.end(), {{"CATEGORY_" + name, &listing->Category}, {"NAME_" + name, &listing->Name}, {"DESCRIPTION_" + name, &listing->Description}});
    return fields;
}

// Kept apart from the list above, so DeleteSiteInfo() leaves the contact data alone.
constexpr std::pair<const char *, QString TContactInfo::*> contactColumns[] = {{"OWNER_ALEXA", &TContactInfo::Owner},
    {"ADDRESS1_ALEXA", &TContactInfo::Address1}, {"ADDRESS2_ALEXA", &TContactInfo::Address2}, {"CITY_ALEXA", &TContactInfo::City},
    {"STATE_ALEXA", &TContactInfo::State}, {"POSTAL_CODE_ALEXA", &TContactInfo::PostalCode}, {"COUNTRY_ALEXA", &TContactInfo::Country},
    {"PHONE_ALEXA", &TContactInfo::Phone}, {"EMAIL_ALEXA", &TContactInfo::Email}};

// The names are those of columns.
void setColumns(const QString &domain, QVariantMap values)
{
    // Column names become part of the SQL text, while the values are bound: TITLE gives "TITLE =
    // :TITLE". The map needs at least one entry, or the statement would have nothing to set.
    QStringList assignments;
    for (const QString &column : values.keys())
        assignments += column + " = :" + column;
    // Added after the assignments are made, so the domain serves only as the key.
    values["SITE_DOMAIN"] = domain;
    ExecSql("UPDATE SITE SET " + assignments.join(", ") + " WHERE SITE_DOMAIN = :SITE_DOMAIN", values);
}

// The comparison is part of the UPDATE, so no other writer can slip in between test and change.
// With 50 stored, 40 or 50 changes nothing and gives false, 60 is written; over NULL any number
// is. Forced, 40 replaces 50.
bool raise(const QString &domain, const QString &column, qint64 value, bool force = false)
{
    const QString lower = force ? QString() : QString(" AND (%1 IS NULL OR %1 < :V)").arg(column);
    // A count beyond the range of int is stored as the largest int: 3000000000 becomes 2147483647.
    return ExecSql("UPDATE SITE SET " + column + " = :V WHERE ID = :ID" + lower, {{"V", std::min<qint64>(value, INT_MAX)}, {"ID", GetSiteId(domain)}}) > 0;
}

void setListing(const QString &domain, const QString &directory, const TListingInfo &listing)
{
    setColumns(domain, {{"CATEGORY_" + directory, listing.Category}, {"NAME_" + directory, listing.Name}, {"DESCRIPTION_" + directory, listing.Description}});
}

} // namespace

TSiteInfo GetSiteInfo(int projectId, const QString &domain)
{
    TSiteInfo info;
    // STATUS and NOTES come first so that they can be read by position; the columns of SITE are
    // read by name.
    Select("SELECT STATUS, NOTES, SITE.* FROM SITE JOIN PROJECT_SITE ON ID_SITE = ID WHERE ID_PROJECT = :P AND SITE_DOMAIN = :D",
        {{"P", projectId}, {"D", domain}}, [&](const Query &row) {
            info.Status = row.integer(0);
            info.Notes = row.text(1);
            // Holds until a NULL turns up. A stored 0 is an answer, so it doesn't spoil this,
            // though the figure is still shown as "-".
            info.Complete = true;
            for (const auto &[column, field] : evaluationOf(info)) {
                const QVariant value = row.value(column);
                if (value.isNull())
                    info.Complete = false;
                else if (value.typeId() == QMetaType::QString)
                    *field = value.toString();
                else if (value.toInt() != 0)
                    *field = FormatCount(value.toInt());
            }
        });
    return info;
}

void DeleteSiteInfo(const QString &domain)
{
    QVariantMap nothing;
    // `any` only lends its members to get the column names; nothing is written to it. The empty
    // variants set the columns to NULL, so the site counts as incomplete again.
    for (TSiteInfo any; const auto &[column, field] : evaluationOf(any))
        nothing[column] = {};
    setColumns(domain, nothing);
}

bool SiteInfoIsNULL(const QString &domain, const char *column)
{
    // Also true for a domain that has no row. The column goes into the SQL text as it is, so it
    // must be a name from the code.
    return SelectValue(QString("SELECT %1 FROM SITE WHERE SITE_DOMAIN = :D").arg(column), {{"D", domain}}).isNull();
}

std::optional<TContactInfo> GetContactInfo(const QString &domain)
{
    std::optional<TContactInfo> contact;
    // The owner's column speaks for all nine: while it is NULL there is no result, whatever the
    // others hold.
    Select("SELECT * FROM SITE WHERE SITE_DOMAIN = :D AND OWNER_ALEXA IS NOT NULL", {{"D", domain}}, [&](const Query &row) {
        contact = TContactInfo{};
        for (const auto &[column, field] : contactColumns)
            *contact.*field = row.value(column).toString();
    });
    return contact;
}

void SetContactInfo(const QString &domain, const TContactInfo &contact)
{
    QVariantMap values;
    for (const auto &[column, field] : contactColumns)
        values[column] = contact.*field;
    setColumns(domain, values);
}

bool SetPageRank(const QString &domain, int value, bool force)
{
    return raise(domain, "PAGE_RANK", value, force);
}

bool SetTrafficRank(const QString &domain, int value, bool force)
{
    return raise(domain, "TRAFFIC_RANK", value, force);
}

bool SetBacklinksGoogle(const QString &domain, qint64 count, bool force)
{
    return raise(domain, "BACKLINKS_GOOGLE", count, force);
}

bool SetBacklinksYahoo(const QString &domain, qint64 count, bool force)
{
    return raise(domain, "BACKLINKS_YAHOO", count, force);
}

bool SetPagesIndexedGoogle(const QString &domain, qint64 count, bool force)
{
    return raise(domain, "PAGEINDEXED_GOOGLE", count, force);
}

bool SetPagesIndexedYahoo(const QString &domain, qint64 count, bool force)
{
    return raise(domain, "PAGEINDEXED_YAHOO", count, force);
}

bool SetPagesIndexedMSN(const QString &domain, qint64 count, bool force)
{
    return raise(domain, "PAGEINDEXED_MSN", count, force);
}

void SetListingInfoAlexa(const QString &domain, const TListingInfo &listing)
{
    setListing(domain, "ALEXA", listing);
}

void SetListingInfoDMOZ(const QString &domain, const TListingInfo &listing)
{
    setListing(domain, "DMOZ", listing);
}

void SetListingInfoYahoo(const QString &domain, const TListingInfo &listing)
{
    setListing(domain, "YAHOO", listing);
}

void SetSiteMetaInfo(const QString &domain, const QString &title, const QString &keywords, const QString &description, std::optional<int> outboundLinks)
{
    // Cut to MaxLine, as a longer text would make the whole update fail.
    QVariantMap values{{"TITLE", title.left(MaxLine)}, {"KEYWORDS", keywords.left(MaxLine)}, {"DESCRIPTION", description.left(MaxLine)}};
    // Without a count the column is left out of the statement altogether.
    if (outboundLinks)
        values["OUTBOUND_LINKS"] = *outboundLinks;
    setColumns(domain, values);
}

} // namespace Allycore
