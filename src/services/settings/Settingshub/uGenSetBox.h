#pragma once
// The page "General" of the Settings dialog: a tree of pages.
#include "Settingshub/Pages.h"
#include "zqVaxoNav/SettingsPages.h"

namespace Settingshub {

class TGenSettingsBox : public zqVaxoNav::TSettingsPages
{
public:
    explicit TGenSettingsBox(QWidget *parent = nullptr);
    void LoadSettings();
    void SaveSettings();

private:
    void add(const QString &name, TSettingsPage *page, QTreeWidgetItem *group, int helpContext);

    QList<TSettingsPage *> m_settings;
};

} // namespace Settingshub
