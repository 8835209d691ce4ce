#pragma once
// What the audit's settings page and the options dialog of a project are both made of.
#include "zqStSkinCtrls/Blocks.h"
#include <array>

class QListWidget;
class QListWidgetItem;

namespace Inspectcfg {

// A list of masks that are edited in place. It writes each change into `masks`: trimmed, without empty ones.
class TMaskList : public QWidget
{
public:
    // The names of the list, and of Add, Edit, Delete and Clear all.
    TMaskList(QStringList &masks, const std::array<const char *, 5> &names);

    TMaskList *offerDefault(const char *name, const QString &text, const QStringList &masks);
    void EndLabelEdit(); // takes what is being typed
    // Goes to the first mask of which `problem` tells one, and says it there. False: there is one.
    bool check(const std::function<QString(const QString &mask)> &problem);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void fill(const QStringList &masks);
    QListWidgetItem *append(const QString &mask);
    void add();
    void edit(QListWidgetItem *item);
    void replaceBy(const QStringList &masks);
    void write();
    void enableButtons();

    QStringList &m_masks;
    QListWidget *m_list;
    QPushButton *m_edit, *m_delete, *m_clear;
    QVBoxLayout *m_buttons;
};

template<class Widget>
Widget *helped(int context, Widget *widget)
{
    widget->setProperty("helpContext", context);
    return widget;
}

} // namespace Inspectcfg
