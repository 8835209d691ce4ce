/*
 * Shows a page's texts without stop words and with the keywords coloured. Analyse prepares the
 * stop words and keywords first, then turns each text, link and image into finished markup by way
 * of seText and SuperColorKW; FillReport only arranges these strings in rows. A keyword's index in
 * the list stands for it throughout, and gives it the same colour in the texts and in the legend.
 */
#include "Gradecore/SEView.h"
#include "Gradecommon/ReportArchive.h"
#include "Gradecore/ReportRows.h"
#include "Gradecore/ReportText.h"
#include "platform/objects/Text.h"
#include "zqUTF/EncodingUtils.h"
#include "zqwtool/Grammarengine.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

// Three colours take turns, so the fourth keyword looks like the first. The html is added after
// arg(), which would otherwise fill places within it.
static QString marked(const QString &html, qsizetype keyword)
{
    return u"<b style=\"background-color: SE_KWRD%1_CLR\">"_s.arg(keyword % 3) + html + "</b>";
}

static QStringList folded(QStringList words)
{
    for (QString &word : words)
        word = zqwtool::Folded(word);
    return words;
}

// Gives each word an owner, the index of a keyword or -1, and then builds the markup from runs of
// equal owners. Whole phrases are marked first; unless `exact` is set, their single words may then
// take what is still free.
QString SuperColorKW(const QStringList &words, const QList<QStringList> &keywords, bool exact)
{
    const QStringList text = keywords.isEmpty() ? QStringList() : folded(words);
    QList<qsizetype> owners(words.size(), -1);
    const auto mark = [&](const QStringList &phrase, qsizetype keyword) {
        const std::vector<zqwtool::WordForms> wanted(phrase.begin(), phrase.end());
        const qsizetype length = phrase.size();
        // An empty phrase, as from a keyword of stop words alone, marks nothing.
        for (qsizetype at = 0; length && at + length <= text.size(); ++at) {
            qsizetype same = 0;
            // Words that already have an owner never match, so earlier marks stand and phrases
            // can't overlap.
            while (same < length && owners[at + same] < 0 && wanted[size_t(same)] == text[at + same])
                ++same;
            if (same == length)
                std::fill_n(owners.begin() + at, length, keyword);
        }
    };
    QList<qsizetype> order(keywords.size()); // the longest first, or "tea" would cut "green tea" in two
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](qsizetype keyword) { return keywords[keyword].size(); });
    for (const qsizetype keyword : order)
        mark(folded(keywords[keyword]), keyword);
    // With "green tea" as keyword, "green" in "green cup" is marked here, but not in an exact
    // search.
    for (qsizetype keyword = 0; !exact && keyword < keywords.size(); ++keyword) {
        for (const QString &word : folded(keywords[keyword]))
            mark({word}, keyword);
    }

    QStringList pieces;
    // Owners -1, 0, 0, -1 give three pieces, the middle one marked as a whole. Neighbouring finds
    // of one keyword share a single mark.
    for (qsizetype from = 0, to = 0; from < words.size(); from = to) {
        while (to < words.size() && owners[to] == owners[from])
            ++to;
        const QString piece = BreakableText(zqwtool::JoinWords(words.sliced(from, to - from)));
        pieces += owners[from] < 0 ? piece : marked(piece, owners[from]);
    }
    return pieces.join(u' ');
}

TSEViewThread::TSEViewThread() : TCompareThread({_STR_SEVIEW_REPORTSTREAM, _STR_SE_REPORTFILE, u"SEViewRep.html"_s, u"rsReports.cfg"_s}) {}

// Uses m_stopWords, so Analyse must have set them before.
QStringList TSEViewThread::wordsOf(const QString &text) const
{
    QStringList words = zqwtool::GetWordList(text);
    words.removeIf([this](const QString &word) { return m_stopWords.IsStopWord(word); });
    return words;
}

// Works with m_phrases and m_marked, which have to be complete by then. After a stop it returns
// nothing, so the remaining texts pass quickly.
QString TSEViewThread::seText(const QString &text) const
{
    if (IsStopped())
        return {};
    QString parted = text;
    for (const QString &phrase : m_phrases)
        parted = zqwtool::WithPartedPhrase(parted, phrase);
    return SuperColorKW(wordsOf(parted), m_marked, ExactMatch);
}

static QString addressText(const QString &address)
{
    static const QRegularExpression noWords(uR"(^[a-z]+://|\.(?:s?html?|aspx?|php)\b)"_s);
    // Made lower case first, since the pattern knows only small letters: "Tea.HTML" becomes "tea".
    return zqUTF::ReadableUrl(address).toLower().remove(noWords);
}

