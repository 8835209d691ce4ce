/*
 * Picks the content of a report by its number and puts it into the TReportData that the caller
 * owns. Build() runs one builder, and the builders share the helpers below: addPageRows() for
 * tables of pages, addressOf() and childRow() for addresses, addOptionTable() for settings. A
 * report without data or findings gets a message in place of tables. The options are copied once,
 * at construction, so that the rows and the settings shown beside them agree.
 */
#include "radovoz/reports/ReporterWrapper.h"
#include "platform/objects/Text.h"

namespace radovoz {

// Stored pages were judged by the options kept as Reference(), so a report on them has to quote
// those and not what the user has changed since. Without pages the present options serve. The two
// fields copied afterwards concern how the report looks, so the present choice counts for them.
static TAuditOptions optionsOfScan(const TSite &site)
{
    const auto now = site.Config().Options();
    TAuditOptions options = site.Storage().Store().GetPageCount() ? *site.Config().Reference() : *now;
    options.repIncludeHelp = now->repIncludeHelp;
    options.ShowFullPath = now->ShowFullPath;
    return options;
}

TAuditReporter::TAuditReporter(const TSite &site, TReportData &data)
    : m_site(site), m_storage(site.Storage()), m_data(data), m_options(optionsOfScan(site))
{
}

// Some numbers share a builder, and the comparison in the call tells the variants apart: 55 lists
// internal broken links and 60 the others. An unknown number returns before the warning is
// touched.
bool TAuditReporter::Build(int id)
{
    switch (id) {
    case 10: buildOverviewReport(); break;
    case 15: buildErrorsReport(); break;
    case 25: buildBrokenLinksSummary(); break;
    case 30: buildLinkStatisticsReport(); break;
    case 35: buildScanStatisticsReport(); break;
    case 40: buildScanConfigurationReport(); break;
    case 50: buildProblemPagesReport(); break;
    case 55:
    case 60: buildBrokenLinksReport(id == 55); break;
    case 65: buildBrokenAnchorsReport(); break;
    case 75:
        buildPageSizesReport(m_storage.GetAllPages(), tr("No pages were found"), tr("The count of pages includes pages with redirects."));
        break;
    case 80:
        buildPageSizesReport(m_storage.GetPagesWithFlag(qpSlow), tr("No slow pages were found"),
                             tr("The count of slow pages includes pages with redirects."));
        break;
    case 85: buildDeepPagesReport(); break;
    case 95: buildRedirectsReport(); break;
    case 100: buildTitlesAndMetadataReport(); break;
    case 105:
    case 110: buildPageAgeReport(id == 110); break;
    case 115: buildSmallPagesReport(); break;
    case 120:
    case 125: buildImageAttributesReport(id == 125); break;
    case 130: buildOrphanedFilesReport(); break;
    default: return false;
    }
    // Has to follow the builder, which may have set a warning of its own. The site's notice goes
    // first, and trimmed() removes the joining space when one of the two is empty.
    const QString warning = m_site.Notice() + u' ' + m_data.Params.value("report::warning").toString();
    m_data.Params["report::warning"] = warning.trimmed();
    return true;
}

// Ends in one of three ways: the message that there is no data, the list's own text for no pages,
// or a table with a total row.
void TAuditReporter::addPageRows(const TPageList &list)
{
    if (!hasData())
        return;
    if (list.ids.isEmpty())
        return say(list.whenEmpty);
    struct TEntry
    {
        qint64 order;
        QString address;
        int id;
    };
    // Sort keys are worked out once per page and the pages themselves aren't held, which keeps
    // memory small on a large site; each page is fetched again when its row is written.
    std::vector<TEntry> entries;
    for (const int id : list.ids) {
        const TPage page = m_storage.Page(id).value();
        const QString address = m_site.URLPresentation(page.URL);
        // Without an order the key is 0 for each page, so the address decides. Case is folded when
        // the site's URLs don't depend on it.
        entries.push_back({list.order ? list.order(page) : 0, m_options.CaseSens ? address : address.toCaseFolded(), id});
    }
    // The id comes last so that pages with equal addresses keep the same order from one build to
    // the next.
    std::ranges::sort(entries, {}, [](const TEntry &entry) { return std::tie(entry.order, entry.address, entry.id); });

    TReportTable &table = m_data.Table(list.table, list.caption);
    for (const TEntry &entry : entries) {
        const TPage page = m_storage.Page(entry.id).value();
        table.AddRow(TReportValues{{"PageID", page.ID}} + addressOf(page.URL) + (list.values ? list.values(page) : TReportValues()));
    }
    table.AddRow(totalRow(list.ids.size()) + (list.total ? list.total() : TReportValues()));
}

TReportValues TAuditReporter::addressOf(const QString &url) const
{
    return {{"PageAbsoluteURL", url}, {"PageURLPresentation", m_site.URLPresentation(url)}};
}

// ParentID is what marks a row as a detail of another page; TShownRows counts and shortens lists
// by it.
TReportValues TAuditReporter::childRow(const TPage &parent, int child) const
{
    const QString url = m_storage.Page(child).value().URL;
    return {{"ParentID", parent.ID}, {"ChildPageAbsoluteURL", url}, {"ChildPageURLPresentation", m_site.URLPresentation(url)}};
}

TReportValues TAuditReporter::totalRow(qsizetype count)
{
    // For 12 pages the name is "Total: 12", sformat "Total: %d" and value 12. first() takes just
    // the finished text from FormattedValue().
    constexpr const char *sentence = QT_TR_NOOP("Total: %d");
    return {FormattedValue("name", sentence, {count}).first(), {"sformat", sentence}, {"value", count}, {"istotalrow", true}};
}

// The result refers to the table and to m_options, so it mustn't outlive this reporter or its
// data.
TSettingsRows TAuditReporter::addOptionTable()
{
    TReportTable &table = m_data.Table("option");
    table.Attributes = {{"name", tr("Option")}, {"value", tr("Value")}};
    return {table, m_options, *m_site.Config().GetScanParams()};
}

void TAuditReporter::addTips(const QStringList &tips)
{
    // With help switched off the loop runs over an empty list, and the "tips" table isn't even
    // asked for.
    for (const QString &tip : m_options.repIncludeHelp ? tips : QStringList())
        m_data.Table("tips").AddRow({{"tip", tip}});
}

void TAuditReporter::say(const QString &message)
{
    m_data.Params["message"] = message;
}

bool TAuditReporter::hasData()
{
    const bool hasPages = m_storage.Store().GetPageCount() > 0;
    if (!hasPages)
        say(tr("Not enough data to create this report"));
    return hasPages;
}

QString TAuditReporter::formatOrDash(TAuditCounts::Optional count)
{
    return !count ? tr("Not checked") : *count ? QString::number(*count) : QStringLiteral("-");
}

} // namespace radovoz
