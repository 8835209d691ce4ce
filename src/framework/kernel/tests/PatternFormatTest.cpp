/*
 * Checks numbers and dates written by spreadsheet-like patterns, where the pattern gives the parts
 * and the locale their signs, names and sometimes their order. Tables pair patterns and locales
 * with the exact text expected.
 */
#include "print.h"
#include "zqUtils/PatternFormat.h"
#include <gtest/gtest.h>

using namespace zqUtils;

TEST(PatternFormat, WritesNumbers)
{
    const QLocale english("en_US"), german("de_DE");
    // Sections divided by semicolons are for positive, negative and zero: -7 takes (0) without its
    // minus, and 0 takes an empty third one. Signs and exponents follow the rounding: -0.04
    // becomes 0.0, and 0.00999 rounds up to 1.0e-2.
    const struct { const char *pattern; double value; const QLocale &locale; const char *text; } cases[] = {
        {"#,##0.###", 1234.5, english, "1,234.5"}, {"#,##0.00", 1234.5, german, "1.234,50"}, {"0.00", 1234567, english, "1234567.00"},
        {"0.00", 0.125, english, "0.13"},          {"0%", 0.256, english, "26%"},            {"#,##0;(0)", -7, english, "(7)"},
        {"#,##0;;", 0, english, ""},               {"0.0", -0.04, english, "0.0"},          {"0 'km'", 5, english, "5 km"},
        {"0.00E+00", 12345, english, "1.23E+04"},  {"0.0e-0", 0.00999, english, "1.0e-2"},   {"\"none\"", 3, english, "none"}};
    for (const auto &c : cases)
        EXPECT_EQ(FormatNumber(c.pattern, c.value, c.locale), c.text) << c.pattern << ' ' << c.value;
}

TEST(PatternFormat, WritesDates)
{
    const QLocale english("en_US"), german("de_DE"), spanish("es_ES"), japanese("ja_JP");
    const QDateTime moment(QDate(2026, 3, 9), QTime(14, 5, 7, 80));
    // mm means minutes behind hh and months elsewhere. The locale may reorder a pattern with a
    // month's name: the month before the day becomes 9. März in German.
    const struct { const char *pattern; const QLocale &locale; const char *text; } cases[] = {
        {"dd.mm.yyyy", english, "09.03.2026"},       {"mmm dd", english, "Mar 09"},   {"hh:nn", english, "14:05"},
        {"hh:mm", english, "14:05"},                 {"h:nn am/pm", english, "2:05 PM"}, {"'week of' d mmmm", english, "week of 9 March"},
        {"d/m/yy", german, "9.3.26"},                {"dddd", german, "Montag"},      {"mmmm\" \"dd", english, "March 09"},
        {"c", english, "3/9/2026 2:05:07 PM"},       {"c", german, "09.03.2026 14:05:07"}, {"c", spanish, "9/3/2026 14:05:07"},
        {"zzz", english, "080"},                     {"d mmmm yyyy", german, "9. März 2026"}, {"dddd, d mmmm", spanish, "lunes, 9 marzo"},
        {"d mmmm yyyy", english, "9 March 2026"},     {"d mmmm yyyy", spanish, "9 de marzo de 2026"},
        {"mmmm\" \"dd", german, "9. März"},          {"mmmm\" \"dd", spanish, "9 de marzo"}, {"mmmm\" \"dd", japanese, "3月9日"},
        {"d mmmm yyyy, hh:nn", japanese, "2026年3月9日, 14:05"}};
    for (const auto &c : cases)
        EXPECT_EQ(FormatDate(c.pattern, moment, c.locale), c.text) << c.pattern;
    // At midnight c leaves the time out.
    EXPECT_EQ(FormatDate("c", QDate(2026, 3, 9).startOfDay(), english), "3/9/2026");
    EXPECT_EQ(FormatDate("d mmmm yyyy", moment, QLocale::Persian), QString::fromUtf8("\u200F۹ مارس ۲۰۲۶"));
    // isDigit takes Arabic digits too; what mustn't come first is a direction mark.
    EXPECT_TRUE(FormatDate("c", moment, QLocale("ar_EG"))[0].isDigit()) << "spreadsheets read it";
}
