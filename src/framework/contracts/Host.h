#pragma once
// What everybody may ask of the main window. Without one (in the backup tool, in tests) nothing happens and the answer is no.
//
//     core::Host()->openHelp("ErrorCodes.chm", "HTML/ErrorCodes.htm");
//     if (core::Host()->showSettings({}, "mail transfer")) …
#include "core/Coreinst.h"

class QWidget;

namespace core {

enum class Service { Pomvia = 1001, Monitoring = 1002, Analytics = 1003 }; // links name them by these numbers

// Main thread, but for the first three.
class IHost : public virtual IInterface
{
public:
    static constexpr Iid<IHost> iid{"{67689988-854F-42BA-B68C-FCEFC4D4DF9D}"};
    virtual int currentProject() { return 0; } // that is selected in the Project Manager
    // A message box in its own time, or a balloon while the window is hidden. With `accepted` the box can be cancelled.
    virtual void tell(const QString & /*text*/, const QString & /*caption*/, LogKind, std::function<void()> /*accepted*/ = {}) {}
    virtual bool sessionEnds() { return false; } // the user's on this computer, so ask no questions
    virtual bool isClosing() { return false; } // not yet while it asks whether it may

    virtual QWidget *window() { return nullptr; }
    virtual bool openHelp(const QString & /*book*/, const QString & /*page*/ = {}) { return false; } // false: there is no such page
    virtual bool openHelp(int /*context*/) { return false; }
    // Opens the settings, without a plug-in those of the program itself. True: the user has changed them.
    virtual bool showSettings(const QString & /*plugin*/, const QString & /*page*/ = {}) { return false; }
    virtual void openTool(const QString & /*plugin*/, int /*project*/) {}
    virtual void addProject() {}
    virtual void setUp(Service, int /*project*/) {}
    virtual void checkForUpdates() {}

    // For the base classes of tool windows.
    virtual void reportCommandsChanged() {} // the tool in front is asked for its own
    virtual void toolRefused() {}                // the program stays open
    virtual void toolClosed() {}                 // the program goes on closing
};

inline Ref<IHost> Host()
{
    const auto host = query<IHost>(Core()->Find("host"));
    return host ? host : std::make_shared<Object<IHost>>();
}

} // namespace core
