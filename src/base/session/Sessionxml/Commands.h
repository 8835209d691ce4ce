#pragma once
// One command and its answer, on any thread. The call waits, serving messages; when there is no session, the host logs on first.
//
//     try {
//         const TAnswer answer = Ask("get_stat /POST", TParams().Add("id_site", id), {.stop = stop});
//     } catch (const ESessionError &error) {
//         LogSessionError("Pomvia", project, error);
//     }
#include "Sessionxml/xmlBlocks.h"
#include "framework/contracts/Session.h"
#include <stop_token>

namespace Sessionxml {

using zqVaxoCtrls::ESessionError;

// The command was turned down, or stopped (number ssCanceled). Any other ESessionError is a failure of session or network.
class ESessionportCommandAbort : public ESessionError
{
public:
    explicit ESessionportCommandAbort(const TAnswer &answer);
    ~ESessionportCommandAbort() override;
    const TAnswer &answer() const { return m_answer; }

private:
    TAnswer m_answer;
};

struct TCall
{
    std::stop_token stop{};
    bool unattended = false; // a scheduled task: it fails where a user would be asked to log on
};

TAnswer Ask(const QString &command, const QString &data = {}, const TCall &call = {});

struct TXmlAnswer
{
    TAnswer lines;
    TXmlBlocks blocks;
};
// Posts the blocks, and further parameters after them. With the switch `trafflog` both sides' documents are kept in DEBUG.
TXmlAnswer Exchange(const QString &command, const TXmlBlocks &blocks, const QString &parameters = {}, const TCall &call = {});
// The same for those commands that take one block "data" without the checksum of its XML.
TXmlAnswer ExchangeData(const QString &command, const zqxml::TXmlDocument &data, const QString &parameters = {}, const TCall &call = {});

// Writes into the message log, in the way that suits its number; not at all where the user has cancelled or has been told.
void LogSessionError(const QString &source, int project, const ESessionError &error);

} // namespace Sessionxml
