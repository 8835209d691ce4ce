#pragma once
// Every visible piece of a skinned control is a slice: a text, a picture, a shape, or a group of slices. A slice says what is
// shown and where it docks; a drawer (SliceDrawers.h) paints it.
//
//     auto caption = std::make_unique<TStringSlice>();
//     caption->Text = tr("Teach Me");
//     caption->Style = getStyle("link");
//     slices.Add(std::move(caption));
#include "zqStSkins/SliceStyles.h"
#include <QIcon>
#include <QKeySequence>
#include <QMargins>
#include <QRect>
#include <QVariantMap>
#include <memory>
#include <optional>
#include <vector>

namespace core {
class ImageList;
}

namespace zqxml {
class TXmlNode;
}

namespace zqStSkins {

class TSkinManager;
class TSlice;
class TSliceDraw;

// Makes a slice one that can be clicked, or pressed by Space, Enter and a key of its own.
struct TActiveSlice
{
    enum TExecuteType { etClick = 1, etDblClick = 2, etKeyDown = 4 };
    int ExecuteTypes = 0; // what executes it
    QKeySequence ShortCut = {};
    Qt::MouseButtons MouseButtons = {};   // that click it,
    Qt::KeyboardModifiers ShiftMask = {}; // while none of these keys is down

    bool IsMouse(Qt::MouseButton button, Qt::KeyboardModifiers keys) const { return MouseButtons & button && !(keys & ShiftMask); }
};

class TSlice
{
public:
    // How the layout sizes it; asPercent holds the percentage in its low 16 bits.
    enum TAutoSize { asStretch = 0x10000, asContent = 0x20000, asFixed = 0x40000, asPercent = 0x80000 };

    static constexpr QLatin1String Name{"TSlice"};
    virtual ~TSlice() = default;
    virtual QLatin1String ClassName() const = 0;
    virtual std::unique_ptr<TSlice> Clone() const = 0;
    // Takes what the skin's description says and leaves the rest; bad values are reported to the manager.
    virtual void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager);
    void ReadEffect(const zqxml::TXmlNode &effect, TSkinManager &manager);

    QVariant usGetValue(const QString &name) const { return Values.value(name); }
    void usSetValue(const QString &name, const QVariant &value) { Values.insert(name, value); }

    QString UID;     // what controls find it by: "caption", "image"
    QString EventID; // the event that a click raises (TSkinManager::RegisterEvent)
    QString DrawerName; // empty for the default one
    const TSliceStyles *Style = nullptr; // of its text, from the style factory
    int Tag = 0;
    QRect Bounds; // where the layout put it
    int AutoSize = asContent;
    int Width = 0, Height = 0; // 0 for none fixed
    bool Visible = true;
    TstAlignH AlignH = alhNone;
    TstAlignV AlignV = alvNone;
    bool TrimH = false, TrimV = false; // what it takes is gone for the slices that are placed after it
    QMargins Margins;
    QPoint DownOffset; // it moves by this while pressed
    QMargins ItemOffset; // and grows by this while chosen, pressed or focused
    QVariantMap Values;
    std::optional<TActiveSlice> Active;
    mutable const TSliceDraw *Drawer = nullptr; // found by GetDrawer()

protected:
    TSlice() = default;
    TSlice(const TSlice &) = default;
};

// Gives a kind of slices its name and its copies.
template<class Self>
class TSliceKind : public TSlice
{
public:
    QLatin1String ClassName() const override { return Self::Name; }
    std::unique_ptr<TSlice> Clone() const override { return std::make_unique<Self>(static_cast<const Self &>(*this)); }
};

// A list of slices, which it owns; a copy has copies of them.
class TSlices
{
public:
    TSlices() = default;
    TSlices(TSlices &&) = default;
    TSlices(const TSlices &other) { Append(other); }
    TSlices &operator=(TSlices other)
    {
        m_slices.swap(other.m_slices);
        return *this;
    }

    template<class T>
    T &Add(std::unique_ptr<T> slice)
    {
        T &added = *slice;
        m_slices.push_back(std::move(slice));
        return added;
    }
    void Append(const TSlices &copied);
    int GetCount() const { return int(m_slices.size()); }
    bool isEmpty() const { return m_slices.empty(); }
    TSlice *GetSlice(int index) const { return m_slices[size_t(index)].get(); }
    void Swap(int one, int other);
    auto begin() const { return m_slices.begin(); }
    auto end() const { return m_slices.end(); }

private:
    std::vector<std::unique_ptr<TSlice>> m_slices;
};

class TStringSlice : public TSliceKind<TStringSlice>
{
public:
    static constexpr QLatin1String Name{"TStringSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    QString Text;
    int TextFlags = Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine;
    Qt::TextElideMode Elide = Qt::ElideRight;
};

// A picture in its own colours, or all in one colour that depends on the state. Without a fixed size it is 16 x 16.
class TDibSlice : public TSliceKind<TDibSlice>
{
public:
    static constexpr QLatin1String Name{"TDibSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    QIcon Picture;
    TByState<QColor> Color; // invalid: the picture's own; transparent: not shown
};

class TCheckSlice : public TSliceKind<TCheckSlice>
{
public:
    static constexpr QLatin1String Name{"TCheckSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    Qt::CheckState Checked = Qt::Unchecked; // drawn as the skin's check box
};

// A rectangle with a fill, a line inside its edge, and round corners. Transparent colours draw nothing.
class TShapeSlice : public TSliceKind<TShapeSlice>
{
public:
    static constexpr QLatin1String Name{"TShapeSlice"};
    TShapeSlice()
    {
        AlignH = alhClient;
        AlignV = alvClient;
    }
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    TByState<QColor> Color{Qt::transparent}, BorderColor{Qt::transparent};
    TByState<int> PenSize{1};
    int Round = 0; // the corners' radius
    int Intensity = 0; // how much of the fill covers the ground, 255 or 0 for all; of a gradient: how much lighter it begins, and darker it ends
};

class TGroupSlice : public TSliceKind<TGroupSlice>
{
public:
    static constexpr QLatin1String Name{"TGroupSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    TSlices Children;
    QString ActiveUID; // for the control that shows it: which of the children acts for all
};

class TImageSlice : public TSliceKind<TImageSlice>
{
public:
    static constexpr QLatin1String Name{"TImageSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    std::shared_ptr<core::ImageList> Images;
    int ImageIndex = -1, ExpandIndex = -1; // the second one while TDrawState::Expanded
    bool Shrink = true;                    // takes no room without a picture
};

// A bar that shows how far Position is from Min to Max.
class TShapeAdvBarSlice : public TSliceKind<TShapeAdvBarSlice>
{
public:
    static constexpr QLatin1String Name{"TShapeAdvBarSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    bool ShowFrame = false, Hatch = false;
    QColor Color; // invalid: the skin's accent
    int MinValue = 0, MaxValue = 100, Position = 0, ControlWidth = 65;
    TstAlignH BarAlign = alhLeft;
};

} // namespace zqStSkins
