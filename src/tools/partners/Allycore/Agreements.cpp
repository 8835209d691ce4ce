/*
 * Turns the rows that the database has on a project's agreements into TjxPartnerAgreements and
 * back, and sums their ratings up for a chart. TLoader reads the agreements first and then fits
 * the rows of the dependent tables into them by agreement id, after which Load() rates them.
 * SaveAgreement() stores what the user has chosen, SaveCheckResults() what a check has found; the
 * latter reads the present state with the same loader, to see which agreements and user agents the
 * results still fit. Reading and writing each run inside a Write(). The chart works on the rated
 * values alone and needs no database.
 */
#include "Allycore/Agreements.h"
#include "Allycore/Database.h"
#include "JXSEJobCmn/KBWork.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include <cmath>

namespace Allycore {
namespace {

// A null column and a stored -1 come out alike as Unknown, so the writer below can store unknown
// values as plain numbers.
int numberOf(const Query &row, int column)
{
    return row.isNull(column) ? Unknown : row.integer(column);
}

// Null and negative numbers give Unknown, 0 gives No and anything else Yes: a stored 2 is Yes,
// too.
TFact factOf(const Query &row, int column)
{
    const int number = numberOf(row, column);
    return number < 0 ? Unknown : TFact(number != 0);
}

// A project's agreements with a few statements, however many they are.
class TLoader
{
public:
    explicit TLoader(TjxPartnerAgreements &loaded) : m_loaded(loaded) {}

    // The order matters: loadTerms() needs the domains and the user agents, and the three steps
    // after it find their agreements through m_places, which it fills.
    void load(TjxPartnerAgreements::Which which)
    {
        m_loaded.Domains = GetPartners(m_loaded.ProjectId);
        if (which == TjxPartnerAgreements::Checked)
            std::erase_if(m_loaded.Domains, [](const TjxPartnerDomain &domain) { return !domain.ActivePartner; });
        for (const TUserAgent &agent : GetUserAgents())
            m_agents[agent.Id] = agent;
        loadTerms(which);
        loadCheckData();
        loadLinks();
        loadEngines();
    }

private:
    void loadTerms(TjxPartnerAgreements::Which which)
    {
        // Doubles as the filter by partner: an agreement whose site isn't in here is skipped, so
        // with Checked those of inactive partners go as well.
        QHash<int, QString> domains;
        for (const TjxPartnerDomain &domain : m_loaded.Domains)
            domains[domain.SiteId] = domain.Domain;
        Select("SELECT * FROM AGREEMENT WHERE ID_PROJECT = :P ORDER BY ID", {{"P", m_loaded.ProjectId}}, [&](const Query &row) {
            const int site = row.value("ID_SITE").toInt();
            TjxPartnerAgreement agreement{row.value("ID").toInt(), site, domains.value(site), ReadTerms(row), row.value("ADD_DATE").toDateTime()};
            if (!domains.contains(site) || (!agreement.Terms.Active && which == TjxPartnerAgreements::Checked))
                return;
            // The default agent, id 0, comes first, as Default() expects. It has an entry even if
            // no check has ever run.
            agreement.CheckData = {{m_agents.value(0)}};
            // Null differs from an empty choice, which leaves the default agent alone. The ids are
            // added in ascending order, on which the search in loadCheckData() relies.
            if (row.isNull(row.column("CHECK_AGENTS"))) { // none were ever chosen
                for (const int shipped : {1, 2, 3}) {
                    if (m_agents.contains(shipped))
                        agreement.CheckData += {m_agents[shipped]};
                }
            }
            // The index is noted before the agreement is appended, so it is the place that it will
            // get. A pointer would not do, as the vector moves its elements when it grows.
            m_places[agreement.Id] = m_loaded.Agreements.size();
            m_loaded.Agreements.push_back(std::move(agreement));
        });
    }

