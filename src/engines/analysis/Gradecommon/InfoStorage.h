#pragma once
// Where a site's pages were found in search engines, kept in a document.
#include "Gradecommon/Documents.h"
#include <QDateTime>

namespace Gradecommon {

struct TPageInfoItem
{
    QString SeName, SeUrl, KeyWord;
    int Page = 0, Position = 0;
    QDateTime DetectDate;

    void fields(auto &&field)
    {
        field("SeName", SeName);
        field("SeUrl", SeUrl);
        field("KeyWord", KeyWord);
        field("Page", Page);
        field("Position", Position);
        field("DetectDate", DetectDate);
    }
};

struct TPageItem
{
    QString P_Url;
    int Page = 0, Position = 0;
    QDateTime DetectDate;
    QList<TPageInfoItem> PageInfoItems;
    bool JustFind = false; // by the check that runs

    void fields(auto &&field)
    {
        field("P_Url", P_Url);
        field("Page", Page);
        field("Position", Position);
        field("DetectDate", DetectDate);
        field("JustFind", JustFind);
    }
};

class TInfoStorage : public TWideDocStre
{
public:
    TInfoStorage() { RepStream = QStringLiteral("InfoStorage"); }

    QList<TPageItem> PageItems;
    QString Version;
    QDateTime CreateData;

    TPageItem *FindPage(const QString &url); // letter case ignored
    void UnmarkAllPages();

protected:
    QVariantMap published() const override;
    void publish(const QVariantMap &values) override;
};

} // namespace Gradecommon
