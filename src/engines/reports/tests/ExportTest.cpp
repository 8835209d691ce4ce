#include "Crawlcfg/uConfObjIntf.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqExport/Branding.h"
#include "zqExport/ExportSave.h"
#include "zqExport/Logo.h"
#include "zqExport/SaveDlgEx.h"
#include <QApplication>
#include <QBuffer>
#include <QCheckBox>
#include <QImage>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTimer>
#include <gmock/gmock.h>

using namespace zqExport;
using testing::HasSubstr;
using testing::Not;

namespace {

struct Export : testing::Test
{
    const QTemporaryDir folder;
    const QString own = folder.path() + "/report", target = folder.path() + "/out";
    void SetUp() override
    {
        const QString suite = platform::programFolder() + "/Templates";
        for (const QString &path : {own, target, suite})
            QDir().mkpath(path);
        const QString secret = folder.path() + "/secret";
        for (const QString &file : {own + "/chart.png", secret + ".png", secret + ".css", suite + "/up.png"})
            platform::writeFile(file, QFileInfo(file).fileName().toUtf8());
        platform::writeFile(own + "/look.css", "/* a */b { color: red }/* c");
        QFile::link(secret + ".png", own + "/linked.png");
    }
    QStringList names(const TExportPage &page) const
    {
        QStringList names;
        for (const auto &file : page.Files)
            names << file.name + ":" + file.data;
        return names;
    }
    std::string packed(const QByteArray &html, TExportPage &page) const
    {
        PackReport({.FileName = own + "/page.htm", .Name = "R", .Html = "<html><body>" + html + "</body></html>"}, page);
        return page.Html.toStdString();
    }
};

} // namespace

TEST_F(Export, OnlyTheReportsOwnFilesComeAlong)
{
    const QByteArray up = platform::programFolder().toUtf8() + "/Templates/up.png", secret = folder.path().toUtf8() + "/secret";
    const struct { const char *what; QByteArray html, expected; QStringList files; } cases[] = {
        {"its own", "<img src='chart.png'><td background=chart.png>", "<img src=\"x_files/chart_0.png\">",
         {"chart_0.png:chart.png"}},
        {"the suite's", "<img sorvaneid='True' src='" + up + "'>", "<img src=\"x_files/up_0.png\">", {"up_0.png:up.png"}},
        {"the suite's without a mark", "<img src='" + up + "'>", up, {}},
        {"others", "<img sorvaneid='True' src='" + secret + ".png'><img src='../secret.png'>", "src=\"../secret.png\"", {}},
        {"behind a link", "<img sorvaneid='True' src='linked.png'>", "src=\"linked.png\"", {}},
        {"in a script", "<script>a='chart.png'</script><b onclick=\"b('chart.png')\">", "a='chart.png'", {}},
        {"another style sheet", "<link rel=stylesheet href='" + secret + ".css'>", "<link rel=\"stylesheet\"", {}},
        {"in the web", "<img sorvaneid='True' src='http://a.test/a.png'>", "src=\"http://a.test/a.png\"", {}},
        {"downloads", "<a href='chart.png'>c</a>", "<a href=\"chart.png\"", {}}};
    for (const auto &c : cases) {
        TExportPage page(TExportPage::Folder, target + "/x.html");
        EXPECT_THAT(packed(c.html, page), HasSubstr(c.expected.toStdString())) << c.what;
        EXPECT_EQ(names(page), c.files) << c.what;
    }
}

