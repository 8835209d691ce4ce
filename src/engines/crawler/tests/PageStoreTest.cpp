/*
 * Runs one set of expectations against two page stores, one in memory and one in a database,
 * through their common interface, so both have to behave alike. Each test gets a new store from
 * the fixture and counts on it being empty. Pages are made by asking for their address, which
 * yields an id; the tests then change them through a callback or through a record. A record reads
 * the store at each call, so one fetched early shows later deletions.
 */
#include "Crawldbstore/uDBStorage.h"
#include "Crawlvstore/uVStorage.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace Crawlopsintf;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Store
{
    const char *name;
    Ref<IPageStorage> (*create)();
};
// Found by argument-dependent lookup, so it has to stay in the namespace of Store; without it a
// failing test would print the parameter as raw bytes.
void PrintTo(const Store &store, std::ostream *stream)
{
    *stream << store.name;
}

class PageStores : public testing::TestWithParam<Store>
{
protected:
    // The parameter is already set when the fixture is constructed, so it can be used in a member
    // initializer.
    const Ref<IPageStorage> store = GetParam().create();
    int addLink(int parent, const QString &url)
    {
        TLink link{.Parent = parent, .URL = url, .OrgURL = url.sliced(url.lastIndexOf('/')), .Source = "A.HREF"};
        store->AddLink(link);
        return link.ID;
    }
    int addPage(const QString &url, const QString &type, int state = csChecked)
    {
        const int id = store->InvokeUrlToScan(url);
        store->ChangePage(id, [&](TPage &page) {
            page.ContentTypeS = type;
            page.CheckState = state;
        });
        return id;
    }
};

} // namespace

static const Store stores[] = {{"Memory", [] { return Crawlvstore::CreateVPageStorage({}); }},
                               {"Database", [] { return Crawldbstore::CreateDBPageStorage("radovoz", 1, {}); }}};
// The names end up in the test names, so they have to be unique and made of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Crawl, PageStores, testing::ValuesIn(stores), [](const auto &store) { return store.param.name; });

TEST_P(PageStores, KeepAPageForEachAddressAndBody)
{
    const int page = store->InvokeUrlToScan("http://a.test/Page?q=1");
    // Scheme and host are compared without case and port 80 is the default for http, so this is
    // the same page; the path keeps its case, which makes "/page" another one.
    EXPECT_EQ(store->InvokeUrlToScan("HTTP://A.test:80/Page?q=1"), page);
    EXPECT_NE(store->InvokeUrlToScan("http://a.test/page?q=1"), page);
    EXPECT_NE(store->InvokeUrlToScan("http://a.test/Page?q=1", "x=2"), page);
    // The page with this body exists since the line before, so nothing is added here and the order
    // in which the two operands are evaluated doesn't matter.
    EXPECT_EQ(store->InvokeUrlToScan("http://a.test/Page?q=1", "x=2"), store->GetAllPageIDs().last());
    EXPECT_EQ(store->GetPageCount(), 3);
    EXPECT_EQ(store->GetUncheckedPageIDs().size(), 3);
    EXPECT_FALSE(store->Page(page + 1000));
}

TEST_P(PageStores, KeepLinksAndTheirEnds)
{
    const int start = store->InvokeUrlToScan("http://a.test/");
    TLink link{.Parent = start, .URL = "http://a.test/b.html#part", .OrgURL = "b.html#part", .Source = "AREA.HREF",
               .HtmlAttr = "alt=Ümlaut", .CustomAttr = "DONTSAVE=TRUE"};
    const int target = store->AddLink(link);
    // The second link repeats the first pair of pages and the third leads back from the target to
    // the start, so the start has two outgoing links but one child.
    const int second = addLink(start, "http://a.test/b.html#part"), third = addLink(target, "http://a.test/");
    // Only the start counts as checked from here on; the target stays unchecked, which decides
    // what DeleteLinksOfUncheckedPages removes below.
    store->ChangePage(start, [](TPage &page) { page.CheckState = csChecked; });

    const auto stored = store->Link(link.ID);
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->URL, link.URL);
    EXPECT_EQ(stored->OrgURL, link.OrgURL);
    EXPECT_EQ(stored->Source, link.Source);
    EXPECT_EQ(stored->HtmlAttr, link.HtmlAttr);
    EXPECT_EQ(stored->CustomAttr, link.CustomAttr);
    EXPECT_EQ(store->Link(second)->OrgURL, "/b.html#part");

    const auto page = store->GetRecord(start);
    EXPECT_THAT(page->GetOutLinkIDs(), ElementsAre(link.ID, second));
    EXPECT_THAT(page->GetInLinkIDs(), ElementsAre(third));
    EXPECT_THAT(page->GetChildPageIDs(), ElementsAre(target)) << "the pair is stored once";
    EXPECT_THAT(page->GetParentPageIDs(), ElementsAre(target));

    // The third link goes because its parent is the unchecked target. The links of the start lead
    // to that page too but have a checked parent.
    store->DeleteLinksOfUncheckedPages();
    EXPECT_THAT(page->GetInLinkIDs(), IsEmpty());
    EXPECT_FALSE(store->Link(third));
    page->DeleteChildLinks();
    EXPECT_THAT(page->GetOutLinkIDs(), IsEmpty());
    const int anew = addLink(start, "http://a.test/c.html");
    EXPECT_THAT(page->GetOutLinkIDs(), ElementsAre(anew));
}

