#include "zqUTF/TextFiles.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqUTF/Converting.h"
#include <QLocale>
#include <QRegularExpression>
#include <QStringDecoder>

namespace zqUTF {

struct Alphabet
{
    quint16 codePage; // of Windows
    QLocale::Script name;
    QList<QChar::Script> scripts;
    bool isKnownAbroad = false; // by areWords()
};

// Read in another character set than its own, a text has Latin letters or capitals in the midst of words.
static bool areWords(const QString &text, const QList<QChar::Script> &scripts, bool isAbroad)
{
    const auto isOwn = [&](QChar c) { return c.isLetter() && scripts.contains(c.script()); };
    const QStringView wordEnds = u"םןץףך"; // of Hebrew
    // What the commonest letters of Greek and their accents become in Russian, and what is common there.
    const QStringView ofGreek = u"бзйпфхщБЗЙПФХЩЬЭЮЯ", ofRussian = u"аиоыАИОЫ";
    int letters = 0, odd = 0, greek = 0;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i], before = i ? text[i - 1] : QChar(u' ');
        if (c == QChar::ReplacementCharacter || c.category() == QChar::Other_PrivateUse)
            return false;
        letters += isOwn(c) && (!isAbroad || (isOwn(before) && c != before)); // an "à" or "€€€" that stands alone would be one there
        odd += before.isLetter() && c.isLetter()
            && (isOwn(before) != isOwn(c) || (isOwn(c) && before.isLower() && c.isUpper()) || wordEnds.contains(before));
        greek += int(ofGreek.contains(c)) - int(ofRussian.contains(c));
    }
    return isAbroad ? letters > 10 * odd && letters >= 3 * greek : letters > odd;
}

quint16 LatinCodePage()
{
    static const std::pair<quint16, QList<QLocale::Language>> others[] = {
        {1250, {QLocale::Polish, QLocale::Czech, QLocale::Slovak, QLocale::Hungarian, QLocale::Slovenian, QLocale::Croatian, QLocale::Bosnian,
                QLocale::Serbian, QLocale::Romanian, QLocale::Albanian}},
        {1254, {QLocale::Turkish, QLocale::Azerbaijani}},
        {1257, {QLocale::Estonian, QLocale::Latvian, QLocale::Lithuanian}},
        {1258, {QLocale::Vietnamese}}};
    for (const auto &[codePage, languages] : others) {
        if (languages.contains(QLocale().language()))
            return codePage;
    }
    return 1252;
}

quint16 CodePageOfAlphabet(const QByteArray &content)
{
    static const Alphabet alphabets[] = {
        {51932, QLocale::JapaneseScript, {QChar::Script_Han, QChar::Script_Hiragana, QChar::Script_Katakana, QChar::Script_Common}}, // EUC
        {932, QLocale::JapaneseScript, {QChar::Script_Han, QChar::Script_Hiragana, QChar::Script_Katakana, QChar::Script_Common}, true},
        {874, QLocale::ThaiScript, {QChar::Script_Thai}, true},
        {1255, QLocale::HebrewScript, {QChar::Script_Hebrew}, true},
        {1251, QLocale::CyrillicScript, {QChar::Script_Cyrillic}, true},
        {1253, QLocale::GreekScript, {QChar::Script_Greek}, true},
        {1256, QLocale::ArabicScript, {QChar::Script_Arabic}},
        {936, QLocale::SimplifiedHanScript, {QChar::Script_Han}},
        {950, QLocale::TraditionalHanScript, {QChar::Script_Han}},
        {949, QLocale::KoreanScript, {QChar::Script_Hangul, QChar::Script_Han}}};
    for (const Alphabet &own : alphabets) {
        if (own.name == QLocale().script() && areWords(StringToUnicode(content, own.codePage), own.scripts, false))
            return own.codePage;
    }
    const auto count = [&](quint8 from, quint8 to) { return std::ranges::count_if(content, [=](char c) { return quint8(c) >= from && quint8(c) <= to; }); };
    const bool maybeJapanese = count(0x81, 0x9F) * 4 > count(0x80, 0xFF); // elsewhere these are signs
    const bool maybeThai = std::min(count(0xA1, 0xBF), count(0xD0, 0xEE)) * 6 > count(0x80, 0xFF) // elsewhere few signs beside letters
        && count(0xF0, 0xFF) * 20 < count(0x80, 0xFF); // its own digits; in Ukrainian half of the alphabet
    for (const Alphabet &each : alphabets) {
        if (each.isKnownAbroad && (each.codePage != 932 || maybeJapanese) && (each.codePage != 874 || maybeThai)
            && areWords(StringToUnicode(content, each.codePage), each.scripts, true))
            return each.codePage;
    }
    return 0;
}

// Of a text that is no UTF-8, as spreadsheets on Windows still write it. Clients abroad send theirs.
static quint16 guessCodePage(const QByteArray &content)
{
    if (const quint16 codePage = CodePageOfAlphabet(content))
        return codePage;
    // Spreadsheets on a Mac have their accented letters where Windows has signs, none, or capitals.
    static const QRegularExpression ofMac(QStringLiteral(R"([a-z][\x8A\x8E\x9F]|[\x8D\x8F\x90\x9D])")), ofWindows(QStringLiteral(R"([\xDF-\xFF])"));
    static const QRegularExpression ofDos(QStringLiteral(R"([A-Za-z][\x81\x84][a-z]|[a-z]\x82)")); // "CSV (MS-DOS)" of Excel: its ü, ä and é
    const QString bytes = QString::fromLatin1(content);
    const quint16 latin = LatinCodePage();
    if (latin == 1252 && bytes.contains(ofDos))
        return 850;
    return latin == 1252 && bytes.contains(ofMac) && !bytes.contains(ofWindows) ? 10000 : latin;
}

QString TextOfFile(const QByteArray &content)
{
    QStringDecoder decode(QStringConverter::encodingForData(content).value_or(QStringConverter::Utf8), QStringConverter::Flag::Stateless);
    QString text = decode(content);
    if (text.contains(QChar::Null)) // as all workbooks and documents have it
        throw Exception(tr("This is no text file. Open it in the program that it comes from, and save it there as CSV or text."));
    const qsizetype wrong = text.count(QChar::ReplacementCharacter); // some programs cut a cell in the midst of a letter
    if (decode.hasError() && wrong >= std::ranges::count_if(text, [](QChar c) { return c > u'\x7F'; }) - wrong)
        text = StringToUnicode(content, guessCodePage(content));
    return text.contains(u'\n') ? text : text.replace(u'\r', u'\n'); // spreadsheets on a Mac may end lines by that alone
}

} // namespace zqUTF
