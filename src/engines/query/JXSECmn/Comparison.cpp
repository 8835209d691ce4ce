/*
 * Decides which earlier scan a report is compared with, and words that choice for status lines,
 * report heads and cell hints. DatesCheck() turns the user's wish and the stored days into a
 * TComparedDays, from which the other functions take mode, days and period. Status lines and hints
 * are translated with tr(), while report heads carry untranslated captions that are put into the
 * report's own language later.
 */
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Values.h"
#include "framework/contracts/ReportHead.h"
#include "platform/objects/Text.h"
#include <QStringBuilder>

namespace JXSECmn {
namespace {

const QDate dayZero(1899, 12, 30);

struct PeriodTexts
{
    int period;
    const char *name, *words, *sentence;
};

// An unknown period falls back to the first entry, so "ever" must stay at the top.
const PeriodTexts &textsOf(int period)
{
    static constexpr PeriodTexts periods[] = {
        {0, QT_TR_NOOP("Best ever"), QT_TR_NOOP("ever"), QT_TR_NOOP("Comparing to the best scan ever")},
        {-1, QT_TR_NOOP("Best of this year"), QT_TR_NOOP("of this year"), QT_TR_NOOP("Comparing to the best scan of this year")},
        {1, QT_TR_NOOP("Best of this month"), QT_TR_NOOP("of this month"), QT_TR_NOOP("Comparing to the best scan of this month")},
        {3, QT_TR_NOOP("Best of the last 3 months"), QT_TR_NOOP("of the last 3 months"),
         QT_TR_NOOP("Comparing to the best scan of the last 3 months")},
        {6, QT_TR_NOOP("Best of the last 6 months"), QT_TR_NOOP("of the last 6 months"),
         QT_TR_NOOP("Comparing to the best scan of the last 6 months")}};
    const auto found = std::ranges::find(periods, period, &PeriodTexts::period);
    return found == std::end(periods) ? periods[0] : *found;
}

const char earlier[] = QT_TR_NOOP("Where it has no result, an earlier one is compared");

// A line of a report's head. The caption is not translated yet: reports have a language of their own.
struct HeadLine
{
    const char *caption;
    QDate day{};
};

// The best scan gets a single sentence without a day. The other modes give a day only if there is
// one, and then the note about earlier results.
QList<HeadLine> comparisonLines(const TComparedDays &days)
{
    if (days.Mode == rcBest)
        return {{textsOf(days.Period).sentence}};
    QList<HeadLine> lines;
    if (days.Mode == rcDate && days.Compared.isValid())
        lines = {{"Comparing to the scan of:", days.Compared}};
    if (days.Mode == rcPrev && days.Compared.isValid())
        lines = {{"Comparing to the previous scanning"}, {"Previous scanning on:", days.Compared}};
    if (days.HasEarlier)
        lines += {earlier};
    return lines;
}

// `figures` words the values of one scan.
template<class Figures>
QString hint(const TComparedDays &days, const THintScan &last, const THintScan &compared, Figures figures)
{
    const QString lastLine = tr("Last scan: %1, %2").arg(last.Day, figures(last));
    switch (days.Mode) {
    case rcPrev: return tr("Previous scan: %1, %2").arg(compared.Day, figures(compared)) % u'\n' % lastLine;
    case rcDate: return tr("Scan of: %1, %2").arg(compared.Day, figures(compared)) % u'\n' % lastLine;
    case rcBest:
        return tr("Best scan %1: %2, %3").arg(tr(textsOf(days.Period).words), compared.Day, figures(compared)) % u'\n' % lastLine;
    case rcNone: break;
    }
    return lastLine;
}

auto namedValue(const QString &name)
{
    // Made a QString at once: the result of % only refers to its parts, and the temporary ones are
    // gone after the return.
    return [name](const THintScan &scan) { return QString(name % u": " % scan.Value); };
}

} // namespace

int DayNumber(QDate day)
{
    // 0 means no date in both directions, so 1899-12-30 itself can't be stored. The day after it
    // is 1.
    return day.isValid() ? int(dayZero.daysTo(day)) : 0;
}

QDate DateOfDay(int number)
{
    return number ? dayZero.addDays(number) : QDate();
}

QString FormatDateShort(QDate day, const QLocale &locale)
{
    return day.isValid() ? FormatAttr(afShortDate, day, locale) : u"-"_qs;
}

// Compares with the names that CompareTypeName() gives, so that reading and writing can't drift
// apart.
TReportCmp GetCompareType(const QString &name)
{
    for (const TReportCmp mode : {rcPrev, rcDate, rcBest}) {
        if (name == CompareTypeName(mode))
            return mode;
    }
    return rcNone;
}

QString CompareTypeName(TReportCmp mode)
{
    return QString::fromLatin1(mode == rcPrev ? "prev" : mode == rcDate ? "comp" : mode == rcBest ? "best" : "none");
}

// With scans of 10 May, 3 May and 20 April, a wish for 20 April is kept. A wish for 1 April isn't
// found, so 3 May is compared and the mode becomes rcPrev.
TComparedDays DatesCheck(const QList<QDate> &days, const TComparison &wanted, QDate today)
{
    TComparedDays result{.Period = wanted.Period, .Last = days.value(0), .PeriodStart = GetMinPeriodDate(today, wanted.Period)};
    // The mode is still rcNone here and Compared is invalid. Last is invalid too if the list is
    // empty.
    if (days.size() < 2)
        return result;
    // Index 0 is the last scan, which can't be compared with itself, and -1 is a day that isn't
    // stored.
    const bool isChosen = wanted.Mode != rcPrev && days.indexOf(wanted.Day) > 0;
    result.Compared = isChosen ? wanted.Day : days[1];
    // Only rcDate gives way to rcPrev. rcBest and rcNone stay, though Compared is set for them as
    // well, so callers must look at the mode too.
    result.Mode = wanted.Mode == rcDate && !isChosen ? rcPrev : wanted.Mode;
    return result;
}

QDate GetMinPeriodDate(QDate day, int period)
{
    if (period == 0)
        return {};
    // For 15 March 2026, -1 gives 1 January 2026, 3 also gives 1 January, and 6 gives 1 October
    // 2025: the current month counts as one of them. Starting from the first of the month keeps
    // addMonths() from having to shorten a day such as the 31st.
    return period < 0 ? QDate(day.year() + period + 1, 1, 1) : QDate(day.year(), day.month(), 1).addMonths(1 - period);
}

QString BestPeriodName(int period)
{
    return tr(textsOf(period).name);
}

QString GetShortCompareStr(const TComparedDays &days)
{
    switch (days.Mode) {
    case rcPrev: return tr("Previous scan");
    case rcDate: return FormatDateShort(days.Compared);
    case rcBest: return tr("Best scan %1").arg(tr(textsOf(days.Period).words));
    case rcNone: break;
    }
    return {};
}

QString ComparedBarsTitle(const TComparedDays &days)
{
    return days.Mode == rcPrev ? tr("Previous scan") : days.Mode == rcBest ? tr("Best scan") : tr("%1 scan").arg(FormatDateShort(days.Compared));
}

QString GetCompareRepStatus(const TComparedDays &days)
{
    if (!days.Last.isValid())
        return u"-"_qs;
    const QString last = tr("Last scan date") % u": " % FormatDateShort(days.Last) % u"      ";
    // Names the period but no day, as the best scan may differ from row to row.
    if (days.Mode == rcBest)
        return last % tr(textsOf(days.Period).sentence);
    if (days.Mode != rcNone && days.Compared.isValid())
        return last % tr("Comparing to the scan of:") % u' ' % FormatDateShort(days.Compared) % (days.HasEarlier ? u". " % tr(earlier) : QString());
    return last;
}

// Names, dates and translated words are all escaped before they are joined, so the only markup in
// the result is what is added here. Words and dates follow `language`, not the language of the
// program.
QString GetCompareRepHtml(const TLocalize &language, const QString &profileName, const TComparedDays &days, const QString &filter, const QString &notScanned)
{
    const auto text = [&](const char *words) { return LocalizeW(language, QString::fromUtf8(words)).toHtmlEscaped(); };
    const auto caption = [&](const char *words) { return QString(u"<strong>" % text(words) % u"</strong>"); };
    const auto day = [&](QDate date) { return FormatDateShort(date, language.Locale).toHtmlEscaped(); };
    QStringList lines{caption("Profile:") % u' ' % profileName.toHtmlEscaped(), caption("Last scanning on:") % u' ' % day(days.Last)};
    // Without a valid compared day the head goes straight from the last scan to the filter.
    for (const HeadLine &line : days.Compared.isValid() ? comparisonLines(days) : QList<HeadLine>()) {
        if (line.day.isValid())
            lines += caption(line.caption) % u' ' % day(line.day);
        else
            lines += days.Mode == rcBest ? caption(line.caption) : text(line.caption);
    }
    if (!filter.isEmpty())
        lines += caption("Filter:") % u' ' % filter.toHtmlEscaped();
    if (!notScanned.isEmpty())
        lines += caption("Not scanned:") % u' ' % notScanned.toHtmlEscaped();
    return lines.join(u"<br/>");
}

void SetCompareRepInfo(core::InamedValues &values, const QString &profileName, const TComparedDays &days, const QString &filter, const QString &notScanned)
{
    jxReport::AddFact(values, "Profile:", profileName);
    // True if the best day lies before the period: for 3 months on 15 March 2026 the period starts
    // on 1 January, so a scan of 20 December 2025 counts. For "ever" the start is an invalid date,
    // which no valid day precedes, so this stays false.
    const bool isFirstOfPeriod = days.Mode == rcBest && days.Compared < days.PeriodStart;
    if (days.Mode == rcNone || isFirstOfPeriod)
        values.SetValue(u"report::summary_nonzero"_qs, true); // "Up 0" would claim that something was compared
    // A line without a day is added with an empty value, so that its caption stands alone.
    for (const HeadLine &line : QList<HeadLine>{{"Last scanning on:", days.Last}} + comparisonLines(days))
        jxReport::AddFact(values, line.caption, line.day.isValid() ? QVariant(line.day) : QVariant());
    if (!filter.isEmpty())
        jxReport::AddFact(values, "Filter:", filter);
    if (!notScanned.isEmpty())
        jxReport::AddFact(values, "Not scanned:", notScanned);
}

QString GetPosCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared)
{
    return hint(days, last, compared, [](const THintScan &scan) { return tr("position: %1, page: %2").arg(scan.Value, scan.Page); });
}

QString GetIndexCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared)
{
    return hint(days, last, compared, namedValue(tr("indexed")));
}

QString GetLinkCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared)
{
    return hint(days, last, compared, namedValue(tr("links")));
}

QString GetRankCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared)
{
    return GetValueCompareHint(days, tr("rank"), last, compared);
}

QString GetValueCompareHint(const TComparedDays &days, const QString &valueName, const THintScan &last, const THintScan &compared)
{
    const bool isCompared = !compared.Day.isEmpty() && compared.Day != u'-';
    // A default TComparedDays has the mode rcNone, which makes hint() leave out the line of the
    // compared scan.
    return hint(isCompared ? days : TComparedDays(), last, compared, namedValue(valueName));
}

QString GetCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared)
{
    const QString lastLine = tr("Last scan %1: %2").arg(last.Day, last.Value);
    // rcBest ends here together with rcNone, so the choice below is only between the previous and
    // a chosen scan.
    if (days.Mode != rcPrev && days.Mode != rcDate)
        return lastLine;
    return (days.Mode == rcPrev ? tr("Previous scan %1: %2") : tr("Scan of %1: %2")).arg(compared.Day, compared.Value) % u'\n' % lastLine;
}

} // namespace JXSECmn
