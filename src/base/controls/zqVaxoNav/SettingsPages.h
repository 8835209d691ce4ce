#pragma once
// A tool's page of the settings dialog that is several: their tree at the left, the chosen one beside it.
//
//     QTreeWidgetItem *all = addOverview(tr("Journal settings"), {text(tr("What the journal records."))});
//     add(tr("General"), column({…}), all);
#include "framework/contracts/SettingsPages.h"
#include "zqStSkinCtrls/Blocks.h"

class QTreeWidget;
class QTreeWidgetItem;

namespace zqVaxoNav {

class TSettingsPages : public QWidget, public core::ISettingsPages
{
public:
    explicit TSettingsPages(QWidget *parent = nullptr);

    enum { HelpContext = Qt::UserRole + 1 }; // may be set at a page's item: its help while the tree has the focus

    // The first page is shown until another one is chosen.
    QTreeWidgetItem *add(const QString &name, QLayout *page, QTreeWidgetItem *above = nullptr);
    QTreeWidgetItem *addOverview(const QString &name, const QList<zqStSkinCtrls::LayoutItem> &texts); // of those below it
    void clear();
    void open(const QString &name) override;
    void openPageOf(const QWidget *control);

private:
    QTreeWidget *m_tree;
    QStackedWidget *m_pages;
};

} // namespace zqVaxoNav
