// What other tools can import of the link tool: its pages and competitors, the pages and domains that link to them, and link texts.
#include "Crawlcommon/MasksAdv.h"
#include "JXSECmn/Exporter.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Tools.h"
#include "Refcore/DezariScanTypesUnit.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlParse.h"
#include <set>

using namespace JXSECmn;
using namespace Refcore;

namespace Refexport {
namespace {

// A list that a scan has found: the rows of `cache` that column `id` of the results names.
struct TFound
{
    // The column of `cache` that is exported. addFound puts all four names into its SQL, where
    // `cache` has the alias C.
    const char *text, *cache, *id, *results; // R has the engine and the phrase
};
// With JOIN the database engine would read all that was ever found, for each phrase anew.
constexpr char pageResults[] = "DEZARIRESULTDATASCAN R", siteResults[] = "DEZARIADVAN R LEFT JOIN DEZARIADVAN_DETAIL D ON D.DEZARIADVAN_ID = R.ID",
               textResults[] = "DEZARIRESULTTEXT R LEFT JOIN DEZARIRESULTTEXT_DETAIL D ON D.DEZARIRESULTTEXT_ID = R.ID",
               linkResults[] = "DEZARIRESULTTEXT R LEFT JOIN DEZARIRESULTTEXT_DETAIL D ON D.DEZARIRESULTTEXT_ID = R.ID AND D.LINKTYPE + 0 >= 0";
// The details are joined with LEFT JOIN, so a result without a fitting detail gives a null id. The
// inner join with the cache in addFound then drops it.
constexpr TFound MySiteAnalyzeUrls{"URL", "URLCACHE", "URLCACHE_ID", pageResults},
    MySiteAnalyzeDomains{"SITEDOMAIN", "SITEDOMAINCACHE", "SITEDOMAINCACHE_ID", pageResults},
    CompAnalyzeUrls{"URL", "URLCACHE", "FULLURL_ID", siteResults},
    CompAnalizeDomains{"SITEDOMAIN", "SITEDOMAINCACHE", "SITEDOMAINCACHE_ID", siteResults},
    TextAnalyzeUrls{"URL", "URLCACHE", "URLCACHE_ID", textResults},
    TextAnalyzeKeywords{"TXT", "TEXTSTORE", "LINKTEXT_ID", linkResults};

// Ties a data type that an importer asks for to one analysis. A type may stand in several rows,
// and each becomes a group of its own.
struct TOffer
{
    QStringView type;
    TScanCode analysis;
    const TFound *found = nullptr; // else the project's phrases of this kind
    TPhraseType phrases = ptOwnPage;
};
// The order of the rows is the order of the groups for a type. Rows that name neither a found list
// nor a phrase type offer the project's own pages.
constexpr TOffer offers[] = {
    {u"urls", scanMySite}, {u"urls", scanCompetitors, nullptr, ptLinkCompetitor}, {u"urls", scanLinkingPages, &MySiteAnalyzeUrls},
    {u"urls", scanLinkTexts, &TextAnalyzeUrls}, {u"urls", scanLinkingSites, &CompAnalyzeUrls},
    {u"keywords", scanLinkTexts, &TextAnalyzeKeywords},
    {u"competitors", scanCompetitors, nullptr, ptLinkCompetitor}, {u"competitors", scanLinkingPages, nullptr, ptLinkCompetitor},
    {u"competitors", scanLinkingSites, nullptr, ptLinkCompetitor},
    {u"projecturls", scanMySite}, {u"projecturls", scanLinkingPages}, {u"projecturls", scanLinkTexts},
    {u"linkstocompetitors", scanLinkingSites, &CompAnalizeDomains},
    {u"linkstoproject", scanLinkingPages, &MySiteAnalyzeDomains}};

QString captionOf(TScanCode analysis)
{
    switch (analysis) {
    case scanMySite: return tr("Inbound links");
    case scanCompetitors: return tr("Competition");
    case scanLinkingPages: return tr("Linking pages");
    case scanLinkTexts: return tr("Link text analysis");
    case scanLinkingSites: break;
    }
    return tr("Linking sites overview");
}

class TDataExporter : public TExporter
{
public:
    TDataExporter(const TOffer &offer, const ReportStore &project, const TTextProfile &profile)
        : TExporter(QString("Dezari_%1").arg(profile.Id), profile.Name), m_offer(offer), m_project(project),
          m_engines(StringToIdsArray(GetProfileParam(profile.Lines, "SEsChecked"))), m_checked(StringToIdsArray(GetProfileParam(profile.Lines, "URLsChecked"))),
          m_ignored(Crawlcommon::ReadSiteMasks(IgnoredSites(profile.Lines)))
    {
    }

