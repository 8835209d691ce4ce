#include "zqwtool/Uwordtool.h"
#include "zqUTF/EncodingUtils.h"
#include "zqwtool/Grammarengine.h"
#include "zqwtool/PageText.h"
#include <QLocale>
#include <QRegularExpression>
#include <QTextBoundaryFinder>
#include <algorithm>
#include <numeric>

using namespace JXHtmlLib;
using namespace Qt::StringLiterals;

namespace zqwtool {

using Words = std::vector<QStringView>;

static bool hasLetterOrNumber(QStringView text)
{
    for (qsizetype i = 0; i < text.size(); ++i) {
        const bool pair = text[i].isHighSurrogate() && i + 1 < text.size();
        if (pair ? QChar::isLetterOrNumber(QChar::surrogateToUcs4(text[i], text[i + 1])) : text[i].isLetterOrNumber())
            return true;
    }
    return false;
}

// "L'hôtel" and "İstanbul'da" are two words, "hotel's" and "don't" one. In Ukrainian the sign stands within words.
static bool beginsWord(QStringView text)
{
    static constexpr QStringView endings[] = {u"s", u"t", u"d", u"m", u"ll", u"re", u"ve"};
    return text[0].script() == QChar::Script_Latin && std::ranges::none_of(endings, [text](QStringView ending) {
        return text.startsWith(ending, Qt::CaseInsensitive) && (text.size() == ending.size() || !text[ending.size()].isLetter());
    });
}

static void splitRun(QStringView text, Words &words)
{
    const auto add = [&](QStringView word) {
        if (hasLetterOrNumber(word))
            words.push_back(word);
    };
    QTextBoundaryFinder finder(QTextBoundaryFinder::Word, text.data(), text.size());
    for (qsizetype begin = 0, end; (end = finder.toNextBoundary()) >= 0; begin = end) {
        // Unicode keeps "shop.test" and "end.Next" together; only numbers such as 3.5 are one word.
        for (qsizetype i = begin + 1; i + 1 < end; ++i) {
            const bool isApostrophe = text[i] == u'\'' || text[i] == u'\u2019';
            if (isApostrophe ? beginsWord(text.sliced(i + 1, end - i - 1))
                             : (text[i] == u'.' || text[i] == u':') && !text[i + 1].isDigit()) {
                add(text.sliced(begin, i - begin));
                begin = i + 1;
            }
        }
        add(text.sliced(begin, end - begin));
    }
}

// Views into the text. Qt finds Thai words by a dictionary, and would add to them the blanks, signs and numbers that follow.
static Words split(const QString &text)
{
    const auto isThai = [](QChar c) { return c >= u'\u0E01' && c <= u'\u0E4E'; };
    Words words;
    for (auto from = text.cbegin(), to = from; from != text.cend(); from = to) {
        to = std::find_if(from, text.cend(), [&](QChar c) { return isThai(c) != isThai(*from); });
        splitRun(QStringView(from, to), words);
    }
    return words;
}

QString LowerCase(const QString &text)
{
    static const QRegularExpression lastSigma(u"(?<=\\pL)σ(?!\\pL)"_s); // which Greek writes otherwise, and Qt doesn't
    // In words with these letters "I" is the capital of "ı"; Romanians write "ş", too.
    static const QRegularExpression turkish(QLocale().language() == QLocale::Turkish ? u"(?<!\\pL)\\pL*[ığĞşŞ]\\pL*"_s : u"(?<!\\pL)\\pL*[ığĞ]\\pL*"_s);
    QString lower = text;
    for (auto words = turkish.globalMatch(text); words.hasNext();) {
        const QRegularExpressionMatch word = words.next();
        lower.replace(word.capturedStart(), word.capturedLength(), word.captured().replace(u'I', u'ı'));
    }
    return lower.replace(u'İ', u'i').toLower().replace(lastSigma, u"ς"_s); // Qt would give the Turkish "i" a second dot
}

// Few people type the vowel signs of Hebrew and Arabic, the dots and hamzas of some letters, or Persian's half-space. Each keyboard has its
// own Yeh, Kaf and digits.
static QString withoutRightToLeftForms(QString text)
{
    static constexpr QStringView written = u"\u0622\u0623\u0625\u0629\u06A9\u0649\u06CC\u05F3\u05F4\u200C",
        typed = u"\u0627\u0627\u0627\u0647\u0643\u064A\u064A'\" ";
    text.removeIf([](QChar c) { return c == u'\u0640' || (c >= u'\u0591' && c <= u'\u0670' && c.isMark()); });
    for (QChar &c : text) {
        if (c < u'\u0591')
            continue;
        if (const qsizetype form = written.indexOf(c); form >= 0)
            c = typed[form];
        else if (c.isDigit())
            c = QChar(u'0' + c.digitValue());
    }
    return text;
}

QString Normalized(const QString &text, QString::NormalizationForm form)
{
    const auto beginsAnew = [](QChar c) { return (c.isLetterOrNumber() || c.isSpace()) && (c < u'\u1100' || c > u'\u11FF') && c < u'\uFF00'; };
    QString result;
    for (qsizetype from = 0, to; from < text.size(); from = to) {
        to = std::min<qsizetype>(from + 1000, text.size());
        while (to < text.size() && !beginsAnew(text[to])) // accents, parts of Korean syllables and the dots of narrow kana belong to what precedes
            ++to;
        result += text.sliced(from, to - from).normalized(form);
    }
    return result;
}

// Japanese has wide letters and narrow kana. Hindi writes nasals as letters or as a dot, and joiners and some dots few people type. In Thai two
// signs often stand for one that looks the same, and Bangkok's name ends with a sign of its own.
static QString withoutAsianForms(QString text)
{
    if (std::ranges::all_of(text, [](QChar c) { return c < u'\u0900' || (c > u'\u200D' && c < u'\u3000'); }))
        return text;
    static const QRegularExpression hindiNasal(u"[ङञणनम]्(?=[क-घच-झट-ढत-धप-भ])|ँ"_s), invisible(u"[\u093C\u200D\u0E2F]|(?<=[\u0900-\u0DFF])\u200C"_s),
        thaiAm(u"\u0E4D([\u0E48-\u0E4B]?)\u0E32"_s);
    text.remove(invisible).replace(hindiNasal, u"ं"_s).replace(thaiAm, u"\\1\u0E33"_s).replace(u"\u0E40\u0E40"_s, u"\u0E41"_s);
    for (QChar &c : text)
        if (c > u'\uFF00' && c < u'\uFFF0' && !c.decomposition().isEmpty())
            c = c.decomposition()[0];
    return Normalized(text, QString::NormalizationForm_C); // narrow kana have their dots apart
}

QString Folded(const QString &text)
{
    // Three apostrophes are in use, in Ukrainian all of them. Few Russians type the dots of "ё", French keyboards have no "œ", and Swiss ones
    // no "ß". In capitals Turkish has "I" for "ı" and "İ" for "i", other languages "I" for "i".
    return withoutRightToLeftForms(withoutAsianForms(text.toCaseFolded())).replace(u'\u2019', u'\'').replace(u'\u02BC', u'\'')
        .replace(u'ё', u'е').replace(u'œ', u"oe"_s).replace(u'ß', u"ss"_s).replace(u'İ', u'i').replace(u'ı', u'i');
}

// The dictionary of Thai knows few brands, and cuts them differently beside other words. In Japan people type "web design" with a blank for the
// loanword that pages write in one.
QString WithPartedPhrase(QString text, const QString &phrase)
{
    const QString typed = phrase.simplified();
    if (typed.size() > 4 && typed[0].script() == QChar::Script_Thai) // shorter ones are often part of a word; a vowel or tone belongs to it
        text.replace(QRegularExpression(QRegularExpression::escape(typed).replace(u"\\ "_s, u" ?"_s) + u"(?![\u0E30-\u0E3A\u0E45\u0E47-\u0E4E])"_s),
            u' ' + typed + u' ');
    else if (std::ranges::any_of(typed, [](QChar c) { return c.script() == QChar::Script_Katakana; }))
        text.replace(QString(typed).remove(u' '), typed);
    return text;
}

namespace {
struct Matches
{
    Matches(const QString &text, const QString &phrase)
        : foldedPhrase(Folded(phrase)), foldedText(WithPartedPhrase(Folded(text), foldedPhrase)), words(split(foldedText))
    {
        for (const QStringView word : split(foldedPhrase))
            phraseWords.emplace_back(word);
        if (phraseWords.empty())
            return;
        const auto length = std::ssize(phraseWords);
        const auto same = [](QStringView word, const WordForms &wanted) { return wanted == word; };
        const auto next = [&](auto from) {
            return std::search(from, words.cend(), phraseWords.cbegin(), phraseWords.cend(), same);
        };
        for (auto at = next(words.cbegin()); at != words.cend(); at = next(at + length)) {
            const int place = int(at - words.cbegin());
            repeats += !places.empty() && places.back() + length == place && isOneRow(*(at - 1), *at);
            places.push_back(place);
        }
    }
    // Only blanks and commas between: "tea. Tea is" is no repetition.
    static bool isOneRow(QStringView word, QStringView next)
    {
        return std::all_of(word.end(), next.begin(), [](QChar c) { return c.isSpace() || c == u','; });
    }
    int count() const { return int(places.size()); }
    double prominence() const
    {
        double sum = 0;
        for (const int place : places)
            sum += 100.0 * double(std::ssize(words) - place) / double(words.size());
        return places.empty() ? 0 : sum / count();
    }

