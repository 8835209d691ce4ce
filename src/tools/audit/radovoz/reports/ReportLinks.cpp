// The reports on what doesn't load as it was linked: broken links, broken anchors, redirects.
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Text.h"
#include "radovoz/reports/ReporterWrapper.h"

namespace radovoz {

using namespace Crawlopsintf;

namespace {

// The order is used in three places: SourceKeys is indexed by it, the first three match the lists
// in sourceKindOf, and skTotal must stay last, because TBySource takes its size from it.
enum TSourceKind { skHtml, skImages, skObjects, skFtp, skMailto, skOther, skTotal };
constexpr const char *SourceKeys[] = {"html", "images", "objscr", "ftp", "mailto", "other", "total"};

struct TBySource
{
    std::array<int, skTotal + 1> counts{};
    // Keeps the total equal to the sum of the other counts. The kind must not be skTotal, which
    // would be counted twice.
    void add(TSourceKind kind) { ++counts[kind], ++counts[skTotal]; }
};

bool isWeb(const TPage &page)
{
    const auto scheme = Crawlcommon::GetScheme(page.URL);
    return scheme == Crawlcommon::scHttp || scheme == Crawlcommon::scHttps;
}

// The first link to it decides, or to the address that redirects there.
TSourceKind sourceKindOf(const IRadovozStorage &storage, const TPage &page)
{
    // The lists stand in the order of skHtml, skImages and skObjects. The slashes make a search
    // match whole names: "/IMG.SRC/" isn't found in "/IMG.SRCSET/".
    constexpr std::string_view sources[] = {
        "/A.HREF/IMG.LONGDESC/BLOCKQUOTE.CITE/INS.CITE/DEL.CITE/FRAME.SRC/FRAME.LONGDESC/IFRAME.SRC/IFRAME.LONGDESC/LAYER.SRC/ILAYER.SRC/",
        "/IMG.SRC/INPUT.SRC/BODY.BACKGROUND/TABLE.BACKGROUND/TD.BACKGROUND/TR.BACKGROUND/TH.BACKGROUND/IMG.LOWSRC/INPUT.LOWSRC/"
        "LAYER.BACKGROUND/ILAYER.BACKGROUND/IMG.SRCSET/SOURCE.SRCSET/VIDEO.POSTER/IMAGE.HREF/USE.HREF/META.IMAGE/",
        "/SCRIPT.SRC/SCRIPT.NOMODULE/SCRIPT.REQUEST/OBJECT.DATA/OBJECT.CLASSID/IMG.DYNSRC/INPUT.DYNSRC/BGSOUND.SRC/EMBED.SRC/EMBED.CODE/EMBED.PLUGINSPACE/"
        "EMBED.PLUGINURL/SOURCE.SRC/VIDEO.SRC/AUDIO.SRC/TRACK.SRC/"};
    // The error source outranks the links, so a broken ftp or mail address is counted as such
    // wherever it was linked from.
    if (page.ErrorSource == esFtp || page.ErrorSource == esMailto)
        return page.ErrorSource == esFtp ? skFtp : skMailto;
    constexpr int most = 20; // two may redirect to each other
    QList<TLinkInfo> links = storage.GetInLinks(page.ID);
    // Goes back from a redirect's target to the address that redirects, until a link that isn't a
    // redirect comes first. If an IMG.SRC link leads to A and A redirects to B, then B is judged
    // by the links to A and counts as an image.
    for (int steps = 0; !links.isEmpty() && links.first().IsRedirect() && steps < most; ++steps)
        links = storage.GetInLinks(links.first().Parent);
    if (!isWeb(page))
        return skOther;
    if (links.isEmpty()) // the start page, or where it leads
        return skHtml;
    for (const TSourceKind kind : {skHtml, skImages, skObjects}) {
        if (sources[kind].find('/' + std::string(links.first().Source) + '/') != std::string_view::npos)
            return kind;
    }
    return skOther;
}

// The values index DezaRirorGroupName and also end the names of the detail tables, as in "deterr0"
// for egNotFound, so a new order changes the saved report. ErrorGroups is the count, not a group.
enum TErrorGroup { egNotFound, egLogIn, egServer, egSyntax, egConnection, egTimeOut, egNoHost, egOther, ErrorGroups };
constexpr const char *DezaRirorGroupName[] = {
    QT_TR_NOOP("File Not Found Errors"), QT_TR_NOOP("Authentication Required"), QT_TR_NOOP("Internal Server Error"), QT_TR_NOOP("Incorrect Syntax"),
    QT_TR_NOOP("Connection Error"), QT_TR_NOOP("Time Out"), QT_TR_NOOP("Host Not Found"), QT_TR_NOOP("Other Errors")};
// Indexed by TRedirectKind, so the names must follow the order of its values.
constexpr const char *RedirectGroupName[] = {QT_TR_NOOP("Temporary Redirect"), QT_TR_NOOP("Permanent Redirect"), QT_TR_NOOP("Other Redirect")};

TErrorGroup errorGroupOf(const TPage &page)
{
    // Both ends of a range belong to it. For esAnswer, 403 and 404 give egNotFound and 503 gives
    // egServer, while 410 is in no range and ends as egOther.
    constexpr struct { int source, first, last; TErrorGroup group; } codes[] = {
        {esAnswer, 403, 404, egNotFound}, {esAnswer, 401, 401, egLogIn}, {esAnswer, 500, 599, egServer}, {esAnswer, 400, 400, egSyntax},
        {esLoader, 10050, 10054, egConnection}, {esLoader, 10057, 10058, egConnection}, {esLoader, 10061, 10061, egConnection},
        {esLoader, 10064, 10064, egConnection}, {esLoader, 10091, 10091, egConnection}, {esLoader, 10060, 10060, egTimeOut},
        {esLoader, 10065, 10065, egNoHost}, {esLoader, 11001, 11002, egNoHost}};
    if (page.ErrorSource == esFtp || page.ErrorSource == esMailto)
        return egSyntax;
    for (const auto &code : codes) {
        // isWeb() is part of the match: an address with another scheme falls through to egOther
        // even if its code is in a range.
        if (page.ErrorSource == code.source && page.RespCode >= code.first && page.RespCode <= code.last && isWeb(page))
            return code.group;
    }
    return egOther;
}

// A row for each group, and their total.
void addMatrix(TReportTable &table, std::span<const char *const> names, std::span<const TBySource> groups, const QString &totalName,
               std::initializer_list<TSourceKind> columns)
{
    // Summed over the groups column by column, so the total column of the last row adds up the
    // groups' own totals.
    TBySource all;
    for (size_t group = 0; group < groups.size(); ++group) {
        TReportValues row{{"name", tr(names[group])}, {"group", int(group)}};
        for (const TSourceKind kind : columns) {
            const int count = groups[group].counts[kind];
            // A zero is shown as a dash in a group's row, but stays 0 in the total row.
            row.append({SourceKeys[kind], count ? QVariant(count) : QVariant("-")});
            all.counts[kind] += count;
        }
        table.AddRow(row);
    }
    TReportValues total{{"name", totalName}, {"istotalrow", true}};
    for (const TSourceKind kind : columns)
        total.append({SourceKeys[kind], all.counts[kind]});
    table.AddRow(total);
}

} // namespace

void TAuditReporter::buildBrokenLinksReport(bool internal)
{
    TSettingsRows settings = addOptionTable();
    if (hasData()) {
        if (!internal) {
            settings.AddRadovozSettingsHeader();
            settings.AddCheckExternalSetting();
        }
        settings.AddSiteMasks();
        const QList<int> ids = internal ? m_storage.GetBrokenInternalPages() : m_storage.GetBrokenExternalPages();
        if (!ids.isEmpty()) // mail addresses are checked in any case
            addBrokenLinks(ids, internal ? tr("Broken internal links") : tr("Broken external links"));
        else if (!internal && !m_site.Counts().externalChecked)
            say(tr("External links check was not performed"));
        else
            say(internal ? tr("Broken internal links were not found") : tr("Broken external links were not found"));
    }
    addTips({tr("The count of problem pages does not include links with redirects."),
             tr("Errors with a five-digit code are attributed exclusively to Internet connection, and never to the web-server or Sorvane. All "
                "these errors are irregular, and may not appear if pages are rescanned. Time Out and Connection errors are the most common types "
                "of such errors.")});
}

void TAuditReporter::addBrokenLinks(const QList<int> &ids, const QString &caption)
{
    // Made before the detail tables so that it precedes them in the file, though its rows come
    // last, when the counts are known. The reference survives the tables made in between because
    // they are kept in a deque.
    TReportTable &table = m_data.Table("table", caption);
    std::array<TBySource, ErrorGroups> groups;
    for (const TPage &page : m_storage.Pages(ids)) {
        const TErrorGroup group = errorGroupOf(page);
        const TSourceKind source = sourceKindOf(m_storage, page);
        groups[group].add(source);
        // An address that isn't http or https gets an empty code rather than a number.
        const QString code = isWeb(page) ? QString::number(page.RespCode) : QString();
        // A detail table is made when its group first occurs, so a group without errors has a row
        // of dashes in the matrix and no table here.
        m_data.Table("deterr" + QString::number(group))
            .AddRow(TReportValues{{"PageID", page.ID}} + addressOf(page.URL) + TReportValues{{"errorcode", code}});
        addParents(m_data.Table("detpar" + QString::number(group)), page);
    }
    addMatrix(table, DezaRirorGroupName, groups, tr("Total:"), {skHtml, skImages, skObjects, skFtp, skMailto, skOther, skTotal});
}

void TAuditReporter::addParents(TReportTable &table, const TPage &page)
{
    // ParentID is the ID of the page that is linked to, the parent in the report's list, while the
    // address is that of a page linking to it. A page's links to itself are left out.
    for (const TPage &parent : m_storage.Pages(m_storage.GetSources(page.ID))) {
        if (parent.ID != page.ID)
            table.AddRow(TReportValues{{"ParentID", page.ID}} + addressOf(parent.URL));
    }
}

void TAuditReporter::buildBrokenAnchorsReport()
{
    m_data.Params["report::note"] = tr("to fix this problem, you must edit every parent page containing the broken anchor.");
    if (hasData() && !m_options.ScanAnch) {
        say(tr("Anchors check was not performed"));
    } else {
        // The callback matters for what it does to "children": it adds the pages that link to the
        // anchor there, and its empty result adds nothing to the anchor's own row.
        addPageRows({m_storage.GetBrokenAnchorPages(), tr("Broken anchors"), tr("No broken anchors were found"), [this](const TPage &anchor) {
            addParents(m_data.Table("children"), anchor);
            return TReportValues();
        }});
    }
    addOptionTable().AddCheckAnchorsSetting();
    addTips({tr("The count of broken anchors does not include pages with redirects.")});
}

void TAuditReporter::buildRedirectsReport()
{
    addOptionTable();
    if (hasData())
        addRedirects(m_storage.GetRedirectPages());
    addTips({tr("All pages that return 3xx response code (redirect) are included in this report."),
             tr("Temporary redirects are pages that return the 302 and 307 response codes after they have been requested."),
             tr("Permanent redirects are pages that return a 301 or 308 response code after they have been requested."),
             tr("Other redirects include pages that return the 300, 303 and 305 response codes, as well as the pages that contain the META "
                "Refresh tag.")});
}

void TAuditReporter::addRedirects(const QList<int> &ids)
{
    if (ids.isEmpty()) // without the check they are followed unseen
        return say(m_options.ScanRedir ? tr("There are no redirects for your pages.") : tr("Redirects check was not performed"));
    TReportTable &table = m_data.Table("table", tr("Redirects")), &details = m_data.Table("details", tr("Pages with redirects"));
    std::array<TBySource, 3> kinds;
    for (const TPage &page : m_storage.Pages(ids)) {
        const TRedirectKind kind = RedirectKind(page);
        kinds[kind].add(sourceKindOf(m_storage, page));
        // Compares with the page's one kind, so a row has a plus in a single column and the other
        // two are empty.
        const auto mark = [&](TRedirectKind column) { return kind == column ? QStringLiteral("+") : QString(); };
        details.AddRow(addressOf(page.URL) + TReportValues{{"temporary", mark(rkTemporary)}, {"permanent", mark(rkPermanent)}, {"other", mark(rkOther)}});
    }
    addMatrix(table, RedirectGroupName, kinds, tr("Total"), {skHtml, skImages, skObjects, skOther, skTotal});
}

} // namespace radovoz
