// Search engines on this machine, each with a server of its own, ten results a page and thirty in all.
//
//     FakeEngines engines;
//     engines.show(FakeEngines::Alpha, "green tea", {{1, "ad http://shop.test/offer"}, {14, "http://shop.test/green"}});
//     engines.refuse(FakeEngines::Beta, 2);
//
// All other places are taken by sites of no interest, or by pages of the one site that was asked for. All of them take locations except
// "Nowhere"; Beta tells no total, the others only on their first page.
#pragma once
#include "JXSEJob/PageCache.h"
#include "WebServer.h"
#include "platform/database/Database.h"
#include <QUrlQuery>

class FakeEngines
{
public:
    enum Id { Alpha = -91005, Beta = -91004, Gamma = -91003, Delta = -91002, Epsilon = -91001 };
    static constexpr int Count = 5;
    static constexpr qint64 Total = 5'000'000'000;
    using Results = QMap<int, QString>; // by place from 1: an address, with "ad ", "video " or "site " (only) before it; "hidden" has none

    // The list of engines is read once a process: call this before anything asks for it.
    static void offer()
    {
        platform::Database knowledge = platform::openDatabase("SEKB");
        for (int engine = Alpha; const char *name : {"Alpha", "Beta", "Gamma", "Delta", "Epsilon"}) {
            const QVariantMap id{{"SE", engine++}};
            execute(knowledge, "UPDATE OR INSERT INTO SE (ID) VALUES (:SE)", id);
            execute(knowledge, QString("UPDATE OR INSERT INTO DESCRIPTION_NAME VALUES (:SE, '%1')").arg(name), id);
            execute(knowledge, "UPDATE OR INSERT INTO KB VALUES (:SE, 1)", id);
            for (const int tool : {-1659, -1662, -1664})
                execute(knowledge, QString("UPDATE OR INSERT INTO SE_SEPLUGIN VALUES (:SE, %1)").arg(tool), id);
        }
    }

    FakeEngines()
    {
        const QString rules = "pause = 0\nrefused = <h1>Are you a robot\nlocated = <p>near {location}<\ntotal = <p>About (\\d+)\n"
                              "next = <hr>\nresult n = <a href=\"(?<url>[^\"]*)\">(?<title>.*?)</a><q>(?<text>.*?)</q>\n"
                              "result a = <b id=\"(?<url>[^\"]*)\">(?<title>.*?)</b>\nresult v = <i id=\"(?<url>[^\"]*)\">(?<title>.*?)</i>\n"
                              "result n = <u id=\"(?<site>[^\"]*)\">(?<title>.*?)</u>\n"
                              "url = %1?q={phrase}&p={page}&near={location}";
        platform::Database knowledge = platform::openDatabase("SEKB");
        for (int engine = Alpha; WebServer &server : m_servers) {
            server.serve("/", [this, engine](const WebRequest &request) { return answer(engine, request); });
            for (const int tool : {-1659, -1662}) // as shipped
                execute(knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (:SE, :TOOL, -1, :RULES)",
                        {{"SE", engine}, {"TOOL", tool}, {"RULES", rules.arg(server.url())}});
            ++engine;
        }
        forgetPages();
    }
    ~FakeEngines() { release(); }

    // The indexation reports ask for an address without scheme in place of a keyword.
    void show(int engine, const QString &phrase, const Results &results, const QString &location = {})
    {
        forgetPages();
        const std::lock_guard lock(m_guard);
        m_results[{engine, phrase, location}] = results;
    }
    void tellNoTotal(int engine) { changeRules(engine, "total = ", "value x = "); } // nor does anybody expect it to
    void unplug() // no host is found any more
    {
        for (int engine = Alpha; const WebServer &server : m_servers)
            changeRules(engine++, server.url(), "http://nowhere.invalid/");
    }
    std::function<Results(int engine, const QString &phrase)> otherwise; // what show() hasn't named; set it before a scan

    void refuse(int engine, int fromPage, int times = INT_MAX) // 0 times: no more
    {
        const std::lock_guard lock(m_guard);
        m_refusals[engine] = {fromPage, times};
    }

    // That page of the phrase doesn't come until release(): a scan stands still in the middle of a query.
    void hold(const QString &phrase, int page)
    {
        const std::lock_guard lock(m_guard);
        m_held = {phrase, page};
    }
    bool isHolding() const { return m_holding > 0; }
    void release()
    {
        hold({}, 0);
        m_released.notify_all();
    }

    int requests(int engine) const { return int(m_servers[engine - Alpha].requests().size()); }

private:
    static void changeRules(int engine, const QString &from, const QString &to)
    {
        platform::Database knowledge = platform::openDatabase("SEKB");
        execute(knowledge, "UPDATE SE_QUERY SET RULES = REPLACE(RULES, '" + from + "', '" + to + "') WHERE SE_ID = :SE", {{"SE", engine}});
    }

    // Without this the query engine would take pages from its cache for an hour.
    void forgetPages() { m_cache->trim(0); }

    WebAnswer answer(int engine, const WebRequest &request)
    {
        const QUrlQuery query(QString::fromUtf8(request.path).section('?', 1).replace('+', "%20"));
        const QString phrase = query.queryItemValue("q", QUrl::FullyDecoded), near = query.queryItemValue("near", QUrl::FullyDecoded);
        const int page = query.queryItemValue("p").toInt();

        std::unique_lock lock(m_guard);
        if (m_held == std::pair(phrase, page)) {
            ++m_holding;
            m_released.wait(lock, [&] { return m_held != std::pair(phrase, page); });
            --m_holding;
        }
        if (auto &[from, times] = m_refusals[engine]; page >= from && times > 0 && times--)
            return {.body = "<h1>Are you a robot?</h1>"};
        const auto shown = m_results.find({engine, phrase, near});
        const Results results = shown != m_results.end() ? shown->second : otherwise ? otherwise(engine, phrase) : Results();
        lock.unlock();

        QString html = "<p>near " + (near == "Nowhere" ? "home" : near.toHtmlEscaped()) + "</p>";
        if (engine != Beta && page == 1)
            html += QString("<p>About %1 results</p>").arg(Total);
        for (int place = page * 10 - 9; place <= page * 10; ++place) {
            const QString result = results.value(place, QString(phrase.contains('.') ? "http://" + phrase + "/%1" : "http://other%1.test/").arg(place));
            const char *form = result.startsWith("ad ") ? "<b id=\"%1\">Result %2</b>"
                : result.startsWith("site ")            ? "<u id=\"%1\">Result %2</u>"
                : result.startsWith("video ")           ? "<i id=\"%1\">Result %2</i>"
                                                        : "<a href=\"%1\">Result %2</a><q>What result %2 says</q>";
            html += QString(form).arg(result == "hidden" ? QString() : result.section(' ', -1), QString::number(place));
        }
        return {.lines = {"Content-Type: text/html; charset=utf-8"}, .body = (html + (page < 3 ? "<hr>" : "")).toUtf8()};
    }

    const std::shared_ptr<JXSEJob::PageCache> m_cache = JXSEJob::PageCache::open();
    std::mutex m_guard;
    std::condition_variable m_released;
    std::map<std::tuple<int, QString, QString>, Results> m_results;
    std::map<int, std::pair<int, int>> m_refusals;
    std::pair<QString, int> m_held;
    std::atomic<int> m_holding = 0;
    WebServer m_servers[Count];
};
