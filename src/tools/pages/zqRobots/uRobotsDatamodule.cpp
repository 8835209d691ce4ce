/*
 * Loads the spider list from a table file when the object is made, and keeps one project's
 * settings and rules in a database. Select has to come first: it sets the project that the later
 * queries are bound to and fills params, from the stored row or with defaults that it stores at
 * once. Callers change params directly and then call Save, while ReplaceRules writes settings and
 * rules in one transaction. Rules aren't cached: they are read from the database at each call.
 */
#include "zqRobots/uRobotsDatamodule.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Responds.h"
#include "zqExport/WrappedDataKBMT.h"
#include "zqVaxoUtils/uStorage.h"
#include <QFileInfo>
#include <algorithm>

using platform::Query;
using platform::Transaction;

namespace zqRobots {

// A load that returns false falls through to the same throw as one that fails with an Exception,
// so the caller gets a loaded table or an exception.
static zqExport::MemoryTable spiderTable()
{
    zqExport::MemoryTable table;
    try {
        if (zqExport::KBMTLoadFromFileEx(platform::programFile(QStringLiteral("DB/Robots.qmt")), table))
            return table;
    } catch (const Exception &) {
        // One message for a missing and a damaged file.
    }
    throw Exception(tr("File open error") + QStringLiteral(" Robots.qmt"));
}

static QList<Spider> loadSpiders()
{
    const zqExport::MemoryTable table = spiderTable();
    QList<Spider> spiders;
    for (int row = 0; row < table.rows.size(); ++row) {
        const auto text = [&](QStringView field) { return table.value(row, field).toString(); };
        spiders.append({.id = table.value(row, u"ID").toInt(),
                        .agent = text(u"Spider"),
                        .name = text(u"SEname"),
                        .url = text(u"URL"),
                        .country = text(u"Country"),
                        .language = text(u"Language"),
                        .suggested = table.value(row, u"Suggest").toBool(),
                        .order = table.value(row, u"Order").toInt(),
                        .icon = table.value(row, u"Icon").toByteArray()});
    }
    // Stable, so spiders with the same order value stay in the sequence of the file.
    std::ranges::stable_sort(spiders, {}, &Spider::order);
    return spiders;
}

// Cuts the home page's path at its last slash of either kind: "C:\site\index.htm" gives "C:\site".
// Null when that folder doesn't respond or isn't a folder.
static QString homeFolder(int site)
{
    const QString page = zqVaxoUtils::TZQStorage().ReadVariant(site, "KERNEL/Pomvia", "HomePage").toString();
    const QString folder = page.left(std::max(page.lastIndexOf(u'/'), page.lastIndexOf(u'\\')));
    return platform::responds(folder) && QFileInfo(folder).isDir() ? folder : QString();
}

// Keeps null and empty text apart in the database, as a null importUrl or sitemaps has a meaning
// of its own.
static QVariant orNull(const QString &text)
{
    return text.isNull() ? QVariant::fromValue(nullptr) : QVariant(text);
}

TRoboDat::TRoboDat() : m_spiders(loadSpiders()), m_database(platform::openDatabase("zqRobots.bpl")) {}

// The pointer leads into m_spiders, to which Select may append, so don't keep it across a Select.
const Spider *TRoboDat::Find(int spider) const
{
    const auto found = std::ranges::find(m_spiders, spider, &Spider::id);
    return found == m_spiders.end() ? nullptr : &*found;
}

// Follows the order of the spider list, not that in which the spiders were selected. A selected id
// that the list doesn't hold is left out.
QList<int> TRoboDat::Shown() const
{
    QList<int> shown;
    for (const Spider &spider : m_spiders) {
        if (spider.id < 1 || params.selected.contains(spider.id))
            shown << spider.id;
    }
    return shown;
}

void TRoboDat::Select(int site)
{
    // Set before anything is saved, because save() finds its row by m_site.
    m_site = site;
    params = {};
    Transaction transaction(m_database);
    Query query(transaction, "SELECT ROOT, SHOWFILES, IMPORTURL, CRC32, SELECTED, SELPARAM, INCLUDESM, SITEMAPS, OTHERS FROM SITEPARAMS"
                             " WHERE SITE_ID = :SITE ORDER BY ID", site);
    if (!query.next()) {
        params.root = homeFolder(site);
        for (const Spider &spider : m_spiders) {
            // Ids below 1 are shown anyway, so they aren't stored as chosen.
            if (spider.suggested && spider.id > 0)
                params.selected << spider.id;
        }
        // The new row gets just its keys, then save() fills it. As save() is an UPDATE, the row
        // has to exist first.
        return transaction.run([&] {
            transaction.execute("INSERT INTO SITEPARAMS (ID, SITE_ID) VALUES (NEXT VALUE FOR GEN_SITEPARAMS_ID, :SITE)", site);
            save(transaction);
        });
    }
    // The empty literal turns an empty column into text that is empty but not null, so that save()
    // writes back the same distinction.
    const auto text = [&](int column) { return query.isNull(column) ? QString() : QStringLiteral("") + query.text(column); };
    params = {.root = text(0), .showFiles = query.boolean(1), .importUrl = text(2), .crc32 = query.integer(3),
              .selParam = text(5), .includeSitemaps = query.boolean(6), .sitemaps = text(7), .others = text(8)};
    // Takes "12 Some Bot" apart at the first space, so an agent may contain spaces. Trimming
    // removes the "\r" that the split leaves.
    for (const QString &line : text(4).split(u'\n', Qt::SkipEmptyParts)) {
        const QString agent = line.section(u' ', 1).trimmed();
        const int id = line.section(u' ', 0, 0).trimmed().toInt();
        params.selected << id;
        // A spider that has left the list comes back with its stored agent as its name. It stays
        // in m_spiders for projects selected later, too.
        if (!agent.isEmpty() && !Find(id))
            m_spiders.append({.id = id, .agent = agent, .name = agent});
    }
    // Has to follow the loop, since selected() looks up the agents of the spiders that were just
    // appended.
    if (selected() != text(4)) // older versions stored no names
        transaction.run([&] { save(transaction); });
}

QString TRoboDat::selected() const
{
    QString lines;
    for (const int id : params.selected) {
        const Spider *spider = Find(id);
        // An id without a known spider becomes "12" alone, because trimming drops the space before
        // the empty agent.
        lines += QStringLiteral("%1 %2").arg(QString::number(id), spider ? spider->agent : QString()).trimmed() + QStringLiteral("\r\n");
    }
    return lines;
}

// Runs in the caller's transaction, so that the settings and what else is written there stand or
// fall together.
void TRoboDat::save(Transaction &transaction)
{
    Query query(transaction, "UPDATE SITEPARAMS SET ROOT = :ROOT, SHOWFILES = :FILES, IMPORTURL = :URL, CRC32 = :CRC,"
                             " SELECTED = :SELECTED, SELPARAM = :SELPARAM, INCLUDESM = :INCLUDESM, SITEMAPS = :SITEMAPS,"
                             " OTHERS = :OTHERS WHERE SITE_ID = :SITE");
    query.bind("ROOT", params.root).bind("FILES", params.showFiles).bind("URL", orNull(params.importUrl));
    query.bind("CRC", params.crc32).bind("SELECTED", selected()).bind("SELPARAM", orNull(params.selParam));
    query.bind("INCLUDESM", params.includeSitemaps).bind("SITEMAPS", orNull(params.sitemaps)).bind("OTHERS", params.others);
    query.bind("SITE", m_site).execute();
}

void TRoboDat::Save()
{
    Transaction transaction(m_database);
    transaction.run([&] { save(transaction); });
}

QList<Rule> TRoboDat::Rules() const
{
    QList<Rule> rules;
    Transaction transaction(m_database, Transaction::Read);
    // "\docs\a.htm" comes before "\docs\". At equal length an allowing rule precedes a disallowing
    // one, and the id settles the rest.
    for (Query query(transaction, "SELECT SPIDER_ID, PATH, ALLOW FROM CHECKED WHERE SITE_ID = :SITE AND SPIDER_ID IS NOT NULL"
                                  " ORDER BY CHAR_LENGTH(PATH) DESC, ALLOW DESC, ID",
                     m_site); query.next();)
        rules.append({query.integer(0), query.text(1), query.boolean(2)});
    return rules;
}

static void insertRules(Transaction &transaction, int site, const QList<Rule> &rules)
{
    Query query(transaction, "INSERT INTO CHECKED (ID, SITE_ID, SPIDER_ID, PATH, ALLOW)"
                             " VALUES (NEXT VALUE FOR GEN_CHECKED_ID, :SITE, :SPIDER, :PATH, :ALLOW)");
    for (const Rule &rule : rules)
        query.bind("SITE", site).bind("SPIDER", rule.spider).bind("PATH", rule.path).bind("ALLOW", rule.allow).execute();
}

void TRoboDat::ReplaceRules(const QList<Rule> &rules)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        // Also removes the project's rows without a spider, which Rules() doesn't return.
        transaction.execute("DELETE FROM CHECKED WHERE SITE_ID = :SITE", m_site);
        insertRules(transaction, m_site, rules);
        save(transaction);
    });
}

bool TRoboDat::Check(const Rule &rule, bool checked)
{
    // Just the opposite rule for exactly this path refuses the check, before anything is written.
    if (checked && Rules().contains(Rule{rule.spider, rule.path, !rule.allow}))
        return false;
    // An imported rule may name a folder without the last "\".
    const QString place = !checked  ? ":PATH IN (PATH, PATH || '\\')"
        : rule.path.endsWith(u'\\') ? "PATH STARTING WITH :PATH"
                                    : "PATH = :PATH";
    bool removed = false;
    Transaction transaction(m_database);
    transaction.run([&] {
        Query query(transaction, "DELETE FROM CHECKED WHERE SITE_ID = :SITE AND SPIDER_ID = :SPIDER AND ALLOW = :ALLOW AND " + place);
        query.bind("SITE", m_site).bind("SPIDER", rule.spider).bind("ALLOW", rule.allow).bind("PATH", rule.path).execute();
        removed = query.affected() > 0;
        if (checked)
            insertRules(transaction, m_site, {rule});
    });
    // A check has inserted its rule by now. An uncheck reports whether there was a rule to delete.
    return checked || removed;
}

} // namespace zqRobots