    // The columns count from 1. Without "+ 0" the database engine would read the rows of all projects.
    void forEachRow(const QString &table, const QString &columns, const std::function<void(TjxPartnerAgreement &, const Query &)> &read)
    {
        Select(QString("SELECT A.ID, %2 FROM AGREEMENT A JOIN %1 T ON T.ID_AGREEMENT = A.ID + 0 WHERE A.ID_PROJECT = :P").arg(table, columns),
            {{"P", m_loaded.ProjectId}}, [&](const Query &row) {
                // The statement also gives rows of agreements that loadTerms() has skipped; they
                // have no place and are dropped here.
                if (const auto place = m_places.constFind(row.integer(0)); place != m_places.cend())
                    read(m_loaded.Agreements[*place], row);
            });
    }

    void loadCheckData()
    {
        forEachRow("CHECKDATA", "ID_AGENT, SCAN_DATE, PARTNER_PAGE_IS, PARTNER_PAGE_TITLE, OUTBOUND_LINKS_CNT, CLOAK_ROBOTS, MY_PAGE_IS, ALEXA_TR",
            [&](TjxPartnerAgreement &agreement, const Query &row) {
                const int agent = row.integer(1);
                auto &all = agreement.CheckData;
                // The list is sorted by agent id. With the agents 0, 1, 2 and 3, a row of agent 2
                // overwrites the blank entry there, while one of agent 5 finds the end and is
                // inserted at it. Appending without the search would give an agent two entries.
                auto place = std::ranges::lower_bound(all, agent, {}, [](const TjxPartnerCheckData &seen) { return seen.Agent.Id; });
                if (place == all.end() || place->Agent.Id != agent)
                    place = all.emplace(place);
                *place = {m_agents.value(agent), row.value(2).toDateTime(), factOf(row, 3), row.isNull(4) ? TjxPartnerCheckData::NoTitle : row.text(4),
                    numberOf(row, 5), factOf(row, 6), factOf(row, 7), numberOf(row, 8)};
            });
    }

    void loadLinks()
    {
        forEachRow("LINK", "ID_AGENT, URL, T.LINK_TEXT, LINK_TYPE, NOFOLLOW, MY_LINK, BROKEN", [](TjxPartnerAgreement &agreement, const Query &row) {
            agreement.Links += {row.integer(1), row.text(2), row.text(3), TLinkType(row.integer(4)), factOf(row, 5), row.boolean(6), factOf(row, 7)};
        });
    }

    void loadEngines()
    {
        std::optional<JXSEJobCmn::TJXSEKBWork> knowledge; // a session is slow to open
        QList<int> offered;
        QHash<int, QString> names;
        forEachRow("AGREEMENT_INDEXSE", "ID_INDEXSE, PAGES_COUNT", [&](TjxPartnerAgreement &agreement, const Query &row) {
            const int engine = row.integer(1);
            // Only the first row opens the session, so a project without index engines doesn't
            // wait for it. The list of offered engines is fetched at the same moment and serves
            // all later rows.
            if (!knowledge)
                offered = knowledge.emplace().GetSEIdsForPlugin(tiAgreementIndex);
            if (!offered.contains(engine))
                return;
            // Each name is looked up once, however many agreements share the engine.
            if (!names.contains(engine))
                names[engine] = knowledge->GetDescriptionsForSEId(engine).value_or(JXSEJobCmn::TSEInfo()).Name;
            agreement.IndexEngines += {engine, names[engine], numberOf(row, 2)};
        });
    }

