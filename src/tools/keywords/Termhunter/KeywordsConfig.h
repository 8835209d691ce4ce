#pragma once
// How the Keyword Effectiveness Index is highlighted, in all projects.
#include <QColor>
#include <array>
#include <optional>

namespace Termhunter {

inline const QString ConfigChannel = QStringLiteral("keywords::config");

// Colours are stored as 0xBBGGRR. These two leave the cell's own.
constexpr int DefaultColor = 0x20000000, WindowColor = int(0x80000005);
QColor StoredColor(int color); // invalid for those

struct THighlight
{
    struct TRange
    {
        bool On;
        double Low;
        int Background, Foreground = DefaultColor;
    };
    bool Enabled = true, Suggestions = true, Basket = true;
    std::array<TRange, 3> Ranges{{{true, 0.1, 0xFFDB9F}, {false, 0.01, 0xCCF5FF}, {false, 0.001, WindowColor}}}; // the highest first

    std::optional<size_t> RangeOf(double kei, bool isSuggestion) const;
    static THighlight Read();
    void Write() const; // and tells the windows

    void fields(auto &&field)
    {
        field("EnableHighlighting", Enabled);
        field("EnableHighlightingLeft", Suggestions);
        field("EnableHighlightingRight", Basket);
        field("HighlightLow0", Ranges[0].Low);
        field("Background0", Ranges[0].Background);
        field("Foreground0", Ranges[0].Foreground);
        field("HighlightRange1", Ranges[1].On);
        field("HighlightLow1", Ranges[1].Low);
        field("Background1", Ranges[1].Background);
        field("Foreground1", Ranges[1].Foreground);
        field("HighlightRange2", Ranges[2].On);
        field("HighlightLow2", Ranges[2].Low);
        field("Background2", Ranges[2].Background);
        field("Foreground2", Ranges[2].Foreground);
    }
};

} // namespace Termhunter
