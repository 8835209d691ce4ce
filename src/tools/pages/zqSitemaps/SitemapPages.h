#pragma once
// The tab "Setup and generate": the project's pages, what the sitemaps tell of them, and a preview.
#include "zqSitemaps/PageParameters.h"
#include "zqSitemaps/uSitemapsFrame.h"
#include <QTimer>

namespace zqStSkinTree {
class TTree;
}
namespace zqie {
class PageViewer;
}

namespace zqSitemaps {

class TSitemapPages : public QWidget
{
public:
    TSitemapPages(TSitemapDat &data, const QString &plugin);

    void Load(const TProject &project);
    void Refresh(); // the dates that a generation got from the site
    bool HasPages() const { return !m_pages.empty(); }
    void Save();   // the parameters, into the pages for which they were edited
    void Settle(); // the same, but asks first when these are several

    std::function<void()> OnLoaded;

private:
    void reload();
    void display();
    void manageList();
    std::vector<size_t> selected() const;

    TSitemapDat &m_data;
    const QString m_plugin;
    TProject m_project;
    std::vector<TPage> m_pages;
    std::vector<size_t> m_edited; // pages that the parameters belong to
    zqStSkinTree::TTree *m_list;
    TPageParameters *m_parameters;
    zqie::PageViewer *m_preview;
    QPushButton *m_selectAll, *m_deselectAll;
    QTimer m_timer;
};

} // namespace zqSitemaps
