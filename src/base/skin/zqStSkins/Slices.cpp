/*
 * Fills slices from their XML elements, keeps lists of them and translates the names of states.
 * The ReadXml() of each kind first calls that of TSlice for what all have in common and then reads
 * its own attributes; a group also has the manager read the slices inside it, which is how trees
 * arise. A missing attribute leaves its value alone, so what the slice held before stays in force.
 * A word that isn't among the choices is reported to the manager and doesn't stop the reading.
 */
#include "zqStSkins/Slices.h"
#include "zqStSkins/FocusSlice.h"
#include "zqStSkins/ReadValues.h"
#include "zqStSkins/SliceStyleFactory.h"

namespace zqStSkins {
namespace {

template<class T>
T readChoice(const zqxml::TXmlNode &description, const char *name, const QList<std::pair<const char *, T>> &choices, T value,
    TSkinManager &manager)
{
    // Upper and lower case are the same here, and an empty attribute counts as a missing one. Both
    // that and an unknown word return the value passed in, which is why callers pass the present
    // one.
    const QString text = description.GetAttrValue(name).toLower();
    if (text.isEmpty())
        return value;
    for (const auto &[choice, meaning] : choices)
        if (text == QLatin1String(choice))
            return meaning;
    manager.Report(tr("%1 can't be %2.").arg(QString::fromLatin1(name), text), description);
    return value;
}

// The bits in which older skins say how a text is set.
void setTextFlags(TStringSlice &slice, int bits)
{
    // 0x8005 is Center, Middle and CutEnd: centered both ways, on a single line, with mnemonics
    // shown and cut at the right. Center wins over Right, Middle over Bottom and CutPath over
    // CutEnd; without any of them the text is at the left and top and isn't cut.
    enum { Center = 1, Right = 2, Middle = 4, Bottom = 8, Wrap = 0x10, Tabs = 0x40, NoPrefix = 0x800, CutPath = 0x4000, CutEnd = 0x8000 };
    slice.TextFlags = int(bits & Center ? Qt::AlignHCenter : bits & Right ? Qt::AlignRight : Qt::AlignLeft)
        | int(bits & Middle ? Qt::AlignVCenter : bits & Bottom ? Qt::AlignBottom : Qt::AlignTop)
        | (bits & Wrap ? Qt::TextWordWrap : Qt::TextSingleLine) | (bits & Tabs ? Qt::TextExpandTabs : 0)
        | (bits & NoPrefix ? 0 : Qt::TextShowMnemonic);
    slice.Elide = bits & CutPath ? Qt::ElideMiddle : bits & CutEnd ? Qt::ElideRight : Qt::ElideNone;
}

} // namespace

void TSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    // Asks for the attribute itself, since an empty one does replace the old value, unlike a
    // missing one.
    if (const auto name = description.GetAttribute("UID"))
        UID = name.GetValue();
    if (const auto name = description.GetAttribute("event"))
        EventID = name.GetValue();
    if (const auto name = description.GetAttribute("drawer"))
        DrawerName = name.GetValue();
    // The pointer can be kept: when another sheet is loaded, the style behind it is filled anew.
    if (const auto name = description.GetAttribute("style"))
        Style = getStyle(name.GetValue());
    ReadValue(description, "tag", Tag, manager);
    ReadValue(description, "autosize", AutoSize, manager);
    ReadValue(description, "width", Width, manager);
    ReadValue(description, "height", Height, manager);
    ReadValue(description, "visible", Visible, manager);
    AlignH = readChoice<TstAlignH>(description, "alignh",
        {{"none", alhNone}, {"left", alhLeft}, {"right", alhRight}, {"center", alhCenter}, {"client", alhClient}}, AlignH, manager);
    AlignV = readChoice<TstAlignV>(description, "alignv",
        {{"none", alvNone}, {"top", alvTop}, {"bottom", alvBottom}, {"center", alvCenter}, {"client", alvClient}}, AlignV, manager);
    ReadMargins(description.FirstElement("margins"), Margins, manager);
    if (const auto trim = description.FirstElement("trim")) {
        ReadValue(trim, "h", TrimH, manager);
        ReadValue(trim, "v", TrimV, manager);
    }
    if (const auto active = description.FirstElement("active")) {
        // An active element starts from a fresh TActiveSlice and drops what an earlier description
        // had set. Without the element, Active stays as it was.
        Active = TActiveSlice{.ShortCut = QKeySequence(active.GetAttrValue("shortcut"))};
        // Only the presence of "execute" and "mouse" counts; their values aren't read.
        if (active.AttributeExists("execute"))
            Active->ExecuteTypes = TActiveSlice::etClick | TActiveSlice::etKeyDown;
        if (active.AttributeExists("mouse"))
            Active->MouseButtons = Qt::LeftButton;
    }
    ReadEffect(description.FirstElement("effect"), manager);
}

void TSlice::ReadEffect(const zqxml::TXmlNode &effect, TSkinManager &manager)
{
    // rx() and ry() give references, so the offset is written in place.
    ReadValue(effect, "x", DownOffset.rx(), manager);
    ReadValue(effect, "y", DownOffset.ry(), manager);
    ReadMargins(effect, ItemOffset, manager);
}

void TStringSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    if (const auto data = description.GetAttribute("data"))
        Text = data.GetValue();
    // Wrapping and alignment start from the present flags, so naming one of them keeps the other.
    bool wrap = TextFlags & Qt::TextWordWrap;
    ReadValue(description, "wrap", wrap, manager);
    const int align = readChoice<int>(description, "textalign",
        {{"left", Qt::AlignLeft}, {"right", Qt::AlignRight}, {"center", Qt::AlignHCenter}},
        TextFlags & Qt::AlignHorizontal_Mask, manager);
    // The vertical alignment has no attribute of its own and is carried over. Wrapping and single
    // line exclude each other, so exactly one is set.
    TextFlags = align | (TextFlags & Qt::AlignVertical_Mask) | (wrap ? Qt::TextWordWrap : Qt::TextSingleLine);
    // -1 stands for a missing attribute, as 0 is a valid value: left, top, on a single line. When
    // given, the bits come last and replace what "wrap" and "textalign" have set.
    int bits = -1;
    ReadValue(description, "textflag", bits, manager);
    if (bits >= 0)
        setTextFlags(*this, bits);
}

void TDibSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    if (const auto file = description.GetAttribute("file"))
        Picture = manager.ReadPicture(file.GetValue(), description);
    ReadValue(description, "color", Color, manager);
}

void TCheckSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    Checked = readChoice<Qt::CheckState>(description, "checked",
        {{"false", Qt::Unchecked}, {"true", Qt::Checked}, {"mixed", Qt::PartiallyChecked}}, Checked, manager);
}

void TShapeSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    ReadValue(description, "color", Color, manager);
    ReadValue(description, "border", BorderColor, manager);
    ReadValue(description, "size", PenSize, manager);
    ReadValue(description, "round", Round, manager);
    ReadValue(description, "intensity", Intensity, manager);
}

// The colors stay invalid when they aren't given, which stands for the skin's own. The alphas come
// from a child element, one plain number for each look.
void TFocusSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    ReadValue(description, "color", Color, manager);
    ReadValue(description, "inactive", InactiveColor, manager);
    ReadValue(description, "border", HasBorder, manager);
    ReadValue(description, "offset", Offset, manager);
    const zqxml::TXmlNode alpha = description.FirstElement("alpha");
    ReadValue(alpha, "normal", Alpha.normal, manager);
    ReadValue(alpha, "hot", Alpha.hot, manager);
    ReadValue(alpha, "disabled", Alpha.disabled, manager);
}

void TGroupSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    if (const auto name = description.GetAttribute("uidactive"))
        ActiveUID = name.GetValue();
    // Adds to the children already there, so a second description read into the same group extends
    // it.
    Children.Append(manager.ReadSlices(description));
}

void TImageSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    ReadValue(description, "index", ImageIndex, manager);
    ReadValue(description, "expandindex", ExpandIndex, manager);
    ReadValue(description, "shrink", Shrink, manager);
}

void TShapeAdvBarSlice::ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager)
{
    TSlice::ReadXml(description, manager);
    ReadValue(description, "frame", ShowFrame, manager);
    ReadValue(description, "hatch", Hatch, manager);
    ReadValue(description, "color", Color, manager);
    // The three are read one by one and not compared, so Position is kept even outside the range.
    ReadValue(description, "min", MinValue, manager);
    ReadValue(description, "max", MaxValue, manager);
    ReadValue(description, "position", Position, manager);
    ReadValue(description, "controlwidth", ControlWidth, manager);
}

void TSlices::Append(const TSlices &copied)
{
    // Copies each slice, so later changes to one list don't show in the other. The argument must
    // be another list: adding to the one being walked through would invalidate the loop.
    for (const auto &slice : copied)
        m_slices.push_back(slice->Clone());
}

void TSlices::Swap(int one, int other)
{
    // An index out of range makes this do nothing. The pointers change places, not the slices, so
    // addresses of slices stay good.
    if (qMin(one, other) >= 0 && qMax(one, other) < GetCount())
        m_slices[size_t(one)].swap(m_slices[size_t(other)]);
}

quint32 TDrawState::WeightOf(QStringView name)
{
    // Each entry differs from the default state in one thing, and Weight() makes the number from
    // it, so the weights are defined there alone. "disabled" is Enabled set to false, since a
    // state is enabled by default.
    const struct { const char *name; TDrawState state; } states[] = {
        {"first", {.Flags = First}}, {"mixed", {.Flags = Mixed}}, {"expanded", {.Flags = Expanded}}, {"last", {.Flags = Last}}, {"selected", {.Selected = true}}, {"hot", {.Hot = true}},
        {"down", {.Down = true}}, {"focused", {.Focused = true}}, {"disabled", {.Enabled = false}},
    };
    for (const auto &state : states)
        if (name == QLatin1String(state.name))
            return state.state.Weight();
    // 0 means that there is no such state; ReadValue() reports the name then. For
    // "color.selected.hot" it combines the weights of both names.
    return 0;
}

} // namespace zqStSkins
