#pragma once
// The sitemap generator, on a tab of the page editor's window:
//
//     m_sitemaps = new zqSitemaps::TFrameSitemaps(*this);              in StartUp()
//     m_sitemaps->SetProject(id, description, url);                   at each change of the project
//     if (m_sitemaps->Generating()) {                                 in CloseQuery()
//         m_sitemaps->CloseWhenDone();
//         return false;
//     }
//
// It reads the project when it is next on the screen. Nothing has to be done when the window goes.
#include <QWidget>
#include <memory>

namespace Coreforms {
class TPluginForm;
}

namespace zqSitemaps {

class TFrameSitemaps : public QWidget
{
public:
    explicit TFrameSitemaps(Coreforms::TPluginForm &window);
    ~TFrameSitemaps() override;

    void SetProject(int id, const QString &name, const QString &url);
    bool Generating() const;
    void CloseWhenDone(); // stops the generation, then closes the window

protected:
    void showEvent(QShowEvent *event) override;

private:
    class Private;
    std::unique_ptr<Private> d;
};

} // namespace zqSitemaps
