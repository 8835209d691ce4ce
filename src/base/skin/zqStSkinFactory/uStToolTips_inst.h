#pragma once

class QWidget;
class QPoint;

namespace zqStSkinFactory {

// Shows the widget's tip with the short-cut of its action, "Save (Ctrl+S)", and a long one in several lines.
// False when the widget has none.
bool ShowToolTip(QWidget *widget, const QPoint &position);

} // namespace zqStSkinFactory
