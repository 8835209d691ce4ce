#pragma once
// A tool's part of the settings dialog: the names of its pages at the left, the chosen page at the right. Links of the form
// "settings://tool/page" open a page by its name.
#include <QWidget>

class QStackedWidget;
class QTreeWidget;

namespace zqdlgs {

class TSettingsPages : public QWidget
{
public:
    explicit TSettingsPages(QWidget *parent, QWidget *belowNames = nullptr);

    void add(const QString &name, QLayout *page); // the first one tells of the others, and stands above them
    void clear();

private:
    QTreeWidget *m_tree;
    QStackedWidget *m_pages;
};

} // namespace zqdlgs
