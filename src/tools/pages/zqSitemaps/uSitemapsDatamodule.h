#pragma once
// What the sitemap generator keeps of each project: its settings, its pages and the files that it wrote last.
#include "platform/database/Database.h"
#include <functional>
#include <vector>

namespace zqSitemaps {

enum TMapType { mtXML = 1, mtTXT, mtROR, mtHTML };

struct TSettings
{
    int inXML = 1, inTXT = 1; // 0 off, 1 on, 2 compressed
    bool inROR = false, inHTML = true;
    QString folder{};
    int balloonMode = 0; // what was split and the user hasn't been told of: 1 XML, 2 TXT, 3 both

    bool compresses(TMapType type) const { return (type == mtXML && inXML > 1) || (type == mtTXT && inTXT > 1); }
};

struct TPageItem // address and check mark, as lists of pages are exchanged
{
    QString url;
    bool checked = true;
};

enum TInclude { Left = 1, Written = 2, FromServer = 2, Fixed = 3 }; // Left: the sitemaps don't tell it

struct TPage
{
    int id = 0;
    QString url{};
    int level = 0;
    int frequencyMode = Written, frequency = 3; // always, hourly, daily, weekly, monthly, yearly, never
    int modifiedMode = FromServer;
    QDateTime modified{}; // Left, FromServer or Fixed
    int priorityMode = Written, priority = 4; // tenths, less one
    QString title{}, description{};           // of the site, when it was last read
};

struct TSitemap
{
    int id = 0;
    TMapType type = mtXML;
    QString fileName{};
    int counter = 0; // pages; parts of an index
};

// Any thread; the calls of each are transactions of their own.
class TSitemapDat
{
public:
    TSitemapDat(); // throws when the database can't be opened

    std::optional<TSettings> Settings(int site) const;
    void SaveSettings(int site, const TSettings &settings);
    bool IsTaken(const QString &folder) const; // by a site's sitemaps

    std::vector<TPage> Pages(int site, bool withTexts) const; // the checked ones, by address
    void SaveParameters(const std::vector<TPage> &pages);     // what the user sets
    // What the site tells; once stopped, of no further page.
    void SaveResponses(const std::vector<TPage> &pages, const std::function<bool()> &isStopped = {});

    QList<TPageItem> PageItems(int site) const; // all, by address
    // Pages that stay keep their parameters.
    void ReplacePages(int site, const QList<TPageItem> &items);
    void FollowSite(int site, const QString &siteUrl); // to the server that it has moved to

    std::vector<TSitemap> Sitemaps(int site) const; // by type and name
    QString XmlSitemap(int site) const; // the name of the one to tell search engines of: of several the index
    QByteArray Content(int sitemap) const;
    void PutSitemap(int site, const TSitemap &sitemap, const QByteArray &content); // replaces that of the same name
    void DeleteSitemap(int sitemap);

private:
    mutable platform::Database m_database;
};

} // namespace zqSitemaps
