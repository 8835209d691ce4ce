#pragma once
// The pages of the program's own settings. Each reads its settings when it is made, and edits a copy.
#include "core/Plugins.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QWidget>

namespace Settingshub {

class TSettingsPage : public QWidget
{
public:
    virtual bool MayBeSaved() { return true; } // asked of all pages before the first is saved; a page that refuses has told why
    virtual void Save() = 0;
    virtual bool ChangesConnection() const { return false; } // it holds what a test would not yet use
};

TSettingsPage *NewLimitsPage();
TSettingsPage *NewHttpPage();
TSettingsPage *NewProxyPage();
TSettingsPage *NewMailPage();
TSettingsPage *NewConnectionTestPage(const QList<TSettingsPage *> &connectionPages);
TSettingsPage *NewLogoPage();
TSettingsPage *NewHeaderPage();
TSettingsPage *NewFooterPage();
TSettingsPage *NewColorSchemePage();
TSettingsPage *NewLanguagePage();
TSettingsPage *NewSoftwarePage();
TSettingsPage *NewKnowledgeBasePage();
TSettingsPage *NewBackupDirectoryPage();
TSettingsPage *NewAutomaticBackupPage();
TSettingsPage *NewEmergencyRepairPage();
TSettingsPage *NewSoundPage();
TSettingsPage *NewNotificationPage();
TSettingsPage *NewOtherPage();

QList<Ref<core::IPluginHelper>> ToolsWith(const QString &attribute); // "True" at their window's extension; by caption
void TellChangedSettings(); // after pages were saved

// Values of the user's profile.
template<class Value>
Value Stored(const char *name, const Value &missing)
{
    return platform::Registry::value(zqBase::RegDefaultProfileKey(), QLatin1String(name), missing).template value<Value>();
}
inline void Store(const char *name, const QVariant &value)
{
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), QLatin1String(name), value);
}

} // namespace Settingshub
