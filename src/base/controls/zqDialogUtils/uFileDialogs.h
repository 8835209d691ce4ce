#pragma once
// Line edits for a path on this computer that a dialog can fill, opened by their button or F4. What was typed counts as much as what was chosen.
//
//     field(tr("Logo"), fileEdit(edited.logo, tr("Pictures (*.png *.jpg *.svg)")))
#include <QString>
#include <functional>

class QLineEdit;

namespace zqDialogUtils {

QLineEdit *fileEdit(QString &fileName, const QString &filter = {}, const QString &caption = {}); // an existing file
QLineEdit *saveFileEdit(QString &fileName, const QString &filter = {}, const QString &caption = {});
QLineEdit *folderEdit(QString &folder, const QString &caption = {});
// `choose` gets the text and returns the new one, or an empty one when the user cancelled.
QLineEdit *dialogEdit(QString &text, const QString &hint, std::function<QString(const QString &now)> choose);
// In another line edit for paths. What comes from a file manager, pasted or dropped, is an address, and only shells know "~".
void takePaths(QLineEdit *edit);

} // namespace zqDialogUtils
