#pragma once
// Questions and messages that a person may settle for good. Each has a name, under which the registry keeps that.
//
//     if (Coreforms::DSAMessage("VideoTourDownload", QMessageBox::Information, "Sorvane", text,
//                               QMessageBox::Ok | QMessageBox::Cancel, QMessageBox::Ok) == QMessageBox::Cancel) …
#include <QMessageBox>

namespace Coreforms {

bool DSAIdentsGetState(const QString &ident); // true: it is still shown
void DSAIdentsSetState(const QString &ident, bool shown);

// The button that was pressed; `settled` without asking once the user has ticked "Don't show this again" and pressed that one.
// NoButton: any answer settles it, and the caller keeps which.
QMessageBox::StandardButton DSAMessage(const QString &ident, QMessageBox::Icon icon, const QString &caption, const QString &text,
                                       QMessageBox::StandardButtons buttons, QMessageBox::StandardButton settled,
                                       QWidget *parent = nullptr, const QString &settlingText = {}); // in place of that one

} // namespace Coreforms
