#pragma once
// What is moved or sized with the mouse. Esc during the drag puts it back.
#include <QPoint>
#include <functional>

class QGroupBox;
class QWidget;

namespace zqStSkinCtrls {

// At a press of the left button `begin` answers with what follows the mouse from then on, or with nothing where there is no drag.
using Follow = std::function<void(QPoint distance)>;
void onDrag(QWidget *grip, std::function<Follow(QPoint pressed)> begin);

// A grip at the left of a panel that has a row for its layout: dragging it to the left widens the panel.
void addResizer(QWidget *panel, int minSize = 75);

// A sheet that no layout places is moved by its header.
void moveByHeader(QGroupBox *sheet);

} // namespace zqStSkinCtrls