    TjxPartnerAgreements &m_loaded;
    QHash<int, TUserAgent> m_agents;
    QHash<int, size_t> m_places;
};

// Values are bound by position from 0, so the callers must list them in the order of the
// statement's placeholders: for pagesCount the count comes first, then the agreement and the
// engine.
void run(Query &statement, const QVariantList &values)
{
    for (int parameter = 0; const QVariant &value : values)
        statement.bind(parameter++, value);
    statement.execute();
}

// Holds its statements prepared, so that one writer can serve all agreements of a check.
struct TResultWriter
{
    // `stored` is the agreement as it is now: it may have other user agents and engines than were checked.
    void write(const TjxPartnerAgreement &checked, const TjxPartnerAgreement &stored)
    {
        // The agents as they are chosen now. Results of one that was removed during the check are
        // left out, or its rows would come back.
        QSet<int> agents;
        for (const TjxPartnerCheckData &seen : stored.CheckData)
            agents += seen.Agent.Id;
        for (const TjxPartnerCheckData &seen : checked.CheckData) {
            if (agents.contains(seen.Agent.Id)) {
                run(checkData, {checked.Id, seen.Agent.Id, seen.ScanDate, int(seen.PartnerPageIs), seen.PartnerPageTitle.left(MaxLine),
                                   seen.OutboundLinks, int(seen.CloakRobots), int(seen.MyPageIs), seen.TrafficRank});
            }
        }
        // Links are replaced as a whole, since those of the last check may no longer be on the
        // page.
        run(dropLinks, {checked.Id});
        for (const TjxPartnerLink &link : checked.Links) {
            // This also drops the links that the check has marked with the agent id -1 as
            // belonging to nobody.
            if (agents.contains(link.AgentId)) {
                run(addLink, {checked.Id, link.AgentId, link.Url.left(MaxAddress), link.LinkText.left(MaxLine), int(link.LinkType),
                                 int(link.Nofollow), int(link.MyLink), int(link.Broken)});
            }
        }
        // A plain update: for an engine that was removed meanwhile it meets no row and changes
        // nothing.
        for (const TjxPartnerAgreementIndexSe &engine : checked.IndexEngines)
            run(pagesCount, {engine.PagesCount, checked.Id, engine.EngineId});
    }

