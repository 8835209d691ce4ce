// Search engines on this machine, ten results a page, and the sites that they name. The real engines' counts come from here too.
//
//     PartnerEngines web;
//     web.list(PartnerEngines::Alpha, "green tea", {web.site("leaf", "Leaf & Pot") + "green"});
//     web.profile(project, "Teas", {"green tea"});
#pragma once
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/Worker.h"
#include "JXSECmn/Fib.h"
#include "JXSEJob/PageCache.h"
#include "WebServer.h"
#include <QTest>
#include <QUrlQuery>

// Writes engines into the knowledge base and answers for them with local servers. A test says with
// list() and site() what is to be found; the tool asks the servers and reads the replies by the
// rules from setRules(). So the HTML of resultPage() and the patterns in the constructor have to
// change together. The servers answer on threads of their own, which is why m_guard covers the
// lists and the home pages.
class PartnerEngines
{
public:
    // Ascending without a gap and in the order of m_engines: the constructor counts up from Alpha,
    // so Beta has the second server and Mentions the third.
    enum Id { Alpha = -94003, Beta = -94002, Mentions = -94001 };

    // The list of engines is read once a process: call this before anything asks for it.
    static void offer()
    {
        const auto knowledge = JXSECmn::ToolDatabase("SEKB");
        for (const auto &[engine, name] : {std::pair<int, QString>(Alpha, "Alpha"), {Beta, "Beta"}, {Mentions, "Alpha (mentions)"}}) {
            execute(*knowledge, "UPDATE OR INSERT INTO SE (ID) VALUES (:SE)", {{"SE", engine}});
            execute(*knowledge, "UPDATE OR INSERT INTO DESCRIPTION_NAME VALUES (:SE, :NAME)", {{"SE", engine}, {"NAME", name}});
            for (const int tool : {Allycore::tiSearch, engine == Mentions ? Allycore::tiLinks : Allycore::tiKeywords})
                execute(*knowledge, "UPDATE OR INSERT INTO SE_SEPLUGIN VALUES (:SE, :TOOL)", {{"SE", engine}, {"TOOL", tool}});
        }
    }

    PartnerEngines()
    {
        for (int engine = Alpha; WebServer &server : m_engines) {
            // engine is captured by value: each server keeps its own id while the loop counts on.
            server.serve("/", [this, engine](const WebRequest &request) { return resultPage(engine, request); });
            setRules(engine, engine == Mentions ? Allycore::tiLinks : Allycore::tiKeywords, "refused = <h1>Robot\nnothing = <p>Nothing\nnext = <hr>\n"
                "result n = <a href=\"(?<url>[^\"]*)\">(?<title>.*?)</a>\nurl = " + server.url("/?q={phrase}&p={page}"));
            ++engine;
        }
        // A count is the engine's id without its sign, and 1 less with "www.".
        counts.serve("/", [](const WebRequest &request) {
            return WebAnswer{.body = "About " + QByteArray::number(request.path.split('=').last().toInt() - request.path.contains("www."))};
        });
        for (const int engine : {-1604, -1415, -1381, -11107})
            setCount(engine, engine == -11107 ? Allycore::tiLinks : Allycore::tiIndexed);
        sites.serve("/", [this](const WebRequest &request) {
            const std::lock_guard lock(m_guard);
            // The host's first label is the key: "leaf.localhost:4000" finds what site("leaf",
            // ...) stored. A name without a page gets 404.
            return m_homePages.value(QString::fromUtf8(request.value("Host")).section('.', 0, 0), {.status = 404});
        });
        m_cache->trim(0);
    }
    ~PartnerEngines() { execute(*m_knowledge, "DELETE FROM SE_QUERY WHERE SE_ID IN (-10299, -10380, -10657)"); }

