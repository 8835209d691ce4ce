#include "Crawlcommon/ScannerConsts.h"

namespace Crawlcommon {

TScheme SchemeNumber(QStringView name)
{
    static const struct
    {
        QStringView name;
        TScheme number;
    } schemes[] = {{u"http", scHttp}, {u"https", scHttps}, {u"mailto", scMailto}, {u"ftp", scFtp},
        {u"file", scFile}, {u"gopher", scGopher}, {u"news", scNews}};
    for (const auto &scheme : schemes) {
        if (scheme.name.size() == name.size() && scheme.name.compare(name, Qt::CaseInsensitive) == 0)
            return scheme.number;
    }
    return scUnknown;
}

TScheme GetScheme(QStringView url)
{
    const auto parts = platform::splitUrl(url);
    return parts ? SchemeNumber(parts->scheme) : scUnknown;
}

static qsizetype anchorStart(QStringView url)
{
    const qsizetype mark = url.indexOf(u'#');
    if (mark < 0)
        return -1;
    const TScheme scheme = GetScheme(url);
    return scheme == scHttp || scheme == scHttps ? mark : -1;
}

bool IsAnchored(QStringView url)
{
    return anchorStart(url) >= 0;
}

QString CutAnchor(const QString &url)
{
    const qsizetype mark = anchorStart(url);
    return mark < 0 ? url : url.first(mark);
}

QString GetAnchor(const QString &url)
{
    const qsizetype mark = anchorStart(url);
    return mark < 0 ? QString() : url.sliced(mark + 1);
}

bool NeedsNoPlace(QStringView anchor)
{
    const auto has = [anchor](QStringView part) { return anchor.contains(part, Qt::CaseInsensitive); };
    return anchor.compare(u"top", Qt::CaseInsensitive) == 0 || anchor == u"0" || anchor.startsWith(u'/') || anchor.startsWith(u'!')
        || anchor.contains(u'=') || has(u"%3D") || has(u"popup") || has(u"consent")
        || (has(u"cookie") && anchor.size() > 7); // "#cookies" is a chapter
}

quint64 qpshl(int flag)
{
    return flag >= 1 && flag <= 64 ? quint64(1) << (flag - 1) : 0;
}

int ppqpToN(QStringView name)
{
    return name.startsWith(u"pp_qp_", Qt::CaseInsensitive) ? name.sliced(6).toInt() : 0;
}

} // namespace Crawlcommon
