/*
 * Converts the position tool's old tables into the documents of the new database. Projects,
 * phrases and profiles are first gathered in memory, one document for each project, and then
 * written; after that the results of the three reports are read in date order and written day by
 * day. Phrases tie the two halves together: an old result names only its keyword, and the project
 * is looked up from that. Everything is written in one transaction, committed at the very end.
 */
#include "Posiconvert/Convert811.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Fib.h"
#include "JXSECmn/Values.h"
#include "Posicore/DayResults.h"
#include "zqDataStore/uIdStoreTools.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace Posicore;
using platform::Query;
using platform::Transaction;

namespace Posiconvert {
namespace {

// The first is a list under the project's root, keyed by phrase id; the second lies under a
// profile and holds a true value for each page id selected there.
constexpr int pagesList = -11, selectedPages = -104; // no report reads them any more, but they are the user's

// "name=value" items in a comma text.
class TOldSettings
{
public:
    explicit TOldSettings(const QString &text)
    {
        // Names are kept in lower case and cut at the first "=", so "A=b=c" gives "a" the value
        // "b=c". If a name comes twice, the last one counts.
        for (const QString &item : Crawlcommon::SplitCommaText(text))
            m_values[item.section(u'=', 0, 0).toLower()] = item.section(u'=', 1);
    }
    QString text(const char *name) const { return m_values.value(QString::fromLatin1(name).toLower()); }
    // Anything but "0" is true, a missing name included: a profile without IgnoreSponsor ignores
    // sponsored results.
    bool flag(const char *name) const { return text(name) != u"0"; }
    int number(const char *name, int missing) const { return JXSECmn::VarToInt(text(name), missing); }

