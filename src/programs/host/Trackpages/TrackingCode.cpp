/*
 * Finds, classifies, builds, inserts and removes the marked block of tracking code in a page's raw
 * bytes. Each operation on a page goes through Page, which maps the bytes to characters and back
 * without knowing the character set. Searches for a place to insert run on a masked copy of the
 * text, and the positions found there are applied to the page itself. Insertion and removal are a
 * pair: surroundings recognises the line ends and the head that WithTrackingCode adds, so a change
 * to one needs the same change in the other.
 */
#include "Trackpages/TrackingCode.h"
#include "zqUTF/ServerCode.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QtEndian>

using namespace Qt::StringLiterals;

namespace Trackpages {

namespace {

// The first marker opens an HTML comment and the second closes one, so a block runs from "<!--" to
// "-->". They are searched for in this exact case.
constexpr QStringView beginMarker = u"<!--SORVANEDESK:BEGIN:{764EEF2E-BC11-45CF-8627-300CE1BA2219}";
constexpr QStringView endMarker = u"SORVANEDESK:END:{764EEF2E-BC11-45CF-8627-300CE1BA2219}-->";

QRegularExpression tags(const QString &pattern)
{
    return QRegularExpression(pattern, QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
}

// A character for each byte, or in a UTF-16 page for each two: so nothing is lost on the way back.
class Page
{
public:
    // The byte order mark stays in the text as its first character and is written back with it. A
    // page with a mark but an odd number of bytes is no whole UTF-16, and is read byte by byte
    // instead.
    explicit Page(const QByteArray &bytes)
        : m_swapped(bytes.startsWith("\xFE\xFF")), m_wide(bytes.size() % 2 == 0 && (m_swapped || bytes.startsWith("\xFF\xFE")))
    {
        text = m_wide ? QString(bytes.size() / 2, u' ') : QString::fromLatin1(bytes);
        if (m_wide)
            copyUnits(bytes.constData(), text.data());
    }
    QByteArray bytes() const
    {
        // Outside UTF-16 pages a character above 255 would be lost here. BuildTrackingCode
        // therefore escapes the file name and the script's address down to ASCII.
        QByteArray all = m_wide ? QByteArray(text.size() * 2, 0) : text.toLatin1();
        if (m_wide)
            copyUnits(text.constData(), all.data());
        return all;
    }

    QString text;

private:
    void copyUnits(const void *from, void *to) const
    {
        m_swapped ? qFromBigEndian<quint16>(from, text.size(), to) : qFromLittleEndian<quint16>(from, text.size(), to);
    }

    // Keep this order: m_swapped is initialised first, and the initialiser of m_wide reads it.
    const bool m_swapped, m_wide;
};

struct Block
{
    qsizetype begin, end;
    QString of(const QString &text) const { return text.sliced(begin, end - begin); }
};

// A begin marker that has lost its end is no block: what follows it is the user's.
std::optional<Block> findBlock(QStringView text, qsizetype from = 0)
{
    const qsizetype first = text.indexOf(beginMarker, from), end = first < 0 ? -1 : text.indexOf(endMarker, first);
    if (end < 0)
        return {};
    // With two begin markers before one end, the later one starts the block; the earlier one and
    // the text after it stay in the page.
    return Block{text.lastIndexOf(beginMarker, end), end + endMarker.size()};
}

QString group(const QRegularExpression &pattern, const QString &block, int number = 1)
{
    return pattern.match(block).captured(number).trimmed();
}

QString lineEndAt(QStringView text, qsizetype place)
{
    const QStringView rest = text.sliced(place);
    return rest.startsWith(u"\r\n") ? u"\r\n"_s : rest.startsWith(u'\n') ? u"\n"_s : rest.startsWith(u'\r') ? u"\r"_s : QString();
}

// The first one outside scripts, comments, pages within the page and what the server runs.
QRegularExpressionMatch findTag(const QString &text, const QRegularExpression &tag)
{
    // The pattern also matches what has to be skipped, and so consumes it; only a real tag fills
    // group 1. The match's position is used on the page's own text, so MarkupOf has to keep every
    // position.
    for (const auto &found : tag.globalMatch(zqUTF::MarkupOf(text))) {
        if (found.hasCaptured(1))
            return found;
    }
    return {};
}

QRegularExpression visibleTag(const char *name)
{
    return tags(uR"(<!--.*?-->|\ssrcdoc=(?:"[^"]*"|'[^']*')|<script(?:\s[^>]*)?>.*?</script(?:\s[^>]*)?>|(<%1(?:\s[^>]*)?>))"_s.arg(name));
}

// The block with the line ends, and the head, that came with it.
Block surroundings(const QString &text, const Block &block)
{
    const QString eol = lineEndAt(text, block.end);
    const QStringView before = QStringView(text).first(block.begin), after = QStringView(text).sliced(block.end);
    if (eol.isEmpty() || !before.endsWith(eol))
        return block;
    const QString opening = eol + "<HEAD>" + eol, closing = eol + "</HEAD>" + eol;
    if (before.endsWith(opening) && after.startsWith(closing))
        return {block.begin - opening.size(), block.end + closing.size()};
    const bool standsBeforeTag = after.sliced(eol.size()).startsWith(u"</"); // else it was pasted in, on lines of its own
    return {block.begin - (standsBeforeTag ? eol.size() : 0), block.end + eol.size()};
}

QByteArray without(const QByteArray &bytes, const std::function<bool(const QString &block)> &goes)
{
    Page page(bytes);
    for (qsizetype from = 0; const auto block = findBlock(page.text, from);) {
        // A block that stays gives an empty cut at its end, so the search moves past it and the
        // loop comes to an end.
        const Block cut = goes(block->of(page.text)) ? surroundings(page.text, *block) : Block{block->end, block->end};
        page.text.remove(cut.begin, cut.end - cut.begin);
        from = cut.begin;
    }
    return page.bytes();
}

// For a string of a script, in a page of any character set.
QString scriptText(const QString &text)
{
    QString escaped;
    for (const QChar c : text) {
        const bool plain = c.unicode() < 127 && (c.isLetterOrNumber() || QStringView(u" /._-~").contains(c));
        escaped += plain ? QString(c) : QString::asprintf("\\u%04x", c.unicode());
    }
    return escaped;
}

} // namespace

bool HasTrackingBlock(QStringView text)
{
    return findBlock(text).has_value();
}

TAnalysis AnalysePage(const QByteArray &bytes, int site, const TScripts &scripts)
{
    static const auto noframes = tags(uR"(<noframes(?:\s[^>]*)?>(?:.*?</\s*noframes(?:\s[^>]*)?>|.*))"_s);
    static const auto bodyEnd = tags(uR"(</body(?:\s[^>]*)?>)"_s);
    static const auto framesetTags = tags(uR"(<frameset(?:\s[^>]*)?>.*</\s*frameset(?:\s[^>]*)?>)"_s);
    const Page page(bytes);
    // The fallback inside noframes usually has a body of its own, which would make a frameset page
    // look like a normal one. The positions in this shortened text serve only to compare which tag
    // comes first.
    const QString shown = zqUTF::MarkupOf(page.text).remove(noframes);
    const qsizetype body = shown.indexOf(bodyEnd), frames = shown.indexOf(framesetTags);
    if (body < 0 && frames < 0)
        return {NoBody};
    const bool frameset = frames >= 0 && (body < 0 || frames < body);
    const auto found = findBlock(page.text);
    if (!found)
        return {frameset ? FramesetNoCode : NoCode};

    const QString block = found->of(page.text);
    // A block in which no site id is found counts as another site's here, whereas
    // WithoutOwnTrackingCode removes it as our own.
    if (group(scripts.siteId, block) != QString::number(site))
        return {frameset ? FramesetOtherSite : OtherSite};
    const int version = group(scripts.version, block, 2).toInt(), id = std::max(group(scripts.pageId, block).toInt(), 0);
    // Padding makes the comparison of strings one of numbers: "200" becomes "0200" and is old,
    // "300" becomes "0300" and is not. A block without a version becomes "0000", and is old too.
    if (group(scripts.version, block).rightJustified(4, u'0') < u"0300")
        return {OldFormat, version, id};
    return frameset ? TAnalysis{FramesetInserted, version} : TAnalysis{id ? Inserted : NoCode, version, id};
}

QString BuildTrackingCode(const TTemplate &code, int site, int pageId, const QString &fileName, const QString &scriptUrl)
{
    static const auto reference = tags(uR"(<script(?:\x20[^>]*)?type="text/javascript"(?:\x20[^>]*)?src="\K/sorvane\.js(?="))"_s);
    // The percent sign is left alone, so an address that is already encoded is not encoded twice.
    // A dollar sign or backslash does get encoded, and cannot act as a placeholder or a group
    // reference in the replacements below.
    const QString address = QString::fromLatin1(scriptUrl.toUtf8().toPercentEncoding("/:@%[]"));
    return QString(code.text)
        .replace(reference, address)
        .replace("$SITE_ID$", QString::number(site), Qt::CaseInsensitive)
        .replace("$PAGE_ID$", QString::number(pageId), Qt::CaseInsensitive)
        .replace("$FILE_NAME$", scriptText(fileName), Qt::CaseInsensitive);
}

QByteArray WithTrackingCode(const QByteArray &bytes, const QString &code, bool frameset)
{
    static const QRegularExpression lineEnd(u"\r\n|\n|\r"_s);
    static const auto bodyEnd = visibleTag("/body"), headEnd = visibleTag("/\\s*head"), html = visibleTag("html");
    Page page(bytes);
    const auto own = lineEnd.match(page.text);
    // The code takes on the first line end found in the page, so that surroundings can recognise
    // it later.
    const QString eol = own.hasMatch() ? own.captured() : u"\n"_s, lines = QString(code).replace(lineEnd, eol);
    if (const auto tag = findTag(page.text, frameset ? headEnd : bodyEnd); tag.hasMatch()) {
        // With line ends, an empty head of the page's own would be taken for ours, and removed with the code.
        const bool emptyHead = QStringView(page.text).first(tag.capturedStart()).endsWith(u"<HEAD>");
        page.text.insert(tag.capturedStart(), emptyHead ? lines : eol + lines + eol);
    } else if (!frameset) {
        throw Exception(tr("Body tag missing"));
    } else if (const auto root = findTag(page.text, html); root.hasMatch()) {
        page.text.insert(root.capturedEnd(), eol + "<HEAD>" + eol + lines + eol + "</HEAD>" + eol);
    } else {
        throw Exception(tr(" HTML/Head tags missing"));
    }
    return page.bytes();
}

QByteArray WithoutTrackingCode(const QByteArray &page)
{
    return without(page, [](const QString &) { return true; });
}

QByteArray WithoutOwnTrackingCode(const QByteArray &page, int site, const TScripts &scripts)
{
    return without(page, [&](const QString &block) {
        const QString owner = group(scripts.siteId, block);
        return owner.isEmpty() || owner == QString::number(site);
    });
}

TScriptLocation ResolveScriptLocation(const QString &siteUrl, QString location)
{
    if (!location.endsWith(u'/'))
        location += u'/';
    if (location.contains(u"://") || location.startsWith(u"//") || siteUrl.isEmpty())
        return {location, location + ExternalScript};
    const QString folder = platform::resolveUrl(siteUrl, location).value_or(location);
    const auto parts = platform::splitUrl(folder);
    return {parts ? parts->path.toString() : location, folder + ExternalScript};
}

} // namespace Trackpages
