/*
 * Turns one line of an FTP server's listing into a name, a size, a time and hints whether it can
 * be entered or fetched. FtpParse() drops the carriage return and picks one of four forms by the
 * first character; a line that doesn't fit its form gives none. FtpPadding() runs over a whole
 * listing with the same Unix pattern, and its result is the padding to pass for that listing's
 * lines. Nothing is remembered from one line to the next.
 */
#include "platform/network/FtpParse.h"
#include <QRegularExpression>

namespace platform {
namespace {

const QString Months = QStringLiteral("jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec");

// A line's bytes are matched as Latin-1, which gives each back as it was.
class Match
{
public:
    Match(const QRegularExpression &pattern, const QByteArray &line) : m_match(pattern.match(QString::fromLatin1(line))) {}
    explicit operator bool() const { return m_match.hasMatch(); }
    QByteArray bytes(int group) const { return m_match.captured(group).toLatin1(); }
    int number(int group) const { return bytes(group).toInt(); }
    // Each name takes three letters and a bar, so "mar" is found at 8 and 8 / 4 + 1 is 3.
    int month(int group) const { return int(Months.indexOf(m_match.captured(group).toLower()) / 4 + 1); }

private:
    QRegularExpressionMatch m_match;
};

QRegularExpression pattern(const QString &text)
{
    return QRegularExpression(text, QRegularExpression::CaseInsensitiveOption);
}

qint64 sizeOf(const QByteArray &text)
{
    bool isNumber = false;
    const qint64 size = text.toLongLong(&isNumber);
    return isNumber ? size : -1;
}

// The server's clock, of whatever zone. As a local time it would cost more than the rest of the line.
QDateTime moment(QDate day, int hour, int minute)
{
    return day.isValid() ? QDateTime(day, QTime(hour % 24, minute), Qt::UTC) : QDateTime();
}

std::optional<TFtpParse> parseEplf(const QByteArray &line)
{
    const qsizetype tab = line.indexOf('\t');
    if (tab < 0)
        return {};
    TFtpParse entry{.Name = line.mid(tab + 1)};
    // In "+r,s280," before the tab at 8, mid(1, 7) leaves out the plus and gives "r,s280,". The
    // empty fact at the end fits no case.
    for (const QByteArray &fact : line.mid(1, tab - 1).split(',')) {
        entry.TryCwd |= fact == "/";
        entry.TryRetr |= fact == "r";
        if (fact.startsWith('s'))
            entry.Size = sizeOf(fact.mid(1));
        else if (fact.startsWith('m') && sizeOf(fact.mid(1)) >= 0)
            entry.MTime = QDateTime::fromSecsSinceEpoch(sizeOf(fact.mid(1)), Qt::UTC);
        else if (fact.startsWith('i'))
            entry.Id = fact.mid(1);
    }
    return entry;
}

Match matchUnix(const QByteArray &line)
{
    // The lazy middle takes whatever columns stand before the size, so a group may be there or
    // not. The word right before the month is the size.
    static const auto form = pattern("^.(\\S{9})\\S* +\\S+ .*? (\\S+) +(" + Months + ") +(\\d+) +(?:(\\d\\d?):(\\d\\d)|(\\d{4}))( +)(\\S.*)$");
    return Match(form, line);
}

std::optional<TFtpParse> parseUnix(const QByteArray &line, int padding, QDate today)
{
    const Match found = matchUnix(line);
    if (!found)
        return {};
    const bool isLink = line[0] == 'l';
    TFtpParse entry{.Name = found.bytes(8).mid(padding) + found.bytes(9), .Mode = found.bytes(1), .TryCwd = isLink || line[0] == 'd',
                    .TryRetr = isLink || line[0] == '-', .Size = sizeOf(found.bytes(2))};
    const int month = found.month(3), day = found.number(4);
    const QDate latest = today.addDays(1); // where the server's clock may be already
    // On 31 December latest is 1 January of the next year: "Jan 1" gets that year, and "Dec 31",
    // being greater, the year before.
    const int recentYear = latest.year() - (std::pair(month, day) > std::pair(latest.month(), latest.day()));
    // Either the year or the time has matched. The other's groups are empty and read as 0, so a
    // line with a year gets midnight.
    entry.MTime = moment(QDate(found.number(7) ? found.number(7) : recentYear, month, day), found.number(5), found.number(6));
    if (const qsizetype arrow = entry.Name.indexOf(" -> "); isLink && arrow >= 0) {
        entry.Link = entry.Name.mid(arrow + 4);
        entry.Name.truncate(arrow);
    }
    // Must come after the split at the arrow, since a link's target such as "../b/c" has slashes
    // of its own.
    entry.Name.remove(0, entry.Name.lastIndexOf('/') + 1);
    return entry;
}

std::optional<TFtpParse> parseDos(const QByteArray &line)
{
    static const auto form = pattern("^(\\d\\d)-(\\d+)-(\\d+) +(\\d+):(\\d\\d)([AP]M)? +(\\S+) +(.+)$");
    const Match found(form, line);
    if (!found)
        return {};
    // 05 becomes 2005, 99 becomes 1999, 103 becomes 2003, and four digits stay.
    const int year = found.number(3) + (found.number(3) < 80 ? 2000 : found.number(3) < 1000 ? 1900 : 0);
    const QByteArray half = found.bytes(6).toUpper();
    // 12 % 12 is 0, so 12:30AM becomes 0:30 and 12:30PM stays 12:30.
    const int hour = half.isEmpty() ? found.number(4) : found.number(4) % 12 + (half == "PM" ? 12 : 0);
    const bool isFolder = found.bytes(7).startsWith('<');
    return TFtpParse{.Name = found.bytes(8), .TryCwd = isFolder, .TryRetr = !isFolder, .Size = isFolder ? 0 : sizeOf(found.bytes(7)),
                     .MTime = moment(QDate(year, found.number(1), found.number(2)), hour, found.number(5))};
}

std::optional<TFtpParse> parseVms(const QByteArray &line)
{
    static const auto form = pattern("^([^;]+);\\S+ +\\S+ +(\\d+)-(" + Months + ")-(\\d+) +(\\d+):(\\d\\d)");
    const Match found(form, line);
    if (!found)
        return {};
    const QByteArray name = found.bytes(1);
    const bool isFolder = name.endsWith(".DIR");
    return TFtpParse{.Name = isFolder ? name.left(name.indexOf('.')) : name, .TryCwd = isFolder, .TryRetr = !isFolder,
                     .MTime = moment(QDate(found.number(4), found.month(3), found.number(2)), found.number(5), found.number(6))};
}

} // namespace

int FtpPadding(const QByteArray &listing)
{
    // Some names may begin with blanks, so the smallest count is the padding. The search ends at
    // 1, as the pattern can't match fewer; 0 means that no line had the Unix form.
    qsizetype fewest = 0;
    for (qsizetype from = 0, end; from < listing.size() && fewest != 1; from = end + 1) {
        end = listing.indexOf('\n', from);
        end = end < 0 ? listing.size() : end;
        if (const Match found = matchUnix(listing.mid(from, end - from)))
            fewest = fewest ? std::min(fewest, found.bytes(8).size()) : found.bytes(8).size();
    }
    return int(fewest);
}

std::optional<TFtpParse> FtpParse(const QByteArray &line, int padding, QDate today)
{
    if (line.endsWith('\r'))
        return FtpParse(line.chopped(1), padding, today);
    if (line.size() < 2)
        return {};
    if (line[0] == '+')
        return parseEplf(line);
    if (QByteArrayView("bcdlps-").contains(line[0]))
        return parseUnix(line, padding, today);
    // A DOS date begins with its month, so with 0 or 1. A heading such as "total 12" is tried as
    // VMS and gives none.
    return line[0] == '0' || line[0] == '1' ? parseDos(line) : parseVms(line);
}

} // namespace platform
