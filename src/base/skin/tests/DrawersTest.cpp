/*
 * Paints single slices on a small white image and checks chosen pixels against colours of the
 * loaded skin. Slices carry the settings, a drawer is looked up for each slice, and the state
 * passed along tells whether it is hot, disabled, selected or expanded. Since the expected colours
 * are asked from the skin by name, most checks don't depend on the exact palette. The last tests
 * cover slices and drawers registered from outside, and the mouse cursors.
 */
#include "core/Images.h"
#include "platform/system/Application.h"
#include "print.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QPainter>
#include <gmock/gmock.h>

using namespace zqStSkins;

namespace {

// The slice on paper, 100 x 24 at 100 %.
QImage drawn(const TSlice &slice, const TDrawState &state, qreal scale = 1)
{
    // The image has real pixels, 150 x 36 at a scale of 1.5, while the ratio set below lets the
    // painter go on working in 100 x 24. It must be set before the painter is opened.
    QImage image(QSize(100, 24) * scale, QImage::Format_RGB32);
    image.setDevicePixelRatio(scale);
    image.fill(Qt::white);
    QPainter painter(&image);
    GetDrawer(slice)->Draw(painter, slice, QRect(0, 0, 100, 24), state);
    return image;
}

class Drawers : public testing::Test
{
protected:
    // The skin is loaded again before each test. If that fails, the ASSERT keeps the test body
    // from running.
    void SetUp() override { ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), ""); }
    QColor color(const char *name) { return SkinManager().getColor(name); }
};

TEST_F(Drawers, ChecksLookLikeCheckBoxes)
{
    // The two pixels lie on the upper edge of the centred box and just inside its corner. An empty
    // box shows the paper inside, a checked or partly checked one is filled.
    const struct { Qt::CheckState checked; TDrawState state; const char *edge, *corner; } cases[] = {
        {Qt::Unchecked, {}, "field", "paper"}, {Qt::Checked, {}, "accent", "accent"}, {Qt::PartiallyChecked, {}, "accent", "accent"},
        {Qt::Checked, {.Hot = true}, "accent-hover", "accent-hover"}, {Qt::Checked, {.Enabled = false}, "field", "field"},
        {Qt::Unchecked, {.Selected = true}, "field", "paper"}, // the row is chosen, the box isn't checked
    };
    TCheckSlice check;
    for (const auto &c : cases) {
        check.Checked = c.checked;
        const QImage image = drawn(check, c.state);
        EXPECT_EQ(image.pixelColor(50, 4), color(c.edge)) << c.checked << ' ' << c.state.Weight();
        EXPECT_EQ(image.pixelColor(45, 7), color(c.corner)) << c.checked << ' ' << c.state.Weight();
    }
}

TEST_F(Drawers, BarsShowTheirPart)
{
    TShapeAdvBarSlice bar;
    bar.ControlWidth = 0;
    bar.ShowFrame = true;
    bar.MinValue = 100;
    bar.MaxValue = 300;
    // 150 is a quarter of the way from 100 to 300, so of 100 pixels 0 to 24 are filled and 25 is
    // the first that isn't.
    bar.Position = 150;
    const QImage image = drawn(bar, {});
    EXPECT_EQ(image.pixelColor(24, 12), color("accent"));
    EXPECT_EQ(image.pixelColor(25, 12), color("edge"));
    EXPECT_EQ(drawn(bar, {.Enabled = false}).pixelColor(24, 12), color("field"));
    // A position beyond the maximum fills the bar and no more.
    bar.Position = 1000;
    EXPECT_EQ(drawn(bar, {}).pixelColor(95, 12), color("accent"));
    const QImage whole = drawn(bar, {});
    // The control is now wider than the 100 pixels painted. Only the right end may look different;
    // the left part must stay as it was.
    bar.ControlWidth = 200;
    EXPECT_NE(drawn(bar, {}).copy(84, 0, 16, 24), whole.copy(84, 0, 16, 24)) << "a mark tells that it goes on";
    EXPECT_EQ(drawn(bar, {}).copy(10, 0, 6, 24), whole.copy(10, 0, 6, 24));
    // An empty range has no part to show and must not lead to a division by zero.
    bar.MaxValue = bar.MinValue;
    EXPECT_EQ(drawn(bar, {}).pixelColor(24, 12), color("paper"));
}

