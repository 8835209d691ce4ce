#include "Headedit/DataModule.h"
#include "print.h"
#include "zqVaxoUtils/uStorage.h"
#include <QTemporaryDir>

using namespace Headedit;

namespace {

QStringList names(const std::vector<PageRow> &pages)
{
    QStringList all;
    for (const PageRow &page : pages)
        all << page.fileName + page.url + '|' + page.keywords[0];
    return all;
}

TEST(PageList, KeepsKeywordsOfPagesThatStay)
{
    const QTemporaryDir home;
    zqVaxoUtils::TZQStorage().WriteVariant(71, "KERNEL/Pomvia", "HomePage", home.path());
    TmtDat data;
    data.open(71);
    EXPECT_EQ(data.site().root, home.path());
    EXPECT_TRUE(data.site().promptDWMode);

    data.setPages("/site/", "*.html", {{"/site/a.html"}, {"/site/b/c.html"}, {"/site/no.html", false}, {"/elsewhere/d.html"}, {"/site/a.html"}},
        {{"/site"}, {"/site/old", false}});
    EXPECT_EQ(names(data.pages()), QStringList({"/a.html|", "/b/c.html|"}));
    PageRow page = data.pages()[0];
    page.keywords[0] = QString(100, u'k');
    page.isTemplate = true;
    data.save(page);
    data.setCompetitors({{"http://b.test/%D0%96"}, {"a.test"}});
    data.setPages("/site", "*.htm", {{"/site/a.html"}, {"/site/no.html"}}, {});
    EXPECT_EQ(names(data.pages()), QStringList({"/a.html|" + QString(80, u'k'), "/no.html|"}));
    EXPECT_TRUE(data.pages()[0].isTemplate);
    EXPECT_TRUE(data.selections().empty());
    EXPECT_EQ(data.listedPages(false)[1].value, "/site/no.html");

    data.removeCompetitor(data.competitors()[0].id);
    data.open(72);
    EXPECT_TRUE(data.pages().empty() && data.competitors().empty());
    data.open(71);
    EXPECT_EQ(names(data.competitors()), QStringList("http://b.test/%D0%96|"));
    EXPECT_EQ(data.site().root, "/site");
    EXPECT_EQ(data.site().pagesFilter, "*.htm");
}

} // namespace