    // Answers without asking the database; an empty list shows only when GetData returns null.
    bool HasData() override { return true; }
    void Cancel() override { ++m_cancels; } // what was cancelled may be asked for again

    Ref<IInterface> GetData() override
    {
        // The count at the start is remembered and any change stops the queries. If it was 2 and
        // Cancel makes it 3, this call ends, while the next one starts from 3 and runs.
        TFib fib("SEDATA", [this, before = m_cancels.load()] { return m_cancels != before; });
        const TFibOpen open(fib);
        const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
        data->Params()->SetValue("data_type", m_offer.type.toString());
        const auto table = data->Table("data");
        m_offer.found ? addFound(fib, *table) : addPhrases(fib, *table);
        // A cancelled call may have filled only part of the table, so it returns null like an
        // empty one.
        return fib.CheckStop() || !table->FirstRow() ? nullptr : data;
    }

private:
    void addPhrases(TFib &fib, jxFactory::IjxTable &table) const
    {
        // Own pages are stored without their site, which is put in front here. Its final slash is
        // cut off so that a page "/shop" follows with one slash, not two. Competitors are exported
        // as they are stored.
        const QString site = GetProjectUrl(m_project), prefix = m_offer.phrases != ptOwnPage ? QString() : site.endsWith(u'/') ? site.chopped(1) : site;
        for (const TDescription &phrase : db_LoadPhrases(fib, m_project, m_offer.phrases)) {
            const auto row = table.AddRow();
            row->SetValue("value", QString(prefix + phrase.Name));
            row->SetValue("description", phrase.Description);
            row->SetValue("image", phrase.Image);
            // As plain urls all phrases come checked; for the other types the profile's own choice
            // is passed on.
            row->SetValue("checked", m_offer.type == u"urls" || m_checked.contains(phrase.Id)); // importers take a missing one for true
        }
    }

    void addFound(TFib &fib, jxFactory::IjxTable &table) const
    {
        using namespace zqScanUtils;
        // The types that start with "linksto" export domains, the others the text as it is stored.
        const bool ofDomains = m_offer.type.startsWith(u"linksto");
        QList<int> phrases = m_checked;
        // Compared by address, so it holds only for offers that point to this very list. Links to
        // the own site are not links to a competitor, so its phrase is not queried.
        if (m_offer.found == &CompAnalizeDomains) { // the own site may stand among the competitors
            for (const TDescription &competitor : db_LoadPhrases(fib, m_project, ptLinkCompetitor)) {
                if (RemoveHttpSlash(competitor.Name) == RemoveHttpSlash(GetProjectUrl(m_project)))
                    phrases.removeAll(competitor.Id);
            }
        }
        const TFound &found = *m_offer.found;
        // The inner SELECT first narrows the results to the distinct ids of one engine and one
        // phrase, and only these are joined with their texts. S is the site that the masks are
        // tested on.
        const QString sql = QString("SELECT C.%1 AS DATA, S.SITEDOMAIN AS SITE FROM (SELECT DISTINCT %3 AS ID, SITEDOMAINCACHE_ID AS SITE_ID FROM %4 "
                                    "WHERE R.SE_ID = :SE AND R.SEPHRASE_ID = :PHRASE) X JOIN %2 C ON C.ID = X.ID JOIN SITEDOMAINCACHE S ON S.ID = X.SITE_ID")
                                .arg(found.text, found.cache, found.id, found.results);
        // Several engines and phrases can find the same text; the set keeps it once and sorts the
        // list.
        std::set<QString> texts;
        for (const int engine : m_engines) {
            for (const int phrase : std::as_const(phrases)) {
                for (fib.QueryBegin(sql, engine, phrase); fib.Next();) { // what this profile leaves out is stored for others
                    // The masks are tested on the site of the result, not on DATA, so link texts
                    // from ignored sites are left out too.
                    if (!Crawlcommon::MatchesAny(fib.Field("SITE").toString(), m_ignored))
                        texts.insert(ofDomains ? GetSiteDomain(fib.Field("DATA").toString()) : fib.Field("DATA").toString());
                }
            }
        }
        // Rows without a text or a recognisable domain may have left an empty entry, which is no
        // use to an importer.
        texts.erase(QString());
        // The project's own domain may be among the results through its internal links, but it is
        // not a site that links to the project from outside.
        if (ofDomains)
            texts.erase(GetSiteDomain(GetProjectUrl(m_project)));
        for (const QString &text : texts)
            table.AddRow()->SetValue("value", text);
    }

