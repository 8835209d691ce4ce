/*
 * Checks the steps that turn a project's details into what an engine receives: filling templates,
 * relating page addresses to the site, reading a live page, questioning the details and choosing a
 * value for a form's field. Most cases stand in tables of input and expected result, and a failure
 * names its row. Tests that need a stored project build a SubmittedShop, and those that read pages
 * serve them from a local WebServer.
 */
#include "Announcer/FormFilling.h"
#include "Announcer/Directories.h"
#include "Announcer/Validation.h"
#include "SubmittedShop.h"
#include "print.h"

using namespace Announcetask;

TEST(Templates, TakeTheirValues)
{
    TValues values;
    values.Set("Url", "https://a.test/tea_1/");
    values.Set("Root", "https://a.test:81");
    // The value itself holds a quoted name. The third case shows that it goes in as text and isn't
    // replaced by the address.
    values.Set("Title", "Чай & \"Url\"");
    values.Set("KeyWords", "a, green tea ,c");
    // In the first case the marks after the name take off the scheme and the last slash, and the
    // underscore becomes %5F. [5] keeps five characters, "Чай &", while an unclosed bracket stays
    // as text. {2} counts from 1 and trims the blanks; {4} is past the end and gives nothing. An
    // address that opens the template stays as it is, but is encoded further on. "other" is no
    // name, so its second quote can open "KeyWords".
    const struct { const char *text, *expected; } cases[] = {
        {R"(u="url"$\&x)", "u=a.test%2Ftea%5F1&x"},
        {R"("Title"[5]!)", "%D0%A7%D0%B0%D0%B9%20%26!"},
        {R"("Title"[x)", "%D0%A7%D0%B0%D0%B9%20%26%20%22Url%22[x"},
        {R"("KeyWords"{2}|"KeyWords"{4}|)", "green%20tea||"},
        {R"("Root"/k?r="Root")", "https://a.test:81/k?r=https%3A%2F%2Fa.test%3A81"},
        {R"("other"KeyWords"{1})", "\"othera"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(InsertKeyWords(c.text, values), c.expected) << c.text;
    // "#1" stands for something found in a form's page. None was set here, and the template is
    // refused rather than sent with a gap.
    EXPECT_THROW(InsertKeyWords(R"(k="#1")", values), Exception);
}

TEST(PageAddresses, BelongToTheSite)
{
    EXPECT_EQ(HomePageUrl("https://a.test//"), "https://a.test/");
    // A missing scheme becomes http, and the file name is dropped, so that the folder is the home
    // page.
    EXPECT_EQ(HomePageUrl("a.test/shop/index.html"), "http://a.test/shop/");
    const struct { const char *url, *expected; } cases[] = {
        {"https://A.test/x?y", "https://a.test/x?y"}, {"a.test", "http://a.test/"}, {"http://www.a.test/x", "http://www.a.test/x"},
        {"http://a.test.evil.test/", ""}, {"http://b.test/a.test/", ""}};
    for (const auto &c : cases) {
        const auto path = RemoveBase(c.url, "http://a.test/");
        EXPECT_EQ(path ? BuildFullUrl("http://a.test/", *path) : "", c.expected) << c.url;
    }
    EXPECT_EQ(BuildFullUrl("http://www.a.test/", *RemoveBase("https://a.test/x", "http://www.a.test/")), "https://a.test/x");
    // An escaped and a plain tilde are the same character. Without a match value_or would give
    // "/", and the check would fail.
    EXPECT_EQ(RemoveBase("http://a.test/%7Eann/x", "http://a.test/~ann/").value_or(TPagePath{}).Url, "/x");
    // A page that differs in nothing from its site has Form 0, so it follows the site to the new
    // scheme.
    EXPECT_EQ(BuildFullUrl("https://a.test/", *RemoveBase("http://a.test/x", "http://a.test/")), "https://a.test/x") << "the site has moved";
}

TEST(Pages, KeepTheirDetailsWhenTheSiteMoves)
{
    SubmittedShop shop;
    shop.fillIn({}, 3);
    auto data = shop.data();
    QList<TPage> pages = data.Pages();
    pages[1].Details.Title = "Typed";
    data.WritePageDetails(pages);
    const auto moved = [](const TPage &page) { return Pagelists::ListedPage{"https://www." + page.Address.mid(7)}; };
    EXPECT_EQ(data.ImportPageList({moved(pages[1]), {"http://" + moved(pages[1]).value.mid(8)}, moved(pages[2])}), QStringList());
    ASSERT_EQ(data.Pages().size(), 2);
    EXPECT_EQ(data.Pages()[0].Address, moved(pages[1]).value);
    EXPECT_EQ(data.Pages()[0].Details.Title, "Typed");

    data.ImportPageList({{"https://www." + data.HomeUrl.mid(7)}});
    pages = data.Pages();
    pages[0].Details.Title = "Home";
    data.WritePageDetails(pages);
    const Announcer::TFormFiller fill(data, "https://dir.test/", nullptr);
    EXPECT_EQ(fill({"https://dir.test/", "title", "", "text", ""}), "Home");
    EXPECT_EQ(fill({"https://dir.test/", "url", "", "text", ""}), pages[0].Address) << "and not where it was before";
}

TEST(Details, AreThoseOfThePageItself)
{
    WebServer site;
    // "Tee" is expected below, so this also shows that the reader doesn't ask for English.
    site.serve("/", [](const WebRequest &request) {
        return request.value("Accept-Language").startsWith("en") ? WebAnswer{.status = 302, .lines = {"Location: /en/"}} : WebAnswer{.body = "<title>Tee"};
    });
    site.set("/en/", {.body = "<title>Tea"});
    site.set("/shop", {.status = 302, .lines = {"Location: /consent?next=%2Fshop"}});
    site.set("/consent", {.body = "<title>Before you continue"});
    EXPECT_EQ(PopulateUrlTags({}, false, site.url("/"), {}).Title, "Tee");
    // The redirect ends at a page of another kind, whose title mustn't be taken for the shop's.
    EXPECT_THROW(PopulateUrlTags({}, false, site.url("/shop"), {}), Exception);
    site.set("/old", {.body = "<title>Moved</title><meta http-equiv=refresh content='0; url=/en/'>"});
    EXPECT_EQ(PopulateUrlTags({}, false, site.url("/old"), {}).Title, "Tea");
}

TEST(Details, AreQuestioned)
{
    // Joins the names in the order of the findings, so the order and repeated fields are checked
    // too.
    const auto fields = [](const Announcer::TFindings &findings) {
        QStringList names;
        std::ranges::transform(findings, std::back_inserter(names), &Announcer::TFinding::Field);
        return names.join(u' ');
    };
    EXPECT_EQ(fields(Announcer::ValidateGeneralInfo({}, {"Phone"})), "Phone");
    // All the names are required, yet Country, ZIP, State and the page's own details bring no
    // finding here.
    EXPECT_EQ(fields(Announcer::ValidateGeneralInfo({}, KeyWords)), "Category Subcategory Email Contact Organization Phone City");
    QHash<QString, QString> info{{"Email", "ann"}, {"Contact", "Ann"}, {"Category", "a"}, {"Subcategory", "a"}, {"Organization", "a"}, {"Phone", "1"}, {"City", "a"}};
    // Nothing is required this time: a filled field is questioned for what it holds, an address
    // without "@" and a name of one word.
    EXPECT_EQ(fields(Announcer::ValidateGeneralInfo(info, {})), "Email Contact");
    info["Contact"] = "王小明"; // without a blank
    EXPECT_EQ(fields(Announcer::ValidateGeneralInfo(info, {})), "Email");
    // These are just within the limits: 20 times "a ", 150 characters, three keywords. One more of
    // each in the next check is too much, and that description gets two findings.
    EXPECT_EQ(fields(Announcer::ValidatePageDetailFields({QString("a ").repeated(20), QString(150, u'a'), "a b c"}, KeyWords)), "");
    EXPECT_EQ(fields(Announcer::ValidatePageDetailFields({QString("a ").repeated(21), QString(151, u'!'), "a b c d"}, KeyWords)), "Title Description Description KeyWords");
    EXPECT_EQ(fields(Announcer::ValidatePageDetailFields({.AutoPopulate = true}, KeyWords)), "");
}

TEST(Forms, GetOnlyWhatIsTheirs)
{
    SubmittedShop shop;
    shop.fillIn({});
    // The first value is in single quotes, so the "&" inside it belongs to the text, and the one
    // after it starts the next field.
    const TSubData engine{.RegSkript = R"(about='"Contact" of "Organization" & "SiteURL"'&lang=en)", .RegRules = "1,0"};
    const Announcer::TFormFiller fill(shop.data(), "https://www.dir.test/add", &engine);
    const struct { zqie::BrowserView::FormField field; QString expected; } cases[] = {
        {{"https://dir.test/2", "your_Email", "", "text", ""}, "ann@tea.test"},
        {{"https://dir.test/2", "subcategory", "", "select", ""}, "Drinks"},
        {{"https://dir.test/2", "contact_email", "", "email", ""}, "ann@tea.test"},
        {{"https://dir.test/2", "facebook_url", "", "url", ""}, "none"},
        {{"https://dir.test/2", "RECPR_URL", "", "url", ""}, "none"}, // the page with a link back
        {{"https://dir.test/2", "user_url", "", "text", ""}, shop.site.url("/")},
        {{"https://dir.test/2", "URL", "", "text", "http://"}, shop.site.url("/")},
        {{"https://dir.test/2", "ABOUT", "", "textarea", ""}, "Ann Lee of Tea & Co & " + shop.site.url("/")},
        {{"https://dir.test/2", "lang", "", "text", ""}, "en"},
        {{"https://dir.test/2", "zip", "", "text", ""}, "none"},
        {{"https://dir.test/2", "email", "", "text", "typed"}, "none"},
        {{"https://dir.test/2", "email_password", "", "password", ""}, "none"},
        {{"https://dir.test.evil.test/", "email", "", "text", ""}, "none"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(fill(c.field).value_or("none"), c.expected) << c.field.name.toStdString();
    // The same field was filled above, so it is this engine's rules that keep it empty here.
    const TSubData unwilling{.RegRules = "0,0"};
    EXPECT_FALSE(Announcer::TFormFiller(shop.data(), "https://dir.test/", &unwilling)(cases[2].field));
}
