/*
 * Checks that pictures asked for by name come back drawn in the skin's colours, at the screen's
 * resolution, and that those named in the sources exist. The fixture loads the shipped skin into
 * the shared SkinManager() first, since the expected colours are read from it. Most checks then
 * sample the middle pixel of a rendered picture.
 */
#include "core/Images.h"
#include "fixtures.h"
#include "platform/system/Application.h"
#include "print.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QDir>
#include <QDirIterator>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqStSkins;

namespace {

class Pictures : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), ""); }
};

// For 16 x 16 pixels this is the pixel at 8, 8, so a picture tested with it needs a filled centre.
QColor middle(const QPixmap &pixmap)
{
    return pixmap.toImage().pixelColor(pixmap.width() / 2, pixmap.height() / 2);
}

TEST_F(Pictures, TakeTheColorOfTheirState)
{
    // The arrow keeps its "ok" green when selected, because its colour carries a meaning; being
    // disabled still greys it.
    const struct { const char *name; QIcon::Mode mode; const char *color; } cases[] = {
        {"main/colored-buttons/stop", QIcon::Normal, "ink2"}, {"main/colored-buttons/stop", QIcon::Selected, "accent"},
        {"main/colored-buttons/stop", QIcon::Disabled, "ink3"}, {"ranking/changes/up", QIcon::Normal, "ok"},
        {"ranking/changes/up", QIcon::Selected, "ok"}, {"ranking/changes/up", QIcon::Disabled, "ink3"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(middle(icon(c.name).pixmap(16, c.mode)), SkinManager().getColor(c.color)) << c.name << ' ' << c.mode;
}

TEST_F(Pictures, HaveEveryPixelOfTheScreen)
{
    const QPixmap pixmap = icon("main/dialog/ok").pixmap(QSize(16, 16), 1.5);
    EXPECT_EQ(pixmap.size(), QSize(24, 24));
    EXPECT_EQ(pixmap.devicePixelRatio(), 1.5);
}

TEST_F(Pictures, AreFoundByEveryWayToNameThem)
{
    for (const char *name : {"main/dialog/ok", "main\\dialog\\ok", "main/dialog//ok", "plugin://Zarazi#default"})
        EXPECT_FALSE(icon(name).isNull()) << name;
    EXPECT_TRUE(icon("main/dialog").isNull());
    EXPECT_EQ(icon("main/dialog/ok").cacheKey(), icon("main/dialog/ok").cacheKey()) << "an export would draw it anew for each row";
    EXPECT_EQ(iconSet("main/profiles/keyword-color/").size(), 16);
    EXPECT_EQ(middle(iconSet("main/profiles/keyword-color")[15].pixmap(16)), QColor("#1D272C"));
    EXPECT_TRUE(iconSet("nowhere").isEmpty());
}

TEST_F(Pictures, OfToolsTakeTheSkinsColorsToo)
{
    QTemporaryDir folder;
    QFile file(folder.filePath("tool.svg"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // The path fills the whole view box, so the middle pixel shows what currentColor was replaced
    // with.
    file.write("<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 1 1'><path d='M0 0h1v1H0z' style='fill:currentColor'/></svg>");
    file.close();
    EXPECT_EQ(middle(core::readPicture(file.fileName()).pixmap(16)), SkinManager().getColor("ink2"));
    EXPECT_TRUE(core::readPicture(folder.filePath("none.svg")).isNull());
}

// A button without its picture is only noticed by those who look at it.
TEST_F(Pictures, ThatWindowsNameAreThere)
{
    // The branch reset (?| gives both alternatives the same group number, so captured(1) holds the
    // name whichever one matched.
    static const QRegularExpression named(R"re((?|\bicon\(u?"([^"]+)"(?:_s)?\)|"((?:main|ranking|radovoz|optimization)(?:/[\w -]+)+)"))re");
    int count = 0;
    for (QDirIterator all(QDir::cleanPath(fixture("../../../..")), {"*.cpp"}, QDir::Files, QDirIterator::Subdirectories); all.hasNext();) {
        QFile file(all.next());
        // Tests name pictures that must be missing, such as "nowhere".
        if (file.fileName().contains("/tests/"))
            continue;
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        const QString text = QString::fromUtf8(file.readAll());
        for (auto found = named.globalMatch(text); found.hasNext();) {
            const QString name = found.next().captured(1);
            EXPECT_FALSE(icon(name).isNull() && iconSet(name).isEmpty()) << file.fileName() << ": " << name;
            ++count;
        }
    }
    // With a moved source folder or an outdated pattern the loop would check nothing and still
    // pass.
    EXPECT_GT(count, 0);
}

} // namespace
