#include "scanner/Repeats.h"
#include "Crawlcommon/ScannerConsts.h"
#include <QCryptographicHash>
#include <QRegularExpression>
#include <QStringBuilder>

namespace scanner {

using Crawlcommon::CutAnchor;

namespace {

constexpr qsizetype tokenSize = 6; // shorter values may stand anywhere by chance
constexpr qsizetype mostTries = 100;

QStringList parametersOf(const QString &url)
{
    return CutAnchor(url).section(u'?', 1).split(u'&', Qt::SkipEmptyParts);
}

// The name with its equals sign; empty for a value that stands alone.
QString nameOf(const QString &parameter)
{
    return parameter.first(parameter.indexOf(u'=') + 1);
}

QString without(const QString &url, const QSet<QString> &names)
{
    QStringList parameters = parametersOf(url);
    if (!parameters.removeIf([&](const QString &parameter) { return names.contains(nameOf(parameter)); }))
        return url;
    const QString query = parameters.isEmpty() ? QString() : u'?' + parameters.join(u'&');
    return url.section(u'?', 0, 0) % query % url.sliced(CutAnchor(url).size());
}

// Finds the value in addresses, where "&amp;" may stand before the name.
QRegularExpression valueOf(const QString &name)
{
    const QString before = name.isEmpty() ? QStringLiteral("\\?") : u"[?&;]" % QRegularExpression::escape(name);
    return QRegularExpression(before + QStringLiteral(R"(\K[^&#"'<>\s]++)"));
}

QStringList valuesIn(const QString &text, const QRegularExpression &value)
{
    QStringList values;
    for (const QRegularExpressionMatch &match : value.globalMatch(text))
        values += match.captured();
    return values;
}

// Tokens also stand in hidden fields and scripts.
QString withoutTokens(QString text, QStringList values)
{
    values.removeDuplicates();
    for (const QString &value : std::as_const(values)) {
        if (value.size() >= tokenSize)
            text.remove(value);
    }
    return text;
}

QString withoutValues(const QString &url, const QByteArray &body, const QRegularExpression &value)
{
    QString text = QString::fromLatin1(body);
    const QStringList values = valuesIn(url % u' ' % text, value);
    return withoutTokens(text.remove(value), values);
}

// Pages print clocks, times and form tokens. So the link is asked between two requests without the parameter, and what differs
// between those two doesn't count.
bool showsTheSameWithout(const QString &link, const QString &name, const Repeats::Load &load)
{
    static const QRegularExpression border(QStringLiteral("[<>\"\n]")), digit(QStringLiteral("\\d"));
    const QRegularExpression value = valueOf(name);
    const auto piecesOf = [&](const QString &url) {
        const auto body = load(CutAnchor(url));
        return body ? withoutValues(link, *body, value).split(border) : QStringList();
    };
    const QString bare = without(link, {name});
    for (int tries = 0; tries < 3; ++tries) {
        QStringList before = piecesOf(bare), with = piecesOf(link);
        if (before.isEmpty() || with.size() != before.size())
            return false;
        const QStringList after = with == before ? before : piecesOf(bare);
        if (after.size() != before.size())
            return false;
        bool isSame = true;
        for (qsizetype i = 0; i < with.size(); ++i) {
            if (with[i] == before[i] || before[i] != after[i])
                continue;
            // A measured time can be the same twice by chance: worth another try.
            if (with[i].remove(digit) != before[i].remove(digit))
                return false;
            isSame = false;
        }
        if (isSame)
            return true;
    }
    return false;
}

} // namespace

void Repeats::clear()
{
    const std::lock_guard lock(m_guard);
    m_tried.clear();
    m_sessions.clear();
    m_shown.clear();
    m_realFolders = 0;
}

bool Repeats::isFirstTry(const QString &name)
{
    const std::lock_guard lock(m_guard);
    if (m_tried.size() >= mostTries || m_tried.contains(name))
        return false;
    m_tried += name;
    return true;
}

void Repeats::findSessions(const QString &url, const QByteArray &body, const QStringList &links, const Load &load)
{
    std::optional<QByteArray> again;
    for (const QString &link : links) {
        for (const QString &parameter : parametersOf(link)) {
            const QString name = nameOf(parameter);
            if (name.isEmpty() || !isFirstTry(name))
                continue;
            if (!again && !(again = load(url)))
                return;
            const QRegularExpression value = valueOf(name);
            if (valuesIn(QString::fromLatin1(body), value) == valuesIn(QString::fromLatin1(*again), value))
                continue;
            if (showsTheSameWithout(link, name, load)) {
                const std::lock_guard lock(m_guard);
                m_sessions += name;
            }
        }
    }
}

QString Repeats::withoutSessions(const QString &url) const
{
    if (!url.contains(u'?'))
        return url;
    const std::lock_guard lock(m_guard);
    return m_sessions.isEmpty() ? url : without(url, m_sessions);
}

QString Repeats::earlierAddress(const QString &url, const QByteArray &body)
{
    if (!url.contains(u'?'))
        return {};
    QString text = QString::fromLatin1(body);
    for (const QString &parameter : parametersOf(url)) {
        const QString name = nameOf(parameter);
        if (parameter.size() - name.size() < tokenSize)
            continue;
        // A page that prints its own value, as a search does, tells itself apart by that. What links hand on doesn't.
        text.remove(valueOf(name));
    }
    return firstShown(url, QString(url.section(u'?', 0, 0) % u' ' % text).toLatin1());
}

QString Repeats::firstShown(const QString &url, const QByteArray &content)
{
    const QByteArray digest = QCryptographicHash::hash(content, QCryptographicHash::Sha1);
    const std::lock_guard lock(m_guard);
    QString &first = m_shown[digest];
    if (first.isEmpty() || url.size() < first.size()) // what a page leads to may be read before its neighbours
        first = url;
    return first == url ? QString() : first;
}

// Where a link lacks its first slash, "news/" leads to "/news/news/", and so on for ever.
QString Repeats::earlierFolder(const QString &url, const QByteArray &body, const Load &load)
{
    constexpr int mostRealFolders = 5; // each costs a request for a page that isn't there
    static const QRegularExpression ending(QStringLiteral(R"([^/?]*/?(\?.*)?$)"));
    const qsizetype name = ending.match(url).capturedStart();
    const auto textOf = [](QByteArray page) { return page.removeIf([](char c) { return c >= '0' && c <= '9'; }); }; // a clock's or a counter's
    const QByteArray text = textOf(body);
    const QString earlier = firstShown(url, url.sliced(name).toUtf8() + ' ' + text);
    {
        const std::lock_guard lock(m_guard);
        if (earlier.isEmpty() || m_realFolders >= mostRealFolders)
            return {};
    }
    const auto elsewhere = load(url.first(name) % u"no-such-folder/" % url.sliced(name));
    if (elsewhere && textOf(*elsewhere) == text)
        return earlier;
    const std::lock_guard lock(m_guard);
    ++m_realFolders;
    return {};
}

} // namespace scanner
