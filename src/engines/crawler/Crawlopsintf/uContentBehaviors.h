#pragma once
// What is in a loaded body: its links, and facts of the page. Any thread; it never fails on what pages hold.
#include <QRegularExpression>
#include <QString>
#include <vector>

namespace Crawlopsintf {

struct TPage;

struct TLinkStructure
{
    QString URL{};                    // as written
    QByteArray Src{};                 // "A.HREF", "STYLE.URL", "SCRIPT.REQUEST"
    QString HtmlAttr{}, CustomAttr{}; // comma texts
};
using TLinks = std::vector<TLinkStructure>;

struct TParseSettings
{
    bool onlyPageLinks = false; // of a, area, frames and to other languages
    bool scanScripts = false;
    std::vector<QRegularExpression> scriptPatterns{};
    QStringList webPagesExt{}; // with ".swf" in it, Flash movies are searched too
};

struct TPageContent
{
    TLinks Links{};
    QStringList Anchors{}, Meta{}; // names; lines of name=value
    QString Title{}, Base{};
    QString Canonical{}; // the address by which search engines should list the page, as written
    quint16 CodePage = 0; // before: that of the answer's head, 0 when it told none
    bool HasForm = false, HasRealInput = false, IsFilledByScript = false;
};

// Parses as the content class of the page tells.
void ParseContent(const TPage &page, const QByteArray &body, const TParseSettings &settings, TPageContent &content);
void FindScriptLinks(const QString &script, const TParseSettings &settings, TLinks &links);

} // namespace Crawlopsintf
