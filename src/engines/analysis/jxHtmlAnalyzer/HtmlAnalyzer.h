#pragma once
// What a web page says of itself, and where it links to. Any text is read, on any thread.
#include "JXHtmlLib/JXGetRefs.h"
#include "platform/network/Http.h"

namespace jxHtmlAnalyzer {

struct TPageHead // entities decoded, in one line; empty where the page has none
{
    QString Title{}, Keywords{}, Description{};
};
TPageHead AnalyzeHead(const QString &page);

struct TPageRef
{
    QString Url; // whole; http or https
    JXHtmlLib::TjxWideTypeRefs Type = JXHtmlLib::trString;
    QString Text{};
    bool Nofollow = false;  // its rel has the word nofollow, sponsored or ugc, or the page's robots tag or its server forbids to follow any
    bool IsInbound = false; // to the page's own host, with or without "www."; a subdomain is another site
};

struct TPageAnalysis : TPageHead
{
    QList<TPageRef> Refs{};
    bool IsFilledByScript = false; // in a browser, so it may have others
    int OutboundCount() const;
};
TPageAnalysis Analyze(const QString &page, const QString &pageUrl, const platform::HttpHead &answer = {});

} // namespace jxHtmlAnalyzer
