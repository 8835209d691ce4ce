// A small site with every kind of problem, and what an audit has to find there, worked out by hand.
//
//     SampleSite sample;
//     Audit audit(sample.url());          // see Audit.h
//     audit.scan();
//     EXPECT_EQ(sample.verdictsOf(audit->Storage()), SampleSite::verdicts());
#pragma once
#include "WebServer.h"
#include "platform/network/Urls.h"
#include "radovoz/RadovozStorage.h"
#include "radovoz/scan/AuditCounts.h"
#include <atomic>

// Two servers run side by side: "server" is the site to audit and "external" is where its outgoing
// links lead. The constructor sets the answers, while verdicts() and counts() hold the expected
// results as literals, so a changed page needs changes in both and in the rows of ReportsTest. A
// test may replace an answer afterwards with server.set().
class SampleSite
{
public:
    // The defaults describe a page without problems, so a page that overrides one field has just
    // that one problem. Body comes first, which lets {links(...)} set it alone.
    struct Page
    {
        QByteArray body{};
        QByteArray title = "A good title", description = "A good description", keywords = "good, words";
        int daysOld = 30;    // neither new nor old
        int padding = 6000;  // not small
    };
    static WebAnswer html(const Page &page)
    {
        const auto meta = [](const QByteArray &name, const QByteArray &text) {
            // An empty text leaves the whole tag out, as on a page that lacks it. The title
            // element is always written and is merely empty.
            return text.isEmpty() ? QByteArray() : QByteArray("<meta name=" + name + " content=\"" + text + "\">");
        };
        // The date is counted back from now, so the age of a page doesn't depend on when the test
        // runs. Padding goes into an HTML comment, where it adds size but no text or links.
        return {.lines = {"Content-Type: text/html; charset=utf-8",
                          "Last-Modified: " + platform::httpDate(QDateTime::currentDateTimeUtc().addDays(-page.daysOld))},
                .body = "<!doctype html><html><head><title>" + page.title + "</title>" + meta("description", page.description)
                    + meta("keywords", page.keywords) + "</head><body>" + page.body + "<!--" + QByteArray(page.padding, '.') + "--></body></html>"};
    }
    static WebAnswer file(const QByteArray &type, int size) { return {.lines = {"Content-Type: " + type}, .body = QByteArray(size, ' ')}; }
    static WebAnswer redirect(int status, const QByteArray &to) { return {.status = status, .lines = {"Location: " + to}}; }
    static QByteArray links(const QByteArrayList &addresses)
    {
        QByteArray text;
        for (const QByteArray &address : addresses)
            text += "<p><a href=\"" + address + "\">" + address + "</a>";
        return text;
    }

