#pragma once
// The picture in the middle of the screen while a program starts.
#include <QIcon>

class QLabel;

namespace zqDialogUtils {

// It is on the screen when this returns, and deletes itself as soon as another window paints. Its text is the caller's to set.
QLabel *ShowLogoSplashForm(const QIcon &picture, QSize size);

} // namespace zqDialogUtils
