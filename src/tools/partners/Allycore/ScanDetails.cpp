/*
 * Brings the stored details of one domain up to date: the home page gives its title, keywords,
 * description and outbound links, and engines give the figures that OfferedFigures lists.
 * TScanDetails takes what is missing, or everything when it renews. It reads the home page first,
 * then gathers the figures into one job per part and runs these jobs side by side. Each answer is
 * stored as it comes in, and OnStored follows on the main thread. TScanContactInfo is a smaller
 * worker with a single query, which borrows the listing's tool, mode and phrase.
 */
#include "Allycore/ScanDetails.h"
#include "Allycore/ErrorsForm.h"
#include "Allycore/HomePages.h"
#include "Allycore/PartnerToolsUnit.h"
#include "JXSEDialogs/ShowErrors.h"
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"
#include "jxHtmlAnalyzer/HtmlAnalyzer.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"

using namespace JXSEJobCmn;

namespace Allycore {
namespace {

enum { seGoogle = -1604, seBing = -1415, seYahoo = -1381, seMentions = -11107, seTrafficRank = -10299, seListing = -10380, seContact = -10657 };

struct TQueryKind
{
    int ToolId, Mode;
};
// Indexed by TSiteFigure::TPart, so the entries must stay in the order of that enum.
constexpr TQueryKind kindOfPart[] = {{tiLinks, 0}, {tiLinks, 1}, {tiIndexed, 6}, {tiSiteDetails, 8}};

TSEWorkStartData startOf(TSiteFigure::TPart part, const QString &domain)
{
    TSEWorkStartData start;
    start.ToolId = kindOfPart[part].ToolId;
    start.Mode = kindOfPart[part].Mode;
    start.NormalizeUrls = start.Interactive = true;
    start.Phrases = {domain};
    const bool countsMentions = part == TSiteFigure::Backlinks; // of the bare name, which is a part of the other
    if (part != TSiteFigure::Listing && !countsMentions && !platform::isIpv4(domain.section(':', 0, 0)))
        start.Phrases += "www." + domain;
    return start;
}

} // namespace

// A missing entry or one that isn't a number reads as 0 and gives the default engine.
int GetBacklinkSeId()
{
    const int id = platform::IniFile(platform::programFile("DB/main.cfg")).value(PluginName, "m_backlink").toInt();
    return id ? id : seMentions;
}

QList<TSiteFigure> OfferedFigures()
{
    using enum TSiteFigure::TPart;
    const int links = GetBacklinkSeId();
    // Figures of one part must stand next to each other, as Execute() compares a figure only with
    // the last job it has queued. Engine and column are paired by this table, not by name: Bing's
    // page count is kept in PAGEINDEXED_YAHOO.
    QList<TSiteFigure> figures{
        {Rank, seTrafficRank, "TRAFFIC_RANK", &TSiteInfo::TrafficRank, [](const QString &domain, qint64 rank, bool force) { return SetTrafficRank(domain, int(rank), force); }},
        links == seBing ? TSiteFigure{Backlinks, links, "BACKLINKS_YAHOO", &TSiteInfo::BacklinksYahoo, SetBacklinksYahoo}
                        : TSiteFigure{Backlinks, links, "BACKLINKS_GOOGLE", &TSiteInfo::BacklinksGoogle, SetBacklinksGoogle},
        {Indexed, seGoogle, "PAGEINDEXED_GOOGLE", &TSiteInfo::PagesIndexedGoogle, SetPagesIndexedGoogle},
        {Indexed, seBing, "PAGEINDEXED_YAHOO", &TSiteInfo::PagesIndexedYahoo, SetPagesIndexedYahoo},
        {Indexed, seYahoo, "PAGEINDEXED_MSN", &TSiteInfo::PagesIndexedMSN, SetPagesIndexedMSN},
        {Listing, seListing, "NAME_ALEXA"}};
    TJXSEKBWork engines;
    // The listing has no Store, so it needs rules but no total.
    figures.removeIf([&](const TSiteFigure &figure) { // an engine that tells no number would be asked again each time
        const auto rules = engines.GetRules(figure.Engine, kindOfPart[figure.Part].ToolId, kindOfPart[figure.Part].Mode);
        return !rules || (figure.Store && !JXSEPars::TSERules(*rules).tellsTotal);
    });
    return figures;
}

void TScanDetails::Execute()
{
    // One fetch gives both values, so one of them missing is enough to read the page.
    if (m_renews || SiteInfoIsNULL(m_domain, "TITLE") || SiteInfoIsNULL(m_domain, "OUTBOUND_LINKS"))
        readHomePage();

    std::vector<TQueries> queries;
    for (TSiteFigure &figure : m_figures) {
        if (!m_renews && !SiteInfoIsNULL(m_domain, figure.Column))
            continue;
        figure.IsOutdated = m_renews;
        TJXSEJobCmp &job = m_jobs[figure.Part];
        // Neighbours of one part share a job: the three Indexed engines become one query with
        // three SeIds. A second entry for the same job would start it twice.
        if (queries.empty() || &queries.back().Job != &job)
            queries.push_back({job, startOf(figure.Part, m_domain)});
        queries.back().Start.SeIds += figure.Engine;
        // Set again for each engine of a part, with the same effect: the figure is looked up by
        // the engine that has answered. The result is used unchecked, so m_figures must keep its
        // entries while the jobs run.
        job.OnReceivePage = [this, part = figure.Part](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) {
            store(*std::ranges::find_if(m_figures, [&](const TSiteFigure &each) { return each.Part == part && each.Engine == page.SeId; }), page);
        };
    }
    if (Proceed())
        RunQueries(queries);
}

void TScanDetails::readHomePage()
{
    FetchHomePages({m_domain}, StopToken(), [this](const zqScanUtils::TFetchedPage &page) -> std::function<void()> {
        if (!page.Error.isEmpty()) {
            // 404 gives an HTTP line and 10060 a socket line; below 400 there is none, and
            // trimmed() removes the line break left over.
            const QString code = page.Code >= 1000 ? tr("Socket error code: %1").arg(page.Code) : page.Code >= 400 ? tr("Http error code: %1").arg(page.Code) : "";
            Message(tr("Url: %1").arg(page.Url) + '\n' + (code + '\n' + page.Error).trimmed());
            return {};
        }
        // The page is analysed here, while the capture is made; the returned function only stores.
        // A page filled by script passes no link count, since its HTML doesn't show the links that
        // visitors get.
        return [this, read = jxHtmlAnalyzer::Analyze(page.Html, page.FinalUrl)] {
            SetSiteMetaInfo(m_domain, read.Title, read.Keywords, read.Description,
                            read.IsFilledByScript ? std::nullopt : std::optional(int(read.OutboundCount())));
            Post([this] { Q_EMIT OnStored(); });
        };
    });
}

// The exchange lets only the first answer after a renewal be forced. With answers of 300 and then
// 400, 300 is stored with force, and 400 goes to Store without it. When Store returns false,
// nobody is told of a change.
void TScanDetails::store(TSiteFigure &figure, const TSEDataRecord &page)
{
    if (!figure.Store)
        SetListingInfoAlexa(m_domain, {CleanText(page.Values["Category"]), CleanText(page.Values["Name"]), CleanText(page.Values["Description"])});
    else if (!figure.Store(m_domain, page.Total, std::exchange(figure.IsOutdated, false)))
        return;
    Post([this] { Q_EMIT OnStored(); });
}

void TScanDetails::ShowError()
{
    // Three results: none for a part that isn't offered, an empty function for one without failed
    // queries, otherwise a function that shows them and keeps the job alive for it.
    const auto errorsOf = [this](TSiteFigure::TPart part) -> std::optional<TShowErrors> {
        if (!std::ranges::count(m_figures, part, &TSiteFigure::Part))
            return {};
        const auto job = m_jobs[part].GetJXSEJobInterface();
        if (!job || !std::ranges::count(job->ReadProgress().Details, tsFailed, &TSEWorkProgressDetailRecord::State))
            return TShowErrors();
        return [job] { JXSEDialogs::SEShowErrorsDetail(job, ToolCaption); };
    };
    using enum TSiteFigure::TPart;
    TPartnerErrorScanForm{Messages().join('\n'), errorsOf(Rank), errorsOf(Backlinks), errorsOf(Indexed), errorsOf(Listing)}.ShowModal();
}

bool TScanContactInfo::IsOffered()
{
    // Must name the same tool and mode that Execute() gets from startOf().
    return CanAsk(seContact, tiSiteDetails, kindOfPart[TSiteFigure::Listing].Mode);
}

void TScanContactInfo::Execute()
{
    // May be local, as RunQueries() returns only after the job has been stopped and waited for.
    TJXSEJobCmp job;
    job.OnReceivePage = [this](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) {
        const auto value = [&](const char *name) { return CleanText(page.Values[name]); };
        // The address is put together only if both halves are there; otherwise it is passed on
        // empty.
        const QString name = value("EmailName"), host = value("EmailDomain");
        SetContactInfo(m_domain, {value("SiteOwner"), value("Address1"), value("Address2"), value("City"), value("StateProvince"), value("PostalZip"),
            value("Country"), value("Phone"), name.isEmpty() || host.isEmpty() ? QString() : name + '@' + host});
    };
    TSEWorkStartData start = startOf(TSiteFigure::Listing, m_domain);
    start.SeIds = {seContact};
    RunQueries({{job, start}});
}

} // namespace Allycore

#include "moc_ScanDetails.cpp"