    SampleSite()
    {
        // Both servers are members and exist before this body runs, so the port of the other one
        // is already known.
        const QByteArray other = externalUrl("").toUtf8();
        const auto page = [this](const QByteArray &path, const Page &page) { server.set(path, html(page)); };
        // Some addresses here must not become objects of the audit and have no entry in
        // verdicts(): the preconnect hint, "#top" and the link to the ad server. "café menu.html"
        // is written unencoded and is expected under its percent-encoded address.
        page("/", {"<link rel=stylesheet href=style.css><link rel=preconnect href='" + other + "/hint'>"
                   + links({"good.html", "broken.html", "outside.html", "anchors.html", "images.html", "about", "long.html", "small.html", "new.html",
                            "old.html", "slow.html", "deep/1.html", "redirects.html", "login.html", "café menu.html", "#top",
                            "http://ad.doubleclick.net/click"})});
        // The image is found only by reading the style sheet, and its address is relative to the
        // sheet.
        server.set("/style.css", {.lines = {"Content-Type: text/css"}, .body = "body { background: url(ground.png) }"});
        server.set("/ground.png", file("image/png", 300));
        page("/good.html", {"<h1 id=here>Here</h1><video src=film.mp4></video><audio src=song.mp3></audio>" + links({"/", "mailto:me@a.test"})});
        server.set("/film.mp4", file("video/mp4", 500));
        server.set("/song.mp3", file("audio/mpeg", 500));
        // gone.html and gone.png are given no answer anywhere, which is what makes them missing.
        page("/broken.html", {links({"gone.html", "error.html", "secret/"}) + "<img src=gone.png alt=Gone width=1 height=1>"});
        server.set("/error.html", {.status = 500});
        server.set("/secret/", {.status = 403});
        page("/outside.html", {links({other + "/fine.html", other + "/gone.html", other + "/silent", "mailto:nobody"})});
        // "moved#here" counts as good because the redirect leads to /good.html, which has that id.
        // "#page=2" isn't looked up as an id in the PDF. The two links to "#nowhere" are the
        // broken ones, one internal and one external.
        page("/anchors.html", {links({"good.html#here", "good.html#nowhere", "moved#here", "manual.pdf#page=2", other + "/fine.html#nowhere"})});
        server.set("/manual.pdf", file("application/pdf", 500));
        // a.png lacks ALT, b.png lacks a height and c.png lacks both, so the page has two images
        // for each kind of problem. The second use of a.png is complete and must not hide the
        // fault in the first.
        page("/images.html", {"<img src=a.png width=1 height=1><img src=b.png alt=B width=1><img src=c.png>"
                              "<img src=a.png srcset='d.png 2x' alt=A width=1 height=1>"});
        for (const QByteArray name : {"/a.png", "/b.png", "/c.png", "/d.png"})
            server.set(name, file("image/png", 200));
        page("/about", {.title = "", .description = "", .keywords = ""});
        // With its entities decoded, the title has 71 characters: 31 up to the last space and 40
        // letters. It begins with "=" and contains a script tag so that the reports can be checked
        // for escaping.
        page("/long.html", {.title = "=1+1 &lt;script&gt;alert(1)&lt;/script&gt; " + QByteArray(40, 't'), .description = QByteArray(161, 'd'),
                            .keywords = QByteArray("word, ").repeated(76)});
        // Without padding only a few hundred bytes remain. The link makes this the second page
        // that leads to /gone.html.
        page("/small.html", {.body = links({"gone.html"}), .padding = 0});
        // The reports call pages new up to 1 week and old after 3 months; 1 and 400 days lie
        // clearly on either side.
        page("/new.html", {.daysOld = 1});
        page("/old.html", {.daysOld = 400});
        page("/slow.html", {"<img src=huge.jpg alt=Huge width=1 height=1>"});
        // 3 << 20 is 3,145,728 bytes, or 3072 Kb, above the limit of 2048 Kb. The flag for
        // slowness goes to the page that loads the image, not to the image.
        server.set("/huge.jpg", file("image/jpeg", 3 << 20));
        // The front page links to the first of the chain, so page i is i clicks away. Only the
        // sixth exceeds the limit of 5 links.
        for (int i = 1; i <= 6; ++i)
            page("/deep/" + QByteArray::number(i) + ".html", {i < 6 ? links({QByteArray::number(i + 1) + ".html"}) : QByteArray()});
        page("/redirects.html", {links({"moved", "moved-for-good", "away", "loop-a", "refresh.html"})});
        server.set("/moved", redirect(301, "/good.html"));
        server.set("/moved-for-good", redirect(308, "/good.html"));
        server.set("/away", redirect(307, "/good.html"));
        // The two lead to each other and never reach a page, so they are expected as broken and
        // not as redirects.
        server.set("/loop-a", redirect(302, "/loop-b"));
        server.set("/loop-b", redirect(302, "/loop-a"));
        page("/refresh.html", {"<meta http-equiv=refresh content='0; url=good.html'>"});
        page("/caf%C3%A9%20menu.html", {});

        // The members' page opens only to "user=ann&password=s3cret".
        page("/login.html", {"<form action=enter method=post><input name=user><input type=password name=password><input type=submit></form>"});
        // Any other body gets 403. An audit that doesn't log in never sees the links in this
        // answer, so they are missing from verdicts().
        server.serve("/enter", [](const WebRequest &request) {
            return request.body == "user=ann&password=s3cret" ? html({links({"members.html", "user/logout"})}) : WebAnswer{.status = 403};
        });
        page("/members.html", {});

        // Pages of the other server are checked but not read for links or judged: neither the link
        // nor the empty title shows up in verdicts().
        external.set("/fine.html", html({.body = links({"never-followed.html"}), .title = ""}));
        // The flag is read at each request, so a test can switch it after the site has been set
        // up.
        external.serve("/silent", [this](const WebRequest &) { return WebAnswer{.status = 503, .delay = std::chrono::minutes(silent ? 10 : 0)}; });
    }

    QString url(const QString &path = QStringLiteral("/")) const { return server.url(path); }
    QString externalUrl(const QString &path) const { return QStringLiteral("http://localhost:%1").arg(external.port()) + path; }

    // Each address, with "ext:" for the other server, and its flags.
    using Verdicts = QMap<QString, quint64>;
    Verdicts verdictsOf(const radovoz::IRadovozStorage &storage) const
    {
        Verdicts found;
        // The addresses are removed without their final slash, so "/about" keeps its slash and an
        // external page becomes "ext:/fine.html". This makes the keys independent of the ports.
        storage.ForEachPage([&](const radovoz::TPage &page) { found[QString(page.URL).remove(url("")).replace(externalUrl(""), "ext:")] = page.QP; });
        return found;
    }

