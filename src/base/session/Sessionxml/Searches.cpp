/*
 * Asks the online service about keywords and reads the numbered records of its answer.
 * AskSuggestions() and AskSearches() put their parameters together by hand, send them through
 * Ask() and pass the lines to read(), with the letter of the field that holds the searches.
 */
#include "Sessionxml/Searches.h"
#include "platform/objects/Text.h"

namespace Sessionxml {

static QString urlEncodeUtf8(const QString &text)
{
    // Qt would leave '_' and '~' as they are; here they are encoded too. A comma becomes %2C, so
    // it can't be taken for the separator in AskSearches().
    return QString::fromLatin1(text.toUtf8().toPercentEncoding({}, "_~"));
}

// RECC=count, then P1=phrase, C1=pages and so on. The two commands differ in the letter of the searches.
static TSearchesAnswer read(const TAnswer &lines, QChar searches)
{
    if (lines.Number("TickerLocked") > 0)
        return {.IsLocked = true};
    const Exception garbled(tr("The online service has not told the monthly searches."));
    const std::optional<int> count = lines.Number("RECC");
    if (!count || *count < 0)
        throw garbled;
    // A missing FullDB counts as 0, hence as rebuilding.
    TSearchesAnswer answer{.IsRebuilding = !lines.Number("FullDB").value_or(0), .Limit = lines.Number("limit").value_or(0)};
    for (int record = 1; record <= *count; ++record) {
        const auto name = [record](QChar letter) -> QString { return letter + QString::number(record); };
        // Missing, unreadable or negative figures give no value, which keeps "unknown" apart from
        // a real 0.
        const auto figure = [&](QChar letter) {
            bool isNumber = false;
            const qint64 number = lines.Value(name(letter)).toLongLong(&isNumber);
            return isNumber && number >= 0 ? std::optional(number) : std::nullopt;
        };
        // One missing phrase rejects the whole answer instead of returning a shorter list.
        if (!lines.Has(name(u'P')))
            throw garbled;
        answer.Phrases.append({lines.Value(name(u'P')), figure(searches), figure(u'C'), lines.Value(name(u'T')), lines.Number(name(u'X')).value_or(0)});
    }
    return answer;
}

TSearchesAnswer AskSuggestions(const QString &text, const TCall &call)
{
    return read(Ask("searchq8 /POST", "&reqcharset=utf-8&Request=" + urlEncodeUtf8(text), call), u'M');
}

TSearchesAnswer AskSearches(const QStringList &phrases, const TCall &call, const QString &source)
{
    QString data = "&reqcharset=utf-8&Request=";
    // Each phrase ends with a comma, the last as well: "a" and "b c" give "a,b%20c,".
    for (const QString &phrase : phrases)
        data += urlEncodeUtf8(phrase) + u',';
    data += "&Exactly=1&noses=1";
    if (!source.isEmpty())
        data += "&src=" + urlEncodeUtf8(source);
    return read(Ask("searchq_rescan /POST /NOSES", data, call), u'Q');
}

} // namespace Sessionxml
