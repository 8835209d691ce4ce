#pragma once
// The project's pages at the left of the tabs, local copies or web pages, and the one that is chosen among them.
#include "Pagegrader/AnDB.h"
#include "core/Events.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace Pagegrader {

class PageSheet : public QWidget
{
    Q_OBJECT

public:
    explicit PageSheet(TANDB &data);

    void openProject(const QString &siteUrl); // that the data has now
    void ManageList();
    void setFocus() { m_list->setFocus(); }
    TANDB &data() const { return m_data; }
    int count() const { return int(m_pages.size()); }

    bool isLocal() const { return m_mode->current() == 0; }
    const TPageRow *page() const { return m_page ? &*m_page : nullptr; }
    QString address() const; // of that page, or its whole path
    void change(const std::function<void(TPageRow &page)> &edit); // stores it; when that fails, it is chosen again as it was

Q_SIGNALS:
    void leaving(); // the last moment for changes of the page
    void chosen();

private:
    void fill();
    void choose();
    void readPathMode();
    QString shown(const QString &page) const;

    TANDB &m_data;
    zqStSkinCtrls::ViewSwitch *m_mode;
    zqStSkinTree::TTree *m_list;
    std::vector<TANDB::TListed> m_pages;
    std::optional<TPageRow> m_page;
    QString m_siteUrl;
    bool m_shortPaths = true, m_checkedOnly = false;
    core::Subscription m_settings;
};

} // namespace Pagegrader