    // With the default options, but all checks on.
    static Verdicts verdicts()
    {
        using namespace radovoz;
        // HTML addresses count as pages even when they are broken, such as /gone.html; images,
        // redirects, anchors and /secret/ have only the internal flag.
        constexpr quint64 page = qpSitePage, file = qpInternal;
        return {
            {"/", page},
            {"/style.css", file}, {"/ground.png", file},
            {"/good.html", page}, {"/film.mp4", file}, {"/song.mp3", file}, {"mailto:me@a.test", 0},
            {"/broken.html", page | qpHoldsBroken | qpHoldsBrokenInternal},
            {"/gone.html", page | qpBroken}, {"/error.html", page | qpBroken}, {"/secret/", file | qpBroken}, {"/gone.png", file | qpBroken},
            {"/outside.html", page | qpHoldsBroken | qpHoldsBrokenExternal},
            {"ext:/fine.html", qpWebPage}, {"ext:/gone.html", qpWebPage | qpBroken}, {"ext:/silent", qpBroken}, {"mailto:nobody", qpBroken},
            {"/anchors.html", page | qpHoldsBroken | qpHoldsBrokenAnchor},
            {"/good.html#here", file | qpAnchor}, {"/good.html#nowhere", file | qpAnchor | qpBrokenAnchor},
            {"/moved#here", file | qpAnchor}, {"/manual.pdf", file}, {"/manual.pdf#page=2", file | qpAnchor},
            {"ext:/fine.html#nowhere", qpAnchor | qpBrokenAnchor},
            {"/images.html", page | qpHoldsBadImage | qpHoldsNoAlt | qpHoldsNoSizes},
            {"/a.png", file}, {"/b.png", file}, {"/c.png", file}, {"/d.png", file},
            {"/about", page | qpNoTitle | qpNoDescription | qpNoKeywords},
            {"/long.html", page | qpLongTitle | qpLongDescription | qpLongKeywords},
            {"/small.html", page | qpSmall | qpHoldsBroken | qpHoldsBrokenInternal},
            {"/new.html", page | qpNew},
            {"/old.html", page | qpOld},
            {"/slow.html", page | qpSlow}, {"/huge.jpg", file},
            {"/deep/1.html", page}, {"/deep/2.html", page}, {"/deep/3.html", page}, {"/deep/4.html", page}, {"/deep/5.html", page},
            {"/deep/6.html", page | qpDeep},
            {"/redirects.html", page | qpHoldsBroken | qpHoldsBrokenInternal},
            {"/moved", file | qpRedirect}, {"/moved-for-good", file | qpRedirect}, {"/away", file | qpRedirect},
            {"/loop-a", file | qpBroken | qpHoldsBroken | qpHoldsBrokenInternal}, {"/loop-b", file | qpBroken | qpHoldsBroken | qpHoldsBrokenInternal},
            {"/refresh.html", page | qpRedirect},
            {"/login.html", page | qpForm},
            {"/caf%C3%A9%20menu.html", page},
        };
    }

    // These totals follow from verdicts(): 51 entries, of which 45 are internal and 6 external.
    // The 11 errors are 9 broken links and 2 broken anchors. The 4 redirects are one temporary
    // (307), two permanent (301 and 308) and one by a refresh tag.
    static radovoz::TAuditCounts counts()
    {
        return {.objects = 51, .checked = 51, .pages = 24, .errors = 11, .internalChecked = 45, .externalChecked = 6,
                .html = {24, 2}, .images = {7, 0}, .audio = {1, 0}, .video = {1, 0}, .other = {12, 4},
                .brokenLinks = 9, .brokenInternal = 6, .brokenExternal = 3, .brokenAnchors = 2, .brokenInternalAnchors = 1, .brokenExternalAnchors = 1,
                .slow = 1, .small = 1, .deep = 1, .old = 1,
                .missingTitles = 1, .longTitles = 1, .missingDescriptions = 1, .longDescriptions = 1, .missingKeywords = 1, .longKeywords = 1,
                .missingAlt = 1, .missingSizes = 1, .missingImageAttributes = 1,
                .redirects = 4, .redirectsByKind = {1, 2, 1}};
    }

    // Atomic because a request may be answered while the test changes it. It stands ahead of the
    // servers, so it is still alive while they are destroyed.
    std::atomic<bool> silent = false; // "ext:/silent" never answers, in place of 503
    WebServer server, external;
};
