#pragma once
// Which services a client has for one site, and which of their reports.
#include "Clientcore/Client.h"
#include "Clientcore/ViewerMenu.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"

namespace clients {

class TFrmAccessReports : public zqdlgs::TdlgSimple3
{
public:
    TFrmAccessReports(const QString &url, const Clientcore::TSitesClient &site, const Clientcore::TViewerMenu &menu);
    const Clientcore::TSitesClient &Site() const { return m_site; } // changed once it is accepted
    void accept() override;

private:
    struct Service
    {
        QString key;
        zqStSkinTree::TNode *row = nullptr;
        zqStSkinTree::TTree *tree = nullptr; // none: there is no choice of reports
        QList<std::pair<QString, zqStSkinTree::TNode *>> reports{};
        QStringList permittedAtFirst{};

        QStringList permitted() const;
    };

    void addReports(Service &service, const QList<Clientcore::TMenuGroup> &groups);
    const Service *current() const;
    void showService();
    void checkAll(Qt::CheckState state);

    Clientcore::TSitesClient m_site;
    QList<Service> m_services;
    zqStSkinTree::TTree *m_list;
    QStackedWidget *m_pages;
    QPushButton *m_check, *m_uncheck;
};

} // namespace clients
