#pragma once
// Counts words and phrases in texts and in areas of web pages. Letter case doesn't matter, and a phrase is found as whole
// words in a row, whatever stands between them; Grammarengine.h says whether other forms of its words count.
// Give all functions texts that went through PrepareText.
#include "JXHtmlLib/JXWideHTMLParser.h"
#include <QStringList>

namespace zqwtool {

// Qt's own moves the rest of the text for each letter that it takes apart: hours for a page that somebody has made for that.
QString Normalized(const QString &text, QString::NormalizationForm form);

QString PrepareText(const QString &text); // references decoded, one spelling for each letter, single blanks

QString Folded(const QString &text); // the same for texts that count as one, so in lower case
QString LowerCase(const QString &text); // as Greeks and Turks write it, too

QStringList GetWordList(const QString &text); // as written, in their order
QString JoinWords(const QStringList &words); // with blanks, but not in Chinese, Japanese and Thai
QString WithPartedPhrase(QString text, const QString &phrase); // so that its words are split as those of the phrase
inline const QString Prefixes = QStringLiteral("[והבכלמשوفبكلا]{0,4}"); // Hebrew and Arabic write "the" and "with" in one with the next word
int GetWordCnt(const QString &text);
// A text's room on a result page, in Latin letters: Chinese and Japanese ones take that of two, the signs above and below Thai and Hindi ones none.
int GetWidth(const QString &text);

int WordCount(const QString &phrase, const QString &text);
int WordCountOld(const QString &phrase, const QString &text); // in this very form, and at every place: "a a" is twice in "a a a"
bool KeyWordPresence(const QString &phrase, const QString &text);
int CountKeyWordRepeat(const QString &text, const QString &keyword); // how often it follows itself, with nothing but blanks and commas between

// In percent.
double KeyWordDensity(int words, int occurrences, int phraseWords);
double CalcProminence(const QString &text, const QString &phrase); // 100: only at the very beginning

struct TextParameters
{
    int words = 0, occurrences = 0;
    double prominence = 0, density = 0;
    bool atBegin = false, atEnd = false; // among the first or last 50 words
    bool repeated = false;
};
TextParameters GetBodyParametersCore(const QString &text, const QString &keyword);
inline TextParameters GetFirstHeadingParametersCore(const QString &text, const QString &phrase)
{
    return GetBodyParametersCore(text, phrase);
}

struct AreaParameters
{
    int texts = 0, withPhrase = 0, withPhraseThrice = 0, occurrences = 0;
    double share = 0, density = 0; // percent of the texts with the phrase; of the words
    bool repeated = false;
};
AreaParameters GetAreaParameters(const QStringList &texts, const QString &phrase); // prepares the texts itself
AreaParameters GetAllHeadingParametersCore(const JXHtmlLib::TjxWideHTMLParser &parser, const QString &phrase);
AreaParameters GetLinksParametersCore(const JXHtmlLib::TjxWideHTMLParser &parser, const QString &phrase);
AreaParameters GetALTParametersCore(const JXHtmlLib::TjxWideHTMLParser &parser, const QString &phrase);
QString ExtractHeader1Text(const JXHtmlLib::TjxWideHTMLParser &parser);

int GetSubExpMatch(QStringView expression); // the group that a regular expression names by a leading "(?#2)"; else 0, the whole match

void WideDeleteFromTree(JXHtmlLib::TjxWideTagNode &node, QStringView tagName);

} // namespace zqwtool
