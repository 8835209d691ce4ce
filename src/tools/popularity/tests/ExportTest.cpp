/*
 * Checks which lists the plugin offers for export from a project's link scans. A project gets
 * profiles of several kinds and a day of stored results; then the export extension is asked for
 * each type of data, and its groups and lists are compared as lines of text. The stored links
 * include some that must not come out, such as those of an unchecked engine or a filtered site.
 */
#include "LinksWindow.h"
#include "Refcore/LinkStore.h"
#include "core/Extensions.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"

using namespace JXSECmn;
using namespace Refcore;

namespace {

// "Report/Profile: value value …", with a minus before what isn't checked.
QStringList offered(const LinksProject &shop, const QString &type)
{
    using Maker = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
    // Calls the plugin through its exported function, as a host would, so the way from there to
    // the exporter is tested as well.
    const auto extension = platform::exported<Maker>("dezari", "CreateExportExtension")(std::make_shared<TestPlugin>("Dezari"), {});
    const auto request = NewNamedValues();
    request->SetValue("data_type", type);
    request->SetValue("project_id", shop.site->GetId());
    QStringList lines;
    for (auto group = query<core::IExportExtension>(extension)->CreateExporter(request); group; group = group->GetNext()) {
        for (auto list = group->GetFirstChild(); list; list = list->GetNext()) {
            QString line = group->GetCaption() + u'/' + list->GetCaption() + u':';
            const auto data = query<jxFactory::IjxData>(list->GetData());
            // A list without data gives a line that ends at the colon. Only a checked value of
            // false puts a minus before the entry.
            for (auto row = data ? data->Table("data")->FirstRow() : nullptr; row; row = row->NextRow())
                line += (row->GetValue("checked") == QVariant(false) ? " -" : " ") + row->GetValue("value").toString();
            lines += line.replace(shop.url, "~/");
        }
    }
    return lines;
}

TEST(LinksExport, OffersEachProfilesLists)
{
    LinksProject shop;
    // Without profiles there is nothing to offer.
    EXPECT_EQ(offered(shop, "urls"), QStringList());
    const int engine = LinkEngines::Alpha, other = LinkEngines::Beta;
    const QList<int> pages = shop.addPhrases(ptOwnPage, {"/", "/teas"});
    // The project's own host is among its competitors, to show that links to it aren't offered as
    // links to a rival.
    const QList<int> rivals = shop.addPhrases(ptLinkCompetitor, {"rival.test", QUrl(shop.url).host()});
    shop.addProfile(scanMySite, {engine}, {pages[1]}, "Old");
    // A profile without pages still offers all of the project's pages as "urls", but has no list
    // of "projecturls".
    shop.addProfile(scanMySite, {engine}, {}, "Empty");
    shop.addProfile(scanLinkingPages, {engine}, pages, "Teas", {"DBDomainFilter=*.left-out.test"});
    shop.addProfile(scanLinkTexts, {engine}, {pages[0]}, "Teas", {"DBDomainFilter=*.left-out.test"});
    shop.addProfile(scanLinkingSites, {engine}, rivals);
    const TLinkStore today(QDate::currentDate());
    // Two pages of one site, with and without www, become the single a.test under
    // "linkstoproject"; the filtered site and the project's own page are missing there.
    today.StorePages(scanLinkingPages, {engine, pages[0]}, {"http://www.a.test/1", "http://a.test/2", "http://left-out.test/", shop.url + "self"});
    today.StorePages(scanLinkingPages, {engine, pages[1]}, {});
    today.StorePages(scanLinkingPages, {other, pages[0]}, {"http://unchecked.test/"});
    today.StorePages(scanLinkingSites, {engine, rivals[0]}, {"http://b.test/1", shop.url + "rivals"});
    today.StorePages(scanLinkingSites, {engine, rivals[1]}, {"http://c.test/1"});
    // Only a link with text gives a keyword: the image and the unread page count as addresses
    // alone, and "cheap teas" falls to the profile's filter.
    today.StoreLinks({engine, pages[0]}, {{"http://d.test/1", ltText, "fine teas"}, {"http://d.test/2", ltImage},
                                         {"http://d.test/3", ltUnread, "Timed out"}, {"http://left-out.test/", ltText, "cheap teas"}});

    const QString own = QUrl(shop.url).host();
    // The last case differs from the first only in its capitals and gets nothing, so the type must
    // match exactly.
    const struct { const char *type; QStringList expected; } cases[] = {
        {"urls", {"Inbound links/Empty: ~/ ~/teas", "Inbound links/Old: ~/ ~/teas", "Linking pages/Teas: http://a.test/2 ~/self http://www.a.test/1",
                  "Link text analysis/Teas: http://d.test/1 http://d.test/2 http://d.test/3", "Linking sites overview/Teas: http://b.test/1 http://c.test/1 ~/rivals"}},
        {"keywords", {"Link text analysis/Teas: fine teas"}},
        {"projecturls", {"Inbound links/Old: -~/ ~/teas", "Linking pages/Teas: ~/ ~/teas", "Link text analysis/Teas: ~/ -~/teas"}},
        {"competitors", {"Linking pages/Teas: -rival.test -" + own, "Linking sites overview/Teas: rival.test " + own}},
        {"linkstoproject", {"Linking pages/Teas: a.test"}},
        {"linkstocompetitors", {"Linking sites overview/Teas: b.test"}},
        {"URLs", {}}};
    for (const auto &c : cases)
        EXPECT_EQ(offered(shop, c.type), c.expected) << c.type;
}

} // namespace
