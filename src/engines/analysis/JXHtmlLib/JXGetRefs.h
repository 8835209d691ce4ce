#pragma once
// The outgoing links of one page.
#include "platform/objects/Interface.h"
#include <vector>

namespace platform {
struct HttpHead;
}

namespace JXHtmlLib {

class TjxWideTagNode;

enum TjxWideTypeRefs : quint8 { trString, trImage, trMap, trObject, trFrame };

struct TjxWideRecordOfRef
{
    int Number; // from 1
    TjxWideTypeRefs RefType;
    QString LinkText, LinkURL, Rel; // anchor text or the image's alternative text; absolute address; rel attribute
};

struct TjxWideRecordRefs
{
    int TextLinks = 0, ImageLinks = 0, MapLinks = 0, ObjectLinks = 0, FrameLinks = 0;
    std::vector<TjxWideRecordOfRef> Links; // frames first, then in the order of the page
};

// What a link shows. Without an end tag it ends where the next link begins, as browsers have it.
struct LinkContent
{
    explicit LinkContent(const TjxWideTagNode &link);

    QString text; // in one line, as written
    const TjxWideTagNode *image = nullptr, *object = nullptr, *applet = nullptr, *drawing = nullptr; // the first of each
};

// The address from which a page's links count. A <base> that only names a window changes nothing.
QString BaseUrl(const TjxWideTagNode &root, const QString &pageUrl);

// What a <meta http-equiv=refresh> says: "5; URL='next.html'", also without "URL=". Empty: browsers don't heed it.
struct PageRefresh
{
    QString seconds, address;
};
PageRefresh ReadRefresh(const QString &content);
QByteArray PageOfRefresh(const platform::HttpHead &head); // with the tag that a "Refresh:" line stands for; else empty

// The orders of a <meta name=robots>, in lower case. "max-image-preview: none" is a single one, not "none".
QStringList ReadRobots(const QString &content);
// Those of all of a page's metas, "name=content" as the crawler keeps them, for that robot. WordPress writes a tag for previews on each
// page, and some plug-ins a further one with their "noindex".
QStringList ReadRobotsTags(const QStringList &metas, const QString &robot);

// The values of a server's X-Robots-Tag, a line for each, and what they order all robots and the one of that name.
QString RobotsHeader(const platform::HttpHead &head);
QStringList ReadRobotsHeader(const QString &lines, const QString &robot);

// "<body><div id=app></div><script src=app.js>": what visitors see, and where it leads, is unknown.
bool IsFilledByScript(const TjxWideTagNode &page);
bool IsFilledByScript(const QString &page);

class IjxWideGetListReferences : public virtual IInterface
{
public:
    static constexpr Iid<IjxWideGetListReferences> iid{"{5340619E-1E42-41BE-972C-D193424FE53C}"};
    virtual void Init(const QString &pageText, const QString &baseUrl) = 0;
    // prepare: decode character references in texts and addresses.
    virtual TjxWideRecordRefs GetRefs(bool prepare, bool skipMailLinks) = 0;
};

} // namespace JXHtmlLib

extern "C" Ref<JXHtmlLib::IjxWideGetListReferences> GetListReferencesObject();
