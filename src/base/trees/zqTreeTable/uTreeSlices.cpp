/*
 * Creates, places and fills slices, the parts of which a painter can compose a cell, and
 * translates them into a TCell. The default ITreeDraw::FillCell() has the painter create its
 * slices and then fill them, after which a SliceReader copies texts, pictures and check marks into
 * the cell. The slices themselves are attached only if the cell can't show the same on its own.
 * Setters for one kind of slice throw when they are given another.
 */
#include "zqTreeTable/uTreeSlices.h"
#include "core/Images.h"
#include "platform/objects/Exception.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinUtils.h"
#include <QLocale>
#include <QWidget>

using namespace zqStSkins;

namespace zqTreeTable {

namespace {

constexpr int pictureGap = 4, lineHeight = 20;

template<class Slice>
std::unique_ptr<Slice> make(const char *style, int gap)
{
    auto slice = std::make_unique<Slice>();
    slice->Style = getStyle(style);
    slice->Margins.setRight(gap);
    // New slices start docked to the left; SliceRight() or SliceTop() can change that afterwards.
    SliceLeft(*slice);
    return slice;
}

template<class Slice>
Slice &as(TSlice &slice)
{
    // Kinds derived from the wanted one pass too. Any other throws, with both names in the
    // message.
    if (const auto wanted = dynamic_cast<Slice *>(&slice))
        return *wanted;
    throw Exception(QObject::tr("A %1 was taken for a %2.").arg(slice.ClassName(), Slice::Name));
}

TSlice &dock(TSlice &slice, TstAlignH across, TstAlignV down)
{
    slice.AlignH = across;
    slice.AlignV = down;
    // Just one of the two trims is set. SliceReader relies on TrimV to know that the first text is
    // docked to the top, with others below it.
    slice.TrimV = down == alvTop;
    slice.TrimH = !slice.TrimV;
    return slice;
}

// Reads slices as a cell. That draws them itself when they are pictures and a text, perhaps with a second text below.
class SliceReader
{
public:
    explicit SliceReader(TCell &cell) : m_cell(cell) {}

    void read(const TSlices &slices)
    {
        // The order counts: the first text that isn't empty becomes the cell's main one, even if
        // it sits in a group, since groups are read with the same state. Reading also changes the
        // slices, hiding some and fixing sizes, as they may be drawn afterwards.
        for (const auto &slice : slices) {
            if (!slice->Visible)
                continue;
            if (const auto text = dynamic_cast<TStringSlice *>(slice.get())) {
                readText(*text);
            } else if (const auto dib = dynamic_cast<TDibSlice *>(slice.get())) {
                readPicture(*dib, dib->Picture);
            } else if (const auto image = dynamic_cast<TImageSlice *>(slice.get())) {
                readPicture(*image, image->Images ? image->Images->image(image->ImageIndex) : QIcon());
            } else if (const auto check = dynamic_cast<TCheckSlice *>(slice.get())) {
                m_cell.check = check->Checked;
                check->Visible = false; // the tree draws it, and answers its clicks
                if (check->AlignH == alhCenter)
                    m_cell.align = Qt::AlignHCenter;
            } else if (const auto group = dynamic_cast<TGroupSlice *>(slice.get())) {
                read(group->Children);
                // Measured only after the children were read, because that can hide pictures and
                // fix the sizes of texts. A width or height that the painter has set stays; only a
                // 0 is replaced.
                group->AutoSize = TSlice::asFixed;
                const QSize size = CalcSlicesSize(group->Children, {QWIDGETSIZE_MAX, QWIDGETSIZE_MAX}).grownBy(group->Margins);
                group->Width = group->Width ? group->Width : size.width();
                group->Height = group->Height ? group->Height : size.height();
            } else {
                // Kinds that a cell has no field for make it keep its slices.
                m_plain = false;
            }
        }
    }
    bool isPlain() const { return m_plain; }

private:
    void readPicture(TSlice &slice, const QIcon &picture)
    {
        // An empty picture is hidden and has no say in whether the cell is plain.
        slice.Visible = !picture.isNull();
        if (!slice.Visible)
            return;
        // A cell has its pictures before the text and small. One of 16 by 16 ahead of the text
        // stays plain; one that is 20 wide or follows the text needs the slices. It is added to
        // the cell's pictures in both cases.
        m_plain = m_plain && !m_first && qMax(slice.Width, slice.Height) <= 16;
        m_cell.pictures << picture;
    }

