/*
 * Reads a strip of state frames from a skin's description and finds each frame's place in the
 * picture. Frame() derives everything from Picture, Layout and FrameCount, so ReadXml() sets these
 * three before it measures the borders.
 */
#include "zqStSkins/StripSlice.h"
#include "zqStSkins/ReadValues.h"

namespace zqStSkins {

QRect TStripSlice::Frame(int number) const
{
    // Five frames in a picture of 100 x 20 are 20 x 20 each, and number 2 begins at x = 40.
    const bool beside = Layout == 1 || (Layout == -1 && Picture.width() > Picture.height());
    const QSize size = beside ? QSize(Picture.width() / FrameCount, Picture.height()) : QSize(Picture.width(), Picture.height() / FrameCount);
    // A number outside the strip gives its first or last frame.
    const int place = std::clamp(number, 0, FrameCount - 1);
    return {beside ? QPoint(place * size.width(), 0) : QPoint(0, place * size.height()), size};
}

void TStripSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    if (const auto file = description.GetAttribute("file"); file && !Picture.loadFromData(manager.ReadFile(file.GetValue())))
        manager.Report(tr("The picture %1 is missing.").arg(file.GetValue()), description);
    const auto read = [&manager](const zqxml::TXmlNode &node, const char *name, int value) {
        ReadValue(node, name, value, manager);
        return value;
    };
    Layout = read(description, "kind", Layout);
    // Frame() divides by this count and clamps to one less, so it can't be below 1.
    FrameCount = std::max(1, read(description, "count", FrameCount));
    Step = read(description, "step", Step);
    ReadValue(description, "stretch", Stretch, manager);
    for (const auto &[name, looks] : {std::pair("alpha", &Alpha), {"lighten", &Lighten}}) {
        if (const auto node = description.FirstElement(name))
            *looks = {read(node, "normal", looks->normal), read(node, "hot", looks->hot), read(node, "disabled", looks->disabled)};
    }
    if (const auto clip = description.FirstElement("clip")) {
        const QSize size = Frame(0).size();
        // "right" and "bottom" are positions in the frame, not widths: in a frame 20 wide,
        // right="16" leaves a border of 4.
        Border = {read(clip, "left", 0), read(clip, "top", 0), size.width() - read(clip, "right", size.width()),
                  size.height() - read(clip, "bottom", size.height())};
        // Without fill attributes, the fill is what the borders leave of the frame.
        const QRect inside = QRect(QPoint(), size) - Border;
        Fill = {read(clip, "fillleft", inside.x()), read(clip, "filltop", inside.y()), read(clip, "fillwidth", inside.width()),
                read(clip, "fillheight", inside.height())};
    }
}

} // namespace zqStSkins
