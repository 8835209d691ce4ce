/*
 * Sends a command through a TSessionport and turns its outcome into an answer or an exception.
 * Exchange() and ExchangeData() differ only in how the blocks are encoded; both go through post(),
 * which logs the documents of either side, calls Ask() and decodes the blocks from the lines it
 * returns. Ask() throws unless the command completed, so post() decodes completed answers only.
 * LogSessionError() stands at the other end and turns a caught error into an entry of the message
 * log.
 */
#include "Sessionxml/Commands.h"
#include "platform/network/Http.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoCtrls/uVServ.h"
#include "zqVaxoUtils/uzqTools.h"

namespace Sessionxml {

using namespace zqVaxoCtrls;

static QString refusal(const TAnswer &answer)
{
    const QString message = answer.Value("SessionMessage");
    return !message.isEmpty() ? message : tr("The Datacenter has refused the request (status %1).").arg(answer.Value("SessionStatus"));
}

// Without a numeric SessionStatus, as in the empty answer left when neither handler has run, the
// number is ssRefused, which LogSessionError() passes over.
ESessionportCommandAbort::ESessionportCommandAbort(const TAnswer &answer)
    : ESessionError(answer.Number("SessionStatus").value_or(ssRefused), refusal(answer)), m_answer(answer)
{
}

ESessionportCommandAbort::~ESessionportCommandAbort() = default; // here, so that all libraries mean one class

TAnswer Ask(const QString &command, const QString &data, const TCall &call)
{
    QStringList answer; // the last one: after a closed session the command goes out again
    bool done = false;
    TSessionport service(call.stop);
    // Either handler replaces the lines, so an abort followed by a successful repeat leaves the
    // second answer. Only completion sets done.
    service.All.OnCommandComplete = [&](const QString &, const QStringList &lines) { answer = lines, done = true; };
    service.All.OnCommandAborted = [&](const QString &, const QStringList &lines) { answer = lines; };
    service.Communicate(call.unattended ? command + " /UNATTENDED" : command, data);
    if (!done)
        throw ESessionportCommandAbort(answer);
    return answer;
}

static void dump(const QString &title, const TXmlBlocks &blocks)
{
    if (!platform::hasSwitch("trafflog"))
        return;
    // A received name comes from the answer, so it is percent-encoded for the title: "a/b" becomes
    // "a%2Fb".
    for (const auto &[name, document] : blocks.All())
        platform::logTraffic(title + u'.' + QString::fromLatin1(name.toUtf8().toPercentEncoding()) + ".xml", WithoutSecrets(document.Dump(true)));
}

static TXmlAnswer post(const QString &command, const TXmlBlocks &blocks, const QString &encoded, const QString &parameters, const TCall &call)
{
    // "get_stat /POST" gives "get_stat", which keeps the switches out of the log titles.
    const QString name = command.section(u'/', 0, 0).trimmed();
    dump("Sended." + name, blocks);
    TXmlAnswer answer{Ask(command + " /POST", encoded + QString(TParams().AddLiteral(parameters)), call), {}};
    answer.blocks.Decode(answer.lines);
    dump("Received." + name, answer.blocks);
    return answer;
}

TXmlAnswer Exchange(const QString &command, const TXmlBlocks &blocks, const QString &parameters, const TCall &call)
{
    return post(command, blocks, blocks.Encode(), parameters, call);
}

TXmlAnswer ExchangeData(const QString &command, const zqxml::TXmlDocument &data, const QString &parameters, const TCall &call)
{
    // These blocks serve the dump only; what is sent comes from EncodeDataBlock().
    TXmlBlocks blocks;
    blocks.Add("data", data);
    return post(command, blocks, EncodeDataBlock(data), parameters, call);
}

void LogSessionError(const QString &source, int project, const ESessionError &error)
{
    const int number = error.number();
    if (number == ssSilentError || number == ssCanceled || number == ssRefused || number == ssAborted)
        return;
    const QString support = tr("contact Sorvane Support Team");
    // Escaping comes first, or the link's own tags would be escaped too. The link appears only
    // where the error text contains exactly the translated phrase.
    const QString html = error.text().toHtmlEscaped().replace(support, "<a href=\"sendmgr://SupportRequest\">" + support + "</a>");
    zqVaxoUtils::MessageToMeX(source, project, core::withLinks(html), core::GoesWhenClicked | (number == ssRejected ? core::LogWarning : core::LogError),
                              number == ssTimeout || number == ssNoConnection ? "connection.test" : "");
}

} // namespace Sessionxml