    void readText(TStringSlice &slice)
    {
        static const TSliceStyles *const plain = getStyle("text"), *const link = getStyle("link");
        if (slice.Width) { // keeps its room while it is empty, so that values stand below each other
            slice.AutoSize = TSlice::asFixed;
            slice.Height = slice.Height ? slice.Height : lineHeight;
            // One text of fixed width is still plain, a second isn't. Empty ones count as well,
            // since this comes before the return below.
            m_plain = m_plain && !m_fixed++;
        }
        if (slice.Text.isEmpty())
            return;
        // With several links in a cell, the first one wins.
        if (slice.Style == link && m_cell.link.isEmpty())
            m_cell.link = slice.Text;
        // Under a first text docked to the top, the others form the second line, joined by blanks.
        if (m_first && m_first->TrimV) {
            m_cell.below += (m_cell.below.isEmpty() ? "" : " ") + slice.Text;
        } else if (m_first) {
            // Texts side by side need the slices, but the cell still gets them as one string: "12"
            // and "+3" become "12 +3" if the second has a fixed width, else "12+3". The value is
            // cleared because it would stand for the first part only.
            m_plain = false;
            m_cell.text += (slice.Width ? " " : "") + slice.Text;
            m_cell.value.clear();
        } else {
            m_first = &slice;
            m_cell.text = slice.Text;
            // The number that SetSliceI64() has left with the slice, so that the cell has more
            // than its text.
            m_cell.value = slice.usGetValue("value");
            m_cell.translate = slice.usGetValue("localize").toBool();
            if (slice.Style != plain && slice.Style != link)
                m_cell.style = getStyleName(slice.Style);
            // Docking to the right goes before the flags. Text on the left leaves the alignment
            // empty.
            m_cell.align = slice.AlignH == alhRight ? Qt::AlignRight : Qt::Alignment(slice.TextFlags) & (Qt::AlignRight | Qt::AlignHCenter);
        }
    }

    TCell &m_cell;
    const TStringSlice *m_first = nullptr;
    int m_fixed = 0;
    bool m_plain = true;
};

} // namespace

void ITreeDraw::FillCell(qintptr value, TCell &cell)
{
    // Shared, because the cell may hold the slices beyond this call. If it turns out plain, they
    // are gone at the end of it.
    const auto slices = std::make_shared<TSlices>();
    CreateSlices(value, *slices);
    FillSlices(value, *slices);
    SliceReader reader(cell);
    reader.read(*slices);
    if (!reader.isPlain())
        cell.slices = slices;
}

std::unique_ptr<TSlice> SliceText()
{
    return make<TStringSlice>("text", 0);
}

std::unique_ptr<TSlice> SliceDib()
{
    return make<TDibSlice>("dib", pictureGap);
}

std::unique_ptr<TSlice> SliceCheck()
{
    return make<TCheckSlice>("check", pictureGap);
}

std::unique_ptr<TSlice> SliceImage()
{
    return make<TImageSlice>("image", pictureGap);
}

std::unique_ptr<TSlice> SliceGroup(TSlices slices)
{
    auto group = make<TGroupSlice>("text", 0);
    group->Children = std::move(slices);
    return group;
}

TSlice &SliceLeft(TSlice &slice)
{
    return dock(slice, alhLeft, alvCenter);
}

TSlice &SliceRight(TSlice &slice)
{
    return dock(slice, alhRight, alvCenter);
}

TSlice &SliceTop(TSlice &slice)
{
    return dock(slice, alhLeft, alvTop);
}

void SetSliceText(TSlice &slice, const QString &text, int flags)
{
    // Negative flags stand for the default, a single line that ends in an ellipsis when it is too
    // long.
    if (flags < 0)
        flags = tfEllipsis;
    auto &string = as<TStringSlice>(slice);
    string.Text = text;
    string.Elide = flags & tfEllipsis ? Qt::ElideRight : Qt::ElideNone;
    // Centre goes before right when both are given, and wrapping works only without tfSingleLine.
    string.TextFlags = int(flags & tfCenter ? Qt::AlignHCenter : flags & tfRight ? Qt::AlignRight : Qt::AlignLeft) | int(Qt::AlignVCenter)
        | int(flags & tfWrap && !(flags & tfSingleLine) ? Qt::TextWordWrap : Qt::TextSingleLine);
}

void SetSliceI64(TSlice &slice, qint64 value, int format, int flags)
{
    // The format decides only how 0 looks; other numbers are written in the user's locale. With
    // zeroEmpty the text is empty, so SliceReader passes over it and the cell gets no value, while
    // a dash brings the 0 along.
    const char *const zero = format == zeroEmpty ? "" : format == zeroDash ? "-" : format == zeroBlank ? " " : "0";
    SetSliceText(slice, value ? QLocale().toString(value) : zero, flags);
    slice.usSetValue("value", value);
    slice.usSetValue("format", format);
}

void SetSliceInt(TSlice &slice, int value, int format, int flags)
{
    SetSliceI64(slice, value, format, flags);
}

void SetSliceDib(TSlice &slice, const QIcon &picture)
{
    as<TDibSlice>(slice).Picture = picture;
}

void SetSliceImage(TSlice &slice, std::shared_ptr<core::ImageList> images, int index)
{
    auto &image = as<TImageSlice>(slice);
    image.Images = std::move(images);
    image.ImageIndex = index;
}

void SetSliceCheck(TSlice &slice, bool checked)
{
    as<TCheckSlice>(slice).Checked = checked ? Qt::Checked : Qt::Unchecked;
}

void SetSliceStylePtr(TSlice &slice, const TSliceStyles *style)
{
    slice.Style = style;
}

QIcon LocalImage(int index)
{
    static QList<QIcon> colors, pictures;
    if (colors.isEmpty()) { // also while no skin was loaded
        colors = iconSet("main/profiles/keyword-color");
        pictures = iconSet("main/profiles/keyword-user-image");
    }
    // Indexes below 256 are colors, the rest pictures counted from there: 258 is picture 2. Those
    // outside either list give an empty icon.
    return index < 256 ? colors.value(index) : pictures.value(index - 256);
}

} // namespace zqTreeTable
