// The reports that are figures about the whole site.
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/reports/ReporterWrapper.h"

namespace radovoz {

namespace {

// Flush has to stay 0: the code below tests an indent as true or false.
enum TIndent { Flush, Indented };

// A flush row gets no "indent" value at all, rather than a false one.
void AddValueRow(TReportTable &table, const QString &name, const QString &value, TIndent indent = Flush)
{
    table.AddRow(TReportValues{{"name", name}, {"value", value}} + (indent ? TReportValues{{"indent", true}} : TReportValues()));
}

// A function and not a constant, so that tr() runs when a report is built and uses the language of
// that moment.
QString redirectTip()
{
    return tr("Pages with temporary or permanent redirects are not regarded as content pages, so they are not included in the statistics on slow "
              "and old pages. However, redirected pages may still point to content pages. That is why they are included in the statistics on "
              "broken links and anchors.");
}

} // namespace

// The options and the tips are written with or without data; only the figures depend on hasData().
void TAuditReporter::buildOverviewReport()
{
    if (hasData())
        addOverview();
    addOptionTable().AddAllSettings();
    addTips({tr("The count of web pages includes pages with redirects, and missing ones with an ending such as .html."),
             tr("Pages to which only a script leads, as behind some menus, are checked only if \"Scan for URLs in scripts\" finds them."), redirectTip()});
}

void TAuditReporter::addOverview()
{
    // A copy, so all rows below show the same moment even if the counts go on changing.
    const TAuditCounts counts = m_site.Counts();
    TReportTable &overview = m_data.Table("simpletable", tr("Overview"));
    AddValueRow(overview, tr("Website objects checked"), formatOrDash(counts.checked));
    AddValueRow(overview, tr("Web pages checked"), formatOrDash(counts.pages));
    AddValueRow(overview, tr("Internal links checked"), formatOrDash(counts.internalChecked));
    AddValueRow(overview, tr("External links checked"), formatOrDash(counts.externalChecked));
    AddValueRow(overview, tr("Images checked"), formatOrDash(counts.images.total()));
    AddValueRow(overview, tr("Scan duration"), FormatClock(m_site.ScanInfo().Seconds));

    // The dashboard reads this table from the saved report by its ID "errors", the column "value"
    // and the row names. Whoever changes one of these must change
    // TDashboardExtension::FillReport() too.
    TReportTable &errors = m_data.Table("errors", tr("Errors and problems detected"));
    const auto add = [&](const QString &name, TAuditCounts::Optional count, TIndent indent = Flush) {
        AddValueRow(errors, name, formatOrDash(count), indent);
    };
    // QT_TR_NOOP only marks the text for translation. The untranslated pattern and its limit go to
    // FormattedValue() separately, so the number isn't part of the text to translate.
    const auto addWithLimit = [&](const char *name, int limit, TAuditCounts::Optional count) {
        errors.AddRow(FormattedValue("name", name, {limit}) + TReportValues{{"value", formatOrDash(count)}});
    };
    add(tr("Broken links"), counts.brokenLinks);
    // "Internal" and "External" may appear only once in this table. The dashboard looks rows up by
    // name, and a second pair, as in addProblemCounts(), would replace these figures there.
    add(tr("Internal"), counts.brokenInternal, Indented);
    add(tr("External"), counts.brokenExternal, Indented);
    add(tr("Broken anchors"), counts.brokenAnchors);
    addWithLimit(QT_TR_NOOP("Slow pages (download size > %d Kb)"), m_options.SlowPageSize, counts.slow);
    addWithLimit(QT_TR_NOOP("Small pages (download size < %d Kb)"), m_options.SmallPage, counts.small);
    addWithLimit(QT_TR_NOOP("Deep pages (more than %d clicks necessary to reach)"), m_options.DeepPage, counts.deep);
    addWithLimit(QT_TR_NOOP("Old pages (older than %d months)"), m_options.OldPage, counts.old);
    add(tr("Pages missing Title tags"), counts.missingTitles);
    add(tr("Pages with long Title tags"), counts.longTitles);
    add(tr("Pages missing META Description tag"), counts.missingDescriptions);
    add(tr("Pages with long META Description tag"), counts.longDescriptions);
    add(tr("Pages missing META Keywords tag"), counts.missingKeywords);
    add(tr("Pages with long META Keywords tag"), counts.longKeywords);
    add(tr("Pages with images missing attribute ALT"), counts.missingAlt);
    add(tr("Pages with images missing Width/Height attributes"), counts.missingSizes);
    // Without ScanRedir a count of 0 proves nothing, so it is passed on as unknown. With the
    // option on, 0 is a real result; and redirects that were found are shown either way, so 5
    // stays 5.
    add(tr("Redirects"), counts.redirects || m_options.ScanRedir ? TAuditCounts::Optional(counts.redirects) : std::nullopt);
}

void TAuditReporter::buildBrokenLinksSummary()
{
    if (hasData())
        addProblemCounts();
    addOptionTable().AddAllSettings();
    addTips({redirectTip()});
}

// Like the "errors" table of the overview, but shorter and with a sum. Two rows each are called
// "Internal" and "External" here, so the rows can't be told apart by name alone.
void TAuditReporter::addProblemCounts()
{
    const TAuditCounts counts = m_site.Counts();
    TReportTable &table = m_data.Table("overview", tr("Overview"));
    int total = 0;
    const auto add = [&](const QString &name, TAuditCounts::Optional count, TIndent indent = Flush) {
        AddValueRow(table, name, formatOrDash(count), indent);
        // Indented rows are parts of the flush row above them and would count twice. Broken links
        // 5, of them 3 internal and 2 external, add 5 and not 10. An unknown count adds nothing.
        total += indent ? 0 : count.value_or(0);
    };
    TAuditCounts::Optional metadata;
    // These test whether a count is known, not whether it is above 0. One known count is enough: 4
    // and unknown give 4, while two unknown ones leave the sum unknown. A page that lacks both
    // tags is counted twice.
    if (counts.missingKeywords || counts.missingDescriptions)
        metadata = counts.missingKeywords.value_or(0) + counts.missingDescriptions.value_or(0);
    add(tr("Broken links"), counts.brokenLinks);
    add(tr("Internal"), counts.brokenInternal, Indented);
    add(tr("External"), counts.brokenExternal, Indented);
    add(tr("Broken anchors"), counts.brokenAnchors);
    add(tr("Internal"), counts.brokenInternalAnchors, Indented);
    add(tr("External"), counts.brokenExternalAnchors, Indented);
    add(tr("Slow pages"), counts.slow);
    add(tr("Deep pages"), counts.deep);
    add(tr("Old pages"), counts.old);
    add(tr("Missing Titles"), counts.missingTitles);
    add(tr("Pages with Missing Image Attributes"), counts.missingImageAttributes);
    add(tr("Missing Metadata"), metadata);
    add(tr("META Keywords"), counts.missingKeywords, Indented);
    add(tr("META Description"), counts.missingDescriptions, Indented);
    table.AddRow({{"name", tr("Total:")}, {"value", formatOrDash(total)}, {"istotalrow", true}});
}

// Doesn't ask hasData(), since addKindsOfObjects() has its own check and message. The options and
// the tip follow in any case.
void TAuditReporter::buildLinkStatisticsReport()
{
    addKindsOfObjects();
    addOptionTable().AddLinkSettings();
    addTips({tr("The count of links includes broken links and redirects.")});
}

void TAuditReporter::addKindsOfObjects()
{
    const TAuditCounts counts = m_site.Counts();
    // Also keeps the percentages below from dividing by 0.
    if (!counts.checked)
        return say(tr("Not enough data to create this report"));
    TReportTable &table = m_data.Table("table", tr("Overview"));
    const auto figures = [&](const QString &name, TAuditCounts::Kind kind, int total) -> TReportValues {
        // When no external link was checked at all, 0 external objects of a kind means unknown.
        // With 20 checked, the same 0 is a true figure.
        const bool isKnown = kind.external || counts.externalChecked;
        return {{"name", name}, {"internal", formatOrDash(kind.internal)},
                {"external", formatOrDash(isKnown ? TAuditCounts::Optional(kind.external) : std::nullopt)}, {"total", formatOrDash(total)}};
    };
    const std::pair<QString, TAuditCounts::Kind> kinds[] = {
        {tr("HTML"), counts.html}, {tr("Images"), counts.images}, {tr("Audio"), counts.audio}, {tr("Video"), counts.video}, {tr("Other"), counts.other}};
    TAuditCounts::Kind all;
    for (const auto &[name, kind] : kinds) {
        // The share of all checked objects, with one decimal: 30 of 120 give "25.0". The factor is
        // a double, so the division doesn't drop the fraction.
        const QString percent = kind.total() ? QString::number(100.0 * kind.total() / counts.checked, 'f', 1) : formatOrDash(0);
        table.AddRow(figures(name, kind, kind.total()) + TReportValues{{"percent", percent}});
        // Sums the two columns for the total row; that row's own total is taken from
        // counts.checked.
        all = {all.internal + kind.internal, all.external + kind.external};
    }
    // The 100 is fixed, as counts.checked is what each share was measured against. The rounded
    // shares above may add up to slightly more or less.
    table.AddRow(figures(tr("Total:"), all, counts.checked) + TReportValues{{"percent", 100}, {"istotalrow", true}});
}

void TAuditReporter::buildScanStatisticsReport()
{
    if (hasData())
        addScanStatistics();
    addOptionTable().AddScanSettings();
    addTips({tr("The count of both internal and external links checked includes pages with redirects.")});
}

// The averages cover the last scan and those in the history. The last one is put in first, so they
// exist even with an empty history.
void TAuditReporter::addScanStatistics()
{
    const TAuditCounts counts = m_site.Counts();
    const TScanInfo last = m_site.ScanInfo();
    const QList<THistoryRow> history = m_site.Datas().LoadHistory();
    // Pages per minute: 90 pages in 45 seconds are 120. A scan of 0 seconds is taken as 1 second,
    // to avoid a division by 0.
    const auto speedOf = [](const TScanInfo &scan) { return scan.PagesCount * 60.0 / std::max(scan.Seconds, 1); };
    qint64 seconds = last.Seconds;
    double speed = speedOf(last);
    // Starts at 1 for the last scan, so the divisions by it below can't fail.
    int scans = 1;
    for (const THistoryRow &row : history) {
        // Leaves out rows without a duration, and the row with the date of the last scan, which is
        // already in the sums. Dates are compared in the form that ToFileDate() gives them.
        if (row.Scan.Seconds <= 0 || ToFileDate(row.Scan.Date) == ToFileDate(last.Date))
            continue;
        seconds += row.Scan.Seconds;
        speed += speedOf(row.Scan);
        ++scans;
    }

    TReportTable &table = m_data.Table("overview", tr("Scan statistics"));
    const auto addSpeed = [&](const QString &name, double pages) {
        table.AddRow(TReportValues{{"name", name}} + FormattedValue("value", QT_TR_NOOP("%s pages/min"), {QLocale().toString(pages, 'f', 1)}));
    };
    AddValueRow(table, tr("Site URL"), platform::readableUrl(m_site.InitialURL));
    AddValueRow(table, tr("Links checked"), formatOrDash(counts.checked));
    AddValueRow(table, tr("Internal"), formatOrDash(counts.internalChecked), Indented);
    AddValueRow(table, tr("External"), formatOrDash(counts.externalChecked), Indented);
    // All rows of the history, also those that the averages leave out, so it can differ from
    // `scans`.
    AddValueRow(table, tr("Scans in History"), QString::number(history.size()));
    AddValueRow(table, tr("Last scan duration"), FormatClock(last.Seconds));
    // Whole seconds, with the rest dropped: 100 seconds over 3 scans give 33.
    AddValueRow(table, tr("Average scan duration"), FormatClock(seconds / scans));
    // With an empty history the average below is the speed of the last scan alone, so this row
    // would only repeat it.
    if (!history.isEmpty())
        addSpeed(tr("Last scan speed"), speedOf(last));
    // The mean of the scans' speeds, each with the same weight however long it took. 60 pages in
    // 60 seconds and 60 in 30 are 60 and 120 per minute, so 90 is shown, not the 80 that all pages
    // over all the time would give.
    addSpeed(tr("Average scan speed"), speed / scans);
}

// Needs no results, only settings, so there is no check for data.
void TAuditReporter::buildScanConfigurationReport()
{
    TSettingsRows(m_data.Table("overview", tr("Scan configuration")), m_options, *m_site.Config().GetScanParams()).AddScanConfiguration();
    addTips({tr("Settings in the table above determine the way Sorvane scans and analyzes your site. This report is a reflection of the "
                "settings in program profiles that were set when the scan started.")});
}

} // namespace radovoz
