#include "Crawlcommon/MasksAdv.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>
#include <QUrl>
#include <algorithm>

namespace Crawlcommon {

using Bytes = std::bitset<256>;

static uchar upper(uchar c)
{
    return c >= 'a' && c <= 'z' ? c - 32 : c;
}

namespace {

class Reader
{
public:
    Reader(QStringView mask, bool caseSensitive) : m_mask(mask.toUtf8()), m_caseSensitive(caseSensitive) {}

    bool atEnd() const { return m_next == m_mask.size(); }
    uchar take() { return atEnd() ? fail(m_next + 1) : uchar(m_mask[m_next++]); }
    uchar folded(uchar c) const { return m_caseSensitive ? c : upper(c); }
    [[noreturn]] uchar fail(qsizetype position) const
    {
        throw Exception(tr("'%1' is an invalid mask at (%2)").arg(QString::fromUtf8(m_mask), QString::number(position)));
    }
    qsizetype position() const { return m_next; } // of the byte that was taken last, counted from 1

    // What follows "[".
    Bytes readSet()
    {
        Bytes members;
        const bool negated = !atEnd() && m_mask[m_next] == '!';
        m_next += negated;
        int last = -1;
        for (uchar c = take(); c != ']'; c = take()) {
            if (c != '-') {
                last = folded(c);
                members.set(size_t(last));
                continue;
            }
            if (last < 0)
                fail(m_next);
            for (int member = last, end = folded(take()); member <= end; ++member)
                members.set(size_t(member));
        }
        if (last < 0)
            fail(m_next);
        return negated ? ~members : members;
    }

