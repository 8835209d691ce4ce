/*
 * Keeps a project's search profiles and view filters, and reads what the searches have found.
 * Phrases belong to the project, and a profile only links to the ones checked in it, so its
 * profiles share them. LoadProfile gathers a profile with its engines and phrases, and SaveProfile
 * rebuilds those links and applies the edits marked in each phrase's State. The project's own site
 * takes part as a competitor row kept apart from the user's, and is linked again whenever a
 * profile is created or saved. PlanOf reduces a loaded profile to what one search mode runs, and
 * foundDomains leads from a stored profile to the sites found for it.
 */
#include "Allycore/KernelProfiles.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/objects/Text.h"

using JXSEPhrases::TPhrase, JXSEPhrases::TPhrases;

namespace Allycore {
namespace {

// NULL becomes -1, so that no image stays distinct from image 0.
int imageOf(const Query &row, int column)
{
    return row.isNull(column) ? -1 : row.integer(column);
}

// The SQL has to give id, name, image and project in this order, and to use :P. The last field of
// a row is true for project 0, whose rows ReadFiltersList offers to other projects too.
QList<TNamedRow> namedRows(const QString &sql, int projectId)
{
    QList<TNamedRow> rows;
    Select(sql, {{"P", projectId}}, [&](const Query &row) { rows += TNamedRow{row.integer(0), row.text(1), imageOf(row, 2), row.integer(3) == 0}; });
    return rows;
}

const QString &checkedName(const QString &name)
{
    // Returns the reference it was given, so that it can stand right among the bound values. An
    // empty name passes.
    if (name.size() > MaxName)
        throw Exception(tr("A name can have at most %1 characters.").arg(MaxName));
    return name;
}

// KEYWORD and COMPETITOR differ in little more than their names.
struct TPhraseTable
{
    // Columns has to name the text and then the description, as load reads them from places 3 and
    // 4; KEYWORD has no description and gives '' to keep the place. Insert has to return the new
    // ID. Condition, if there is one, begins with AND.
    QString Name, Columns, Insert, Update, Condition;
    int Longest;

    TPhrases load(const TSearchProfile &profile) const
    {
        // Gives the phrases of the whole project, not just the profile's. The profile is tested in
        // ON, so a phrase without a link still comes, with a NULL in ID_PROFILE that makes it
        // unchecked; in WHERE the test would drop it. Of phrases 1, 2 and 3 with a link to 2, all
        // three are loaded and 2 is checked.
        TPhrases phrases;
        Select(QString("SELECT ID, ICON_INDEX, ID_PROFILE, %2 FROM %1 LEFT JOIN PROFILE_%1 ON ID_%1 = ID AND ID_PROFILE = :PROFILE "
                       "WHERE ID_PROJECT = :P %3 ORDER BY ID").arg(Name, Columns, Condition),
            {{"PROFILE", profile.Id}, {"P", profile.ProjectId}}, [&](const Query &row) {
                phrases += {.Text = row.text(3), .Description = row.text(4), .Mark = imageOf(row, 1), .Checked = !row.isNull(2), .Id = row.integer(0)};
            });
        return phrases;
    }

