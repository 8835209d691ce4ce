#pragma once
// Services and contacts. What the user changes stays here until the online service has taken it, whatever is synchronised meanwhile.
#include "monitoring/Page.h"
#include "zqDialogUtils/uSplashFactory.h"

class QGroupBox;
class QPushButton;

namespace zqStSkinCtrls {
class NoticeBar;
}
namespace zqStSkinTree {
class TTree;
}

namespace monitoring {

class TServiceControls;

class TSetupPage : public TmonPage
{
public:
    explicit TSetupPage(const Ref<Watchmgr::ImonProject> &project);
    ~TSetupPage() override { m_stop.request_stop(); }

    void Refresh() override;
    void ShowProject() override;
    QString Activity() const override;
    bool HasEdits() const;
    bool HasUnsent() const; // the last changes that were sent have not been taken

protected:
    void hideEvent(QHideEvent *) override;

private:
    QGroupBox *servicesSheet();
    QGroupBox *contactsSheet();
    void fillContacts(qsizetype focused);
    qsizetype focusedContact() const; // -1: none
    void showState();

    void editContact(qsizetype index, const Watchmgr::TmonObject &contact); // -1: a new one
    void saveContactAs();
    void deleteContact();
    void simulateFailure();
    bool mayDropBasicServices();
    void highlight();
    void apply(bool withServices);
    void sendEdits(bool withServices);
    void discardEdits();
    void send(Watchmgr::TmonRequest request);
    void cancelSending();

    const Ref<Watchmgr::ImonProject> m_project;
    Watchmgr::TClientLabels m_contacts; // those not yet sent are marked as modified
    bool m_servicesEdited = false;
    TServiceControls *m_services;
    zqStSkinTree::TTree *m_tree;
    zqStSkinCtrls::NoticeBar *m_applying, *m_unsent;
    QGroupBox *m_servicesSheet, *m_contactsSheet;
    QPushButton *m_highlight, *m_refresh, *m_apply, *m_cancel, *m_edit, *m_saveAs, *m_delete, *m_simulate;
    std::optional<zqDialogUtils::Closed> m_closed; // these two while a request runs
    std::optional<zqDialogUtils::Splash> m_splash;
    std::stop_source m_stop;
};

} // namespace monitoring
