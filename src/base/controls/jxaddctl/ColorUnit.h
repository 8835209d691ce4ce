#pragma once
#include <QColor>

namespace jxaddctl {

// Each of red, green and blue by that part of itself, or of what it lacks to white.
inline QColor Darker(const QColor &color, int percent)
{
    const auto less = [=](int channel) { return channel - qRound(channel * percent / 100.0); };
    return {less(color.red()), less(color.green()), less(color.blue())};
}
inline QColor Lighter(const QColor &color, int percent)
{
    const auto more = [=](int channel) { return channel + qRound((255 - channel) * percent / 100.0); };
    return {more(color.red()), more(color.green()), more(color.blue())};
}

} // namespace jxaddctl