TEST_P(PageStores, KeepAStartLinkOnce)
{
    TLink first{.URL = "http://a.test/"}, again{.URL = "http://a.test/"};
    // Both calls fill in their link, so the second gets the ID of the first instead of a new one.
    // Without a parent the target page has no parent pages either.
    EXPECT_EQ(store->AddLinkToScan(first), store->AddLinkToScan(again));
    EXPECT_EQ(first.ID, again.ID);
    EXPECT_THAT(store->GetRecord(first.Target)->GetParentPageIDs(), IsEmpty());
}

TEST_P(PageStores, SortPagesByTheirContent)
{
    const struct
    {
        const char *type;
        int mime, sub;
    } cases[] = {{"text/html; charset=utf-8", 1, 4}, {"TEXT/CSS", 1, 5}, {"text/javascript", 4, 8}, {"application/x-javascript", 4, 8},
                 {"text/xml", 1, 6}, {"application/pdf", 4, 7}, {"image/png", 5, 0}, {"", 0, 0}, {"chemical/x-pdb", 0, 0}};
    const int id = store->InvokeUrlToScan("http://a.test/");
    // One page goes through all cases, so each type has to replace both numbers of the one before:
    // the empty type follows "image/png" and must turn its 5 back into 0.
    for (const auto &c : cases) {
        store->GetRecord(id)->SetProp("ContentTypeS", c.type);
        EXPECT_EQ(store->Page(id)->ContMimeType, c.mime) << c.type;
        EXPECT_EQ(store->Page(id)->ContSubType, c.sub) << c.type;
    }
}

TEST_P(PageStores, GivePropertiesByName)
{
    const int id = store->InvokeUrlToScan("https://user@a.test:444/dir/page.html?x=1");
    const auto page = store->GetRecord(id);
    page->SetProp("Title", "Häuser");
    // Names and values are paired by position. The quotes keep "Description=All houses" together
    // as one item of the comma-separated list.
    page->SetMultiProps({"pp_qp_007", "PP_QP_031", "Meta"}, {1, 1, "\"Description=All houses\",Author=x"});
    page->SetProp("pp_qp_007", QVariant());
    // The number in the name counts from 1, so pp_qp_031 is bit 30. Bit 6, set by pp_qp_007, was
    // cleared again by the invalid value.
    EXPECT_EQ(store->Page(id)->QP, 1u << 30);

    const struct
    {
        const char *name;
        // Names are matched without case here. A cleared flag reads as an invalid value, not 0,
        // while a missing keyword list reads as an empty string.
        QVariant value;
    } cases[] = {{"id", id}, {"TITLE", "Häuser"}, {"pp_qp_031", 1}, {"pp_qp_007", QVariant()}, {"Description", "All houses"},
                 {"Keywords", ""}, {"PHost", "a.test"}, {"PPort", 444}, {"PNScheme", 4}, {"PFullPath", "/dir/page.html?x=1"},
                 {"CheckState", 1}, {"CondPhrase", "Not checked"}, {"LastModified", QVariant()}};
    for (const auto &c : cases)
        EXPECT_EQ(page->GetProp(c.name), c.value) << c.name;
    EXPECT_THROW(page->GetProp("Colour"), Exception);
    // The parts of the address can be read but not set, as they follow from the URL.
    EXPECT_THROW(page->SetProp("PHost", "b.test"), Exception);
    // A record for an unknown id can still be asked and gives an invalid value; only unknown names
    // throw.
    EXPECT_FALSE(store->GetRecord(id + 1000)->GetProp("Title").isValid());
}

TEST_P(PageStores, BeginAnewWithWhatWasNotChecked)
{
    const int checked = addPage("http://a.test/1", "text/html"), begun = addPage("http://a.test/2", "text/html", csChecking);
    addPage("http://a.test/3", "image/png");
    // The page left in csChecking loses its content type and becomes unchecked again; the checked
    // ones keep theirs.
    store->ResetCheckStates();
    EXPECT_EQ(store->Page(checked)->ContentTypeS, "text/html");
    EXPECT_EQ(store->Page(begun)->ContentTypeS, "");
    EXPECT_THAT(store->GetUncheckedPageIDs(), ElementsAre(begun));
    // One HTML page is left, as the reset page has no type and the image doesn't count. A negative
    // limit means no limit, otherwise -1 would be exceeded; 1 is not more than 1.
    EXPECT_FALSE(store->HtmlPageCountExceeds(-1));
    EXPECT_TRUE(store->HtmlPageCountExceeds(0));
    EXPECT_FALSE(store->HtmlPageCountExceeds(1));

    store->ClearPages();
    EXPECT_EQ(store->GetPageCount(), 0);
    // Ids are not handed out from the start again after clearing, so an old id can't come to mean
    // a new page.
    EXPECT_GT(store->InvokeUrlToScan("http://a.test/1"), begun);
}
