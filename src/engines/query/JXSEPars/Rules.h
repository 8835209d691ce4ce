#pragma once
// What a search engine's rules say: how to ask for a result page, and what the page that came holds. No network.
//
//     const TSERules rules(text);                         // one text for each kind of query
//     const TSERequest request = rules.request({.phrase = "green tea", .page = 2});
//     const TSEPage page = rules.parse(html, {.phrase = "green tea", .page = 2}, request.url);
//
// data/engines/README.md tells how rules are written.
#include "JXSEJobCmn/Records.h"
#include "platform/objects/Exception.h"
#include <functional>
#include <memory>
#include <optional>

namespace JXSEPars {

struct TSENextPage // as a page tells it
{
    QString url{};     // empty: it doesn't, so the rules make the address
    QByteArray post{}; // the fields of a form that is posted
    bool isGuess = false; // nothing on the page leads there
};

struct TSEQuestion
{
    QString phrase{}, word{}, location{}; // `word`: one that some queries need besides the phrase
    int page = 1;
    TSENextPage next{};
    QList<JXSEJobCmn::TSEResult> before{};                  // the results of the page before
    std::function<QString(const QString &name)> variable{}; // of the knowledge base
};

struct TSERequest
{
    QString url;
    std::optional<QByteArray> post;
    QList<QByteArray> lines; // "Name: value"
    QString render;          // not empty: load the page in the browser helper until this expression matches
};

struct TSEPage
{
    JXSEJobCmn::TSEDataRecord data; // LocationState, Page, Total, Results, Values
    bool refused = false;           // robot check, captcha or ban, or one of the next two
    bool offTopic = false;          // the results seem to answer another question
    TSENextPage declining{};        // a question about cookies came instead: this says no
    bool next = false;              // there is a further page
    TSENextPage nextPage{};
};

// Copies share the compiled expressions; all threads may use them.
class TSERules
{
public:
    explicit TSERules(const QString &text); // an exception names the line that is wrong
    int size = 10;                          // results a page gives
    int pages = 0;                          // most pages the engine has; 0: no limit
    double pauseFrom = 2, pauseTo = 5;      // seconds between two requests
    bool tellsTotal = false;                // else it is known only of results that stand on one page

    TSERequest request(const TSEQuestion &question) const;
    // An exception when the page isn't understood, repeats the one before, or keeps a rule busy for too long.
    // Without a phrase it isn't checked whether the results have to do with it.
    TSEPage parse(const QString &html, const TSEQuestion &question, const QString &address) const;

private:
    struct Expressions;
    std::shared_ptr<const Expressions> d;
};

} // namespace JXSEPars
