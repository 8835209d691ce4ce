/*
 * Turns the letters of a scan into positions and both scans into one comma-separated text.
 * FromText() takes times and letters alone from that text; positions and pages are worked out anew
 * from the letters, so the mask of counted kinds applies at each question and not when a scan is
 * stored.
 */
#include "Termcore/Positions.h"
#include "JXSEJobCmn/Records.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/ValueFormat.h"

namespace Termcore {
namespace {

constexpr double secondsPerDay = 86400;

QString timeText(const QDateTime &time)
{
    return time.isValid() ? QString::number(zqUtils::ToDays(time), 'f', 6) : QString();
}

QDateTime timeOf(const QString &text)
{
    // Six decimals of a day are steps of 0.0864 s, so rounding to whole seconds removes the error
    // of the text. Empty or unreadable text gives 0, hence no time.
    const double days = text.toDouble();
    return days > 0 ? zqUtils::FromDays(std::round(days * secondsPerDay) / secondsPerDay) : QDateTime(); // the text is less exact
}

bool counts(int kind, JXSECmn::TKindMask counted)
{
    return kind >= 0 && counted >> kind & 1;
}

} // namespace

TOwnResult TScan::FirstOwnResult(JXSECmn::TKindMask counted) const
{
    TOwnResult last{.Page = 1, .Kind = -1};
    for (const QChar letter : Kinds) {
        if (letter == u'.') {
            ++last.Page;
        } else if (letter != u'!') {
            last.Kind = JXSEJobCmn::kindNumber(letter.toLatin1());
            last.Position += counts(last.Kind, counted);
        } else if (counts(last.Kind, counted)) {
            // The mark follows its result, so `last` describes that one: "nn.n!" with n counted
            // gives position 3 on page 2.
            return last;
        }
    }
    return {};
}

int TScan::NthResultPosition(JXSECmn::TKindMask counted, int n) const
{
    int position = 0;
    for (const QChar letter : Kinds) {
        const int kind = JXSEJobCmn::kindNumber(letter.toLatin1());
        position += kind >= 0;
        // With n = 0 the count passes below zero at once and the answer is 0, which IsComparable()
        // needs when neither scan has found the site.
        if (counts(kind, counted) && --n == 0)
            return position;
    }
    return 0;
}

void TPositionValue::Add(const TScan &scan)
{
    // A second scan of the same day replaces Last alone: after Monday, Tuesday 9:00 and Tuesday
    // 15:00, Previous is still Monday's.
    if (Last.Time.isValid() && Last.Time.date() < scan.Time.date())
        Previous = Last;
    Last = scan;
}

bool TPositionValue::IsComparable(JXSECmn::TKindMask counted) const
{
    const int now = Last.FirstOwnResult(counted).Position, before = Previous.FirstOwnResult(counted).Position;
    // The sum is the one position that isn't 0. Found at 12 now and not before, it asks whether
    // Previous holds 12 counted results.
    return (now && before) || (now ? Previous : Last).NthResultPosition(counted, now + before);
}

TPositionValue TPositionValue::FromText(const QString &text)
{
    const QStringList items = zqUtils::SplitCommaText(text);
    return {{timeOf(items.value(2)), items.value(7)}, {timeOf(items.value(5)), items.value(8)}};
}

QString TPositionValue::LastKinds(QStringView text)
{
    for (int item = 0; const QStringView part : text.tokenize(u',')) { // no item holds a comma
        if (item++ == 7 && !part.startsWith(u'"'))
            return part.toString();
    }
    return {};
}

// Position, page and time of both scans, the number of the last one's results, the kinds of both.
QString TPositionValue::ToText() const
{
    QStringList items;
    for (const TScan &scan : {Last, Previous}) {
        const TOwnResult own = scan.FirstOwnResult(JXSECmn::AllResults);
        items += scan.Time.isValid() ? QStringList{QString::number(own.Position), QString::number(own.Page), timeText(scan.Time)} : QStringList(3);
    }
    items << QString::number(std::ranges::count_if(Last.Kinds, [](QChar c) { return c.isLetter(); })) << Last.Kinds << Previous.Kinds << QString();
    return zqUtils::CommaText(items);
}

} // namespace Termcore
