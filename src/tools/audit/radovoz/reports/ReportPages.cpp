// The reports that list pages or files.
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/reports/ReporterWrapper.h"

namespace radovoz {

namespace {

constexpr int HeaviestPages = 1000; // that a report of sizes shows

TReportValues problemsOf(const QStringList &lines)
{
    // Without problems the attribute is left out, rather than written empty. The line breaks in
    // the joined text reach the file as character references.
    return lines.isEmpty() ? TReportValues() : TReportValues{{"ProblemDescription", lines.join(u";\r\n")}};
}

QString sizeText(qint64 bytes)
{
    return bytes ? QString::number(bytes) : QStringLiteral("?"); // the report's language groups the digits
}

TReportValues downloadTimes(qint64 bytes)
{
    // A size of 0 gives the same question mark as in the size column, not a duration of nothing.
    const auto at = [&](double kilobits) { return bytes ? FormatDuration(DownloadTime(bytes, kilobits)) : sizeText(bytes); };
    return {{"PageSpeed336", at(33.6)}, {"PageSpeed56", at(56)}, {"PageSpeed128", at(128)}};
}

TReportValues metadataProblems(const TPage &page)
{
    const struct { QByteArray key; quint64 missing, tooLong; QString text; } elements[] = {
        {"title", qpNoTitle, qpLongTitle, page.Title},
        {"keyword", qpNoKeywords, qpLongKeywords, Crawlcommon::CommaTextValue(page.Meta, u"Keywords")},
        {"desc", qpNoDescription, qpLongDescription, Crawlcommon::CommaTextValue(page.Meta, u"Description")}};
    TReportValues values;
    for (const auto &element : elements) {
        // Missing wins when both flags are set. An element with neither flag adds no attribute, so
        // a row names just what is wrong. A title that is too long gives "title" and, with its
        // white space reduced, "titlecontent".
        if (page.QP & element.missing)
            values.append({element.key, tr("Missing")});
        else if (page.QP & element.tooLong)
            values += TReportValues{{element.key, tr("Too long")}, {element.key + "content", element.text.simplified()}};
    }
    return values;
}

} // namespace

void TAuditReporter::buildErrorsReport()
{
    // Splits a page's problems in two: its own are joined into the page's row, and those placed
    // elsewhere become rows of "children", one for each problem.
    const auto values = [this](const TPage &page) {
        TReportTable &children = m_data.Table("children");
        QStringList own;
        for (const TProblem &problem : GetPageProblemTexts(m_storage, page.ID)) {
            if (problem.place == TProblem::Own)
                own += problem.text;
            else
                children.AddRow(childRow(page, problem.page) + problemsOf({problem.text}));
        }
        return problemsOf(own);
    };
    addPageRows({.ids = m_storage.GetInternalProblemPages(), .caption = tr("Errors and Warnings"), .whenEmpty = tr("Problem pages were not found"),
                 .values = values, .table = QStringLiteral("pages")});
    addOptionTable().AddProblemSettings();
}

void TAuditReporter::buildProblemPagesReport()
{
    addPageRows({m_storage.GetWarningPages(), tr("Problem pages"), tr("Problem pages were not found"),
                 [](const TPage &page) { return problemsOf(GetPageSummaryText(page)); }});
    addOptionTable().AddProblemSettings();
    addTips({tr("The count of problem pages does not include pages with redirects.")});
}

void TAuditReporter::buildPageSizesReport(const QList<int> &ids, const QString &whenEmpty, const QString &tip)
{
    // Counts the pages as the callback is called for them, so it is both the number in the anchor
    // names and, after addPageRows, the count of pages handled. The callback holds it by
    // reference.
    int row = 0;
    const auto values = [&](const TPage &page) {
        TReportTable &children = m_data.Table("children");
        // The test comes before row is raised at the end, so rows 0 to 999 get their components.
        // Later pages still get their sizes and times, but no parts.
        QList<TPage> parts = m_storage.Pages(row < HeaviestPages ? m_storage.GetComponents(page.ID) : QList<int>());
        // Largest first; parts of equal size keep the order they came in.
        std::ranges::stable_sort(parts, std::greater(), &TPage::SizeN);
        for (const TPage &part : std::as_const(parts)) {
            children.AddRow(TReportValues{{"PageID", part.ID}, {"ParentID", page.ID}, {"PageSize", sizeText(part.SizeN)}} + addressOf(part.URL)
                            + downloadTimes(part.SizeN));
        }
        // A page's times come from DownLoadSize, while those of a part come from its own SizeN.
        return TReportValues{{"PageSize", sizeText(page.SizeN)}, {"PageDownLoadSize", sizeText(page.DownLoadSize)},
                             {"Anchor", QStringLiteral("anchor%1").arg(row++)}} + downloadTimes(page.DownLoadSize);
    };
    addPageRows({ids, tr("Page sizes"), whenEmpty, values, [](const TPage &page) { return -page.DownLoadSize; }});
    // Exactly 1000 pages need no note; from 1001 on, "shown" gives the limit.
    if (row > HeaviestPages)
        m_data.Table("overview").Attributes.append({"shown", HeaviestPages});
    addOptionTable().AddSlowPageSetting();
    addTips({tip});
}

void TAuditReporter::buildDeepPagesReport()
{
    // The depth is negated in the key, as the download size is in the report of sizes, so the
    // deepest page has the smallest key.
    addPageRows({m_storage.GetNonRedirectPagesWithFlag(qpDeep), tr("Deep pages"), tr("No deep pages were found"),
                 [](const TPage &page) { return TReportValues{{"PageDeep", page.Deep}}; }, [](const TPage &page) { return -page.Deep; }});
    addOptionTable().AddDeepPageSetting();
    addTips({tr("The count of pages does not include pages with redirects.")});
}

void TAuditReporter::buildPageAgeReport(bool old)
{
    const QString none = !m_site.Counts().old ? tr("The server doesn't tell when the pages were last changed")
        : old                                 ? tr("No old pages were found") : tr("No new pages were found");
    // The text is in UTC, unlike dates among the parameters, which are saved in local time. The
    // key is the number of seconds, not the text, so the earliest change has the smallest key in
    // both reports.
    addPageRows({m_storage.GetPagesWithFlag(old ? qpOld : qpNew), old ? tr("Old pages") : tr("New pages"), none,
                 [](const TPage &page) { return TReportValues{{"PageLastModified", page.LastModified.toUTC().toString(u"yyyy-MM-dd HH:mm:ss")}}; },
                 [](const TPage &page) { return page.LastModified.toSecsSinceEpoch(); }});
    old ? addOptionTable().AddOldPageSetting() : addOptionTable().AddNewPageSetting();
    addTips({old ? tr("The count of old pages includes pages with redirects.") : tr("The count of new pages includes pages with redirects.")});
}

void TAuditReporter::buildSmallPagesReport()
{
    m_data.Params["report::note"] = tr("Sorvane does not count images or scripts while evaluating the size of a page. Only HTML code is considered.");
    // SizeN is written as a plain number here, so a size of 0 shows as 0 and not as a question
    // mark.
    addPageRows({m_storage.GetPagesWithFlag(qpSmall), tr("Small pages"), tr("No small pages were found"),
                 [](const TPage &page) { return TReportValues{{"PageSize", page.SizeN}}; },
                 [](const TPage &page) { return -page.SizeN; }});
    addOptionTable().AddSmallPageSetting();
    addTips({tr("The count of pages includes pages with redirects.")});
}

void TAuditReporter::buildTitlesAndMetadataReport()
{
    // Affects the message for an empty list and nothing else. One of the three checks is enough to
    // say that nothing was found.
    const bool isChecked = m_options.ScanCheckTitle || m_options.ScanCheckDesc || m_options.ScanCheckKW;
    addPageRows({m_storage.GetMetadataProblemPages(), tr("Missing / Invalid Titles and Metadata"),
                 isChecked ? tr("No pages with missing Titles and/or invalid metadata were found") : tr("Titles and metadata check was not performed"),
                 metadataProblems});
    addOptionTable().AddMetadataSettings();
    addTips({tr("The count of pages missing Titles and Metadata does not include pages with redirects.")});
}

void TAuditReporter::buildImageAttributesReport(bool sizes)
{
    int lost = 0;
    const auto values = [&](const TPage &page) {
        TReportTable &children = m_data.Table("children");
        // The count runs on from page to page, so a page's own number is the difference: if lost
        // is 5 before and three links match, AttrCount is 3 and lost becomes 8.
        const int before = lost;
        for (const TLinkInfo &link : m_storage.GetImageProblemLinks(page.ID)) {
            // The same call serves both reports, so the flag must be tested: a link that lacks
            // just the other attribute is passed over.
            if (link.QP & (sizes ? qpNoSizes : qpNoAlt)) {
                children.AddRow(childRow(page, link.Target));
                ++lost;
            }
        }
        return TReportValues{{"AttrCount", lost - before}};
    };
    // Must run after the rows, because lost is complete only then. The assignment replaces
    // whatever attributes "children" had.
    const auto total = [&] {
        m_data.Table("children").Attributes = {{"TotalAttLost", lost}};
        return FormattedValue("TotalAttLost", QT_TR_NOOP("Total missing attributes: %d"), {lost}) + TReportValues{{"TotalAttLost_value", lost}};
    };
    // With the check off the reason is given instead of a list, as an empty list would read as a
    // good result.
    if (hasData() && !(sizes ? m_options.ScanCheckSizes : m_options.ScanCheckAlt)) {
        say(sizes ? tr("No check for missing image WIDTH/HEIGHT attributes was performed") : tr("No check for missing image ALT attributes was performed"));
    } else if (sizes) {
        addPageRows({m_storage.GetPagesWithMissingSizes(), tr("Missing WIDTH/HEIGHT attributes of images"),
                     tr("No pages with missing WIDTH/HEIGHT attributes of images were found"), values, {}, total});
    } else {
        addPageRows({m_storage.GetPagesWithMissingAlt(), tr("Missing ALT attributes of images"),
                     tr("No pages with missing ALT attributes of images were found"), values, {}, total});
    }
    sizes ? addOptionTable().AddSizeSettings() : addOptionTable().AddAltSettings();
    addTips({sizes ? tr("To check missing WIDTH / HEIGHT attributes of your images, press the \"Options\" button on the \"1. Check site quality\" "
                        "tab, go to Check rules-> Images and check the box 'Check missing WIDTH/HEIGHT attributes of images'. Then, save your changes.")
                   : tr("To check missing ALT attributes of your images, press the \"Options\" button on the \"1. Check site quality\" "
                        "tab, go to Check rules-> Images and check the box 'Check missing ALT attributes of images'. Then, save your changes."),
             tr("The count of pages does not include pages with redirects.")});
}

void TAuditReporter::buildOrphanedFilesReport()
{
    // With the option off Orphans() isn't called, and a default TOrphans goes through the same
    // branches below.
    const bool isWanted = m_site.Config().Options()->CheckOrphaned != osNone;
    const TOrphans orphans = isWanted ? m_site.Orphans() : TOrphans();
    // Both states without a result are ruled out before the list is looked at, so that an empty
    // list isn't reported as "none found" when the search was skipped or failed.
    if (orphans.State == TOrphans::NotSearched) {
        say(tr("Orphaned files check was not performed"));
    } else if (orphans.State == TOrphans::Failed) {
        say(tr("The search for orphaned files failed"));
    } else if (orphans.Files.isEmpty()) {
        say(tr("No orphaned files were found"));
    } else {
        TReportTable &table = m_data.Table("overview", tr("Orphaned files"));
        // A running number from 1 that serves as PageID here; it isn't an ID from the storage.
        int id = 0;
        for (const TOrphan &file : orphans.Files)
            table.AddRow(TReportValues{{"PageID", ++id}, {"PageSize", file.FileSize}} + addressOf(file.URL));
        table.AddRow(totalRow(orphans.Files.size()));
        m_data.Params["report::warning"] = DoubtOfOrphans(m_storage, m_options);
    }
    // Stands apart from the branches, so a note is kept whatever the search came to.
    if (!orphans.Note.isEmpty())
        m_data.Params["report::note"] = orphans.Note;
    TSettingsRows settings = addOptionTable();
    settings.AddOrphanedFilesSettings();
    settings.AddOrphanedIgnoreMasks();
    addTips({tr("Stand-alone files in the directories of your web server that have no inbound links are considered to be orphans."),
             tr("Scripts also load files that no page links to, mostly other scripts and data. Before you delete such files, make sure that the site works without them.")});
}

} // namespace radovoz