TEST_F(Export, TheUsersHeaderBringsItsPictures)
{
    const QString brand = folder.path() + "/brand #1/";
    QDir().mkpath(brand);
    QImage picture(4, 4, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(brand + "Ring & Co.png"));
    platform::writeFile(brand + "header.htm", "<p>A & B</p><img alt='Ring & Co.png' SRC = 'Ring &amp; Co.png'><img src=gone.png>");
    const auto settings = Crawlcfg::ConfigManager()->GetRoot();
    for (const auto &[name, value] : QVariantMap{{"", brand + "header.htm"}, {"_Enabled", true}, {"_File", true}}.asKeyValueRange())
        settings->SetValue("Rpt_Header" + name, value);

    const QByteArray header = BrandingText("Header").toUtf8();
    const auto expectPicture = [&](const char *when) {
        TExportPage page(TExportPage::Folder, target + "/x.html");
        EXPECT_THAT(packed(header, page), HasSubstr("<img alt=\"Ring &amp; Co.png\" src=\"x_files/Ring%20%26%20Co_0.png\"><img src=\"gone.png\">")) << when;
        EXPECT_EQ(page.Files.size(), 1) << when;
    };
    expectPicture("at once");
    ASSERT_TRUE(QFile::copy(brand + "header.htm", brand + "id_rsa"));
    settings->SetValue("Rpt_Header", brand + "id_rsa");
    EXPECT_EQ(BrandingText("Header"), "") << "a setting of somebody's backup";
    EXPECT_FALSE(QFile::exists(platform::programFile("Reports/Own" + brand + "id_rsa"))) << "nor does it go into the next backup";
    settings->SetValue("Rpt_Header", brand + "header.htm");
    QDir(brand).removeRecursively();
    expectPicture("from a backup, on another machine");
    for (const QString name : {"_Enabled", "_File"})
        settings->SetValue("Rpt_Header" + name, false);
    expectPicture("after the header has changed");
    EXPECT_EQ(BrandingText("Header"), "");
}

TEST(Pages, KeepTheirPicturesWhenTheNextOneCannotBeSaved)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("x.html");
    const auto save = [&](const QByteArray &picture) {
        TExportPage page(TExportPage::Folder, file);
        page.AddFile("chart.png", picture);
        page.Save();
    };
    save("old");
    ASSERT_TRUE(QFile::remove(file) && QDir().mkdir(file));
    EXPECT_THROW(save("new"), Exception);
    EXPECT_EQ(platform::readFile(folder.filePath("x_files/chart.png")), "old");
}

TEST(Logo, TakesNoMoreRoomThanAReportHas)
{
    const struct { QSize file; QSize expected; const char *width; } cases[] = {
        {{2400, 1600}, {144, 96}, "72"}, {{2400, 100}, {480, 20}, "240"}, {{200, 40}, {200, 40}, "200"}, {{300, 10}, {480, 16}, "240"}};
    for (const auto &c : cases) {
        QImage image(c.file, QImage::Format_RGB32);
        image.fill(Qt::red);
        QBuffer file;
        image.save(&file, "png");
        const TLogo logo = LogoOf(file.data()), again = LogoOf(logo.Picture);
        EXPECT_EQ(QImage::fromData(logo.Picture).size(), c.expected) << c.file.width();
        EXPECT_EQ(logo.Width, c.width) << c.file.width();
        EXPECT_TRUE(again.Picture == logo.Picture && again.Width == logo.Width) << c.file.width();
    }
    const TLogo drawn = LogoOf("<svg xmlns='http://www.w3.org/2000/svg' width='120' height='40'><rect width='59.5' height='40' fill='red'/></svg>");
    const QImage sharp = QImage::fromData(drawn.Picture, "png");
    EXPECT_EQ(sharp.size(), QSize(240, 80)) << "mail programs show no drawings";
    EXPECT_EQ(drawn.Width, "120");
    EXPECT_TRUE(qAlpha(sharp.pixel(118, 40)) == 255 && !qAlpha(sharp.pixel(119, 40)));
    const QByteArray unknown("RIFF\x10\0\0\0WEBPVP8 ", 16);
    EXPECT_EQ(LogoOf(unknown).Picture, unknown);
    EXPECT_EQ(LogoOf(unknown).Width, "") << "0 would hide what browsers can show all the same";
    EXPECT_EQ(LogoOf("-----BEGIN OPENSSH PRIVATE KEY-----").Picture, "") << "a setting of somebody's backup";
}

