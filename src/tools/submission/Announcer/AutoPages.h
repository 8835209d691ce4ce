#pragma once
// The three pages of the tab "Auto submission".
#include "Announcer/Session.h"

namespace Announcer {

class TResponsesPage : public TSessionPage
{
public:
    virtual void FocusEngine(const QString &name) = 0;

protected:
    using TSessionPage::TSessionPage;
};

QWidget *NewEnginesPage(TSession &session);
QWidget *NewSubmissionPage(TSession &session, std::function<void()> submit, std::function<void(const QString &engine)> showResponses);
TResponsesPage *NewResponsesPage(TSession &session, std::function<void()> submit);

void ChooseEngines(TSession &session); // "List of engines"

} // namespace Announcer
