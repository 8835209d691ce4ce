/*
 * Serves a shop and its partners from one local server, stores agreements about their links, and
 * reads back how the check rates them. agree() puts a page at "/" plus the host and saves the
 * terms, review() loads the project's agreements and waits for the check to end, and ratings()
 * turns the stored criteria into digits. So pages and robots.txt have to be in place before the
 * review. Pages are found by path alone, robots.txt by host. The robots answers are shared with
 * the server's handler and guarded by m_guard.
 */
#pragma once
// A shop and its partners on one server, each under a host name of its own.
//
//     PartnerPages web;
//     const int id = web.agree("blog", web.pageWith("<a href='SHOP/'>Good tea</a>"));
//     web.review();
//     EXPECT_EQ(web.ratings(id), "000011000111111");
#include "Allycore/CheckAgreement.h"
#include "PartnerProject.h"
#include "WebServer.h"
#include <QEventLoop>

class PartnerPages
{
public:
    PartnerPages()
    {
        server.set("/", {.body = "<title>Home</title><a href='/'>Home</a>"});
        server.serve("/robots.txt", [this](const WebRequest &request) {
            const std::lock_guard lock(m_guard);
            return m_robots.value(QString::fromUtf8(request.value("Host")).section('.', 0, 0), {.status = 404});
        });
    }

    QString url(const QString &host, const QString &path = "/") const { return QString("http://%1.localhost:%2%3").arg(host).arg(server.port()).arg(path); }
    // The shop's address is put in without a last slash, so the page writes it: "SHOP/" is the
    // home page and "SHOP/other" another one.
    WebAnswer pageWith(QString html) const { return {.body = ("<title>Tea links</title>" + html.replace("SHOP", url("shop", ""))).toUtf8()}; }
    WebAnswer goodPage() const { return pageWith("<a href='SHOP/'>Good tea</a>"); }
    void robots(const QString &host, const WebAnswer &answer)
    {
        const std::lock_guard lock(m_guard);
        m_robots[host] = answer;
    }

    // An inbound text link "Good tea" to the home page, that is hidden from nobody.
    Allycore::TjxPartnerAgreement usualTerms(const QString &host) const
    {
        using namespace Allycore;
        // PartnerFrom is the path where agree() puts the page. LinkText has other capitals than
        // the "Good tea" of goodPage(), and the cases below still expect a 0 for it: tcExact is
        // not about case.
        return {.PartnerDomain = QString("%1.localhost:%2").arg(host).arg(server.port()),
            .Terms = {.Kind = akInbound, .PartnerFrom = url(host, '/' + host), .PartnerTo = url("shop"), .PartnerType = ltText, .CheckNofollow = true,
                .CheckRobots = true, .CheckAgents = true, .CheckSecondary = true, .CheckLinkText = tcExact, .LinkText = "good TEA"},
            .CheckData = {{{0}}, {{1}}, {{2}}, {{3}}}};
    }
    int save(const Allycore::TjxPartnerAgreement &agreement) const
    {
        Allycore::AddSite(projectId, agreement.PartnerDomain, Allycore::ssPartner, true, false);
        return SaveAgreement(projectId, agreement);
    }
    int agree(const QString &host, const WebAnswer &page, const std::function<void(Allycore::TAgreement &)> &change = {})
    {
        server.set('/' + host.toUtf8(), page);
        Allycore::TjxPartnerAgreement agreement = usualTerms(host);
        if (change)
            change(agreement.Terms);
        return save(agreement);
    }

