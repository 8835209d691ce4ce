#pragma once
// Mails by the user's accounts.
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"

namespace jxEMail {

struct Attachment
{
    QString fileName;
    bool isReport = false; // made for this mail; else the user added it
};
using AttachmentList = QList<Attachment>;
bool AddOnce(AttachmentList &list, const Attachment &attachment); // false: it was there

// "Bob <b@a.test>, c@a.test"
struct MailAddress
{
    QString name, address;
};
QList<MailAddress> ReadAddresses(const QString &text);

QByteArray ComposeMail(
    const core::InamedValues &params, const AttachmentList &attachments, const jxEMailAccounts::EmailAccount &sender);
void SendBySmtp(const core::InamedValues &params, const AttachmentList &attachments, const std::stop_token &stop = {});

} // namespace jxEMail
