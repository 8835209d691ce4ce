#pragma once
// A message to support, and its way there: through the online service, else by the user's mail account.
#include "framework/contracts/SendManager.h"
#include <QStringList>
#include <functional>
#include <stop_token>

namespace zqSupport {

struct TSorvaneLog
{
    sendmgr::Log Bit;
    QString File, Caption;
};
QList<TSorvaneLog> SorvaneLogs(); // those that the suite may write

struct TKindTexts
{
    QString Subject, Title, Header, Info;
};
TKindTexts TextsOf(sendmgr::RequestKind kind);

struct TReportInfoRec
{
    explicit TReportInfoRec(const sendmgr::TRequest &request);

    sendmgr::RequestKind Kind;
    int Options;
    QString FromName, FromEMail, Subject, MessageText;
    QStringList Attachments; // logs among them always travel packed
};

bool CanSend();
bool GoesByMail();

using TProgress = std::function<void(const QString &text)>;
// On a worker. Throws the reason, and Abort after a stop.
void SendReport(const TReportInfoRec &report, std::stop_token stop, const TProgress &progress);

} // namespace zqSupport
