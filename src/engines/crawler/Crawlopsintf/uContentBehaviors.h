#pragma once
// What is in a loaded body: its links, and facts of the page.
#include "Crawlopsintf/uScannerInterface.h"
#include <vector>

namespace Crawlopsintf {

struct TLinkStructure
{
    QString URL{};                   // as written
    QByteArray Src{};                // "A.HREF", "STYLE.URL", "SCRIPT.REQUEST"
    QString HtmlAttr{}, CustomAttr{}; // comma texts
};

struct TPageContent
{
    std::vector<TLinkStructure> Links{};
    QStringList Anchors{}, Meta{}; // names; lines of name=value
    QString Title{}, Base{};
    quint16 CodePage = 0; // given: that of the answer's head, 0 when it told none
};

class IContentBehavior : public virtual IInterface
{
public:
    static constexpr Iid<IContentBehavior> iid{"{DC46957A-C8E1-49E2-9BD6-D8BDDDD06F7C}"};
    virtual QString GetBaseURL(const QString &documentBase, const QString &pageUrl) const = 0; // of relative links
    virtual void ParseContent(QByteArrayView body, TPageContent &content) const = 0;
};

enum TContentKind { ckDefault = 0, ckHtml = 2, ckCSS, ckImage, ckAudio, ckVideo, ckFlash, ckAnchor, ckScript };
Ref<IContentBehavior> CreatecontentBehavior(TContentKind kind, const Ref<IRecordContext> &page);

} // namespace Crawlopsintf
