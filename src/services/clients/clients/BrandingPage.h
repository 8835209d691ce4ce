#pragma once
#include "Clientcore/Profile.h"
#include "core/Events.h"
#include <QWidget>
#include <functional>
#include <optional>

class QLabel;
class QMenu;
class QPushButton;

namespace clients {

class TFailureBar;
class TreportPreviewHTML;

// The client editor's last page, on which the client's branding profile is chosen, and profiles are made and changed.
class TBrandingPage : public QWidget
{
public:
    TBrandingPage(int &profileId, std::function<void()> changed);

private:
    void navigatePreviews();
    void fillProfilesMenu();
    void selectProfile(int id);
    void edit(const Clientcore::TProfile &loaded);
    void create(const QString &header, const std::optional<Clientcore::TProfile> &source);
    void rename();
    void remove();
    QString nextUntitledName() const;

    int &m_profileId;
    const std::function<void()> m_changed;
    std::optional<Clientcore::TProfile> m_shown; // with its contents; none when these can't be had
    TFailureBar *m_failure;
    QMenu *m_menu;
    QPushButton *m_profiles;
    TreportPreviewHTML *m_controls, *m_report;
    QWidget *m_previews, *m_fault;
    core::Subscription m_engine;
};

} // namespace clients
