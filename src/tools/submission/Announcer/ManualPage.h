#pragma once
// The tab "Manual submission": the directories, what is known of each, and a browser that fills in their forms.
#include "Announcer/Session.h"

namespace Announcer {

class TManualPage : public TSessionPage
{
public:
    virtual void SaveNotes() = 0;
    virtual void LeaveSubmissionPage() = 0;

protected:
    using TSessionPage::TSessionPage;
};

TManualPage *NewManualPage(TSession &session);

} // namespace Announcer