    // Every byte that folds to one of these.
    Bytes unfolded(const Bytes &folds) const
    {
        Bytes all;
        for (int c = 0; c < 256; ++c)
            all[size_t(c)] = folds[folded(uchar(c))];
        return all;
    }

private:
    const QByteArray m_mask;
    const bool m_caseSensitive;
    qsizetype m_next = 0;
};

} // namespace

TMaskAdv::TMaskAdv(QStringView mask, bool caseSensitive)
{
    Reader reader(mask, caseSensitive);
    int stars = 0;
    bool star = false;
    const auto countStar = [&](qsizetype position) {
        if (star && ++stars > 30)
            reader.fail(position);
    };
    while (!reader.atEnd()) {
        const uchar c = reader.take();
        if (c == '*') {
            star = true;
            continue;
        }
        if (c == '?' && star)
            continue;
        const Bytes bytes = c == '?' ? Bytes().set() : c == '[' ? reader.readSet() : Bytes().set(reader.folded(c));
        countStar(reader.position());
        m_states.push_back({star, reader.unfolded(bytes)});
        star = false;
    }
    countStar(reader.position() + 1);
    m_openEnd = star;
}

// Going back to the last star is enough: an earlier one could only leave less text for what follows.
bool TMaskAdv::Matches(QByteArrayView text) const
{
    qsizetype position = 0, retryPosition = -1;
    size_t state = 0, retryState = 0;
    for (;;) {
        if (state == m_states.size()) {
            if (m_openEnd || position == text.size())
                return true;
        } else {
            if (m_states[state].afterStar) {
                retryState = state;
                retryPosition = position;
            }
            if (position < text.size() && m_states[state].bytes[uchar(text[position])]) {
                ++position;
                ++state;
                continue;
            }
        }
        if (retryPosition < 0 || retryPosition >= text.size())
            return false;
        state = retryState;
        position = ++retryPosition;
    }
}

bool MatchesMaskAdvanced(QStringView text, QStringView mask, bool caseSensitive)
{
    return TMaskAdv(mask, caseSensitive).Matches(text);
}

bool MatchesMaskList(QStringView text, const QStringList &masks, bool caseSensitive)
{
    return std::any_of(masks.begin(), masks.end(),
        [&](const QString &mask) { return MatchesMaskAdvanced(text, mask, caseSensitive); });
}

// "%[Dd]1", since some sites write the letters small.
static QByteArray escaped(char byte)
{
    QByteArray mask = "%";
    for (const char digit : QByteArray(1, byte).toHex())
        mask += digit < 'a' ? QByteArray(1, digit) : QByteArray("[") + char(upper(digit)) + digit + ']';
    return mask;
}

// Also as addresses are sent. What stands before a slash may be a site or a folder.
static QStringList spellingsOf(const QString &mask)
{
    const auto isPlain = [](QChar c) { return c > u' ' && c < u'\x7F'; };
    if (std::ranges::all_of(mask, isPlain) || mask.contains(u'[')) // a set holds no escapes
        return {mask};
    const auto asSent = [&](const QString &text) {
        QByteArray sent;
        for (const char byte : text.toUtf8())
            sent += isPlain(QLatin1Char(byte)) ? QByteArray(1, byte) : escaped(byte);
        return QString::fromLatin1(sent);
    };
    const qsizetype scheme = mask.indexOf(u"://"), site = scheme < 0 ? 0 : scheme + 3, path = mask.indexOf(u'/', site);
    const qsizetype length = (path < 0 ? mask.size() : path) - site;
    QStringList labels = mask.sliced(site, length).split(u'.');
    for (QString &label : labels) {
        if (const QByteArray ascii = QUrl::toAce(label); !ascii.isEmpty())
            label = QString::fromLatin1(ascii);
    }
    return {mask, asSent(mask), asSent(QString(mask).replace(site, length, labels.join(u'.')))};
}

std::vector<TMaskAdv> ReadMasks(const QStringList &masks, bool caseSensitive)
{
    static const QRegularExpression host("^[^/]+://[^/]*"), site(R"(^https?://(www\.)?(?=[^/*?[]+/[^*?[]))");
    std::vector<TMaskAdv> read;
    QStringList forms;
    for (const QString &mask : masks) {
        const qsizetype length = host.match(mask).capturedLength(); // addresses have it in small letters
        forms += spellingsOf(mask.first(length).toLower() + mask.sliced(length));
    }
    for (const QString &mask : std::as_const(forms)) {
        const qsizetype length = site.match(mask).capturedLength();
        if (!length)
            read.emplace_back(mask, caseSensitive);
        for (const char *start : {"http://", "https://", "http://www.", "https://www."}) {
            if (length)
                read.emplace_back(QString(start) + mask.sliced(length), caseSensitive);
        }
    }
    return read;
}

std::vector<TMaskAdv> ReadUrlMasks(const QStringList &masks, bool caseSensitive)
{
    static const QRegularExpression whole(R"(^([*?[]|[\w+.-]+:(?!\d)))"); // "localhost:8080/" has no scheme
    static const QRegularExpression site(R"(^(https?://)?(www\.)?([^/*?[]+\.[^/*?[]+)$)"); // "a.test" names no page
    QStringList forms = masks;
    for (const QString &mask : masks) {
        const QString host = site.match(mask).captured(3);
        for (const char *start : {"http://", "https://", "http://www.", "https://www."}) {
            if (!host.isEmpty())
                forms += start + host + "/*";
        }
        if (mask.startsWith(u'.')) // ".pdf"
            forms += u'*' + mask;
        const QString part = mask.sliced(mask.startsWith(u'/'));
        if (!part.isEmpty() && !mask.contains(whole))
            forms += {"http://" + part, "*/" + part};
    }
    return ReadMasks(forms, caseSensitive);
}

std::vector<TMaskAdv> ReadSiteMasks(const QStringList &masks)
{
    static const QRegularExpression beforeSite(R"(^(www|\*)\.(?=[^*].*\.))");
    static const QRegularExpression between(R"([,;\s"']+)"), ofAddress(R"(^\w+://|/\*?$)");
    std::vector<TMaskAdv> read;
    for (QString typed : masks.join(u'\n').split(between, Qt::SkipEmptyParts)) {
        QStringList labels = typed.remove(ofAddress).split(u'.'); // browsers copy a site as "xn--…"
        std::ranges::transform(labels, labels.begin(), [](const QString &label) { return platform::readableHost(label); });
        const QString mask = labels.join(u'.');
        read.emplace_back(mask);
        if (const qsizetype length = beforeSite.match(mask).capturedLength())
            read.emplace_back(mask.sliced(length));
    }
    return read;
}

bool MatchesAny(QStringView text, const std::vector<TMaskAdv> &masks)
{
    if (masks.empty())
        return false;
    const QByteArray utf8 = text.toUtf8();
    return std::any_of(masks.begin(), masks.end(), [&](const TMaskAdv &mask) { return mask.Matches(utf8); });
}

} // namespace Crawlcommon
