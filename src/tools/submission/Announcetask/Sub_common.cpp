#include "Announcetask/Sub_common.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/threads/Worker.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqUTF/uHTMLEntities.h"
#include "zqwtool/PageText.h"
#include <QRegularExpression>

namespace Announcetask {

// PageDetailTexts and PageDetailNames are read by the same index and must keep the same order.
// With AutoPopulate nothing counts as lacking, since the live page is to supply it.
bool TPageDetails::Lacks(const QStringList &required) const
{
    bool lacks = false;
    for (size_t i = 0; i < PageDetailTexts.size(); ++i)
        lacks |= (this->*PageDetailTexts[i]).isEmpty() && required.contains(PageDetailNames[qsizetype(i)]);
    return lacks && !AutoPopulate;
}

// An empty tag leaves the stored text as it is, so a page without a description keeps the one that
// the user entered.
void TPageDetails::TakeFilled(const TPageDetails &tags)
{
    for (const auto text : PageDetailTexts) {
        if (!(tags.*text).isEmpty())
            this->*text = tags.*text;
    }
}

TLiveDetails PopulateUrlTags(std::stop_token stop, bool interactive, const QString &url, const platform::Connection &connection)
{
    // As other tools load it: who asks for English gets the translation of some sites, and a start page may only lead to another one.
    zqScanUtils::TFetchedPage page;
    const zqScanUtils::TFetchSettings settings{.Connection = connection, .Time = 2 * connection.timeout, .AskLogin = interactive};
    platform::Worker([&](platform::Worker &) { // the windows live on, and one may ask for a password
        zqScanUtils::FetchPages(QStringList(url), settings, stop, [&](const zqScanUtils::TFetchedPage &read) { return [&page, read] { page = read; }; });
    }).finish(platform::Serve::Messages);
    // Checked first, so that a load cut short by a stop isn't reported as a connection error.
    if (stop.stop_requested())
        throw Abort();
    const QString failure = page.Error.isEmpty() ? zqScanUtils::WhatIsAskedFirst(page) : page.Error;
    if (!failure.isEmpty())
        throw Exception(tr("Connection error while requesting ") + url + ": " + failure);
    JXHtmlLib::TjxWideHTMLParserForLinks parser;
    parser.Parse(page.Html);
    // Entities are decoded first, so that a no-break space written as one is also trimmed and
    // collapsed.
    const auto plain = [](const QString &markup) { return zqUTF::HTMLDecode(markup).simplified(); };
    TLiveDetails tags;
    tags.Shown = qHash(zqwtool::RawText(parser.Root));
    for (const auto title : parser.Root.GetTags(u"title")) {
        // The first title with any text wins; one inside a drawing names only the drawing.
        if (tags.Title.isEmpty() && !title->InDrawing)
            tags.Title = plain(title->GetPCData());
    }
    for (const auto meta : parser.Root.GetTags(u"meta")) {
        const QString name = meta->GetParam(meta->ParamExists(u"name") ? u"name" : u"http-equiv").toString().toLower();
        // Unlike the title, a later tag replaces an earlier one. Tags with empty content are
        // passed over, so they can't erase a text already found.
        if (!meta->GetParam(u"content").isEmpty() && (name == u"description" || name == u"keywords"))
            (name == u"keywords" ? tags.KeyWords : tags.Description) = plain(meta->GetParam(u"content").toString());
    }
    return tags;
}

static QString withoutScheme(const QString &url)
{
    static const QRegularExpression scheme("^[A-Za-z]+://");
    return QString(url).remove(scheme);
}

// Host and folder, without a slash at the end.
static QString baseOf(const QString &siteUrl)
{
    // Cuts a page's file name and closing slashes: "host/shop/index.html" and "host/shop/" both
    // give "host/shop". The pattern also matches nothing at the very end, so indexOf finds a place
    // in "host/shop" too and first gets a valid length.
    static const QRegularExpression end(R"((?i)(/[^/]+\.(s?html?|php|aspx?|jsp))?/*$)");
    const QString base = withoutScheme(siteUrl);
    return base.first(base.indexOf(end));
}

QString BuildFullUrl(const QString &siteUrl, const TPagePath &page)
{
    // The base ends without a slash, so page.Url has to begin with one, as RemoveBase sees to.
    QString base = baseOf(siteUrl);
    if (page.Form & TPagePath::OtherWww) {
        const QStringView bare = platform::withoutWww(base);
        base = bare.size() < base.size() ? bare.toString() : "www." + base;
    }
    // A list from before the site's move to https goes on with it.
    return ((page.Form | HomePagePath(siteUrl).Form) & TPagePath::Secure ? "https://" : "http://") + base + page.Url;
}

TPagePath HomePagePath(const QString &siteUrl)
{
    // The bool is stored as 1 or 0 and read back through TPagePath::Secure, so that flag has to
    // stay the lowest bit.
    return {.Form = siteUrl.startsWith(u"https://", Qt::CaseInsensitive)};
}

std::optional<TPagePath> RemoveBase(const QString &url, const QString &siteUrl)
{
    const bool isTilde = siteUrl.contains(u"/~"); // some links have it as "%7E"
    const QString site = baseOf(siteUrl), address = withoutScheme(isTilde ? platform::withPlainEscapes(url) : url);
    const QStringView base = platform::withoutWww(site), page = platform::withoutWww(address);
    const QString path = page.mid(base.size()).toString();
    // The base has to end at a path or query: for the site "host/shop", "host/shopping" leaves
    // "ping" and is refused, while "host/shop?a=1" becomes "/?a=1".
    if (!page.startsWith(base, Qt::CaseInsensitive) || !(path.isEmpty() || path[0] == u'/' || path[0] == u'?'))
        return {};
    const bool isOther = (base.size() == site.size()) != (page.size() == address.size());
    return TPagePath{path.startsWith(u'/') ? path : u'/' + path, HomePagePath(url).Form | (isOther ? TPagePath::OtherWww : 0)};
}

QString NotPassByRules()
{
    return tr("The pages you're trying to submit do not comply with the submission rules of one or more search engines you selected.\r\n"
              "Either the daily limit of pages has been reached, or the page is already registered and the resubmission time has not yet come.");
}

QString DemoNotSubmittable()
{
    return tr("As this is a demo project, its pages cannot be submitted - the submission process is only emulated. Please add your own site to "
              "Sorvane Projects to perform submission.");
}

QString GeneralFieldsNotFilled()
{
    return tr("Submission cannot be started, because the data for Auto-submission is incomplete. Please open the Submission tool on the first tab, "
              "'Setup', and fill in ALL the required fields in the 'General Information' section.");
}

QString PagesFieldsNotFilled()
{
    return tr("Submission cannot be started, because the data for Auto-submission is incomplete. Please open the Submission tool on the first tab, "
              "'Setup', and fill in ALL the required fields in the 'Page Details' section.");
}

// TSubJob::plan compares the obstacle with this text to choose the kind of message, so whoever
// reports that no engine is chosen must return exactly this.
QString SENotSelected()
{
    return tr("Submission cannot be started because you haven't selected any search engines to submit to. Please open the Submission tool on the "
              "'Auto Submission' tab and select some search engines in the 'Select engines' section.");
}

} // namespace Announcetask
