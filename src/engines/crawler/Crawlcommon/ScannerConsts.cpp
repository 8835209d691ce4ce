#include "Crawlcommon/ScannerConsts.h"
#include <algorithm>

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

void AddToCommaText(QString &text, QStringView part)
{
    if (!text.isEmpty())
        text += u',';
    const bool plain = !part.isEmpty()
        && std::none_of(part.begin(), part.end(), [](QChar c) { return c <= u' ' || c == u',' || c == u'"'; });
    if (plain) {
        text += part;
        return;
    }
    text += u'"';
    for (const QChar c : part) {
        text += c;
        if (c == u'"')
            text += c;
    }
    text += u'"';
}

QString CommaText(const QStringList &parts)
{
    QString text;
    for (const QString &part : parts)
        AddToCommaText(text, part);
    return text;
}

QStringList SplitCommaText(QStringView text)
{
    QStringList parts;
    const auto skipBlanks = [&] {
        while (!text.isEmpty() && text.front() <= u' ')
            text = text.sliced(1);
    };
    for (skipBlanks(); !text.isEmpty(); skipBlanks()) {
        QString part;
        if (text.front() == u'"') {
            qsizetype i = 1;
            for (; i < text.size() && (text[i] != u'"' || (i + 1 < text.size() && text[i + 1] == u'"')); ++i) {
                part += text[i];
                i += text[i] == u'"';
            }
            text = text.sliced(std::min(i + 1, text.size()));
        } else {
            const auto end = std::find_if(text.begin(), text.end(), [](QChar c) { return c <= u' ' || c == u','; });
            part = text.first(end - text.begin()).toString();
            text = text.sliced(part.size());
        }
        parts += part;
        skipBlanks();
        if (text.startsWith(u',')) {
            text = text.sliced(1);
            skipBlanks();
            if (text.isEmpty())
                parts += QString();
        }
    }
    return parts;
}

QString CommaTextValue(QStringView text, QStringView name)
{
    for (const QString &line : SplitCommaText(text)) {
        if (line.size() > name.size() && line[name.size()] == u'=' && line.startsWith(name, Qt::CaseInsensitive))
            return line.sliced(name.size() + 1);
    }
    return {};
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
