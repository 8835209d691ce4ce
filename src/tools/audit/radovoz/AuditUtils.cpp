/*
 * Turns numbers, addresses and page texts into the short forms that the audit shows, counts or
 * stores. The functions share no state. CountWords relies on the blanks that FlattenText leaves,
 * and ToFileDate and FromFileDate have to keep to the same bit layout, or stored dates come back
 * as others.
 */
#include "radovoz/AuditUtils.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqUTF/EncodingUtils.h"
#include <QFile>

namespace radovoz {

double DownloadTime(qint64 bytes, double kilobitsPerSecond)
{
    return double(bytes) / 1024 / (kilobitsPerSecond / 8);
}

QString FormatDuration(double seconds)
{
    // The small addition keeps 59.9999999 from being cut to 59: it counts as 60 and shows as "1 m
    // 0 sec".
    const qint64 whole = qint64(seconds + 1e-6); // also of a time that was kept as a fraction of a day
    if (whole >= 3600)
        return tr("%1 h %2 m %3 sec").arg(whole / 3600).arg(whole / 60 % 60).arg(whole % 60);
    if (whole >= 60)
        return tr("%1 m %2 sec").arg(whole / 60).arg(whole % 60);
    return whole > 0 ? tr("%1 sec").arg(whole) : tr("<1 sec");
}

QStringView SiteNameOf(QStringView url)
{
    const QStringView site = url.mid(url.indexOf(u"//") + 2);
    // Without a slash indexOf gives -1, and left(-1) keeps the whole rest.
    return platform::withoutWww(site.left(site.indexOf(u'/')));
}

QString FlattenText(const QString &text)
{
    constexpr QStringView punctuation = uR"(,.;:'"()!~`{}+=_-*[]|\/?#@$%^&<>)";
    QString flat = text;
    std::replace_if(flat.begin(), flat.end(), [&](QChar c) { return punctuation.contains(c); }, u' ');
    return flat.simplified();
}

int CountWords(const QString &text)
{
    const QString flat = FlattenText(text);
    // Words are the single blanks plus one: "a, b-c" becomes "a b c", with two blanks and three
    // words.
    return flat.isEmpty() ? 0 : int(flat.count(u' ')) + 1;
}

QString NormalizeText(QString text)
{
    return zqUTF::DecodeAmpersand(text.remove(QChar())).simplified();
}

bool DeleteFiles(const QStringList &fileNames)
{
    return std::all_of(fileNames.begin(), fileNames.end(), [](const QString &name) { return QFile::remove(name) || !QFile::exists(name); });
}

int ToFileDate(const QDateTime &moment)
{
    if (!moment.isValid())
        return 0;
    const QDateTime local = moment.toLocalTime();
    const QDate date = local.date();
    const QTime time = local.time();
    // Seconds are halved to fit five bits, so 10:00:05 comes back as 10:00:04. The year is shifted
    // unsigned since from 2044 on (64 << 25) it reaches the sign bit.
    return int(uint(date.year() - 1980) << 25 | date.month() << 21 | date.day() << 16 | time.hour() << 11 | time.minute() << 5 | time.second() / 2);
}

QDateTime FromFileDate(int fileDate)
{
    const auto bits = [&](int first, int count) { return int(uint(fileDate) >> first & ((1u << count) - 1)); };
    if (!fileDate)
        return {};
    return {QDate(1980 + bits(25, 7), bits(21, 4), bits(16, 5)), QTime(bits(11, 5), bits(5, 6), bits(0, 5) * 2)};
}

} // namespace radovoz
