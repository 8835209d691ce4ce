/*
 * Checks how a style sheet's text becomes fonts and colours, and how colour expressions are read.
 * The first test loads the sheet and compares what getStyle() gives for a name and a draw state;
 * the second calls the converters directly. ReLoadStyle() and ReLoadPalette() fill state that the
 * lookups share, so they have to run before the lookups that expect their contents.
 */
#include "print.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/cssColors.h"
#include <gmock/gmock.h>

using namespace zqStSkins;

namespace {

const char sheet[] = R"(
    .default { font: 13px Open Sans; color: #111 }
    .default:disabled { color: #999 }
    /* a comment { color: #123 } */
    td { color: #222; background: none #fed }
    .grid { font-weight: 600; font-size: 150% }
    td.grid:hover { color: #333; text-decoration: underline }
    td { color: #444 }
    twice { color: #555; color: #666; font-size: 9 }
    shorthand { font: bold 12px Arial; no declaration }
    ordered { text-decoration: underline; font-weight: bold; font-style: normal; background-color: #fed; background: #123 }
    last { color: rgb(300, -5, 16) )";

TEST(Styles, AreWhatTheSheetSays)
{
    const TSliceStyles *const before = getStyle("td", "grid");
    ReLoadStyle(sheet);
    EXPECT_EQ(getStyle("text", "grid"), before) << "a style stays where it is, and text is td";

    // The size 13 comes from .default. Where .grid applies, its 150% makes 13 * 1.5 = 19.5,
    // rounded to 20, and td.grid takes its colour from td, as .grid has none.
    const struct { const char *what, *name; TDrawState state; QString text; int size, weight; } cases[] = {
        {"unknown", "unknown", {}, "#111111", 13, 400},
        {"disabled as in .default", "td", {.Enabled = false}, "#999999", 13, 400},
        {"the first rule counts", "td", {}, "#222222", 13, 400},
        {"class and sub-class", "td.grid", {}, "#222222", 20, 600},
        {"with a state", "td.grid", {.Hot = true}, "#333333", 20, 600},
        {"the last declaration counts, a size needs a unit", "twice", {}, "#666666", 13, 400},
        {"all in one", "shorthand", {}, "#111111", 12, 700},
        {"by the properties' names", "ordered", {}, "#111111", 13, 700},
        {"without its end", "last", {}, "#ff0010", 13, 400},
    };
    for (const auto &c : cases) {
        const TSliceStateStyle &style = getStyle(c.name)->at(c.state);
        EXPECT_EQ(style.Text.name(), c.text) << c.what;
        EXPECT_EQ(style.Font.pixelSize(), c.size) << c.what;
        EXPECT_EQ(style.Font.weight(), c.weight) << c.what;
    }
    EXPECT_EQ(getStyle("td")->Normal.Color, QColor("#ffeedd"));
    EXPECT_FALSE(getStyle("twice")->Normal.Color.isValid());
    // The shorter property is written last, yet background-color wins over background, so the
    // order in the sheet doesn't decide here.
    EXPECT_EQ(getStyle("ordered")->Normal.Color, QColor("#ffeedd"));
    EXPECT_TRUE(getStyle("ordered")->Normal.Font.underline());
    EXPECT_TRUE(getStyle("td.grid")->Hover.Font.underline());
    EXPECT_EQ(getStyle("shorthand")->Normal.Font.family(), "Arial");
}

TEST(Styles, ColorsAreReadFromTexts)
{
    ReLoadPalette(QByteArray::fromHex("03000000" "10203000" "C8C8C800" "00000000"));
    // Text that is no palette leaves the one before in place: the pal: cases below still find its
    // colours.
    ReLoadPalette("bad");
    // Channels are clamped: 300 becomes ff and -5 becomes 00. What can't be read gives the second
    // argument, #010203. A palette change works per channel: 200 less 20% is 160, or a0, and 200
    // plus 100 stops at ff.
    const struct { const char *text, *expected; } cases[] = {
        {"#abc", "#aabbcc"}, {"#abcd", "#010203"}, {" RED ", "#ff0000"}, {"rgb(300,-5,16)", "#ff0010"}, {"rgb(50%,0,0)", "#010203"},
        {"nothing", "#010203"}, {"PAL:1", "#102030"}, {"pal:1[+16]", "#203040"}, {"pal:5", "#c8c8c8"}, {"pal:2[-20%]", "#a0a0a0"},
        {"pal:2[+100]", "#ffffff"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(ExprToColor(c.text, "#010203").name(), c.expected) << c.text;
    EXPECT_EQ(HTMLToColor("transparent").alpha(), 0);
    EXPECT_FALSE(HTMLToColor("inherit", Qt::red).isValid());
    EXPECT_EQ(ColorToHTML(QColor(255, 0, 171)), "#FF00AB");
}

} // namespace
