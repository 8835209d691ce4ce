#pragma once
// The two pages of the tab "Setup".
#include "Announcer/Session.h"
#include "Announcer/Validation.h"

class QLabel;
class QPushButton;

namespace Announcer {

class TSetupPage : public TSessionPage
{
    Q_OBJECT

public:
    [[nodiscard]] virtual bool Save() = 0;            // false: the user wants to go on editing
    [[nodiscard]] virtual bool Leave() { return Save(); } // for another tab
    virtual bool IsFetching() const { return false; }
    virtual void StopFetching() {}

protected:
    TSetupPage(TSession &session, int helpContext, int follows);
    bool IsDirty() const;
    void SetDirty(bool dirty);
    QStringList Required() const { return Data().RequiredDetails(m_session.Knowledge); }
    void MarkRequired(); // with asterisks
    bool Accepts(const TFindings &findings); // asks; after a no the first field concerned has the focus
    bool eventFilter(QObject *field, QEvent *event) override; // Enter leads to the next one

    QPushButton *const m_save;
    QLabel *const m_note; // about the asterisks
};

TSetupPage *NewSiteInfoPage(TSession &session);
TSetupPage *NewPageDetailsPage(TSession &session);
void ShowMissingData(QWidget *window, const TMissingData &missing);
QWidget *NewPagesMemo(const QList<TPage> &pages);

} // namespace Announcer