    // A reference is enough, because the offers are constants that live as long as the program.
    const TOffer &m_offer;
    const ReportStore m_project;
    const QList<int> m_engines, m_checked;
    const std::vector<Crawlcommon::TMaskAdv> m_ignored;
    // Atomic, so that Cancel may come from another thread while GetData runs.
    std::atomic<int> m_cancels = 0;
};

class TExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    // Returns the first of a chain of groups linked through Next, or null if the site is unknown
    // or no offer of this type has a profile.
    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override
    {
        const auto site = core::SiteManager()->ById(values->GetValue("project_id").toInt());
        if (!site)
            return {};
        const QString type = values->GetValue("data_type").toString();
        const ReportStore project = zqDataStore::CreateDataStore();
        SetProjectUrl(project, site->GetUrl());
        SetProjectLocalId(project, DezariProjectId(site->GetUrl()));
        TFib fib("SEDATA");
        const TFibOpen open(fib);
        // Without any page of its own a project has nothing to offer here, whatever profiles it
        // has.
        if (type == u"projecturls" && db_LoadPhrases(fib, project, ptOwnPage).isEmpty())
            return {};

        // `next` points to the place where the next group goes: at first `first` itself, later the
        // Next of the last group. The chain thus keeps the order of the offers with no special
        // case for the first.
        Ref<core::IExporter> first, *next = &first;
        for (const TOffer &offer : offers) {
            if (const auto group = offer.type == type ? groupOf(fib, offer, project) : nullptr) {
                *next = group;
                next = &group->Next;
            }
        }
        return first;
    }

private:
    // The newest profile first; none without any.
    static std::shared_ptr<TExporter> groupOf(TFib &fib, const TOffer &offer, const ReportStore &project)
    {
        // The group only holds the lists; each profile below becomes a TDataExporter with the
        // data.
        const auto group = std::make_shared<TExporter>(QString::number(TabOfScan(offer.analysis)), captionOf(offer.analysis));
        for (const TTextProfile &profile : db_GetProfiles(fib, Refcore::ProfileGroupOf(GetProjectLocalId(project), offer.analysis))) {
            // Such a list would have no phrase checked. Plain urls are kept because all of them
            // come checked, and found lists because their content comes from the scan results.
            if (!offer.found && offer.type != u"urls" && GetProfileParam(profile.Lines, "URLsChecked").isEmpty())
                continue;
            const auto list = std::make_shared<TDataExporter>(offer, project, profile);
            // Puts the list at the front: exchange makes it the first child and returns the old
            // one as its Next. Profiles read as 1, 2, 3 end up as 3, 2, 1.
            list->Next = std::exchange(group->FirstChild, list);
        }
        return group->FirstChild ? group : nullptr;
    }
};

} // namespace
} // namespace Refexport

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Refexport::TExportExtension>(helper);
}
