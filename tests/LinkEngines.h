// Two search engines for links on this machine, ten results a page, and the pages that they name.
//
//     LinkEngines web;
//     const QString blog = web.page("blog", "/tea", "<a href='https://shop.test/'>Good tea</a>"); // http://blog.localhost:…/tea
//     web.list(LinkEngines::Alpha, "shop.test", {blog});
//     web.refuse(LinkEngines::Beta, 2);
//
// An address for which nothing is listed has no links. Ranks can be asked for only after offerRanks().
#pragma once
#include "JXSEJob/PageCache.h"
#include "Refcore/DezariScanTypesUnit.h"
#include "WebServer.h"
#include <QUrlQuery>

class LinkEngines
{
public:
    enum Id { Alpha = -92002, Beta = -92001 };
    static constexpr qint64 NoTotal = -1;

    // The list of engines is read once a process: call this before anything asks for it.
    static void offer()
    {
        platform::Database knowledge = platform::openDatabase("SEKB");
        for (const auto &[engine, name] : {std::pair<int, QString>(Alpha, "Alpha"), {Beta, "Beta"}, {Refcore::sePageRank, "Page rank"}}) {
            execute(knowledge, "UPDATE OR INSERT INTO SE (ID) VALUES (:SE)", {{"SE", engine}});
            execute(knowledge, "UPDATE OR INSERT INTO DESCRIPTION_NAME VALUES (:SE, :NAME)", {{"SE", engine}, {"NAME", name}});
            execute(knowledge, "UPDATE OR INSERT INTO SE_SEPLUGIN VALUES (:SE, -1658)", {{"SE", engine}});
        }
    }

    LinkEngines()
    {
        for (int engine = Alpha; WebServer &server : m_servers) {
            server.serve("/", [this, engine](const WebRequest &request) { return answer(engine, request); });
            setRules(engine++, -1658, "refused = <h1>Are you a robot\nnothing = <p>Nothing\ntotal = <p>About (\\d+)\nnext = <hr>\n"
                "result n = <a href=\"(?<url>[^\"]*)\">(?<title>.*?)</a>\nresult n = <u id=\"(?<site>[^\"]*)\">(?<title>.*?)</u>\n"
                "url = " + server.url("/?q={phrase}&p={page}"));
        }
        forgetPages();
    }
    ~LinkEngines()
    {
        release();
        execute(*m_knowledge, "DELETE FROM SE_QUERY WHERE SE_ID IN (-10240, -10299)");
    }

    // The address as engines are asked: "shop.test/green". A result "site https://a.test" hides its page. Without a total, their number.
    void list(int engine, const QString &address, const QStringList &results, std::optional<qint64> total = {})
    {
        forgetPages();
        const std::lock_guard lock(m_guard);
        m_lists[{engine, address}] = {results, total.value_or(results.size())};
    }
    void refuse(int engine, int fromPage, int times = INT_MAX) // 0 times: no more
    {
        const std::lock_guard lock(m_guard);
        m_refusals[engine] = {fromPage, times};
    }
    int requests(int engine) const { return int(m_servers[engine - Alpha].requests().size()); }

    // The linking pages, whose paths have to differ. Each gives its address.
    WebServer &sites = m_sites;
    QString url(const QString &host, const QString &path) const { return QString("http://%1.localhost:%2%3").arg(host).arg(sites.port()).arg(path); }
    QString page(const QString &host, const QString &path, const WebAnswer &answer)
    {
        sites.serve(path.toUtf8(), [this, answer, path](const WebRequest &) {
            waitIfHeld(path);
            return answer;
        });
        return url(host, path);
    }
    QString page(const QString &host, const QString &path, const char *html) { return page(host, path, {.body = html}); }

    // That linking page's path, or an engine's "shop.test 2" for the second page of results, doesn't come until release().
    void hold(const QString &what)
    {
        const std::lock_guard lock(m_guard);
        m_held = what;
        m_released.notify_all();
    }
    bool isHolding() const { return m_holding > 0; }
    void release() { hold({}); }

    // Every page rank is 7, every traffic rank the length of the domain's name.
    WebServer &ranks = m_ranks;
    void offerRanks()
    {
        ranks.set("/page", {.body = "<a href=\"http://rank.test/7\">"});
        ranks.serve("/traffic", [](const WebRequest &request) {
            return WebAnswer{.body = "Rank " + QByteArray::number(request.path.size() - request.path.indexOf("//") - 2)};
        });
        for (const int tool : {-1658, -1660}) {
            setRules(Refcore::sePageRank, tool, "result n = <a href=\"(?<url>[^\"]*)\">\nurl = " + ranks.url("/page?q={phrase}"));
            setRules(Refcore::seTrafficRank, tool, "total = Rank (\\d+)\nurl = " + ranks.url("/traffic?url=http://{phrase}"));
        }
    }

    void forgetPages() { m_cache->trim(0); } // else the query engine would take them from its cache for an hour

private:
    void setRules(int engine, int tool, const QString &rules)
    {
        execute(*m_knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (:SE, :TOOL, -1, :RULES)",
                {{"SE", engine}, {"TOOL", tool}, {"RULES", "pause = 0\n" + rules}});
    }

    void waitIfHeld(const QString &what)
    {
        std::unique_lock lock(m_guard);
        const int held = m_held == what;
        m_holding += held;
        m_released.wait(lock, [&] { return m_held != what; });
        m_holding -= held;
    }

    WebAnswer answer(int engine, const WebRequest &request)
    {
        const QUrlQuery query(QString::fromUtf8(request.path).section('?', 1));
        const QString address = query.queryItemValue("q", QUrl::FullyDecoded);
        const int page = query.queryItemValue("p").toInt();
        waitIfHeld(QString("%1 %2").arg(address).arg(page));

        const std::lock_guard lock(m_guard);
        if (auto &[from, times] = m_refusals[engine]; page >= from && times > 0 && times--)
            return {.body = "<h1>Are you a robot?</h1>"};
        const auto &[results, total] = m_lists[{engine, address}];
        QString html = results.isEmpty() ? "<p>Nothing</p>" : total == NoTotal ? "" : QString("<p>About %1 results</p>").arg(total);
        for (const QString &result : results.mid(page * 10 - 10, 10))
            html += QString(result.startsWith("site ") ? "<u id=\"%1\">A page</u>" : "<a href=\"%1\">A page</a>").arg(result.section(' ', -1));
        return {.lines = {"Content-Type: text/html; charset=utf-8"}, .body = (html + (results.size() > page * 10 ? "<hr>" : "")).toUtf8()};
    }

    const std::shared_ptr<platform::Database> m_knowledge = JXSECmn::ToolDatabase("SEKB");
    const std::shared_ptr<JXSEJob::PageCache> m_cache = JXSEJob::PageCache::open();
    std::mutex m_guard;
    std::condition_variable m_released;
    std::map<std::pair<int, QString>, std::pair<QStringList, qint64>> m_lists;
    std::map<int, std::pair<int, int>> m_refusals;
    QString m_held;
    std::atomic<int> m_holding = 0;
    WebServer m_servers[2], m_sites, m_ranks; // last: their threads use the rest
};