    Query checkData = Prepare("UPDATE OR INSERT INTO CHECKDATA (ID_AGREEMENT, ID_AGENT, SCAN_DATE, PARTNER_PAGE_IS, PARTNER_PAGE_TITLE, "
        "OUTBOUND_LINKS_CNT, CLOAK_ROBOTS, MY_PAGE_IS, ALEXA_TR) VALUES (:ID, :AGENT, :SCANNED, :PAGE, :TITLE, :OUTBOUND, :ROBOTS, :MINE, :TRAFFIC)");
    Query dropLinks = Prepare("DELETE FROM LINK WHERE ID_AGREEMENT = :ID");
    Query addLink = Prepare("INSERT INTO LINK (ID_AGREEMENT, ID_AGENT, URL, LINK_TEXT, LINK_TYPE, NOFOLLOW, MY_LINK, BROKEN, TEXT_SIZE) "
        "VALUES (:ID, :AGENT, :URL, :TEXT, :KIND, :NOFOLLOW, :MINE, :BROKEN, -1)");
    Query pagesCount = Prepare("UPDATE AGREEMENT_INDEXSE SET PAGES_COUNT = :PAGES WHERE ID_AGREEMENT = :ID AND ID_INDEXSE = :ENGINE");
};

// The addresses on which a check's findings depend. The tuple holds references, so `terms` has to
// outlive it.
auto addressesOf(const TAgreement &terms)
{
    return std::tie(terms.PartnerFrom, terms.PartnerTo, terms.MyFrom, terms.MyTo);
}

} // namespace

// Throws for project 0. The rating comes last, when check data, links and engines are all in
// place.
TjxPartnerAgreements TjxPartnerAgreements::Load(int projectId, Which which)
{
    if (projectId == 0)
        throw Exception("Project id = 0");
    TjxPartnerAgreements loaded;
    Write([&] { // for its snapshot: a reader could get the pages of one check with the links of another
        loaded = {projectId};
        TLoader(loaded).load(which);
    });
    for (TjxPartnerAgreement &agreement : loaded.Agreements)
        agreement.Recalculate();
    return loaded;
}

// An id other than 0 is updated. Terms, agents and engines go into one Write() with the new row,
// so that no agreement is left behind with only half of its settings.
int SaveAgreement(int projectId, const TjxPartnerAgreement &agreement)
{
    QList<int> agents, engines;
    for (const TjxPartnerCheckData &seen : agreement.CheckData)
        agents += seen.Agent.Id;
    for (const TjxPartnerAgreementIndexSe &engine : agreement.IndexEngines)
        engines += engine.EngineId;
    int id = agreement.Id;
    Write([&] {
        if (agreement.Id == 0) {
            id = AddAgreement(projectId, agreement.PartnerDomain);
            // Load() with Checked passes over agreements of inactive partners, so a new one would
            // otherwise not be seen there.
            PartnerSetActive(projectId, agreement.PartnerDomain, true);
        }
        AgreementSetData(id, agreement.Terms);
        AgreementSetAgents(id, agents);
        AgreementSetIndexEngines(id, engines);
    });
    return id;
}

void SaveCheckResults(int projectId, const std::vector<TjxPartnerAgreement> &checked)
{
    // Present state and results share one Write(), so nothing can change between the comparison of
    // the addresses and the storing.
    Write([&] {
        TjxPartnerAgreements now{projectId};
        // All, because an agreement or partner that was made inactive during the check still gets
        // its results.
        TLoader(now).load(TjxPartnerAgreements::All);
        TResultWriter writer;
        for (const TjxPartnerAgreement &agreement : checked) {
            const auto stored = std::ranges::find(now.Agreements, agreement.Id, &TjxPartnerAgreement::Id);
            if (stored != now.Agreements.end() && addressesOf(stored->Terms) == addressesOf(agreement.Terms))
                writer.write(agreement, *stored);
        }
    });
}

bool GetChartReport(jxFactory::IjxData &data, const TjxPartnerAgreements &agreements)
{
    const QStringList titles{tr("OK"), tr("Violations"), tr("Gross violations")};
    // Gives "col_1" to "col_3". The rows of "main" use the same names, which ties their values to
    // the titles.
    const auto columnOf = [](int index) { return QString("col_%1").arg(index + 1); };
    for (int i = 0; i < titles.size(); ++i) {
        const auto column = data.Table("columns")->AddRow();
        column->SetValue("column", columnOf(i));
        column->SetValue("title", titles[i]);
    }

    // By kind of agreement, then by column: kept, violated, grossly violated.
    int counts[AgreementKindCount][3] = {};
    bool hasUnknown[AgreementKindCount] = {};
    for (const TjxPartnerAgreement &agreement : agreements.Agreements) {
        const TRating worst = agreement.Worst();
        // The kind is tested before it is used as an index into the arrays.
        if (agreement.Hidden || agreement.Terms.Kind >= AgreementKindCount)
            continue;
        // An unknown result isn't counted, but marks its kind as incomplete.
        if (worst == rUnknown)
            hasUnknown[agreement.Terms.Kind] = true;
        else
            ++counts[agreement.Terms.Kind][worst < rUnknown ? 0 : worst - rUnknown];
    }
    const auto main = data.Table("main");
    bool hasRows = false;
    for (const TAgreementKind kind : {akReciprocal, akOutbound, akInbound, akNoPartnership}) {
        const int total = counts[kind][0] + counts[kind][1] + counts[kind][2];
        // Leaves out kinds without a known result, and keeps the division below from meeting a
        // zero.
        if (total == 0)
            continue;
        hasRows = true;
        const auto row = main->AddRow();
        row->SetValue("category", hasUnknown[kind] ? tr("%1 (incomplete)").arg(AgreementKindToText(kind)) : AgreementKindToText(kind));
        // Each share is rounded by itself, so a row needn't add up to 100: counts of 2, 1 and 0
        // give 67, 33 and 0, but 1, 1 and 1 give 33 three times.
        for (int i = 0; i < titles.size(); ++i)
            row->SetValue(columnOf(i), int(std::nearbyint(100.0 * counts[kind][i] / total)));
    }
    return hasRows;
}

} // namespace Allycore
