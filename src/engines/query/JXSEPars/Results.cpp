#include "JXSEPars/Results.h"
#include "JXSEPars/PlainText.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqUTF/EncodingUtils.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>
#include <QSet>
#include <QStringBuilder>
#include <QUrl>

using JXSEJobCmn::TSEResult;
using zqxml::TXmlNode;

namespace JXSEPars {
namespace {

constexpr qsizetype mostBoxes = 2000, longestText = 2000;

// "https://www.example.com" of "https://www.example.com › Shop › Tea"; nothing of "1.2K views" or of a name that is cut short.
QString siteOf(const QString &shown)
{
    static const QRegularExpression site(uR"~(^(?:https?://)?(?:[\p{L}\p{N}_-]++\.)+\p{L}[\p{L}\p{N}-]++(?=$|[\s/›>]))~"_qs);
    return site.match(shown).captured();
}

// The words in lower case and without accents, one blank between words, in letters that every keyboard has.
QString wordsOf(const QString &text)
{
    QString words = zqwtool::Folded(text).normalized(QString::NormalizationForm_KD);
    words.removeIf([](QChar c) { return c.isMark(); });
    std::ranges::replace_if(words, [](QChar c) { return !c.isLetterOrNumber(); }, u' ');
    return words.simplified();
}

// What tells a page about the phrase from others, without operators. Of an address it is the longest part of the site's name: "com" stands
// on every page.
QString tellingPart(const QString &phrase)
{
    static const QRegularExpression address(uR"~(^(?:https?://)?(?:www\.)?((?:[^\s/:?.]+\.)+)\p{L}[\p{L}\p{N}-]+(?=$|[/:?]))~"_qs);
    const QStringList names = address.match(phrase).captured(1).split(u'.');
    const QString longest = *std::ranges::max_element(names, {}, &QString::size);
    static const QRegularExpression operators(uR"~((?<!\S)(?:-\S+|[a-z]+:\S+|OR|AND)(?!\S))~"_qs);
    return longest.isEmpty() ? QString(phrase).remove(operators) : platform::readableHost(longest);
}

bool isWrittenWithoutBlanks(QChar c)
{
    const QChar::Script scripts[] = {QChar::Script_Han, QChar::Script_Hiragana, QChar::Script_Katakana, QChar::Script_Thai};
    return std::ranges::count(scripts, c.script());
}

// True for the word in any form, in a longer word, or but for a slip that the engine has corrected: most pairs of letters stay the same.
bool holds(const QStringList &shown, const QString &word)
{
    const bool isRun = std::ranges::any_of(word, isWrittenWithoutBlanks); // any two of its characters may be a word
    const qsizetype pairs = word.size() - 1, needed = isRun ? 1 : (pairs * 3 + 3) / 4;
    return std::ranges::any_of(shown, [&](const QString &other) {
        const bool isAsLong = other.size() <= word.size() + 3;
        if (word.size() < 4 && !isRun) // a few letters stand inside some word of any page
            return word.size() < 3 ? other == word : isAsLong && other.startsWith(word);
        qsizetype same = 0;
        for (qsizetype i = 0; i < pairs; ++i)
            same += other.contains(QStringView(word).sliced(i, 2));
        return other.contains(word) || ((isAsLong || isRun) && same >= needed);
    });
}

QSet<QString> naturalOnes(const QList<TSEResult> &results)
{
    QSet<QString> keys;
    for (const TSEResult &result : results) {
        if (result.Kind == 'n')
            keys += result.Url % u'\n' % result.Title % (result.SiteOnly || result.Url.isEmpty() ? result.Text : QString());
    }
    return keys;
}

} // namespace

bool ResultRules::add(const QString &rule, const QString &kind, const QString &value)
{
    const char letter = kind.size() == 1 ? kind[0].toLatin1() : 0;
    if (!kind.isEmpty() && JXSEJobCmn::kindNumber(letter) < 0)
        return false;
    if (rule == u"result" && letter) {
        m_boxes.push_back({letter, Finder(value)});
        const Finder &added = m_boxes.back().finder;
        if (added.path.has_value() != m_boxes.front().finder.path.has_value() || (added.path && added.expression))
            throw Exception(tr("results are named either all by paths or all by expressions"));
    } else if (rule == u"link" || rule == u"site" || rule == u"title" || rule == u"text") {
        m_fields.push_back({rule, letter, Path(value)});
    } else if (rule == u"skip") {
        m_skipped.emplace_back(value);
    } else if (rule == u"target" || rule == u"hidden") {
        (rule == u"target" ? m_target : m_hidden).emplace(value);
    } else {
        return false;
    }
    return true;
}

bool ResultRules::hasNatural() const
{
    return std::ranges::count(m_boxes, 'n', &Box::kind);
}

QList<TSEResult> ResultRules::read(Page &page) const
{
    return !m_boxes.empty() && m_boxes.front().finder.path ? readElements(page) : readSource(page);
}

// Empty when the link doesn't tell where it leads.
QString ResultRules::unwrapped(const QString &link, const Page &page) const
{
    QString url = link;
    if (m_target) {
        m_target->each(link, page.deadline, [&](const Match &found) {
            const QByteArray packed = found.group("base64").toLatin1();
            url = packed.isEmpty() ? QUrl::fromPercentEncoding(found.group(1).toUtf8())
                                   : QString::fromUtf8(QByteArray::fromBase64(packed, QByteArray::Base64UrlEncoding));
            return false;
        });
    }
    static const QRegularExpression inPath(u"^(https?)/(?=\\w)"_qs);
    url.replace(inPath, u"\\1://"_qs);
    if (m_hidden && m_hidden->matches(url, page.deadline))
        return {};
    // Google marks the links to shops, each time in another way, and the words to be highlighted: the page would be a new one in every scan.
    static const QRegularExpression mark(u"[?&]srsltid=[^&#]*(?=#|$)|\\bsrsltid=[^&#]*&|#?:~:text=.*"_qs);
    return url.remove(mark);
}

QList<TSEResult> ResultRules::readSource(Page &page) const
{
    std::multimap<qsizetype, TSEResult> places;
    for (const Box &box : m_boxes) {
        box.finder.expression->each(page.html, page.deadline, [&](const Match &match) {
            const auto plain = [&](const char *group) { return RemoveHtmlFmt(match.group(group).toString(), true); };
            const QString link = wellFormed(zqUTF::DecodeAmpersand(match.group("url").toString()).trimmed());
            TSEResult result{unwrapped(link, page), plain("title"), plain("text"), box.kind};
            if (result.Url.isEmpty()) {
                result.Url = siteOf(plain("site"));
                result.SiteOnly = !result.Url.isEmpty();
            }
            places.emplace(match.position(), result);
            return true;
        });
    }
    QList<TSEResult> results;
    for (auto &[place, result] : places)
        results += std::move(result);
    return results;
}

QList<TSEResult> ResultRules::readElements(Page &page) const
{
    zqxml::TXmlNodeSet boxes, skipped;
    QList<char> kinds; // of the boxes
    for (const Box &box : m_boxes) {
        boxes += page.find(*box.finder.path);
        kinds.resize(boxes.size(), box.kind);
    }
    for (const Path &path : m_skipped)
        skipped += page.find(path);
    if (boxes.size() + skipped.size() > mostBoxes)
        throw Exception(tr("The search engine's page is too long."));

    QList<TSEResult> results;
    const auto walk = [&](const auto &walk, TXmlNode element, bool isSkipped) -> void {
        isSkipped = isSkipped || skipped.contains(element);
        const char kind = kinds.value(boxes.indexOf(element)); // that of the first rule that names it
        if (kind && (kind != 'n' || !isSkipped))
            results += result(page, element, kind);
        if (kind && kind != 'n')
            return; // what looks like a result in an advertisement belongs to it
        for (const TXmlNode child : element.Elements())
            walk(walk, child, isSkipped);
    };
    for (TXmlNode top = page.root(); top; top = top.GetNext()) // what follows </html> is an element beside it
        walk(walk, top, false);
    return results;
}

TSEResult ResultRules::result(Page &page, TXmlNode box, char kind) const
{
    const auto first = [&](QStringView name, const std::function<QString(const QString &)> &understood = std::identity()) {
        for (const Field &field : m_fields) {
            if (field.name != name || (field.kind && field.kind != kind))
                continue;
            if (const QString value = understood(page.text(field.path, box)); !value.isEmpty())
                return value;
        }
        return QString();
    };
    const QString url = first(u"link", [&](const QString &link) {
        const QString target = unwrapped(link, page);
        return platform::isWebUrl(target) ? target : QString();
    });
    const QString site = url.isEmpty() ? first(u"site", siteOf) : QString();
    return {url + site, first(u"title"), first(u"text"), kind, !site.isEmpty()};
}

bool mayAnswer(const QList<TSEResult> &results, const QString &phrase)
{
    const QStringList words = wordsOf(tellingPart(phrase)).split(u' ', Qt::SkipEmptyParts);
    return words.isEmpty() || std::ranges::any_of(results, [&](const TSEResult &result) {
        if (result.Kind != 'n') // advertisements fit the whole phrase even there
            return false;
        const QString shown = wordsOf(result.Title % u' ' % result.Text % u' ' % QUrl::fromPercentEncoding(platform::readableUrl(result.Url).toUtf8()));
        const auto held = std::ranges::count_if(words, [shown = shown.left(longestText).split(u' ')](const QString &word) { return holds(shown, word); });
        return held * 2 >= words.size();
    });
}

bool repeats(const QList<TSEResult> &results, const QList<TSEResult> &before)
{
    const QSet<QString> now = naturalOnes(results), then = naturalOnes(before);
    const qsizetype same = (now & then).size();
    return same * 5 >= now.size() * 4 && same * 2 > then.size();
}

} // namespace JXSEPars
