#pragma once
// The sitemap generator, on a tab of the page editor's window:
//
//     m_sitemaps = new zqSitemaps::TFrameSitemaps(*this, *projects);   in StartUp()
//     m_sitemaps->SetProject(id, description, url);                   at each change of the project
//     if (m_sitemaps->Generating()) {                                 in CloseQuery()
//         closeWhenDone();
//         m_sitemaps->Stop();
//         return false;
//     }
//
// It reads the project when it is next on the screen. Nothing has to be done when the window goes.
#include <QWidget>

namespace Coreforms {
class TPluginForm;
}

namespace zqSitemaps {

struct TProject
{
    int id = 0;
    QString name{}, url{};
};

class TFrameSitemaps : public QWidget
{
public:
    // The box of projects is closed during a generation, which another project would end.
    TFrameSitemaps(Coreforms::TPluginForm &window, QWidget &projects);

    void SetProject(int id, const QString &name, const QString &url);
    bool Generating() const;
    void Stop(); // the generation; its end is a workDone() of the window

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    class Content;
    void load();

    Coreforms::TPluginForm &m_window;
    QWidget &m_projects;
    TProject m_project;
    Content *m_content = nullptr; // made when it is first shown
    bool m_loaded = false;
};

} // namespace zqSitemaps
