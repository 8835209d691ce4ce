#include "print.h"
#include "zqExport/SaveDlgEx.h"
#include <QTemporaryDir>
#include <gtest/gtest.h>

TEST(SaveDialog, GivesTheFormatsExtensionAndRemembersTheFolder)
{
    const QTemporaryDir folder;
    const struct { const char *typed, *filter, *expected; } cases[] = {
        {"a", "Page (*.htm *.html)", "a.htm"}, {"a.html", "Page (*.htm *.html)", "a.html"}, {"v1.2", "Sheet (*.xls)", "v1.2.xls"}};
    for (const auto &c : cases) {
        zqExport::TSaveDialogEx dialog("Export", 7);
        dialog.setNameFilters({"Page (*.htm *.html)", "Sheet (*.xls)"});
        dialog.selectNameFilter(c.filter);
        dialog.setDirectory(folder.path());
        dialog.selectFile(c.typed);
        static_cast<QDialog &>(dialog).accept();
        EXPECT_EQ(dialog.FileName(), folder.filePath(c.expected));
        EXPECT_EQ(dialog.FilterIndex(), c.filter[0] == 'S');
    }
    EXPECT_EQ(zqExport::TSaveDialogEx("Export", 7).directory().path(), folder.path());
    EXPECT_EQ(zqExport::TSaveDialogEx("Export", 8).directory().path(), folder.path());
}