    void save(const TSearchProfile &profile, const TPhrases &phrases) const
    {
        // The links are rebuilt from Checked, so a phrase that was unchecked needs no step of its
        // own.
        ExecSql("DELETE FROM PROFILE_" + Name + " WHERE ID_PROFILE = :ID", {{"ID", profile.Id}});
        Query link = Prepare(QString("INSERT INTO PROFILE_%1 (ID_PROFILE, ID_%1) VALUES (:PROFILE, :ID)").arg(Name));
        for (const TPhrase &phrase : phrases) {
            int id = phrase.Id;
            QVariantMap values{{"IMAGE", phrase.Mark}};
            // The statements for KEYWORD have no such parameter. Insert and Update of a table have
            // to agree on this, as only Update is asked.
            if (Update.contains(":DESCRIPTION"))
                values["DESCRIPTION"] = phrase.Description;
            if (phrase.State == TPhrase::Added) {
                // Only a new text needs the test, since neither Update statement writes the text.
                // A length of exactly Longest passes.
                if (phrase.Text.size() > Longest)
                    throw Exception(tr("\"%1...\" is too long.").arg(phrase.Text.left(40)));
                values.insert({{"P", profile.ProjectId}, {"TEXT", phrase.Text}});
                id = InsertRow(Insert, values);
            } else if (phrase.State == TPhrase::Changed) {
                values["ID"] = id;
                ExecSql(Update, values);
            } else if (phrase.State == TPhrase::Deleted) {
                // Removes the phrase from the project, and so from its other profiles too.
                ExecSql("DELETE FROM " + Name + " WHERE ID = :ID", {{"ID", id}});
            }
            // Has to follow the insert, which gives an added phrase its id. The new id is kept
            // only here; the caller's phrase isn't changed.
            if (phrase.Checked && phrase.IsActive())
                link.bind(0, profile.Id).bind(1, id).execute();
        }
    }
};
const TPhraseTable keywordTable{"KEYWORD", "NAME, ''", "INSERT INTO KEYWORD (ID_PROJECT, NAME, ICON_INDEX) VALUES (:P, :TEXT, :IMAGE) RETURNING ID",
    "UPDATE KEYWORD SET ICON_INDEX = :IMAGE WHERE ID = :ID", {}, MaxLine};
// The condition hides the row that OwnCompetitor makes, so the own site is never listed or edited
// among the user's competitors.
const TPhraseTable competitorTable{"COMPETITOR", "URL, DESCRIPTION",
    "INSERT INTO COMPETITOR (ID_PROJECT, URL, DESCRIPTION, ICON_INDEX) VALUES (:P, :TEXT, :DESCRIPTION, :IMAGE) RETURNING ID",
    "UPDATE COMPETITOR SET DESCRIPTION = :DESCRIPTION, ICON_INDEX = :IMAGE WHERE ID = :ID", "AND SURROGATE = 0", MaxAddress};

void linkOwnCompetitor(int projectId, int profile)
{
    // Without MATCHING the statement goes by the primary key, so a repeated call leaves a single
    // link.
    ExecSql("UPDATE OR INSERT INTO PROFILE_COMPETITOR (ID_PROFILE, ID_COMPETITOR) VALUES (:PROFILE, :ID)",
        {{"PROFILE", profile}, {"ID", OwnCompetitor(projectId).Id}});
}

TPhrases checked(TPhrases phrases)
{
    phrases.removeIf([](const TPhrase &phrase) { return !phrase.Checked; });
    return phrases;
}

// The domains that one of the two searches of :PROFILE has found, with P as their standing in :PROJECT and S as the site.
// Without LEFT the database engine would read what all projects have found.
QString foundBy(const QString &phrases, const QString &condition)
{
    // Both link tables are joined, so results for a phrase or an engine that has since left the
    // profile don't count. Phrases without results come out of the LEFT JOIN with NULLs and fall
    // away at the join with PROFILE_SE. DISTINCT gives a site once, however many phrases and
    // engines found it. The + 0 keeps an index on R.ID_SE from being used.
    return QString("SELECT S.SITE_DOMAIN FROM (SELECT DISTINCT R.ID_SITE FROM PROFILE_%1 L LEFT JOIN SEARCH_%1 R ON R.ID_%1 = L.ID_%1 "
                   "JOIN PROFILE_SE E ON E.ID_PROFILE = L.ID_PROFILE AND E.ID_SE = R.ID_SE + 0 WHERE L.ID_PROFILE = :PROFILE) F "
                   "JOIN PROJECT_SITE P ON P.ID_PROJECT = :PROJECT AND P.ID_SITE = F.ID_SITE JOIN SITE S ON S.ID = F.ID_SITE WHERE %2").arg(phrases, condition);
}

QStringList foundDomains(int projectId, const QString &name, const QString &condition)
{
    QStringList domains;
    Select("SELECT ID, SEARCH_TYPE FROM PROFILE WHERE ID_PROJECT = :P AND NAME = :N", {{"P", projectId}, {"N", name}}, [&](const Query &profile) {
        const QVariantMap keys{{"PROFILE", profile.integer(0)}, {"PROJECT", projectId}};
        // The modes are bits, so a profile may have both. A domain found in both searches comes
        // twice and is reduced to one below. An unknown name gives an empty list.
        if (profile.integer(1) & stKeywords)
            domains += SelectTexts(foundBy(keywordTable.Name, condition), keys);
        if (profile.integer(1) & stCompetitors)
            domains += SelectTexts(foundBy(competitorTable.Name, condition), keys);
    });
    domains.removeDuplicates();
    return domains;
}

} // namespace

// ---- profiles

int DepthToResultCount(int scanDepth)
{
    // Depths 1, 2 and 3 give 10, 50 and 100; 0 and anything outside the list give 0.
    return QList{0, 10, 50, 100}.value(scanDepth);
}

int DepthToSiteLimit(int filtering)
{
    // Runs against the depth: stronger filtering leaves fewer sites, 300 at 1 and 100 at 3.
    return QList{0, 300, 200, 100}.value(filtering);
}

QList<TNamedRow> ReadProfilesList(int projectId)
{
    return namedRows("SELECT ID, NAME, ICON_INDEX, ID_PROJECT FROM PROFILE WHERE ID_PROJECT = :P ORDER BY ID", projectId);
}

TPhrase OwnCompetitor(int projectId)
{
    TPhrase own;
    Write([&] {
        own.Text = NormalizeUrl(GetProjectUrl(projectId), true);
        // Writes at each call, also when a caller only wants to read, so that the row follows the
        // project's present URL. The match is by project and SURROGATE, not by URL, so the id and
        // the results tied to it survive a change of URL.
        own.Id = InsertRow("UPDATE OR INSERT INTO COMPETITOR (ID_PROJECT, SURROGATE, URL) VALUES (:P, 1, :URL) MATCHING (ID_PROJECT, SURROGATE) RETURNING ID",
            {{"P", projectId}, {"URL", own.Text}});
    });
    return own;
}

int CreateProfile(const QString &name, int projectId, int image)
{
    int id = 0;
    Write([&] {
        id = InsertRow("INSERT INTO PROFILE (ID_PROJECT, NAME, ICON_INDEX) VALUES (:P, :N, :I) RETURNING ID",
            {{"P", projectId}, {"N", checkedName(name)}, {"I", image}});
        // In the same Write as the insert, so that no profile is left without its own site.
        linkOwnCompetitor(projectId, id);
    });
    return id;
}

void RenameProfile(const QString &oldName, const QString &newName, int projectId, int image)
{
    ExecSql("UPDATE PROFILE SET NAME = :N, ICON_INDEX = :I WHERE ID_PROJECT = :P AND NAME = :O",
        {{"N", checkedName(newName)}, {"I", image}, {"P", projectId}, {"O", oldName}});
}

void DeleteProfile(const QString &name, int projectId)
{
    ExecSql("DELETE FROM PROFILE WHERE ID_PROJECT = :P AND NAME = :N", {{"P", projectId}, {"N", name}});
}

int SaveProfileAs(const QString &sourceName, const QString &newName, int image, int projectId)
{
    int id = 0;
    Write([&] {
        auto copy = LoadProfile(projectId, sourceName);
        if (!copy)
            throw Exception(tr("There is no profile \"%1\".").arg(sourceName));
        // The copy takes the new id before it is saved, so SaveProfile writes the links of the new
        // profile and leaves the source alone. The phrases keep their ids, as both profiles are in
        // one project.
        copy->Id = id = CreateProfile(newName, projectId, image);
        SaveProfile(*copy);
    });
    return id;
}

void DeleteUnsavedProfiles(int projectId)
{
    // Goes by the mode alone, so a profile that was saved with neither mode goes as well.
    ExecSql("DELETE FROM PROFILE WHERE ID_PROJECT = :P AND SEARCH_TYPE = 0", {{"P", projectId}});
}

std::optional<TSearchProfile> LoadProfile(int projectId, const QString &name)
{
    std::optional<TSearchProfile> profile;
    Select("SELECT ID, SEARCH_TYPE, PARAM_SCAN, PARAM_FILTER, MASKS, GET_PR, GET_TR FROM PROFILE WHERE ID_PROJECT = :P AND NAME = :N",
        {{"P", projectId}, {"N", name}}, [&](const Query &row) {
            // The values are given by position and have to follow the order of the fields in
            // TSearchProfile. The lists are loaded afterwards, because load needs the Id and
            // ProjectId set here.
            profile = {row.integer(0), projectId, name, row.integer(1), row.integer(2), row.integer(3), row.text(4), row.boolean(5), row.boolean(6)};
            profile->Engines = SelectIds("SELECT ID_SE FROM PROFILE_SE WHERE ID_PROFILE = :ID ORDER BY ID_SE DESC", {{"ID", profile->Id}});
            profile->Keywords = keywordTable.load(*profile);
            profile->Competitors = competitorTable.load(*profile);
        });
    return profile;
}

void SaveProfile(const TSearchProfile &profile)
{
    Write([&] {
        CheckSEList();
        ExecSql("UPDATE PROFILE SET SEARCH_TYPE = :T, PARAM_SCAN = :S, PARAM_FILTER = :F, MASKS = :M, GET_PR = :PR, GET_TR = :TR WHERE ID = :ID",
            {{"T", profile.SearchType}, {"S", profile.ScanDepth}, {"F", profile.Filtering}, {"M", profile.Masks}, {"PR", profile.GetPR},
                {"TR", profile.GetTR}, {"ID", profile.Id}});
        ExecSql("DELETE FROM PROFILE_SE WHERE ID_PROFILE = :ID", {{"ID", profile.Id}});
        // Selecting from SE skips an engine that is no longer there; a plain insert would still
        // try to store its id.
        for (const int engine : profile.Engines)
            ExecSql("INSERT INTO PROFILE_SE (ID_SE, ID_PROFILE) SELECT ID, :PROFILE FROM SE WHERE ID = :ID", {{"PROFILE", profile.Id}, {"ID", engine}});
        keywordTable.save(profile, profile.Keywords);
        competitorTable.save(profile, profile.Competitors);
        // Has to come after the competitors are saved: that removes all links of the profile, and
        // this one isn't in the list that puts them back.
        linkOwnCompetitor(profile.ProjectId, profile.Id);
    });
}

bool ProjectHasProfile(int projectId)
{
    return !ReadProfilesList(projectId).isEmpty();
}

bool IsProfileValid(int projectId, const QString &name)
{
    const auto profile = LoadProfile(projectId, name); // it never lacks a competitor, as it has the own site
    // Only keyword mode asks for a checked phrase. A profile with just competitor mode and one
    // engine is valid with an empty list.
    return profile && profile->SearchType != stUnsaved && !profile->Engines.isEmpty()
        && (!(profile->SearchType & stKeywords) || !checked(profile->Keywords).isEmpty());
}

std::optional<TProfileInfo> GetProfileInfo(int projectId, const QString &name)
{
    const auto profile = LoadProfile(projectId, name);
    if (!profile)
        return {};
    TProfileInfo info{.Masks = profile->Masks};
    for (const int engine : profile->Engines) {
        if (const QString name = GetSeName(engine); !name.isEmpty())
            info.Engines += name + "\r\n";
    }
    for (const TPhrase &keyword : profile->SearchType & stKeywords ? checked(profile->Keywords) : TPhrases())
        info.Keywords += keyword.Text + "\r\n";
    // The own site is added after the filtering, since OwnCompetitor leaves Checked at its
    // default. It is therefore listed and counted too: two checked competitors show as 3.
    for (const TPhrase &competitor : profile->SearchType & stCompetitors ? checked(profile->Competitors) << OwnCompetitor(projectId) : TPhrases())
        info.Competitors += competitor.Text + "\r\n";
    info.Parameters = QStringList{{}, tr("Minimal scan depth"), tr("Average scan depth"), tr("Maximal scan depth")}.value(profile->ScanDepth) + "\r\n"
        + QStringList{{}, tr("Minimal site filtering"), tr("Average site filtering"), tr("Maximal site filtering")}.value(profile->Filtering);
    const QStringList modes{{}, tr("Search mode: Keyword search mode"), tr("Search mode: Competitors' backlinks mode"),
        tr("Search mode: Keyword search mode, Competitors'\n backlinks mode")};
    // The counts are those of the line ends, which works because each entry above was closed with
    // one: "a\r\nb\r\n" gives 2. Engines without a name were left out and aren't counted.
    info.Summary = modes.value(profile->SearchType) + '\n'
        + tr("SEs: %1, Keywords: %2, Competitors: %3").arg(info.Engines.count('\n')).arg(info.Keywords.count('\n')).arg(info.Competitors.count('\n'));
    return info;
}

TSearchPlan PlanOf(const TSearchProfile &profile, TSearchType mode)
{
    // A mode that the profile doesn't use gives an empty plan, over which callers can loop without
    // a test.
    if (!(profile.SearchType & mode))
        return {};
    TSearchPlan plan{profile.Engines, mode == stKeywords ? checked(profile.Keywords) : checked(profile.Competitors) << OwnCompetitor(profile.ProjectId)};
    if (mode == stCompetitors) {
        for (TPhrase &phrase : plan.Phrases) // older ones are stored as they were pasted
            phrase.Text = CompetitorSite(phrase.Text);
    }
    // Not every chosen engine can serve both modes, so the two plans of one profile may differ in
    // their engines.
    const QList<int> offered = JXSEJobCmn::TJXSEKBWork().GetSEIdsForPlugin(mode == stKeywords ? tiKeywords : tiLinks);
    plan.Engines.removeIf([&](int engine) { return !offered.contains(engine); });
    return plan;
}

TSearchProgressMap PrepareSearchProgressMap(const TSearchProfile &profile)
{
    TSearchProgressMap map;
    for (const TSearchPlan &plan : {PlanOf(profile, stKeywords), PlanOf(profile, stCompetitors)}) {
        for (const int engine : plan.Engines) {
            const QString name = GetSeName(engine);
            // The keys are the texts of the plan, so a competitor stands under what CompetitorSite
            // made of it, not under the stored text. A text that is in both plans has one entry
            // with the engines of both.
            for (const TPhrase &phrase : plan.Phrases)
                map[phrase.Text][name] = JXSEJobCmn::tsWaiting;
        }
    }
    return map;
}

// ---- results

bool IsResultForProfile(int projectId, const QString &name)
{
    // Status 0 leaves out the sites that already have another standing in the project, so this can
    // be false although GetFindedDomainsForProfile lists some.
    return !foundDomains(projectId, name, "P.STATUS = 0").isEmpty();
}

QStringList GetFindedDomainsForProfile(int projectId, const QString &name)
{
    return foundDomains(projectId, name, "TRUE");
}

QStringList GetDomainsWithoutMeta(int projectId, const QString &name)
{
    // Only NULL counts as missing; a site whose title is stored as an empty text isn't listed
    // again.
    return foundDomains(projectId, name, "P.STATUS = 0 AND S.TITLE IS NULL");
}

QList<TScoreRow> GetSeScoreReport(int profileId, const QString &domain)
{
    QList<TScoreRow> rows;
    // Limited to the keywords and engines that the profile has now. The rows of a keyword stay
    // together, its highest score first. An unknown domain gives no rows.
    Select("SELECT K.NAME, R.ID_SE, R.SCORE, R.URL FROM SITE S JOIN SEARCH_KEYWORD R ON R.ID_SITE = S.ID JOIN KEYWORD K ON K.ID = R.ID_KEYWORD + 0 "
           "JOIN PROFILE_KEYWORD L ON L.ID_PROFILE = :PROFILE AND L.ID_KEYWORD = K.ID JOIN PROFILE_SE E ON E.ID_PROFILE = :PROFILE AND E.ID_SE = R.ID_SE + 0 "
           "WHERE S.SITE_DOMAIN = :D ORDER BY K.ID, R.SCORE DESC",
        {{"PROFILE", profileId}, {"D", domain}}, [&](const Query &row) { rows += TScoreRow{row.text(0), row.integer(1), row.integer(2), row.text(3)}; });
    return rows;
}

std::map<QString, std::set<QString>> GetLinkingReport(int projectId, const QString &domain)
{
    std::map<QString, std::set<QString>> report;
    // Covers all competitors of the project, whatever the profile. Each page of the domain maps to
    // the competitors it was found for, and the set absorbs repeats, such as one pair found by two
    // engines.
    Select("SELECT R.URL, C.URL FROM SITE S JOIN SEARCH_COMPETITOR R ON R.ID_SITE = S.ID JOIN COMPETITOR C ON C.ID = R.ID_COMPETITOR + 0 "
           "WHERE S.SITE_DOMAIN = :D AND C.ID_PROJECT = :P",
        {{"D", domain}, {"P", projectId}}, [&](const Query &row) { report[row.text(0)].insert(row.text(1)); });
    return report;
}

// ---- filters

QList<TNamedRow> ReadFiltersList(int projectId)
{
    // Filters of project 0 are offered in every project, and namedRows marks them by that 0.
    return namedRows("SELECT ID, NAME, ICON_INDEX, ID_PROJECT FROM FILTER_VIEW WHERE ID_PROJECT IN (0, :P) ORDER BY ID", projectId);
}

std::optional<TViewFilter> LoadFilter(int projectId, const QString &name)
{
    std::optional<TViewFilter> filter;
    Select("SELECT ID, ICON_INDEX, SEARCH_TYPE, LINKS_NUMBER, REF_TO_MYSITE, INCLUDE, EXCLUDE, MASK_INCLUDE, MASK_EXCLUDE FROM FILTER_VIEW "
           "WHERE ID_PROJECT IN (0, :P) AND NAME = :N", {{"P", projectId}, {"N", checkedName(name)}}, [&](const Query &row) {
        filter = {row.integer(0), name, imageOf(row, 1), row.integer(2), row.integer(3), row.boolean(4), row.boolean(5), row.boolean(6), row.text(7), row.text(8)};
    });
    return filter;
}

int SaveFilter(int projectId, const TViewFilter &filter)
{
    // An Id of 0 is bound as NULL, which matches no stored filter, so a row is inserted and its
    // new ID returned. With the Id of one of the project's filters that row is updated and keeps
    // its ID.
    return InsertRow("UPDATE OR INSERT INTO FILTER_VIEW (ID, ID_PROJECT, NAME, ICON_INDEX, SEARCH_TYPE, LINKS_NUMBER, REF_TO_MYSITE, INCLUDE, EXCLUDE, "
                     "MASK_INCLUDE, MASK_EXCLUDE) VALUES (:ID, :P, :N, :I, :T, :L, :OWN, :INC, :EXC, :MI, :ME) MATCHING (ID, ID_PROJECT) RETURNING ID",
        {{"ID", filter.Id ? filter.Id : QVariant()}, {"P", projectId}, {"N", checkedName(filter.Name)}, {"I", filter.Image}, {"T", filter.SearchType},
            {"L", filter.LinksNumber}, {"OWN", filter.CountOwnSite}, {"INC", filter.Include}, {"EXC", filter.Exclude}, {"MI", filter.MaskInclude},
            {"ME", filter.MaskExclude}});
}

void DeleteFilter(int projectId, int filterId)
{
    // The project is part of the condition, so a filter shared through project 0 can't be deleted
    // from another project.
    ExecSql("DELETE FROM FILTER_VIEW WHERE ID = :ID AND ID_PROJECT = :P", {{"ID", filterId}, {"P", projectId}});
}

} // namespace Allycore