    // With a list it gives only the ids that it has.
    QList<int> ids(const char *name, const Ref<zqDataStore::IIdStore> &list = {}) const
    {
        QList<int> ids = JXSECmn::StringToIdsArray(text(name));
        ids.removeIf([&](int id) { return list && !list->IsChild(id); });
        return ids;
    }
    QMap<int, int> weights(const char *name) const
    {
        QMap<int, int> weights;
        // The value is a list in itself. "-5=3" becomes "-5,3" and then the pair -5, 3; an item
        // that doesn't give two numbers is left out. The item is a copy because replace() changes
        // it.
        for (QString item : Crawlcommon::SplitCommaText(text(name))) {
            if (const QList<int> pair = JXSECmn::StringToIdsArray(item.replace(u'=', u',')); pair.size() == 2)
                weights[pair[0]] = pair[1];
        }
        return weights;
    }

private:
    QHash<QString, QString> m_values;
};

// The document must already hold the project's keywords and competitors, because ids not found
// there are dropped. Engine ids are taken as they are.
TNamedProfile convertedProfile(const TOldSettings &old, const TProfileDocument &document)
{
    const bool sponsored = !old.flag("IgnoreSponsor"), marked = old.flag("ShowAdver");
    return {
        .Engines = old.ids("SEsChecked"),
        .Keywords = old.ids("PhrasesChecked", document.Root()->GetChild(field::Keywords)),
        .Competitors = old.ids("CompetitionChecked", document.Root()->GetChild(field::Competitors)),
        .ByPages = old.flag("ScanByPages"),
        .Pages = old.number("PagesToScan", 3),
        .Results = old.number("ResultsToScan", 30),
        .FirstOnly = old.flag("StopScanAfterFirstFound"),
        .Subdomains = old.flag("CountSubDomain"),
        .Mirrors = old.text("MyDomain").split(u'\n'),
        .SpecialResults = sponsored ? srWithOrdinary : srOrdinaryOnly,
        .MarkedKinds = marked ? -1 : 1,
        .EngineWeights = old.weights("ZaraziScore_SE"),
        .PositionWeights = old.weights("ZaraziScore_Pos"),
        .Formula = old.text("ZaraziScore_Formula"),
        .CumulativeRanges = old.flag("NormalInterval"),
        .SnippetOption = sponsored,
        .SnippetDrawing = marked,
    };
}

// Each gives these columns, oldest day first.
enum ResultColumn { Day, Engine, Keyword, Site, Total, IsAdvert, NaturalPosition, Position, Page, OnSubdomain, Url };
// The sort order is part of the contract. Day comes first, so a day is complete when the date
// changes; then, for competitors and scores, site and position, so a site's best result comes
// first. ORDER BY counts from 1 and the enum from 0: 8 is Position. Only the first statement has a
// Url column. The left joins keep queries for which nothing was found.
const struct TOldResults
{
    int report;
    QString table, sql;
} oldResults[] = {
    {repMySite, u"TAB_MYSITE_RATE"_s,
     u"SELECT A.DT, A.SE_ID, A.SEPHRASE_ID, 0, A.COMPETITION, B.ISADVER, B.NORPOSITION, B.ADVERPOSITION, B.PAGENUM, B.DATATYPE, C.URL "
     "FROM ZARAZIRESULTMYSITE1 A LEFT JOIN ZARAZIRESULTMYSITE2 B ON A.ID = B.ZARAZIRESULTMYSITE1_ID "
     "LEFT JOIN URLCACHE C ON C.ID = B.URLCACHE_ID ORDER BY 1, 8"_s},
    {repCompetitors, u"TAB_COMP_RATE"_s,
     u"SELECT A.DT, A.SE_ID, A.SEPHRASE_ID, A.COMPETITIONSITE_ID, A.COMPETITION, B.ISADVER, B.NORPOSITION, B.ADVERPOSITION, B.PAGENUM, "
     "B.DATATYPE FROM ZARAZIRESULTCOMPETITION1 A LEFT JOIN ZARAZIRESULTCOMPETITION2 B ON A.ID = B.ZARAZIRESULTCOMPETITION1_ID ORDER BY 1, 4, 8"_s},
    {repScore, u"TAB_SCORE_RATE"_s,
     u"SELECT DT, SE_ID, SEPHRASE_ID, COMPETITIONSITE_ID, COMPETITION, ISADVER, NORPOSITION, ADVERPOSITION, PAGENUM, DATATYPE "
     "FROM ZARAZIRESULTSCORE ORDER BY 1, 4, 8"_s},
};

// A total had 32 bits; large ones were kept in thousands, under a mark.
qint64 Int32to64(int packed)
{
    // The top bits 10 are the mark: 0x80000005 gives 5 * 1000 = 5000, while 0xC0000000 is simply
    // 3221225472. The shift needs the unsigned type, since a negative int would give -2 and not 2.
    return quint32(packed) >> 30 == 2 ? (packed & 0x3FFFFFFF) * 1000LL : quint32(packed);
}

// Called for each row of a query, in the order of the statement. Engine, keyword and total are set
// again each time; hits are added.
void addRow(TQueryResult &query, const Query &row, int report)
{
    query.Engine = row.integer(Engine);
    query.Keyword = row.integer(Keyword);
    query.Total = Int32to64(row.integer(Total));
    // Url is read for the user's own site only, as the other statements select no such column.
    THit hit{.Site = row.integer(Site), .Number = row.integer(Position), .Page = row.integer(Page), .Kind = row.boolean(IsAdvert),
             .Url = report == repMySite ? row.text(Url) : QString(), .OnSubdomain = row.boolean(OnSubdomain)};
    // Noted before the checks below, so a competitor without any position still appears among the
    // query's sites.
    if (report != repMySite && !query.Sites.contains(hit.Site))
        query.Sites += hit.Site;
    // Such a row has no usable hit, but the query keeps its total and its place in the day.
    if (hit.Page <= 0 || hit.Number <= 0 || row.integer(NaturalPosition) < 0 || (report == repMySite && hit.Url.isEmpty()))
        return;
    // Comparing with the last hit is enough, because the rows of a query come sorted by site and
    // then by position. Scores keep all their hits.
    if (report == repCompetitors && !query.Hits.isEmpty() && query.Hits.last().Site == hit.Site)
        return; // of a competitor the best result counts
    // Splits the position in two parts that add up to it. Position 7 with natural position 5 gives
    // 2 and 5; an advert at 3 with natural position 3 counts itself and gives 1 and 2.
    hit.Counts[1] = std::max(hit.Number - row.integer(NaturalPosition), hit.Kind);
    hit.Counts[0] = hit.Number - hit.Counts[1];
    query.Hits += hit;
}

class TConverter
{
public:
    TConverter(Transaction &source, Transaction &target) : m_source(source), m_target(target) {}

    // The order is fixed: phrases need the projects, profiles keep only ids found among the
    // phrases, and writeProjects() empties the target, so the results have to follow it.
    void run()
    {
        readProjects();
        readPhrases();
        readProfiles();
        writeProjects();
        for (const TOldResults &results : oldResults)
            convertResults(results);
    }

private:
    struct Project
    {
        QString url;
        TProfileDocument document{};
    };
    using DayOfProjects = std::map<int, std::map<std::pair<int, int>, TQueryResult>>; // by project, then engine and keyword

    void readProjects();
    void readPhrases();
    void readProfiles();
    std::pair<TProfileDocument *, int> profilesNamed(const QString &name);
    void writeProjects();
    void convertResults(const TOldResults &results);
    void writeDay(const TOldResults &results, QDate date, const DayOfProjects &day);

