#pragma once
#include <QWidget>
#include <functional>

namespace clients {

// The client editor's last page, on which the client's branding profile is chosen.
class TBrandingPage : public QWidget
{
public:
    TBrandingPage(int &profileId, std::function<void()> changed);
};

} // namespace clients
