#pragma once
// A list of projects to choose from: search line, tree, "Add Site", a switch for projects without the tool's service. It follows
// changes of the projects and the options that all such lists share.
#include "zqVaxoCtrls/uProjectTree.h"
#include <QWidget>

class QCheckBox;
class QLabel;
class QLineEdit;
class QTimer;
class QTreeView;

namespace zqVaxoCtrls {

class TTreeFrame : public QWidget
{
    Q_OBJECT
public:
    // The descriptor tells how to know the projects with the tool's service. Without a tool there is no such switch.
    explicit TTreeFrame(const Ref<core::IPluginHelper> &plugin = {}, bool offerThoseInUse = true);
    ~TTreeFrame() override;

    int Project() const; // the current one, 0 while there is none
    void SetProject(int project);
    void Search(const QString &typed); // goes on in the search line
    bool Lists(int project) const { return m_projects.IndexOf(project).isValid(); }

Q_SIGNALS:
    void Changed();             // another one is current, or the list is a new one
    void Chosen(int project);   // by a click
    void Accepted(int project); // by a double click or Enter, also in the search line when it has found only this one

protected:
    void showEvent(QShowEvent *event) override;

private:
    void reload();
    void applyOptions();
    void storeOptions();

    TProjectTree m_projects;
    QLineEdit *m_search;
    QLabel *m_nothing;
    QTreeView *m_tree;
    QCheckBox *m_hideUnactive;
    QAction *m_descriptionOnly, *m_descriptionAndUrl;
    QTimer *m_timer;
};

} // namespace zqVaxoCtrls
