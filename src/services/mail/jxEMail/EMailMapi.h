#pragma once
// The user's own mail program: it opens with the mail filled in, and the user sends it there.
#include "jxEMail/MailSender.h"

namespace jxEMail {

enum class MailProgram { Ready, NoneChosen, Missing };
MailProgram CheckMapiClient();

// The program gets copies of the files, which it may read long after this returns.
void SendByMapi(const core::InamedValues &params, const AttachmentList &attachments);

} // namespace jxEMail