    Transaction &m_source, &m_target;
    std::map<int, Project> m_projects;
    // Filled by readPhrases() and read for every result row; 0 stands for a phrase of no known
    // project.
    QHash<int, int> m_projectOfPhrase;
    int m_lastId = 0;
};

void TConverter::readProjects()
{
    const QString prefix = u"Zarazi_"_s;
    for (Query names(m_source, u"SELECT ID, NAME FROM DESCRIPTION_NAME"_s); names.next();) {
        // Taken from every name, not just those of projects, because phrases and profiles draw
        // their ids from the same table and the generator must end up above them all.
        m_lastId = std::max(m_lastId, names.integer(0));
        if (names.text(1).startsWith(prefix))
            m_projects[names.integer(0)].url = names.text(1).sliced(prefix.size());
    }
}

void TConverter::readPhrases()
{
    for (Query rows(m_source, u"SELECT A.PROJECT_ID, P.PHRASE_TYPE, P.ID, N.NAME, COALESCE(I.IMAGE, -1), D.DESCRIPTION FROM SEPHRASE_PROJECT A "
                              "JOIN SEPHRASE P ON P.ID = A.SEPHRASE_ID JOIN DESCRIPTION_NAME N ON N.ID = P.ID LEFT JOIN DESCRIPTION_IMAGE I ON I.ID = P.ID "
                              "LEFT JOIN DESCRIPTION_DESCRIPTION D ON D.ID = P.ID"_s); rows.next();) {
        const auto project = m_projects.find(rows.integer(0));
        if (project == m_projects.end())
            continue;
        TProfileDocument &document = project->second.document;
        // A missing image is read as -1, and lower values are raised to -1.
        const TPhrase phrase{.Id = rows.integer(2), .Text = rows.text(3), .Mark = std::max(rows.integer(4), -1), .Name = rows.text(5)};
        // One project for each phrase; a later row for the same phrase replaces the earlier one.
        m_projectOfPhrase[phrase.Id] = project->first;
        // A phrase of a type not listed here gets into no list, but its project is still
        // remembered.
        if (const int type = rows.integer(1); type == 0) {
            document.PutKeyword(phrase);
        } else if (type == 1 || type == 11) {
            document.PutCompetitor(phrase);
        } else if (type == 10) {
            const auto page = document.Root()->GetChild(pagesList)->GetChild(phrase.Id);
            page->SetValue(field::Text, phrase.Text);
            page->SetValue(field::Active, true);
            page->SetValue(field::Mark, phrase.Mark);
            page->SetValue(field::DisplayName, phrase.Name);
        }
    }
}

// "Profile-1659_12_-10111": the tool, the project, the report. No document when it is no such name, or the project is unknown.
std::pair<TProfileDocument *, int> TConverter::profilesNamed(const QString &name)
{
    // Tied to the beginning only, so text after the report's number does no harm. The tool's
    // number is matched but not captured, which makes the project group 1 and the report group 2.
    static const QRegularExpression form(uR"(^Profile-?\d+_(-?\d+)_(-?\d+))"_s);
    const auto parts = form.match(name);
    // Without a match the second group is empty and the report becomes 0; callers look at the
    // document first.
    const auto project = parts.hasMatch() ? m_projects.find(parts.captured(1).toInt()) : m_projects.end();
    return {project != m_projects.end() ? &project->second.document : nullptr, parts.captured(2).toInt()};
}

// Stores all profiles before choosing the current ones, since a choice is accepted only if its
// profile is already in the document.
void TConverter::readProfiles()
{
    // A profile without an image counts as -1 and is taken; those with a lower image are left out.
    for (Query rows(m_source, u"SELECT P.PROFILENAME, P.ID, N.NAME, P.PROFILEDATA, COALESCE(I.IMAGE, -1) FROM PROFILE P "
                              "JOIN DESCRIPTION_NAME N ON N.ID = P.ID LEFT JOIN DESCRIPTION_IMAGE I ON I.ID = P.ID "
                              "WHERE P.PROFILEDATA IS NOT NULL AND COALESCE(I.IMAGE, -1) >= -1"_s); rows.next();) {
        const auto [document, report] = profilesNamed(rows.text(0));
        if (!document)
            continue;
        const TOldSettings old(rows.text(3));
        TNamedProfile profile = convertedProfile(old, *document);
        profile.Id = rows.integer(1);
        profile.Name = rows.text(2);
        // The mark and the selected pages are not part of the profile handed to PutProfile(), so
        // they are set on the stored node afterwards.
        const auto stored = Profile_Init(document->Root(), report)->GetChild(document->PutProfile(report, profile));
        stored->SetValue(field::Mark, rows.integer(4));
        for (const int page : old.ids("URLsChecked", document->Root()->GetChild(pagesList)))
            stored->GetChild(selectedPages)->SetValue(page, true);
    }
    for (Query active(m_source, u"SELECT NAME, DATATEXT FROM DATASTORE WHERE NAME LIKE 'Profile%'"_s); active.next();) {
        const auto [document, report] = profilesNamed(active.text(0));
        // Text that is no number gives 0. If the profile was not taken over, the project's current
        // one stays as it is.
        if (const int id = active.text(1).toInt(); document && document->Profile(report, id))
            document->SetCurrentProfile(report, id);
    }
}

// Replaces all projects of the target and lifts the id generator over the highest old id. With
// m_lastId 40 and the generator at 12 the step is 41 - 12 = 29; at 90 it is 0, so the generator
// never goes back.
void TConverter::writeProjects()
{
    m_target.execute(u"DELETE FROM TAB_PROJECTS"_s); // with their profiles and days
    // Only upwards: a rollback leaves generators as they are.
    Query(m_target, u"SELECT GEN_ID(GEN_PROJECT, MAXVALUE(0, %1 - GEN_ID(GEN_PROJECT, 0))) FROM RDB$DATABASE"_s.arg(m_lastId + 1)).next();
    Query project(m_target, u"INSERT INTO TAB_PROJECTS (ID, NAME) VALUES (:ID, :NAME)"_s);
    Query profiles(m_target, u"INSERT INTO TAB_PROFILES (ID, DOC) VALUES (:ID, :DOC)"_s);
    for (auto &[id, each] : m_projects) {
        project.bind(0, id).bind(1, each.url).execute();
        // Both calls come before the saving below, because the saved bytes are all that is kept of
        // the document.
        each.document.Root()->SetValue(field::ProjectId, id);
        each.document.KeepNextIds();
        profiles.bind(0, id).bind(1, zqDataStore::IdStore_SaveToMem(each.document.Root(), {.tag = 1, .flags = 5})).execute();
    }
}

// Holds one day in memory at a time, for all projects together. Within a day the rows of different
// projects may come in any order.
void TConverter::convertResults(const TOldResults &results)
{
    QDate date;
    DayOfProjects day;
    for (Query rows(m_source, results.sql); rows.next();) {
        const int project = m_projectOfPhrase.value(rows.integer(Keyword));
        // Skips results whose keyword belongs to no converted project, and rows without a day.
        if (!project || rows.integer(Day) <= 0)
            continue;
        // Writes the finished day and starts the next with an empty map. On the first row the date
        // is still invalid but the map is empty, so nothing is written.
        if (const QDate next = JXSECmn::SmallDtToDt(quint16(rows.integer(Day))); next != date)
            writeDay(results, std::exchange(date, next), std::exchange(day, {}));
        addRow(day[project][{rows.integer(Engine), rows.integer(Keyword)}], rows, results.report);
    }
    // No later row sets off the writing of the last day. If there were no rows at all, this does
    // nothing.
    writeDay(results, date, day);
}

void TConverter::writeDay(const TOldResults &results, QDate date, const DayOfProjects &day)
{
    for (const auto &[project, queries] : day) {
        TDayResults converted{.Day = date};
        // The map is sorted, so the queries are saved by engine and then by keyword, whatever
        // order the rows had.
        for (const auto &[key, query] : queries)
            converted.Queries += query;
        const auto insert = [&, id = project](const QString &table, const QByteArray &document) {
            m_target.execute(u"INSERT INTO %1 (ID, DT, DOC) VALUES (:ID, :DT, :DOC)"_s.arg(table), id, JXSECmn::DayNumber(date), document);
        };
        insert(results.table, SaveDay(results.report, project, converted));
        // The reduced day of the user's own site has a table of its own. For the other reports it
        // goes into DOC0 of the row inserted just above, so the UPDATE has to come second.
        if (results.report == repMySite) {
            insert(u"TAB_MYSITE_RATE0"_s, SaveReducedDay(project, converted));
        } else {
            m_target.execute(u"UPDATE %1 SET DOC0 = :DOC WHERE ID = :ID AND DT = :DT"_s.arg(results.table),
                             SaveReducedDay(project, converted), project, JXSECmn::DayNumber(date));
        }
    }
}

} // namespace
} // namespace Posiconvert

// Takes the two databases from the parameters "src" and "dst". They are declared before their
// transactions and so outlive them. The source is only read; the target is committed once, after
// the last result, so an exception on the way never reaches the commit.
void Convert811(const Ref<core::InamedValues> &parameters)
{
    const auto from = JXSECmn::ToolDatabase(parameters->GetValue(u"src"_s).toString());
    const auto to = JXSECmn::ToolDatabase(parameters->GetValue(u"dst"_s).toString());
    Transaction source(*from), target(*to);
    Posiconvert::TConverter(source, target).run();
    target.commit();
}