    const QString foldedPhrase, foldedText;
    const Words words;
    std::vector<WordForms> phraseWords;
    std::vector<int> places; // number of the first word
    int repeats = 0;
};
} // namespace

QString PrepareText(const QString &text)
{
    // Neither soft hyphens nor the marks that turn the direction belong to a word; Persian's half-space and Thai's breaks do.
    const auto isInvisible = [](QChar c) { return c.category() == QChar::Other_Format && (c < u'\u200B' || c > u'\u200D'); };
    return Normalized(zqUTF::DecodeAmpersand(text), QString::NormalizationForm_C).removeIf(isInvisible).simplified();
}

QStringList GetWordList(const QString &text)
{
    QStringList list;
    for (const QStringView word : split(text))
        list += word.toString();
    return list;
}

QString JoinWords(const QStringList &words)
{
    const auto needsNoBlank = [](QChar c) {
        return (c >= u'\u3040' && c <= u'\u30FF') || c.script() == QChar::Script_Han || c.script() == QChar::Script_Thai;
    };
    QString text;
    for (const QString &word : words) {
        if (!text.isEmpty() && !(needsNoBlank(text.back()) && needsNoBlank(word.front())))
            text += u' ';
        text += word;
    }
    return text;
}

int GetWordCnt(const QString &text)
{
    return int(split(text).size());
}

int GetWidth(const QString &text)
{
    const auto letters = text.toUcs4();
    return std::accumulate(letters.begin(), letters.end(), 0, [](int width, uint c) {
        const bool isWide = (c >= 0x2E80 && c <= 0xD7A3) || (c >= 0xFF01 && c <= 0xFF60) || c >= 0x1F300;
        return width + (isWide ? 2 : QChar::category(c) == QChar::Mark_NonSpacing ? 0 : 1);
    });
}

int WordCount(const QString &phrase, const QString &text)
{
    return Matches(text, phrase).count();
}

int WordCountOld(const QString &phrase, const QString &text)
{
    const QString foldedPhrase = Folded(phrase), foldedText = Folded(text);
    const Words wanted = split(foldedPhrase), words = split(foldedText);
    int count = 0;
    for (size_t place = 0; !wanted.empty() && place + wanted.size() <= words.size(); ++place)
        count += std::equal(wanted.begin(), wanted.end(), &words[place]);
    return count;
}

bool KeyWordPresence(const QString &phrase, const QString &text)
{
    return WordCount(phrase, text) > 0;
}

int CountKeyWordRepeat(const QString &text, const QString &keyword)
{
    return Matches(text, keyword).repeats;
}

double KeyWordDensity(int words, int occurrences, int phraseWords)
{
    return words > 0 ? 100.0 * occurrences * phraseWords / words : 0;
}

double CalcProminence(const QString &text, const QString &phrase)
{
    return Matches(text, phrase).prominence();
}

TextParameters GetBodyParametersCore(const QString &text, const QString &keyword)
{
    const Matches found(text, keyword);
    const int words = int(found.words.size()), length = int(found.phraseWords.size());
    const bool any = found.count() > 0;
    const bool hasHalfSpaces = text.contains(u'\u200C'); // which part words only for the search
    return {.words = hasHalfSpaces ? GetWordCnt(text) : words, .occurrences = found.count(), .prominence = found.prominence(),
            .density = KeyWordDensity(words, found.count(), length),
            .atBegin = any && found.places.front() + length <= 50,
            .atEnd = any && found.places.back() >= words - 50,
            .repeated = found.repeats > 0};
}

AreaParameters GetAreaParameters(const QStringList &texts, const QString &phrase)
{
    AreaParameters area{.texts = int(texts.size())};
    int words = 0;
    for (const QString &text : texts) {
        const Matches found(PrepareText(text), phrase);
        words += int(found.words.size());
        area.occurrences += found.count();
        area.withPhrase += found.count() > 0;
        area.withPhraseThrice += found.count() >= 3;
        area.repeated |= found.repeats > 0;
    }
    area.share = texts.isEmpty() ? 0 : 100.0 * area.withPhrase / area.texts;
    area.density = KeyWordDensity(words, area.occurrences, GetWordCnt(phrase));
    return area;
}

static QStringList textsOf(const TjxWideHTMLParser &parser, std::initializer_list<QStringView> names)
{
    QStringList texts;
    for (const QStringView name : names)
        for (const TjxWideTagNode *node : parser.Root.GetTags(name))
            if (!node->InScript)
                texts += RawText(*node);
    return texts;
}

AreaParameters GetAllHeadingParametersCore(const TjxWideHTMLParser &parser, const QString &phrase)
{
    return GetAreaParameters(textsOf(parser, {u"h1", u"h2", u"h3", u"h4", u"h5", u"h6"}), phrase);
}

AreaParameters GetLinksParametersCore(const TjxWideHTMLParser &parser, const QString &phrase)
{
    return GetAreaParameters(textsOf(parser, {u"a"}), phrase);
}

AreaParameters GetALTParametersCore(const TjxWideHTMLParser &parser, const QString &phrase)
{
    QStringList texts;
    for (const TjxWideTagNode *image : parser.Root.GetTags(u"img"))
        if (const QStringView text = image->GetParam(u"alt"); !text.isEmpty() && !image->InScript)
            texts += text.toString();
    return GetAreaParameters(texts, phrase);
}

QString ExtractHeader1Text(const TjxWideHTMLParser &parser)
{
    return textsOf(parser, {u"h1"}).join(u' ');
}

int GetSubExpMatch(QStringView expression)
{
    const qsizetype end = expression.indexOf(u')');
    return expression.startsWith(u"(?#") && end > 0 ? std::max(expression.first(end).sliced(3).toInt(), 0) : 0;
}

void WideDeleteFromTree(TjxWideTagNode &node, QStringView tagName)
{
    for (TjxWideTagNode *found : node.GetTags(tagName))
        found->Detach();
}

} // namespace zqwtool