void TSEViewThread::Analyse()
{
    LogJobStep(u"SE View analyzing"_s);
    const THTMLAnaliser page(UserPage());
    // The page's own stop words must be known before the keywords are split, as wordsOf leaves
    // them out of both.
    m_stopWords = page.WithOwnStopWords(TStopWords(StopWordsFile));
    for (const QString &keyword : HighlightKeywords ? KeywordList : QStringList()) {
        m_phrases += zqwtool::PrepareText(keyword);
        // Adds one list per keyword, even an empty one, so that the indexes stay those of
        // KeywordList; the legend relies on it.
        m_marked += wordsOf(m_phrases.last()); // the texts have no stop words either
    }
    m_texts[ViewTitle] = seText(page.GetTitle());
    m_texts[ViewMetaKeywords] = seText(page.GetKeywords());
    m_texts[ViewMetaDescription] = seText(page.GetDescription());
    m_texts[ViewBody] = seText(page.GetBodyText());
    m_texts[ViewURL] = seText(addressText(page.GetUrl()));
    m_links = page.GetLinkList();
    m_images = page.GetImageList();
    for (TSEViewResults *pairs : {&m_links, &m_images}) {
        // Replaces the texts in place; the addresses stay plain until FillReport escapes them.
        for (TSEViewResult &pair : *pairs)
            pair.Text = seText(pair.Text);
    }
    Step();
}

void TSEViewThread::FillReport(TWideTemplateParser &parser)
{
    constexpr int LongestAddress = 300; // a picture may be written into its address
    QStringList legend;
    // Goes by m_marked and not KeywordList, so there is no legend when highlighting is off.
    for (qsizetype i = 0; i < m_marked.size(); ++i)
        legend += marked(HtmlEscape(KeywordList[i]), i);
    BlocOf(parser, u"LEGEND"_s).CycleVarValues = {legend.join(", ")};
    parser.SetSelected(u"AL_LEGEND"_s, legend.isEmpty() ? u"EMPTY_BL"_s : u"LEGEND"_s);

    TReportRows rows(parser, u"SEDATASECTION"_s);
    const auto addText = [&](Part part) {
        // The text is markup already and goes in as it is; an empty one gets the row for "nothing"
        // instead.
        rows.add(m_texts[part].isEmpty() ? TReportRows::Nothing : TReportRows::Text, {m_texts[part]});
    };
    const auto addArea = [&](Part part, const char *label) {
        if (!shows(part))
            return;
        rows.addArea(label);
        addText(part);
    };
    const auto addPairs = [&](Part part, const char *label, const TSEViewResults &pairs, const QStringList &heads) {
        if (!shows(part))
            return;
        rows.addArea(label);
        rows.add(pairs.empty() ? TReportRows::Nothing : TReportRows::Heads, heads);
        for (const auto &[address, text] : pairs) {
            const QString whole = zqUTF::ReadableUrl(address);
            // Cut before escaping, and one unit earlier if the 300th is the first half of a
            // surrogate pair.
            const QString shown = whole.size() <= LongestAddress ? whole
                : whole.left(LongestAddress - whole[LongestAddress - 1].isHighSurrogate()) + u'…';
            rows.add(TReportRows::Normal, {BreakableText(shown), text.isEmpty() ? u"&nbsp;"_s : text});
        }
    };

    const std::pair<Part, const char *> headTags[] = {
        {ViewTitle, "SE_TITLE"}, {ViewMetaKeywords, "SE_METAKWRDS"}, {ViewMetaDescription, "SE_METADESCR"}};
    // The number rises only for parts that are shown. Without the title, the meta keywords become
    // "1. ", and the common heading appears before whichever part comes first, or not at all.
    for (int number = 0; const auto &[part, label] : headTags) {
        if (!shows(part))
            continue;
        if (!number)
            rows.addArea(u"SE_HEADTAGS"_s);
        rows.add(TReportRows::Subtitle, {QString::number(++number) + ". " + label});
        addText(part);
    }
    addArea(ViewBody, "SE_ALLVISIBLETEXT");
    addPairs(ViewLinks, "SE_LINKS", m_links, {u"SE_LNKTITLE"_s, u"SE_LNKTEXTS"_s});
    addPairs(ViewImages, "SE_IMGALTS", m_images, {u"SE_IMGTITLE"_s, u"SE_IMGALTS"_s});
    addArea(ViewURL, "SE_URL");
}

QString TSEViewThread::ReportTitle() const
{
    return EngineCaption().isEmpty() ? tr("Search engine view page analysis")
                                     : tr("Search engine view page analysis on %1").arg(EngineCaption());
}

} // namespace Gradecore
