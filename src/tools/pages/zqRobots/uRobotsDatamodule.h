#pragma once
// What the robots.txt editor keeps: the spiders that ship, and each project's settings and rules.
#include "platform/database/Database.h"

namespace zqRobots {

struct Spider
{
    int id = 0; // below 1: belongs to every project's list and can't be chosen
    QString agent{}, name{}, url{}, country{}, language{};
    bool suggested = false; // chosen for new projects
    int order = 0;
    QByteArray icon{};
};

constexpr qsizetype LongestPath = 4000; // that can be stored

struct Rule
{
    int spider = 0;
    QString path{}; // below the root: begins with "\", a folder also ends with it. Or another line of the record: "Crawl-delay: 10"
    bool allow = false;
    bool operator==(const Rule &) const = default;
};

struct SiteParams
{
    QString root{}; // the local folder of the site
    bool showFiles = false;
    QString importUrl{}; // null: never imported from the web
    int crc32 = 0;       // of the robots.txt last seen or saved; 0: none yet
    QList<int> selected{};
    QString selParam{}; // the spider dialog's favourites
    bool includeSitemaps = false;
    QString sitemaps{}; // one address a line; null: never asked for
    QString others{};   // imported records of spiders that aren't in the list, as text
};

class TRoboDat
{
public:
    TRoboDat(); // throws when the spider list or the database can't be opened

    const QList<Spider> &Spiders() const { return m_spiders; } // by their order; then those that left the list, but were chosen before
    const Spider *Find(int spider) const;                      // null: there is none
    QList<int> Shown() const;                                  // the project's spiders: the general and the selected ones

    void Select(int site); // the project; a new one gets its settings
    SiteParams params;     // of that project
    void Save();           // the settings

    // Longer paths first: so crawlers that obey the first match and those that obey the longest one agree.
    QList<Rule> Rules() const;
    void ReplaceRules(const QList<Rule> &rules); // and saves the settings, both or neither

    // A box of the folder tree was checked or unchecked. A checked folder takes over the rules of its kind below it.
    // False: nothing has changed; a checked one has a rule of the other kind, which stays.
    [[nodiscard]] bool Check(const Rule &rule, bool checked);

private:
    void save(platform::Transaction &transaction);
    QString selected() const; // "12 Googlebot" a line, since a spider may leave the list

    QList<Spider> m_spiders;
    mutable platform::Database m_database;
    int m_site = 0;
};

} // namespace zqRobots
