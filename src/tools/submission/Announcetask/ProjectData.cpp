/*
 * Keeps one site's submission settings, page list and rules for each engine in step between the
 * database and memory, and works out from them what may be submitted now. The TProjectData
 * constructor reads the settings first, then the pages, which may borrow the home page's details
 * from them, then the rules; the history is read at first use. Writers change the database first
 * and memory only after that has succeeded. RulesOf lays the user's rules over the engine's
 * defaults, and GetEngineSubmitState combines them with pages and history into the list of pages
 * that are due.
 */
#include "Announcetask/ProjectData.h"
#include "Announcetask/Answers.h"
#include "JXSECmn/Fib.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"
#include <QDir>

using platform::Query, platform::Transaction;

namespace Announcetask {
namespace {

constexpr int longestPath = 1700; // with the site's address it has to fit into the history
// A daily or weekly task finds its time over, though the last run began late or took hours.
constexpr TDateTime leeway = 6.0 / 24;

QString columnOf(const QString &name)
{
    return u'"' + name.toUpper() + u'"';
}

QHash<QString, QString> infoOf(const Query &row)
{
    QHash<QString, QString> info;
    for (const QString &name : GeneralInfoNames)
        info[name] = row.value(name.toUpper()).toString();
    return info;
}

TPageDetails detailsOf(const Query &row)
{
    return {row.value("TITLE").toString(), row.value("DESCRIPTION").toString(), row.value("KEYWORDS").toString(), row.value("AUTOPOPULATE").toBool()};
}

template<class Value>
std::optional<Value> optionalOf(const Query &row, int column)
{
    // NULL means that the user has set nothing, which is not the same as 0 or false.
    return row.isNull(column) ? std::nullopt : std::optional<Value>(row.integer(column));
}

template<class Value>
QVariant variantOf(const std::optional<Value> &value)
{
    return value ? QVariant(int(*value)) : QVariant::fromValue(nullptr);
}

} // namespace

std::shared_ptr<platform::Database> SubmissionDatabase()
{
    return JXSECmn::ToolDatabase("Announcer.dll");
}

TSite::TSite(const core::ISiteGeneric &project) : Id(project.GetId()), Url(project.GetUrl()), IsDemo(project.Value("STAT_ACTIVATED").toInt() == 4) {}

TRules DefaultRules(const TSubData &engine)
{
    const QStringList items = zqUtils::SplitCommaText(engine.RegRules);
    // Rules with any other number of items, an empty text among them, give the defaults of TRules
    // rather than an error.
    if (items.size() != 9)
        return {};
    QList<int> values;
    // All nine have to be numbers within a short, -32768 to 32767, though only the first and the
    // third are used.
    for (const QString &item : items) {
        bool isNumber = false;
        values += item.toShort(&isNumber);
        if (!isNumber)
            throw Exception(tr("The rules of %1 are damaged: \"%2\" is no number.").arg(engine.SENAME, item));
    }
    // With "3,0,30,0,0,0,0,0,0" up to 3 pages go in a day and may go again after 30 days; a third
    // item of -1 forbids repeats.
    return {.CanResubmit = values[2] >= 0, .MaxVal = values[0], .ResubmitVal = values[2]};
}

TProjectData::TProjectData(const TSite &site) : Site(site), HomeUrl(HomePageUrl(site.Url)), m_database(SubmissionDatabase())
{
    Transaction transaction(*m_database, Transaction::Read);
    if (Query row(transaction, "SELECT * FROM SITESETTINGS WHERE SITE_ID = :SITE", Site.Id); row.next()) {
        const auto list = [&](const char *column) { return zqUtils::SplitCommaText(row.value(column).toString()); };
        m_settings = {infoOf(row), detailsOf(row), row.value("ONLYMAIN").toBool(), list("CHECKEDENGINE"), list("MSTREECLOSED"),
                      row.value("REPORTFILTERID").toInt(), row.value("SHOWGROUPS").toBool()};
    }
    readPages();
    readRules();
}

void TProjectData::WriteSiteSetting(const std::function<void(TSiteSettings &)> &change)
{
    // Changed on a copy, so that m_settings still agrees with the database if the statement
    // throws.
    TSiteSettings changed = m_settings;
    change(changed);
    QVariantMap values{{"SITE_ID", Site.Id}, {"AUTOPOPULATE", int(changed.Home.AutoPopulate)}, {"ONLYMAIN", int(changed.OnlyMain)},
                       {"CHECKEDENGINE", zqUtils::CommaText(changed.CheckedEngine)}, {"MSTREECLOSED", zqUtils::CommaText(changed.ClosedNodes)},
                       {"REPORTFILTERID", changed.ReportFilterId}, {"SHOWGROUPS", int(changed.ShowGroups)}};
    for (const QString &name : GeneralInfoNames)
        values[name] = changed.Info.value(name);
    // The two lists run parallel: name i belongs to member i, so they have to be extended
    // together.
    for (size_t i = 0; i < PageDetailTexts.size(); ++i)
        values[PageDetailNames[qsizetype(i)]] = changed.Home.*PageDetailTexts[i];
    // Column names and placeholders both come from keys(), which gives the same order each time,
    // so every column meets its own value.
    QStringList columns;
    std::ranges::transform(values.keys(), std::back_inserter(columns), columnOf);
    execute(*m_database, QString("UPDATE OR INSERT INTO SITESETTINGS (%1) VALUES (:%2) MATCHING (SITE_ID)").arg(columns.join(", "), values.keys().join(", :")),
            values);
    m_settings = changed;
}

void TProjectData::readPages()
{
    // ENGINE_ID holds the form of the page's path here, not an engine.
    Transaction transaction(*m_database, Transaction::Read);
    Query rows(transaction, "SELECT ID, URL, ENGINE_ID, TITLE, DESCRIPTION, KEYWORDS, AUTOPOPULATE FROM URL_LIST"
                            " WHERE SITE_ID = :SITE AND CHECKED = 1", Site.Id);
    QMap<int, QString> bases;
    for (const int form : {0, 1, 2, 3})
        bases[form] = BuildFullUrl(Site.Url, {{}, form});
    QList<TPage> pages;
    while (rows.next()) {
        const TPagePath path{rows.text(1), rows.integer(2)};
        pages += {rows.integer(0), path, bases.value(path.Form) + path.Url, {rows.text(3), rows.text(4), rows.text(5), rows.boolean(6)}};
    }
    std::ranges::sort(pages, {}, [](const TPage &page) { return std::tie(page.Path.Url, page.Path.Form); });
    // Never left empty: without a checked page the home page stands in, with Id 0 as the mark of
    // having no row. EnsureHomePage relies on both.
    m_pages = pages.isEmpty() ? QList<TPage>{{0, HomePagePath(Site.Url), HomeUrl, m_settings.Home}} : pages;
}

// The pointer leads into m_pages and ends with the next readPages. It is null also when the whole
// site is set to its main page, as the details then come from m_settings.Home.
const TPage *TProjectData::ListedHomePage() const
{
    const auto listed = std::ranges::find_if(m_pages, [](const TPage &page) { return page.Path.Url == TPagePath().Url; });
    return m_settings.OnlyMain || listed == m_pages.end() ? nullptr : &*listed;
}

void TProjectData::EnsureHomePage()
{
    if (m_pages.first().Id)
        return;
    execute(*m_database, "UPDATE OR INSERT INTO URL_LIST (SITE_ID, URL, ENGINE_ID, CHECKED) VALUES (:SITE, '/', :SECURE, 1) MATCHING (SITE_ID, URL, ENGINE_ID)",
            {{"SITE", Site.Id}, {"SECURE", HomePagePath(Site.Url).Form}});
    readPages();
}

void TProjectData::WritePageDetails(const QList<TPage> &pages)
{
    QHash<int, TPageDetails> changed;
    Transaction transaction(*m_database);
    transaction.run([&] {
        Query update(transaction, "UPDATE URL_LIST SET TITLE = :TITLE, DESCRIPTION = :TEXT, KEYWORDS = :WORDS, AUTOPOPULATE = :LIVE WHERE ID = :ID");
        for (const TPage &page : pages) {
            const TPageDetails &details = changed[page.Id] = page.Details;
            update.bind("TITLE", details.Title).bind("TEXT", details.Description).bind("WORDS", details.KeyWords).bind("LIVE", details.AutoPopulate)
                .bind("ID", page.Id).execute();
        }
    });
    for (TPage &page : m_pages)
        page.Details = changed.value(page.Id, page.Details);
}

Pagelists::ListedPages TProjectData::ReadPageList() const
{
    Transaction transaction(*m_database, Transaction::Read);
    QMap<std::pair<QString, int>, bool> sorted;
    for (Query rows(transaction, "SELECT URL, ENGINE_ID, CHECKED FROM URL_LIST WHERE SITE_ID = :SITE", Site.Id); rows.next();)
        sorted[{rows.text(0), rows.integer(1)}] = rows.boolean(2);
    Pagelists::ListedPages pages;
    for (const auto &[path, checked] : sorted.asKeyValueRange())
        pages.push_back({BuildFullUrl(Site.Url, {path.first, path.second}), checked});
    return pages;
}

// Makes URL_LIST agree with the given pages and returns those it could not take: addresses from
// which RemoveBase gives no path, or one longer than longestPath. Empty lines are dropped
// silently, and of two equal paths the later one's check mark counts.
QStringList TProjectData::ImportPageList(const Pagelists::ListedPages &pages)
{
    QStringList refused;
    QMap<std::pair<QString, int>, bool> wanted;
    for (const Pagelists::ListedPage &page : pages) {
        if (const auto path = RemoveBase(page.value, Site.Url); path && path->Url.size() <= longestPath)
            wanted[{path->Url, path->Form}] = page.checked;
        else if (!page.value.isEmpty())
            refused += page.value;
    }
    // Only a checked plain address with a checked secure twin goes; if either is unchecked, both
    // stay.
    wanted.removeIf([&](const auto &page) { // since the site has moved to https, it is listed under both addresses, and would be sent twice
        const auto &[url, form] = page.key();
        return page.value() && !(form & TPagePath::Secure) && wanted.value({url, form | TPagePath::Secure});
    });
    Transaction transaction(*m_database);
    transaction.run([&] {
        // A copy for each run of the lambda. It shrinks as rows are matched, and what is left at
        // the end has no row yet.
        auto added = wanted;
        Query update(transaction, "UPDATE URL_LIST SET ENGINE_ID = :SECURE, CHECKED = :CHECKED WHERE ID = :ID"), remove(transaction, "DELETE FROM URL_LIST WHERE ID = :ID");
        // The path comes by value, because the caller may pass a key of added, and take destroys
        // that entry.
        const auto keep = [&](int id, const std::pair<QString, int> path) {
            update.bind("SECURE", path.second).bind("CHECKED", added.take(path)).bind("ID", id).execute();
        };
        // Rows outside the wanted list wait here until the exact matches have claimed their
        // entries; otherwise a moved page could take the entry of a row that already fits.
        QList<std::pair<int, QString>> others;
        for (Query rows(transaction, "SELECT ID, URL, ENGINE_ID, CHECKED FROM URL_LIST WHERE SITE_ID = :SITE", Site.Id); rows.next();) {
            const std::pair path{rows.text(1), rows.integer(2)};
            if (!added.contains(path))
                others.append({rows.integer(0), path.first});
            else if (added[path] != rows.boolean(3))
                keep(rows.integer(0), path);
            else
                added.remove(path);
        }
        for (const auto &[id, url] : others) { // a page that has moved to https, or to the host with "www.", keeps what was typed for it
            // Finds the first form wanted for the same path: "/a" stored as form 0 and now wanted
            // as form 1 has its row rewritten. A row whose path is no longer wanted is deleted.
            const auto moved = added.lowerBound({url, 0});
            moved != added.end() && moved.key().first == url ? keep(id, moved.key()) : remove.bind("ID", id).execute();
        }
        Query insert(transaction, "INSERT INTO URL_LIST (SITE_ID, URL, ENGINE_ID, CHECKED) VALUES (:SITE, :URL, :SECURE, :CHECKED)");
        for (const auto &[path, checked] : added.asKeyValueRange())
            insert.bind("SITE", Site.Id).bind("URL", path.first).bind("SECURE", path.second).bind("CHECKED", checked).execute();
    });
    readPages();
    // Has to follow readPages, whose result it examines; a list without checked pages thus still
    // gets a home page.
    EnsureHomePage();
    return refused;
}

void TProjectData::readRules()
{
    Transaction transaction(*m_database, Transaction::Read);
    m_rules.clear();
    for (Query rows(transaction, "SELECT ENGINE_NAME, ONLYMAIN, CANRESUBMIT, MAXVAL, RESUBMITVAL FROM ENGINE_SETTINGS WHERE SITE_ID = :SITE",
                    Site.Id); rows.next();)
        m_rules[rows.text(0)] = {optionalOf<bool>(rows, 1), optionalOf<bool>(rows, 2), optionalOf<int>(rows, 3), optionalOf<int>(rows, 4)};
}

TRules TProjectData::RulesOf(const TSubData &engine) const
{
    const TRules usual = DefaultRules(engine);
    const TEngineSettings own = m_rules.value(engine.SENAME);
    // An engine can add the limit to the main page but not lift the site's; for the other rules
    // the user's value wins where there is one.
    TRules rules{m_settings.OnlyMain || own.OnlyMain.value_or(false), own.CanResubmit.value_or(usual.CanResubmit), own.MaxVal.value_or(usual.MaxVal),
                 own.ResubmitVal.value_or(usual.ResubmitVal)};
    // Left at -1, the wait would be over at once.
    if (rules.ResubmitVal < 0) // the user allows what the engine doesn't
        rules.ResubmitVal = 360;
    return rules;
}

void TProjectData::WriteEngineSetting(const QStringList &engines, const TEngineSettings &changes)
{
    Transaction transaction(*m_database);
    transaction.run([&] {
        Query store(transaction, "UPDATE OR INSERT INTO ENGINE_SETTINGS (SITE_ID, ENGINE_NAME, ONLYMAIN, CANRESUBMIT, MAXVAL, RESUBMITVAL)"
                                 " VALUES (:SITE, :NAME, :MAIN, :AGAIN, :PAGES, :DAYS) MATCHING (SITE_ID, ENGINE_NAME)");
        for (const QString &engine : engines) {
            const TEngineSettings old = m_rules.value(engine);
            // Tests whether a value is present, not whether it is true: a false in changes is
            // stored, while an absent one keeps the old rule. Going back to the engine's default
            // takes ResetEngineRules.
            const auto value = [&](auto rule) { return variantOf(changes.*rule ? changes.*rule : old.*rule); };
            store.bind("SITE", Site.Id).bind("NAME", engine).bind("MAIN", value(&TEngineSettings::OnlyMain)).bind("AGAIN", value(&TEngineSettings::CanResubmit))
                .bind("PAGES", value(&TEngineSettings::MaxVal)).bind("DAYS", value(&TEngineSettings::ResubmitVal)).execute();
        }
    });
    readRules();
}

void TProjectData::ResetEngineRules(const QStringList &engines)
{
    Transaction transaction(*m_database);
    transaction.run([&] {
        Query remove(transaction, "DELETE FROM ENGINE_SETTINGS WHERE SITE_ID = :SITE AND ENGINE_NAME = :NAME");
        for (const QString &engine : engines)
            remove.bind("SITE", Site.Id).bind("NAME", engine).execute();
    });
    readRules();
}

TCliHistory &TProjectData::History() const
{
    if (!m_history)
        m_history = std::make_unique<TCliHistory>(*m_database, Site.Id);
    return *m_history;
}

QStringList TProjectData::RequiredDetails(const TEngineData &engines) const
{
    QStringList required = PageDetailNames + RequiredInfoNames;
    // A detail stays only if some chosen engine takes it, so without a chosen engine nothing is
    // required.
    required.removeIf([&](const QString &detail) {
        return std::ranges::none_of(engines.Engines, [&](const TSubData &engine) {
            return m_settings.Chooses(engine) && engine.Takes(detail);
        });
    });
    return required;
}

TMissingData TProjectData::FindMissingData(const TEngineData &engines) const
{
    const QStringList required = RequiredDetails(engines);
    TMissingData missing;
    missing.General = std::ranges::any_of(RequiredInfoNames, [&](const QString &name) { return required.contains(name) && m_settings.Info.value(name).isEmpty(); });
    if (!m_settings.OnlyMain)
        std::ranges::copy_if(m_pages, std::back_inserter(missing.Pages), [&](const TPage &page) { return page.Details.Lacks(required); });
    missing.Details = m_settings.OnlyMain ? m_settings.Home.Lacks(required) : !missing.Pages.isEmpty();
    return missing;
}

QString TProjectData::Obstacle(const TEngineData &engines) const
{
    const TMissingData missing = FindMissingData(engines);
    if (missing.General)
        return GeneralFieldsNotFilled();
    if (m_settings.CheckedEngine.isEmpty())
        return SENotSelected();
    return missing.Details ? PagesFieldsNotFilled() : QString();
}

TEngineSubmitState TProjectData::GetEngineSubmitState(const TSubData &engine) const
{
    const TRules rules = RulesOf(engine);
    QList<TPage> pages = m_pages;
    if (rules.OnlyMain) { // beside a list of pages only the list's details have been asked for
        const TPage *listed = ListedHomePage();
        pages = {listed ? *listed : TPage{0, HomePagePath(Site.Url), HomeUrl, m_settings.Home}};
    }
    const TCliHistory::Records records = History().All().value(engine.SENAME);
    const TDateTime now = Now();
    TEngineSubmitState state{.Pages = int(pages.size())};
    // Who waits longest goes first, or the last pages of a long list would never have their turn.
    std::multimap<TDateTime, const TPage *> pending;
    for (const TPage &page : std::as_const(pages)) {
        // A page without a record reads as unsuccessful with date 0, so it is pending and goes
        // ahead of the dated ones.
        const TStatistic last = records.value(page.Address);
        // A record dated more than a day ahead ends the wait; otherwise the page would be held
        // back until the clock has caught up.
        const bool wasAhead = last.ADate > now + 1; // the clock
        // Sent on day 100.5 with a wait of 30, a page is due from 130.25, as leeway takes off a
        // quarter of a day.
        if (!last.Result || (rules.CanResubmit && (wasAhead || last.ADate + rules.ResubmitVal - leeway <= now)))
            pending.emplace(last.ADate, &page);
        // Counts successes within 18 hours either way, 0.75 of a day, so yesterday's run at the
        // same hour no longer uses up today's share.
        state.Today += last.Result && std::abs(now - last.ADate) <= 1 - leeway;
        state.Ok += last.Result;
        // A mere note has no date and is not a failure.
        state.Failed += !last.Result && last.ADate;
        state.LastDate = std::max(state.LastDate, last.ADate);
    }
    state.Pending = int(pending.size());
    // With MaxVal 3, one sent today and five pending, two are ready; with four sent, none. A
    // ResubmitVal of 0 lifts the daily limit.
    const int most = rules.ResubmitVal ? std::clamp(rules.MaxVal - state.Today, 0, state.Pending) : state.Pending;
    for (auto page = pending.begin(); state.Ready.size() < most; ++page)
        state.Ready += *page->second;
    return state;
}

QHash<int, QHash<QString, QString>> ReadGeneralInfos()
{
    const auto database = SubmissionDatabase();
    Transaction transaction(*database, Transaction::Read);
    QHash<int, QHash<QString, QString>> infos;
    for (Query rows(transaction, "SELECT * FROM SITESETTINGS"); rows.next();) {
        // Projects whose fields are all empty are left out.
        if (const auto info = infoOf(rows); !std::ranges::all_of(info, &QString::isEmpty))
            infos[rows.value("SITE_ID").toInt()] = info;
    }
    return infos;
}

void RemoveProjectData(int project)
{
    const auto database = SubmissionDatabase();
    Transaction transaction(*database);
    transaction.run([&] {
        for (const char *table : {"SITESETTINGS", "ENGINE_SETTINGS", "URL_LIST", "HISTORY"})
            transaction.execute(QString("DELETE FROM %1 WHERE SITE_ID = :SITE").arg(table), project);
    });
    // Comes after the rows, so that a failed transaction leaves the saved answers in place.
    QDir(AnswerFolder(project)).removeRecursively();
}

} // namespace Announcetask
