/*
 * Turns texts into colors and back. ExprToColor() tries a palette entry first and hands all other
 * texts to HTMLToColor(), which tries digits, rgb() and "inherit" before the names of the skin and
 * the system. The palette is one list shared by all callers; ReLoadPalette() replaces it, and
 * while it is empty, palette entries give the default color.
 */
#include "zqStSkins/cssColors.h"
#include "zqStSkins/uSkinManager.h"
#include <QGuiApplication>
#include <QPalette>
#include <QRegularExpression>
#include <QtEndian>

namespace zqStSkins {
namespace {

QList<QColor> palette;

QColor systemColor(const QString &name)
{
    // The keys are in lower case because HTMLToColor() lowers the name before it asks.
    static const QHash<QString, QPalette::ColorRole> roles{
        {"activeborder", QPalette::Mid}, {"activecaption", QPalette::Highlight}, {"appworkspace", QPalette::Window},
        {"background", QPalette::Window}, {"buttonface", QPalette::Button}, {"buttonhighlight", QPalette::Light},
        {"buttonshadow", QPalette::Mid}, {"buttontext", QPalette::ButtonText}, {"captiontext", QPalette::HighlightedText},
        {"highlight", QPalette::Highlight}, {"highlighttext", QPalette::HighlightedText}, {"inactiveborder", QPalette::Mid},
        {"inactivecaption", QPalette::Window}, {"inactivecaptiontext", QPalette::WindowText}, {"infobackground", QPalette::ToolTipBase},
        {"infotext", QPalette::ToolTipText}, {"menu", QPalette::Base}, {"menutext", QPalette::Text}, {"scrollbar", QPalette::Window},
        {"threeddarkshadow", QPalette::Shadow}, {"threedface", QPalette::Button}, {"threedhighlight", QPalette::Light},
        {"threedlightshadow", QPalette::Midlight}, {"threedshadow", QPalette::Mid}, {"window", QPalette::Base},
        {"windowframe", QPalette::Dark}, {"windowtext", QPalette::WindowText},
    };
    // This one needs the palette's disabled group, which a table of roles can't express.
    if (name == "graytext")
        return QGuiApplication::palette().color(QPalette::Disabled, QPalette::WindowText);
    const auto role = roles.constFind(name);
    return role == roles.constEnd() ? QColor() : QGuiApplication::palette().color(*role);
}

} // namespace

QColor HTMLToColor(const QString &text, const QColor &defaultColor)
{
    static const QRegularExpression digits("#([0-9a-f]*)");
    static const QRegularExpression parts("rgb\\(\\s*(-?\\d+)\\s*,\\s*(-?\\d+)\\s*,\\s*(-?\\d+)\\s*\\)");
    const QString name = text.trimmed().toLower();
    // Only three or six digits count. QColor would read some other lengths too, so "#12345678" is
    // turned down here and gives the default.
    if (const auto found = digits.match(name); found.hasMatch())
        return found.capturedLength(1) == 3 || found.capturedLength(1) == 6 ? QColor(found.captured()) : defaultColor;
    if (const auto found = parts.match(name); found.hasMatch()) {
        // Parts out of range are moved to its ends: rgb(300, -5, 20) becomes 255, 0, 20.
        const auto part = [&](int index) { return qBound(0, found.captured(index).toInt(), 255); };
        return QColor(part(1), part(2), part(3));
    }
    // An invalid color, not the default, so that the caller can tell "inherit" from an unknown
    // text.
    if (name == "inherit")
        return {};
    // The skin comes first, so it can give a system name a color of its own.
    for (const QColor &color : {SkinManager().getColor(name), systemColor(name)})
        if (color.isValid())
            return color;
    return defaultColor;
}

QString ColorToHTML(const QColor &color)
{
    return color.name().toUpper();
}

QColor ExprToColor(const QString &expression, const QColor &defaultColor)
{
    // Captures the entry's number, the signed change, and the percent sign if there is one.
    static const QRegularExpression entry("^\\s*pal:\\s*(\\d+)\\s*(?:\\[\\s*([+-]?\\d+)\\s*(%?)\\s*\\])?\\s*$",
        QRegularExpression::CaseInsensitiveOption);
    const auto found = entry.match(expression);
    if (!found.hasMatch())
        return HTMLToColor(expression, defaultColor);
    if (palette.isEmpty())
        return defaultColor;
    // Entries count from 1, and 0 is taken as 1. In a palette of 8, "pal:9" is the first color
    // again.
    const QColor color = palette[qMax(0, found.captured(1).toInt() - 1) % palette.size()];
    int change = found.captured(2).toInt();
    // A percentage is taken of the mean of the three parts and then added to each alike: for 100,
    // 150, 200 the mean is 150, so -20% is -30 and gives 70, 120, 170.
    if (found.capturedLength(3))
        change = qRound((color.red() + color.green() + color.blue()) / 3 * change / 100.0);
    const auto changed = [&](int part) { return qBound(0, part + change, 255); };
    return QColor(changed(color.red()), changed(color.green()), changed(color.blue()));
}

void ReLoadPalette(const QByteArray &file)
{
    if (file.size() <= 4)
        return;
    palette.clear();
    // The file begins with the number of entries, but its size limits that: 20 bytes hold 4
    // entries at most, whatever the number says.
    const int count = qMin(qFromLittleEndian<int>(file.constData()), int(file.size() / 4 - 1));
    for (int i = 1; i <= count; ++i) {
        // Entries take 4 bytes each, and the count fills the place of entry 0, so the loop starts
        // at 1. The fourth byte isn't used.
        const char *const entry = file.constData() + 4 * i;
        palette << QColor(quint8(entry[0]), quint8(entry[1]), quint8(entry[2]));
    }
}

} // namespace zqStSkins
