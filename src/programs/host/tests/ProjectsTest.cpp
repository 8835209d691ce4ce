#include "core/Coreinst.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/projects/SitesOffline.h"
#include "zqVaxoKrnl/projects/uValidateURL.h"
#include <gmock/gmock.h>

using namespace zqVaxoKrnl;
using testing::ElementsAre;

namespace {

class Projects : public testing::Test
{
protected:
    static void SetUpTestSuite() { OpenProjects(); }
    static QStringList urls()
    {
        QStringList found;
        for (const auto &project : core::SiteManager()->Projects())
            found += project->GetUrl();
        return found;
    }
};

} // namespace

TEST_F(Projects, HaveOneFormOfTheirAddress)
{
    const struct
    {
        const char *typed;
        TUrlCheck check;
        const char *url = "", *domain = "";
    } cases[] = {
        {"shop.test", UrlValid, "http://shop.test/"},
        {"shop3.example", UrlValid, "http://shop3.example/"},
        {"http://", WrongHost},
        {"HTTP://Me:secret@Shop.Test//a//Index.html?x=1#top", UrlValid, "http://shop.test/a/", "http://shop.test/"},
        {"https://shop.test:8443/a", UrlValid, "https://shop.test:8443/a/", "https://shop.test:8443/"},
        {"https://shop.test:443/index.html", UrlValid, "https://shop.test/"},
        {"localhost/a b/", UrlLocal, "http://localhost/a b/", "http://localhost/"},
        {"http://192.168.1.5", UrlLocal, "http://192.168.1.5/"},
        {"ftp://shop.test/", WrongScheme},
        {"http://127.0.0.1/", Loopback},
        {"http://[::1]:8000/", UrlLocal, "http://localhost:8000/"},
        {"http://-shop.test/", WrongHost},
        {"some text", WrongHost},
        {"info@mail.test", WrongHost},
        {"shop.test/@me/", UrlValid, "http://shop.test/@me/", "http://shop.test/"},
        {"", WrongHost},
        {"http://müller.de/Über-uns/", UrlValid, "http://xn--mller-kva.de/%C3%9Cber-uns/", "http://xn--mller-kva.de/"},
        {"https://Пример.рф", UrlValid, "https://xn--e1afmkfd.xn--p1ai/"},
        {"http://my_shop.test/100%25/", UrlValid, "http://my_shop.test/100%25/", "http://my_shop.test/"},
        {"http://shop.test:80a/", WrongPort},
        {"http://shop.test/a b/", WrongPath},
    };
    for (const auto &c : cases) {
        TSiteAddress site;
        EXPECT_EQ(CheckSiteURL(c.typed, site), c.check) << c.typed;
        if (!isValid(c.check))
            continue;
        QString domain;
        const auto url = NormalizeSiteURL(site, [&](const QString &short_, const QString &folder) {
            domain = short_;
            return folder;
        });
        EXPECT_EQ(url, QString(c.url)) << c.typed;
        EXPECT_EQ(domain, c.domain) << c.typed;
    }
}

TEST_F(Projects, AreAddedOnce)
{
    const auto added = ApplySitesOffline({{"http://one.test/", " One "}, {"http://two.test/a/", ""}, {"http://one.test/", "Again"}}, 4711);
    const auto two = core::SiteManager()->ById(added.project);
    ASSERT_TRUE(two);
    EXPECT_EQ(two->GetDescription(), "two.test/a/");
    EXPECT_EQ(two->Value("FOLDERDESC"), "Main"); // there is no folder 4711
    EXPECT_EQ(urls().count("http://one.test/"), 1);
    EXPECT_EQ(ApplySitesOffline({{"http://one.test/", "Again"}}, 1).project, -1);

    KnownSites known = ReadKnownSites();
    QString host = "HTTP://ONE.test", path = "http://two.test/A/", twice = path;
    EXPECT_EQ(ValidateSiteURL(host, known), KnownProject);
    EXPECT_EQ(ValidateSiteURL(path, known), UrlValid); // letter case counts in a path
    EXPECT_EQ(ValidateSiteURL(twice, known), KnownProject);
}

TEST_F(Projects, KeepStampsOfTheService)
{
    WriteStamp(7, PageStamp, "first", "key");
    WriteStamp(7, PageStamp, "second", "key");
    WriteStamp(7, GroupStamp, "groups");
    EXPECT_EQ(ReadStamp(7, PageStamp, "key"), "second");
    EXPECT_NE(ReadStamp(7, PageStamp), "second");
    DeleteStamps(GroupStamp);
    EXPECT_EQ(ReadStamp(7, GroupStamp), "");
    EXPECT_EQ(ReadStamp(7, PageStamp, "key"), "second");

    platform::Transaction transaction(ProjectsDatabase());
    SetHistoryStamp("SITES", "A1", transaction);
    transaction.commit();
    EXPECT_EQ(GetHistoryStamp("SITES"), "A1");
    EXPECT_TRUE(GetHistoryDate("SITES").isValid());
}

TEST_F(Projects, HaveEachSettingOnce)
{
    const auto insert = [](const QVariant &site, const QString &group, const QString &name) {
        platform::execute(ProjectsDatabase(), "INSERT INTO STORAGE (ID_SITE, GRP_NAME, VALUE_NAME) VALUES (:SITE, :GRP, :NAME)",
                          {{"SITE", site}, {"GRP", group}, {"NAME", name}});
    };
    const struct { QVariant site; QString group, name; } keys[] = {
        {{}, "ab", "c"}, {{}, "a", "bc"}, {1, "ab", "c"}, {1, "ab", "C"},
        {1, QString(250, u'g'), QString(249, u'n') + '1'}, {1, QString(250, u'g'), QString(249, u'n') + '2'},
        {1, QString(250, u'語'), QString(250, u'語')},
    };
    for (const auto &key : keys) {
        EXPECT_NO_THROW(insert(key.site, key.group, key.name)) << key.name;
        EXPECT_THROW(insert(key.site, key.group, key.name), platform::DatabaseError) << key.name;
    }
}

TEST_F(Projects, HideTheirPasswords)
{
    SetProjectPassword(12, "öpen sesame");
    EXPECT_EQ(ProjectPassword(12), "öpen sesame");
    const QByteArray stored = platform::Registry::value(zqBase::RegProjectsKey() + "\\12\\Core", "Password1").toByteArray();
    EXPECT_FALSE(stored.isEmpty() || stored.contains("sesame") || stored.contains(QByteArray("sesame").toHex()));
    SetProjectPassword(12, {});
    EXPECT_EQ(ProjectPassword(12), "");
    EXPECT_EQ(ProjectPassword(13), "");
}