TEST_F(Export, ThePageLosesWhatOnlyServesOnTheScreen)
{
    const struct { const char *what; QByteArray html; const char *expected; } cases[] = {
        {"attributes", "<p sorvanehide='onclick,id' onclick='a()' id=b class=c>", "<p class=\"c\">"},
        {"elements", "<div sorvanedel=true><i>1</i><b sorvanedel=TRUE>2</b>3</div>", "<body><i>1</i>23</body>"},
        {"links to other pages", "<a sorvaneid=1 href='more.htm'>m</a>",
         "href=\"#\" onclick='alert(\"This link is not included in the report\"); return false'"},
        {"links into the help", "<a href='mk:@MSITStore:/home/ann/Help/ErrorCodes.chm::/HTML/ErrorCodes.htm#p404'>404</a>", "<a>404</a>"},
        {"links in the page", "<a sorvaneid=1 href='#top'>m</a>", "<a href=\"#top\">"},
        {"style sheets", "<link href=look.css rel=StyleSheet>", "<style type=\"text/css\">\nb { color: red }/* c</style>"}};
    for (const auto &c : cases) {
        TExportPage page(TExportPage::Memory);
        EXPECT_THAT(packed(c.html, page), HasSubstr(c.expected)) << c.what;
    }
}

TEST_F(Export, TextsKeepTheirCharacters)
{
    TExportPage page(TExportPage::Memory);
    PackReport({.Html = "<html><head><meta http-equiv='Content-Type' content='text/html; charset=windows-1251'></head>"
                        "<body>\xcf\xf0\xe8</body></html>"}, page);
    EXPECT_THAT(page.Html.toStdString(), HasSubstr("При"));
    EXPECT_THAT(page.Html.toStdString(), Not(HasSubstr("1251")));
}

TEST_F(Export, TheUserChoosesFileAndFormat)
{
    platform::writeFile(own + "/page.htm", "<img sorvaneid=1 src=chart.png><img sorvaneid=1 src=gone.png>");
    const auto save = [&](const char *filter, const char *name) {
        QTimer answer;
        answer.callOnTimeout([&] {
            const auto dialog = dynamic_cast<TSaveDialogEx *>(QApplication::activeModalWidget());
            if (!dialog)
                return;
            EXPECT_EQ(QFileInfo(dialog->FileName()).fileName(), "Links__a_b");
            dialog->CheckBox().setChecked(false);
            dialog->selectNameFilter(dialog->nameFilters().filter(filter).value(0));
            dialog->setDirectory(target);
            dialog->findChild<QLineEdit *>("fileNameEdit")->setText(name);
            static_cast<QDialog *>(dialog)->accept();
        });
        answer.start(20);
        QEventLoop loop;
        const auto tool = [](TExportOptions &options) {
            if (options.Format == CommaSeparated)
                platform::writeFile(options.TargetFile, "1,2"), options.IsWritten = true;
        };
        EXPECT_TRUE(SaveReport({.FileName = own + "/page.htm", .Name = "Links: a/b"},
                               {WebPage, WebArchive, CommaSeparated, ExcelSheet},
                               {.OnExport = tool, .OnAfterExport = [&] { loop.quit(); }}));
        loop.exec();
    };
    save("html", "page");
    save("mht", "archive.txt");
    save("csv", "list");
    save("xls", "sheet");
    EXPECT_EQ(QDir(target).entryList(QDir::Files), QStringList({"archive.txt.mht", "list.csv", "page.html"}));
    EXPECT_EQ(platform::readFile(target + "/page_files/chart_0.png"), "chart.png");
    EXPECT_THAT(platform::readFile(target + "/page.html").toStdString(), HasSubstr("src=\"page_files/chart_0.png\""));
    EXPECT_FALSE(SaveReport({.FileName = own + "/none.htm"}));
}
