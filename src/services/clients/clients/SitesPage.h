#pragma once
// The client editor's two pages about sites. They change the client that they are given.
#include "Clientcore/Client.h"
#include "zqStSkinTree/TreeCtrl.h"

class QComboBox;
class QPushButton;
class QStackedWidget;

namespace clients {

class TSitesPage : public QWidget
{
public:
    TSitesPage(const Clientcore::TClientViewer &stored, Clientcore::TClientViewer &client, std::function<void()> changed);
    void Load(); // after the client has been loaded or saved

private:
    enum Filter { AllSites, UnusedSites, OwnSites };
    void buildSites();
    void setAllSites(Qt::CheckState state);
    void takeChecks();

    const Clientcore::TClientViewer &m_stored;
    Clientcore::TClientViewer &m_client;
    const std::function<void()> m_changed;
    QMap<int, Clientcore::TSitesClient> m_removed; // checked again, they have their services back
    QComboBox *m_filter;
    zqStSkinTree::TTree *m_tree;
    QStackedWidget *m_views;
    QPushButton *m_all, *m_none;
};

class TServicesPage : public QWidget
{
public:
    TServicesPage(Clientcore::TClientViewer &client, std::function<void()> changed);
    void BuildGrid();

private:
    void openPermissions();

    Clientcore::TClientViewer &m_client;
    const std::function<void()> m_changed;
    zqStSkinTree::TTree *m_tree;
    QStackedWidget *m_views;
    QPushButton *m_open;
};

} // namespace clients
