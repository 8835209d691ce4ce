// What is found in bodies of pages, style sheets and scripts.
#include "Crawlopsintf/uContentBehaviors.h"
#include "Crawlopsintf/uScannerInterface.h"
#include "print.h"
#include <ctime>
#include <gmock/gmock.h>

using namespace Crawlopsintf;

static TPageContent parse(const QByteArray &body, const TParseSettings &settings = {}, const TPage &page = {.ContMimeType = 1, .ContSubType = 4})
{
    TPageContent content;
    ParseContent(page, body, settings, content);
    return content;
}

static QString linksText(const TLinks &links)
{
    QStringList all;
    for (const TLinkStructure &link : links)
        all += QString::fromLatin1(link.Src) + u' ' + link.URL;
    return all.join(u'|');
}

TEST(Content, LinksOfPages)
{
    const struct
    {
        const char *body, *expected;
    } cases[] = {
        {"<a href=''>x</a><a HREF='a.html?x=1&amp;y=2' href=b.html>y</a>", "A.HREF a.html?x=1&y=2"},
        {"<IMG SRC=a.png LongDesc='a b.txt'>", "IMG.SRC a.png|IMG.LONGDESC a b.txt"},
        {"<link rel=stylesheet href=a.css><link rel='alternate stylesheet' href=b.css><link rel=alternate href=c>",
            "LINK.STYLESHEET a.css|LINK.HREF b.css|LINK.ALTERNATE c"},
        {"<link rel='preload stylesheet' as=style href=a><link rel='ModulePreload' href=b><link rel=preload as=font href=c><script nomodule src=d></script><script type=module src=e></script>",
            "LINK.STYLESHEET a|LINK.PRELOAD b|LINK.PRELOAD c|SCRIPT.NOMODULE d|SCRIPT.SRC e"},
        {"<object codebase=/a/ data=m.swf usemap='#m'></object>", "OBJECT.DATA /a/m.swf|OBJECT.USEMAP #m"},
        {"<param valuetype=ref value=a><param value=b>", "PARAM.VALUE a"},
        {"<meta http-equiv=Refresh content=\"5; URL='next.html'\">", "META.REFRESH next.html"},
        {"<meta http-equiv=refresh content='0;/a'><meta http-equiv=refresh content='0; url = /b?url=c'><meta http-equiv=refresh content=300>",
            "META.REFRESH /a|META.REFRESH /b?url=c"},
        {"<style>@import url(a.css); @import 'b.css'; p { background: URL( \"c d.png\" ) } q { background: url(data:image/png;base64,xx) }</style>",
            "STYLE.IMPORT a.css|STYLE.IMPORT b.css|STYLE.URL c d.png"},
        {"<script>document.write('<a href=x.html>')</script><a href=y.html>", "A.HREF y.html"},
        {"<a href='javascript:go()'>x</a><a href=y.html>y<a href=\"cut off", "A.HREF y.html"},
        {"<img src='data:image/png;base64,AAAA'>", ""},
        {"<picture><source srcset='a.webp, b,c.webp 2x,d.webp 640w'><img src=e.png srcset='data:image/png;base64,AA 1x, f.png'></picture>",
            "SOURCE.SRCSET a.webp|SOURCE.SRCSET b,c.webp|SOURCE.SRCSET d.webp|IMG.SRC e.png|IMG.SRCSET f.png"},
        {"<picture><source data-srcset='a.webp 1x'><img src='data:image/gif;base64,AA' data-src='b c.png' data-srcset='d.png 2x'></picture><img data-src='e_{width}x.png'>",
            "SOURCE.SRCSET a.webp|IMG.SRCSET b c.png|IMG.SRCSET d.png"},
        {"<link rel=preload as=image imagesrcset='a.png 2x'><img data-lazy-src=b.png data-lazy-srcset='c.png 2x'><p data-bg=d.png><p data-bg=\"url('e.png')\"><p data-bg=rgba(0,0,0,.5)>",
            "IMG.SRCSET a.png|IMG.SRCSET b.png|IMG.SRCSET c.png|STYLE.URL d.png|STYLE.URL e.png"},
        {R"(<img data-original='/a.jpg?x=1&amp;y=2' data-title=IMG_1.jpg data-zoom='/a_{width}x.png'><ul><li data-src=//b.test/b.png></ul>)"
         R"(<section data-settings="{&quot;slides&quot;:[{&quot;id&quot;:1,&quot;url&quot;:&quot;https:\/\/a.test\/c.webp&quot;}]}">)",
            "IMG.SRCSET /a.jpg?x=1&y=2|IMG.SRCSET //b.test/b.png|IMG.SRCSET https://a.test/c.webp"},
        {"<p data-setbg='img/a.jpg' data-title=IMG_1.jpg><p data-bg-image=\"url('b.jpg')\"><p data-public-id=teas/c.jpg><p data-page='{\"photo\":\"teas/d.jpg\"}'>", "IMG.SRCSET img/a.jpg|STYLE.URL b.jpg"},
        {"<video src=a.mp4 poster=b.jpg><source src=c.webm><track src=d.vtt></video><audio src=e.mp3></audio>",
            "VIDEO.SRC a.mp4|VIDEO.POSTER b.jpg|SOURCE.SRC c.webm|TRACK.SRC d.vtt|AUDIO.SRC e.mp3"},
        {"<link rel=preconnect href=//a.test><link rel='DNS-prefetch' href=//b.test><link rel=prefetch href=c>", "LINK.HREF c"},
        {"<link rel=pingback href=/xmlrpc.php><link rel=EditURI href=/xmlrpc.php?rsd><link rel='https://api.w.org/' href=/wp-json/><a href='/cdn-cgi/l/email-protection#5a3b'>[email&#160;protected]</a><a href=d>d</a>", "A.HREF d"},
        {"<link rel=shortlink href='/?p=5'><link rel=alternate type=application/json href=/wp-json/5><link rel=alternate type=text/xml+oembed href=/b>"
         "<link rel=alternate type=application/rss+xml href=/feed/><link rel=manifest type=application/json href=/m.json>",
            "LINK.ALTERNATE /feed/|LINK.HREF /m.json"},
        {"<style>/* @import 'a.css'; */ p { background: url(//b/*.png) /* url(c.png) */ } /**/ q { background: url(d.png) } /* url(e.png)</style>",
            "STYLE.URL //b/*.png|STYLE.URL d.png"},
        {"<style>p { content: '/*\\'url(a)' } q { background: url(b) } p { content: \"cut\nq { background: url(c) }</style>", "STYLE.URL b|STYLE.URL c"},
        {"<style>p { background: url('') } q { background: url(\"\") } a { background: url('b') } b { content: 'x' }</style>", "STYLE.URL b"},
        {"<style>@font-face { src: url(a.eot); src: url('a.woff2') format('woff2') } p { filter: url('#grey'); behavior: url(#default#VML); background: url(b) }</style>",
            "STYLE.FONT a.eot|STYLE.FONT a.woff2|STYLE.URL b"},
        {"<style>p{background:url(a\\ b\\(1\\).png)}q{background:url(c\\d.png)}b{background:url('\\/e\\/f.png')}</style>", "STYLE.URL a b(1).png|STYLE.URL c\\d.png|STYLE.URL /e/f.png"},
        {"<style>p{background:url(data:image/svg+xml;utf8,<svg xmlns='http://a.test'/>)}q{background:url('b')}i{background:url(c')}b{background:url('d')}</style>",
            "STYLE.URL b|STYLE.URL c|STYLE.URL d"},
        {R"(<style>.before\:content-\[\'\'\]:before{content:""}.bg-\[url\(\'a\'\)\]{background:url(a)}p{background:url(b)}</style>)", "STYLE.URL a|STYLE.URL b"},
        {"<style>p { background: image-set('a' 1x, \"b\" type('image/png') 2x, url('c') 3x, 'd' 4x) } q { content: 'x' }</style>",
            "STYLE.URL a|STYLE.URL b|STYLE.URL c|STYLE.URL d"},
        {"<noscript><p><meta http-equiv=refresh content='0;url=/no.html'><a href=a.html>x</a></noscript>", "A.HREF a.html"},
        {"<noscript><img src='//a.test/matomo.php?idsite=1&amp;rec=1' alt=''><img src='/image?url=b.png&amp;w=640'></noscript><img src='c.php?id=1'>",
            "IMG.SRC /image?url=b.png&w=640|IMG.SRC c.php?id=1"},
        {"<template><a href='{{a}}'></a></template><textarea><a href='{{b}}'></a></textarea><a href=c.html>c</a>", "A.HREF c.html"},
        {"<x-y><template shadowrootmode=open><a href=a.html>shown</a></template></x-y>", "A.HREF a.html"},
        {"<style>p { background: url(a.png) } <style></style><a href=b.html>b</a>", "STYLE.URL a.png|A.HREF b.html"},
        {"<div style='background: url(&quot;a.png&quot;)'><a href=b.html style=\"color: red; background-image: url('c d.png'), url(e.png)\">b</a></div>",
            "STYLE.URL a.png|STYLE.URL c d.png|STYLE.URL e.png|A.HREF b.html"},
        {"<meta property=og:image content=/a.png><meta name=twitter:image content=b.png><meta property=og:title content=c>"
         "<svg><use href='d.svg#cart'/><use xlink:href='#e'/><image href=f.png /></svg>",
            "META.IMAGE /a.png|META.IMAGE b.png|USE.HREF d.svg|IMAGE.HREF f.png"},
        {R"(<script type="application/ld+json">{"@id": "/#logo", "image": ["https:\/\/a.test\/b.jpg?w=9", "/K\u00fcche.png?a=1\u0026b=2"], "caption": "IMG_5.jpg"}</script>)",
            "META.IMAGE https://a.test/b.jpg?w=9|META.IMAGE /K\xfc""che.png?a=1&b=2"},
        {"<frameset><frame src=a.html></frameset><iframe src=b.html></iframe>", "FRAME.SRC a.html|IFRAME.SRC b.html"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(linksText(parse(c.body).Links), QString::fromLatin1(c.expected)) << c.body;
}

TEST(Content, FactsOfPages)
{
    const TPageContent content = parse("<title> </title><svg><g><title>D</title></g></svg><title>A&amp;B<int></title><title>C</title><base target=_blank><base href=/y/><base href=x>"
        "<meta name=Description content=''><noscript><meta name=robots content=none></noscript><meta name=Description content='d e'><meta name=a http-equiv=b content=c>"
        "<a name=top href=z>1</a><p id='p&eacute;'><form><form><input type=hidden><input type=text></form>");
    EXPECT_EQ(content.Title, QStringLiteral("A&B<int>"));
    EXPECT_EQ(content.Base, QStringLiteral("/y/"));
    EXPECT_EQ(content.Meta, (QStringList{"Description=d e", "a=c", "b=c"}));
    EXPECT_EQ(content.Anchors, (QStringList{"top", "pé"}));
    EXPECT_EQ(content.Links.front().HtmlAttr, QStringLiteral("name=top,href=z"));
    EXPECT_TRUE(content.HasForm && content.HasRealInput);
    EXPECT_FALSE(parse("<form><input type=hidden></form><input>").HasRealInput);
}

TEST(Content, CharacterSets)
{
    const struct
    {
        QByteArray body;
        int given, codePage;
        const char *title;
    } cases[] = {
        {"<head><meta charset=\"windows-1251\"></head><title>\xcf\xf0\xe8</title>", 0, 1251, "При"},
        {"<title>\xcf\xf0\xe8</title>", 1251, 1251, "При"},
        {QByteArray("\xff\xfe<\0t\0i\0t\0l\0e\0>\0\x16\x04", 18), 0, 1200, "Ж"},
        {"\xef\xbb\xbf<title>\xd0\x96</title>", 0, 65001, "Ж"},
        {"\xef\xbb\xbf<title>\xd0\x96</title>", 1251, 65001, "Ж"},
        {"<meta charset=utf-8><title>Caf\xe9</title>", 28591, 28591, "Café"},
        {"<title>\x1b$B%F%9%H\x1b(B</title>", 50220, 50220, "テスト"},
        {"x", 65001, 65001, ""},
        {"", 0, 28591, ""},
    };
    for (const auto &c : cases) {
        TPageContent content{.CodePage = quint16(c.given)};
        ParseContent({.ContMimeType = 1, .ContSubType = 4}, c.body, {}, content);
        EXPECT_EQ(content.Title, QString::fromUtf8(c.title)) << c.body.constData();
        EXPECT_EQ(content.CodePage, c.codePage) << c.body.constData();
    }
}

TEST(Content, ScriptsAreSearchedOnDemandOnly)
{
    const QByteArray page = "<body onload=\"open('a.php')\"><script>x = 'b.php?c=1'</script><a href='javascript:go(\"d.php\")'>x</a>";
    EXPECT_EQ(linksText(parse(page).Links), QString());
    const TParseSettings settings{.scanScripts = true, .scriptPatterns = {QRegularExpression("[^'\"]*\\.php[^'\"]*")}};
    EXPECT_EQ(linksText(parse(page, settings).Links), QStringLiteral("SCRIPT.REQUEST a.php|SCRIPT.REQUEST b.php?c=1|A.HREF d.php"));
    EXPECT_EQ(linksText(parse("go('e.php')", settings, {.ContMimeType = 4, .ContSubType = 8}).Links), QStringLiteral("SCRIPT.REQUEST e.php"));
}

TEST(Content, OnlyAddressesCountInScripts)
{
    const QByteArray script = R"x(/* See manual.html */ $("#a").html("text"); image = "img/" + name + ".html"; alert("Read page.html first");
        a = "<a href=\"/a.html\">"; b = {"url":"http:\/\/site.test\/b.html"}; open("../c.html", "Über.html?x=1"); get("d.html?id=" + id);
        go("?print=d.html", "_next/e.html");)x";
    const TParseSettings settings{.scanScripts = true, .scriptPatterns = {QRegularExpression("[^'\"]*\\.html[^'\"]*")}};
    EXPECT_EQ(linksText(parse(script, settings, {.ContMimeType = 4, .ContSubType = 8}).Links),
              QStringLiteral("SCRIPT.REQUEST /a.html|SCRIPT.REQUEST http://site.test/b.html|SCRIPT.REQUEST ../c.html|SCRIPT.REQUEST Über.html?x=1"
                             "|SCRIPT.REQUEST ?print=d.html|SCRIPT.REQUEST _next/e.html"));
}

TEST(Content, OnlyLinksToPages)
{
    const QByteArray page = "<a href=a><a href=b rel=prettyPhoto><img src=c><link href=d><iframe src=e></iframe><link rel=alternate hreflang=de href=f>";
    EXPECT_EQ(linksText(parse(page, {.onlyPageLinks = true}).Links), QStringLiteral("A.HREF a|IFRAME.SRC e|LINK.ALTERNATE f"));
}

TEST(Content, FlashMovies)
{
    const QByteArray movie("FWS\0go.php?x=1\0\0a.html\x01.gif", 28);
    const TPage page{.ContMimeType = 4, .ContSubType = 7, .ContentTypeS = "application/x-shockwave-flash"};
    EXPECT_EQ(linksText(parse(movie, {.webPagesExt = {".swf"}}, page).Links), QStringLiteral("SCRIPT.REQUEST go.php?x=1|SCRIPT.REQUEST a.html"));
    EXPECT_EQ(linksText(parse(movie, {}, page).Links), QString());
}

TEST(Content, HostilePagesTakeNoTime)
{
    const QByteArray bodies[] = {
        QByteArray("<div>").repeated(20'000) + "<a href=x>",
        QByteArray("<form>").repeated(20'000),
        "<style>" + QByteArray("@import url(").repeated(50'000),
        "<style>" + QByteArray("url").repeated(200'000),
        "<style>" + QByteArray("image-set(\"").repeated(50'000) + '\\',
        "<style>url(\\",
        "<a " + QByteArray("x=y ").repeated(100'000) + ">",
        QByteArray("<title>").repeated(20'000),
        QByteArray("<b>").repeated(100'000) + QByteArray("<title></title>").repeated(100'000),
        QByteArray(100'000, '\0') + "<a href=x>",
        QByteArray("&").repeated(500'000),
    };
    for (const QByteArray &body : bodies) {
        const std::clock_t start = std::clock(); // other programs may be busy
        parse(body);
        EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << body.left(20).constData();
    }
}