    struct Case
    {
        const char *host;
        int id;
        // ratings() gives fifteen digits, so add "111111" before comparing the two.
        const char *ratings; // page, link, type, text, my page, my link, nofollow, robots.txt, agents; the other six don't apply
    };
    std::vector<Case> agreeOnAllCases()
    {
        const auto forSpiders = [this](const char *host, const WebAnswer &answer) {
            const int id = agree(host, {});
            // Comes after agree(), whose set() would otherwise take the path back. The handler
            // outlives this call, so it holds copies of both answers.
            server.serve(QByteArray("/") + host, [=, good = goodPage()](const WebRequest &request) {
                return request.value("User-Agent").contains("Googlebot") ? answer : good;
            });
            return id;
        };
        robots("shut", {.body = "User-agent: Googlebot\nDisallow: /shut"});
        robots("kept", {.body = "User-agent: BadBot\nDisallow: /"});
        robots("busy", {.status = 503});
        robots("newhost", {.lines = {"Content-Type: application/octet-stream"}, .body = "User-agent: *\nDisallow: /new/"});
        server.set("/new/links", pageWith(QString("<a href='//shop.localhost:%1'>Good tea</a>").arg(server.port())));
        return {
            {"kept", agree("kept", goodPage()), "000011000"},
            {"secure", agree("secure", goodPage(), [](auto &terms) { terms.PartnerTo.replace("http://", "https://WWW."); }), "000011000"},
            {"moved", agree("moved", {.status = 301, .lines = {"Location: " + url("newhost", "/new/links").toUtf8()}}), "000011030"},
            {"gone", agree("gone", {.status = 410}), "422211202"},
            {"removed", agree("removed", pageWith("<a href='SHOP/other'>Good tea</a>")), "044411400"},
            {"nofollow", agree("nofollow", pageWith("<a rel='noopener sponsored' href='SHOP/'>Good tea</a>")), "000011303"},
            {"text", agree("text", pageWith("<a href='SHOP/'>A shop</a>")), "000311003"},
            {"picture", agree("picture", pageWith("<a href='SHOP/'><img alt='Good tea'></a>")), "003011003"},
            {"shut", agree("shut", goodPage()), "000011030"},
            {"busy", agree("busy", goodPage()), "000011020"},
            {"hidden", forSpiders("hidden", pageWith("<a href='/'>Home</a>")), "000011003"},
            {"denied", forSpiders("denied", {.status = 404}), "000011004"},
            {"guarded", forSpiders("guarded", {.status = 429}), "000011002"},
            {"forbidden", agree("forbidden", {.status = 403}), "222211202"},
            {"app", agree("app", pageWith("<noscript><iframe src='http://tags.test/'></iframe></noscript><div id=app></div><script src=app.js></script>")), "222211202"},
            {"mute", agree("mute", {.raw = "\r\n"}), "222211222"},
        };
    }

    std::shared_ptr<Allycore::TCheckAgreement> start() const
    {
        const auto check = Allycore::NewWorker<Allycore::TCheckAgreement>(Allycore::TjxPartnerAgreements::Load(projectId));
        check->Start();
        return check;
    }
    static Allycore::TFinishCode finish(Allycore::TCheckAgreement &check)
    {
        // The loop ends with the worker's own code. It has no time limit: if the check had
        // signalled before the connection was made, this would wait on.
        QEventLoop loop;
        QObject::connect(&check, &Allycore::TPartnerWorker::OnFinish, &loop, [&](int code) { loop.exit(code); });
        return Allycore::TFinishCode(loop.exec());
    }
    // The pointer from start() lives until the whole expression is done, so the check is held
    // while finish() waits.
    Allycore::TFinishCode review() const { return finish(*start()); }

    Allycore::TjxPartnerAgreement stored(int id) const
    {
        const auto all = Allycore::TjxPartnerAgreements::Load(projectId, Allycore::TjxPartnerAgreements::All).Agreements;
        // An unknown id gives an index one past the end, so pass one that save() or agree()
        // returned.
        return all.at(std::ranges::find(all, id, &Allycore::TjxPartnerAgreement::Id) - all.begin());
    }
    std::string ratings(int id) const
    {
        std::string digits;
        for (const Allycore::TRating rating : stored(id).Criteria)
            digits += char('0' + rating);
        return digits;
    }

private:
    std::mutex m_guard;
    QMap<QString, WebAnswer> m_robots;

public:
    // Stays above project, whose address needs the server's port.
    WebServer server;
    const PartnerProject project{url("shop")};
    int projectId = project.Id;
};
