#pragma once
// The project that a tool window works on, at the top of the main window, with a list to choose another one:
//
//     new zqVaxoCtrls::TProjectsBox(*this);    in the window's StartUp()
//
// The window offers core::IProjectForm. The box comes and goes with its window.
#include "Coreforms/Plugform.h"
#include "zqctrls/uSTComboEdits.h"

namespace zqVaxoCtrls {

class TTreeFrame;

class TProjectsBox : public zqctrls::TSTDropDownEdit
{
    Q_OBJECT
public:
    explicit TProjectsBox(Coreforms::TPluginForm &window);

Q_SIGNALS:
    void OnChangingProject(int project, bool &allow);
    void OnChangeProject(int project);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    TProjectsBox(Coreforms::TPluginForm &window, TTreeFrame *list);
    void choose(int project);
    bool isFree(int project);
    void showProject();

    Coreforms::TPluginForm &m_window;
    TTreeFrame *m_list;
};

} // namespace zqVaxoCtrls
