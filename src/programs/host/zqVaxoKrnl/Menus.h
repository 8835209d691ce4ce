#pragma once
// What stands in which menu and bar, in Menus.cpp.

class QToolBar;

namespace zqVaxoKrnl {

class THostForm;

// Once all commands are there.
void BuildMenus(THostForm &form);
void FillBar(QToolBar &bar, const THostForm &form);

} // namespace zqVaxoKrnl
