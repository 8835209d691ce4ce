#pragma once
// Online reports. A request is a bag of parameters:
//
//     report_id                  names an element with that "id" in…
//     sessionxml://request_doc   …this zqxml::TXmlDocument: <report id="…"><request command="…"><param name="…" [value="…"]/>…
//     sessionxml://command       "mntView"
//     sessionxml://report_block  "monData": the block that carries request and report
//     sessionxml://command_line  further parameters of the command, as comma text of name=value
//     sessionxml://no_cache      neither reads nor stores; ignore_cache only stores; only_cache never sends
//     sessionxml://unattended    see TCall
//
// and the values of the `param`s that have none of their own. It gets "sessionxml://request_hash", "sessionxml://server.answer"
// (a QStringList) and "report::created_date".
#include "Sessionxml/Commands.h"
#include "core/NamedValues.h"
#include "platform/threads/Messages.h"

namespace Sessionxml {

using TRequestParams = Ref<core::INamedParams>;

// The same for the same question, whatever the order of the `param`s; empty without a definition.
QString RequestHash(zqxml::TXmlNode definition, const core::INamedParams &request);
// Any thread. Without blocks: only_cache has found nothing. Throws as Exchange() does.
TXmlBlocks FetchReport(const TRequestParams &request, std::stop_token stop = {});

// A sender does that in the background. It tells its window with the message WM_REQUESTNOTICE, whose wParam is RequestNoticeTag
// and whose lParam is a `const TRequestNotice *`, good until the handler returns. By Finished the request has
// "sessionxml://request_canceled" and "sessionxml://transport_error", with the latter "sessionxml://error_type",
// "sessionxml://error_code" (a SessionStatus) and "sessionxml://error_message" (plain text).
constexpr int WM_REQUESTNOTICE = 1024, RequestNoticeTag = 279;
enum RequestErrorType { CommandRefused = 2, SessionFailed = 3 };
struct TRequestNotice
{
    enum State { Started = 16, Finished = 17, Data = 34 }; // Data comes before Finished, and only with blocks
    State state;
    TRequestParams request;
    const TXmlBlocks *blocks = nullptr;
};

// For the window's thread. Letting go of a sender stops its request, and no notice follows.
class IXmlRequestManager : public virtual IInterface
{
public:
    static constexpr Iid<IXmlRequestManager> iid{"{567E0E82-A177-43C0-935D-6113D529D205}"};
    virtual bool IsBusy() const = 0;
    virtual void Send(const TRequestParams &request) = 0; // one that still runs is cancelled
};
class IXmlRequestStatus : public virtual IInterface
{
public:
    static constexpr Iid<IXmlRequestStatus> iid{"{1012C6BB-6F95-4C73-89B2-12DE37BE764A}"};
    virtual std::shared_ptr<platform::Event> GetDoneEvent() const = 0; // of the last request; wait with Serve::Messages
};
class IXmlRequestAbort : public virtual IInterface
{
public:
    static constexpr Iid<IXmlRequestAbort> iid{"{02E6E6B4-0322-4446-A249-3A4D084AD182}"};
    virtual void Abort() = 0; // any thread
};
Ref<IXmlRequestManager> NewRequestSender(platform::Handle window);

} // namespace Sessionxml
