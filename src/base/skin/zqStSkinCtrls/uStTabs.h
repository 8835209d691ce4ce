#pragma once
#include <QTabWidget>
#include <functional>

namespace zqStSkinCtrls {

// Asked before the user comes to another of the tabs. A click at one that is refused does nothing; keys go on to the next.
void askBeforeChange(QTabWidget *tabs, std::function<bool(int index)> canChange);

} // namespace zqStSkinCtrls
