#pragma once
// The dialog "Send report by e-mail".
#include "jxEMail/MailSender.h"

namespace jxEMail {

// Changes nothing but on true. `fields` are those of the IjxEMailStorage.
bool EditMail(core::InamedValues &params, AttachmentList &files, core::InamedValues &fields, const IjxEMail::Attachments &render);

} // namespace jxEMail
