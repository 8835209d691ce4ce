// A load manager that asks the server and does nothing else.
#pragma once
#include "Fetchmgr/uFetchmgrIntf.h"
#include "core/Corebase.h"
#include "zqBase/BaseThread.h"

class SimpleLoader : public core::TBaseManager<Fetchmgr::ILoadManager>
{
public:
    Fetchmgr::TLoadResult Load(const Fetchmgr::TLoadRequest &request) override
    {
        Fetchmgr::TLoadResult result;
        // The head goes into the result first, because the handlers are given that result. The
        // first handler that refuses ends the load and later ones aren't asked; with no handlers
        // it goes on.
        const auto goesOn = [&](const platform::HttpHead &head) {
            result.head = head;
            return std::all_of(request.handlers.begin(), request.handlers.end(), [&](const auto &handler) { return handler->OnHeaderEnd(request, result); });
        };
        // The options have to be set, while the thread may be null, and then nothing stops the
        // load.
        const platform::HttpAnswer answer = platform::fetch({.url = request.url, .body = request.body, .connection = request.options->connection,
            .cookies = request.cookies, .redirects = request.options->redirects, .askLogin = false,
            .stopped = [&] { return request.thread && request.thread->GetStopped(); }, .onHead = goesOn});
        using platform::HttpOutcome;
        result.state = answer.outcome == HttpOutcome::Answered ? Fetchmgr::rsAnswered : answer.outcome == HttpOutcome::Stopped ? Fetchmgr::rsAborted : Fetchmgr::rsFailed;
        // The code is an HTTP status only for an answered request, such as 404; otherwise it is
        // the error of the fetch.
        result.code = result.state == Fetchmgr::rsAnswered ? answer.status : answer.error;
        result.text = answer.text;
        result.location = answer.url;
        result.head = answer.head;
        result.body = answer.body;
        return result;
    }
    // The given parameters are ignored, so each caller gets default options.
    Fetchmgr::TLoadOptions ReadOptions(const Crawlcfg::ILinkedParams &) const override { return {}; }
    void ClearAllCaches() override {}
};