    // Each statement updates a row that is there already, so a later call replaces the rules, as a
    // test does to make Beta silent.
    void setRules(int engine, int tool, const QString &rules)
    {
        execute(*m_knowledge, "UPDATE OR INSERT INTO SE (ID) VALUES (:SE)", {{"SE", engine}});
        execute(*m_knowledge, "UPDATE OR INSERT INTO SE_SEPLUGIN VALUES (:SE, :TOOL)", {{"SE", engine}, {"TOOL", tool}});
        execute(*m_knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (:SE, :TOOL, -1, :RULES)", {{"SE", engine}, {"TOOL", tool}, {"RULES", "pause = 0\n" + rules}});
    }
    void setCount(int engine, int tool) { setRules(engine, tool, "total = About (\\d+)\nurl = " + counts.url("/?q={phrase}&n=") + QString::number(-engine)); }

    // Answers this phrase only, and a second call replaces the first. Pages count from 1, so a
    // refusedPage of 0 refuses none of them and 1 refuses the search at once.
    void list(int engine, const QString &phrase, const QStringList &results, int refusedPage = 0)
    {
        m_cache->trim(0);
        const std::lock_guard lock(m_guard);
        m_lists[{engine, phrase}] = {results, refusedPage};
    }

    QString domain(const QString &name) const { return QString("%1.localhost:%2").arg(name).arg(sites.port()); }
    QString site(const QString &name, const WebAnswer &homePage) // gives its address, with the last slash
    {
        const std::lock_guard lock(m_guard);
        m_homePages[name] = homePage;
        return "http://" + domain(name) + '/';
    }
    QString site(const QString &name, const char *title)
    {
        return site(name, {.body = "<title>" + QByteArray(title) + "</title><meta name=description content='All about " + title + "'><a href='http://a.test/'>A</a>"});
    }

    // The profile has Alpha and Beta for keywords, and Mentions for competitors.
    static Allycore::TSearchProfile profile(int project, const QString &name, const QStringList &keywords, const QStringList &competitors = {})
    {
        using namespace Allycore;
        // A bool times a flag is the flag or 0: keywords without competitors give stKeywords
        // alone.
        TSearchProfile made{CreateProfile(name, project, -1), project, name, !keywords.isEmpty() * stKeywords | !competitors.isEmpty() * stCompetitors};
        made.Engines = {Alpha, Beta, Mentions};
        for (const QString &keyword : keywords)
            made.Keywords += {.Text = keyword, .State = JXSEPhrases::TPhrase::Added};
        for (const QString &competitor : competitors)
            made.Competitors += {.Text = competitor, .State = JXSEPhrases::TPhrase::Added};
        SaveProfile(made);
        // Read back, so that the caller gets what was stored, with the ids of the keywords.
        return *LoadProfile(project, name);
    }

    // -1: it hasn't ended.
    static int run(Allycore::TPartnerWorker &worker)
    {
        int result = -1;
        QObject listener;
        // Connected before Start(), so that an early end isn't missed. listener is destroyed
        // before result, which cuts the connection: a worker that ends after the 60 seconds can't
        // write to a variable that is gone.
        QObject::connect(&worker, &Allycore::TPartnerWorker::OnFinish, &listener, [&](int code) { result = code; });
        worker.Start();
        return QTest::qWaitFor([&] { return result >= 0; }, 60'000) ? result : -1;
    }

private:
    WebAnswer resultPage(int engine, const WebRequest &request)
    {
        // QUrlQuery leaves a plus as it is, so it becomes a space before the decoding; an encoded
        // plus, "%2B", still arrives as a plus.
        const QUrlQuery query(QString::fromUtf8(request.path).section('?', 1).replace('+', ' '));
        const int page = query.queryItemValue("p").toInt();
        const std::lock_guard lock(m_guard);
        // A phrase without a list gets an empty entry here and so the "Nothing" page. That writes
        // to the map, one more reason for the lock.
        const auto &[results, refusedPage] = m_lists[{engine, query.queryItemValue("q", QUrl::FullyDecoded)}];
        if (page == refusedPage)
            return {.body = "<h1>Robot?</h1>"};
        QString html = results.isEmpty() ? "<p>Nothing</p>" : "";
        // Page 2 takes the results 10 to 19. Of 25 results, pages 1 and 2 end with the mark for a
        // next page, and page 3 doesn't, as 25 isn't more than 30.
        for (const QString &result : results.mid(page * 10 - 10, 10))
            html += "<a href=\"" + result + "\">A page</a>";
        return {.lines = {"Content-Type: text/html; charset=utf-8"}, .body = (html + (results.size() > page * 10 ? "<hr>" : "")).toUtf8()};
    }

    const std::shared_ptr<platform::Database> m_knowledge = JXSECmn::ToolDatabase("SEKB");
    const std::shared_ptr<JXSEJob::PageCache> m_cache = JXSEJob::PageCache::open();
    std::mutex m_guard;
    std::map<std::pair<int, QString>, std::pair<QStringList, int>> m_lists;
    QMap<QString, WebAnswer> m_homePages;
    WebServer m_engines[3]; // last: their threads use the rest

public:
    WebServer sites, counts;
};
