/*
 * Checks the small helpers that reports rely on: quoting text for scripts, expanding folder macros
 * in paths, keeping track of rendered files and turning bitmaps into PNG. The tests share no
 * state, though the one for rendered files works on real files in a temporary folder.
 */
#include "jxRenderer/Routines.h"
#include "jxRenderer/jxRenderer.h"
#include "jxReport/Bitmaps.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QBuffer>
#include <QFileInfo>
#include <QImage>

using namespace jxRenderer;

TEST(ReportRoutines, ScriptLiteralsComeBackAsTheyWere)
{
    // The awkward cases are a backslash at the end, which could swallow the closing quote, text
    // that is itself quoted, and a line break, which a quoted script string cannot contain as it
    // is.
    for (const QString text : {"", "it's", "a\\b", "C:\\new\\", "two\r\nlines", "''", "\\'", "'quoted'"}) {
        const QString literal = QuoteScriptString(text);
        EXPECT_EQ(UnquoteScriptString(literal), text) << literal.toStdString();
        EXPECT_FALSE(literal.contains(u'\n'));
    }
    EXPECT_EQ(QuoteScriptString("it's"), "'it\\'s'");
    // Text without quotes around it is not a literal, so its backslash is left alone.
    EXPECT_EQ(UnquoteScriptString("plain\\n"), "plain\\n");
    // A doubled quote is read as one too, although quoting writes a backslash instead.
    EXPECT_EQ(UnquoteScriptString("'it''s'"), "it's");
}

TEST(ReportRoutines, FindTheProgramFolderInPaths)
{
    EXPECT_EQ(ExpandReportMacros("%CorePath%\\Templates\\x.dat"), platform::programFile("Templates/x.dat"));
    // This macro stands for the Templates folder itself, the other one for the folder above it.
    EXPECT_EQ(ExpandReportMacros("%VIEWER%/x.dat"), platform::programFile("Templates/x.dat"));
    EXPECT_EQ(ExpandReportMacros("/tmp/a.png"), "/tmp/a.png");
}

TEST(RenderedFiles, TemporaryOnesGoWithTheirFolders)
{
    const QString page = NewTempFileName("a/b?.htm"), folder = page + "_files";
    // The slash and the question mark become underscores, so the name cannot open a subfolder.
    EXPECT_TRUE(page.endsWith("/a_b_.htm")) << page.toStdString();
    // The order matters: the second pass deletes the folder that both passes write into.
    for (const bool temporary : {false, true}) {
        {
            // Lives in a block of its own because the files are removed when it is destroyed,
            // which must happen before the check below.
            TjxRenderedFiles files;
            platform::writeFile(page, "page");
            QDir().mkpath(folder);
            platform::writeFile(folder + "/1.png", "picture");
            files.AddFile(page);
            files.AddFile(folder + "/1.png");
            // Adding a file twice must list it once.
            files.AddFile(page);
            EXPECT_EQ(files.GetFiles(), QStringList({page, folder + "/1.png"}));
            files.SetTemporary(temporary);
        }
        EXPECT_EQ(QFileInfo::exists(QFileInfo(page).absolutePath()), !temporary);
    }
}

TEST(ReportRoutines, BitmapsLoseTheirFuchsia)
{
    QImage image(2, 1, QImage::Format_RGB32);
    image.fill(Qt::magenta);
    image.setPixelColor(1, 0, Qt::red);
    QBuffer file;
    image.save(&file, "BMP");
    QByteArray picture = file.data(), broken = "BM";
    // The extension decides, whatever the content, and its case does not matter: "a.BMP" is
    // converted below. The conversion replaces the bytes in place.
    EXPECT_FALSE(jxReport::BmpToPng("a.gif", picture));
    EXPECT_FALSE(jxReport::BmpToPng("a.bmp", broken));
    ASSERT_TRUE(jxReport::BmpToPng("a.BMP", picture));
    image = QImage::fromData(picture, "PNG");
    EXPECT_EQ(qAlpha(image.pixel(0, 0)), 0);
    EXPECT_EQ(image.pixel(1, 0), qRgb(255, 0, 0));
}
