#pragma once
// A tool's page of the settings dialog that is several: their tree at the left, the chosen one beside it. It follows the host's
// message that names a page.
//
//     QTreeWidgetItem *all = addOverview(tr("Journal settings"), {text(tr("What the journal records."))});
//     add(tr("General"), column({…}), all);
#include "zqStSkinCtrls/Blocks.h"

class QTreeWidget;
class QTreeWidgetItem;

namespace zqVaxoNav {

class TSettingsPages : public QWidget
{
public:
    explicit TSettingsPages(QWidget *parent = nullptr);

    // The first page is shown until another one is chosen.
    QTreeWidgetItem *add(const QString &name, QLayout *page, QTreeWidgetItem *above = nullptr);
    QTreeWidgetItem *addOverview(const QString &name, const QList<zqStSkinCtrls::LayoutItem> &texts); // of those below it
    void clear();
    void open(const QString &name); // in any letter case

private:
    QTreeWidget *m_tree;
    QStackedWidget *m_pages;
};

} // namespace zqVaxoNav