TEST_F(Drawers, ImagesOpenWithTheirItem)
{
    TImageSlice image;
    image.Images = std::make_shared<core::ImageList>();
    for (const Qt::GlobalColor color : {Qt::red, Qt::green}) {
        QPixmap pixmap(16, 16);
        pixmap.fill(color);
        image.Images->add(pixmap);
    }
    // The picture is centred, so the middle pixel tells which of the two was drawn, red for index
    // 0 or green for 1. White means none.
    const auto middle = [&](quint32 flags) { return drawn(image, {.Flags = flags}).pixelColor(50, 12); };
    EXPECT_EQ(middle(0), Qt::white) << "no index";
    image.ImageIndex = 0;
    EXPECT_EQ(middle(TDrawState::Expanded), Qt::red) << "no other picture";
    image.ExpandIndex = 1;
    EXPECT_EQ(middle(0), Qt::red);
    EXPECT_EQ(middle(TDrawState::Expanded), Qt::green);
    image.Images.reset();
    EXPECT_EQ(GetDrawer(image)->CalcSize(image, {100, 24}), QSize(0, 0));
    // Without shrinking the slice keeps its place even when there is no image list.
    image.Shrink = false;
    EXPECT_EQ(GetDrawer(image)->CalcSize(image, {100, 24}), QSize(18, 18));
}

TEST_F(Drawers, LinesAreWholePixels)
{
    TShapeSlice line;
    line.DrawerName = "bottom bevel";
    for (const qreal scale : {1.0, 1.25, 1.5, 2.0}) {
        const QImage image = drawn(line, {}, scale);
        // A line is as thick as the scale rounded: 1, 1, 2 and 2 pixels for the four scales. The
        // rows are counted in real pixels, so at 1.5 the image is 36 high, rows 34 and 35 are the
        // line, and row 33 is already paper.
        const int thick = qRound(scale), bottom = image.height();
        EXPECT_EQ(image.pixelColor(50, bottom - 1), color("edge")) << scale;
        EXPECT_EQ(image.pixelColor(50, bottom - thick), color("edge")) << scale;
        EXPECT_EQ(image.pixelColor(50, bottom - thick - 1), color("paper")) << scale;
    }
}

TEST_F(Drawers, ShapesMixWithTheirGround)
{
    TShapeSlice shape;
    shape.Color = QColor(255, 0, 0);
    // 51 of 255 is a fifth. Red stays at 255, and the white ground gives four fifths of the other
    // two, 204.
    shape.Intensity = 51;
    EXPECT_EQ(drawn(shape, {}).pixelColor(50, 12), QColor(255, 204, 204));
}

class Dot : public TSliceKind<Dot>
{
public:
    // The slice is created by this name, in any case of letters.
    static constexpr QLatin1String Name{"TDotSlice"};
};

class DotDraw : public TSliceDraw
{
    void Draw(QPainter &painter, const TSlice &, const QRect &rect, const TDrawState &) const override
    {
        // The centre of a 100 x 24 rectangle is (49, 11) in whole numbers, so the 2 x 2 dot covers
        // the pixel (50, 12) that the test looks at.
        painter.fillRect(QRect(rect.center(), QSize(2, 2)), Qt::red);
    }
};

TEST_F(Drawers, PlugInsBringTheirOwn)
{
    // Nothing is known under this name until the slice is registered; its drawer is registered
    // separately, for the same type.
    EXPECT_FALSE(CreateSlice("tdotslice"));
    RegisterSlice<Dot>();
    RegisterDrawer<Dot, DotDraw>();
    const auto dot = CreateSlice("tdotslice");
    ASSERT_TRUE(IsSliceOfType("TDotSlice", dot.get()));
    EXPECT_EQ(drawn(*dot, {}).pixelColor(50, 12), Qt::red);
}

TEST_F(Drawers, HandsShowWhatCanBeClicked)
{
    for (const char *kind : {"string", "image", "dib", "shape"}) {
        EXPECT_EQ(GetDrawer(*CreateSlice(kind, "Hand Cursor"))->getCursor(), Qt::PointingHandCursor) << kind;
        EXPECT_EQ(GetDrawer(*CreateSlice(kind))->getCursor(), Qt::ArrowCursor) << kind;
    }
}

} // namespace
