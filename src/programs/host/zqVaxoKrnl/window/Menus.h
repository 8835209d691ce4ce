#pragma once
#include <QString>

class QMenu;
class QWidget;

namespace zqVaxoKrnl {

class THostForm;

void BuildMenus(THostForm &form); // once all commands are there
// The commands of that menu or bar. What isn't there is left out.
void Fill(QWidget &place, const QString &name, THostForm &form);
QMenu *Menu(const QString &name);

} // namespace zqVaxoKrnl
