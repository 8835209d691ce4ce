#pragma once
// The page "General" of the Settings dialog: a tree of pages.
#include "Settingshub/Pages.h"

class QLabel;
class QStackedWidget;
class QTreeWidget;
class QTreeWidgetItem;

namespace Settingshub {

class TGenSettingsBox : public QWidget
{
public:
    explicit TGenSettingsBox(QWidget *parent = nullptr);
    void LoadSettings();
    void SaveSettings();
    void Open(const QString &page); // by its name in the tree: "mail transfer"

private:
    QTreeWidgetItem *add(const QString &name, QWidget *page, QTreeWidgetItem *group = nullptr);
    QTreeWidgetItem *addGroup(const QString &name, const QList<QLabel *> &texts);

    QTreeWidget *m_tree;
    QStackedWidget *m_pages;
    QList<TSettingsPage *> m_settings;
};

} // namespace Settingshub
