/*
 * Builds line edits that hold a path and turns other notations into one. The three builders differ
 * in the Qt dialog they hand to dialogEdit(), which makes the edit from the caller's string, adds
 * the button and calls takePaths(). From then on what the user types, pastes or drops passes
 * through one handler, which rewrites text that begins as a file address or with "~/".
 */
#include "zqDialogUtils/uFileDialogs.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqctrls/uSTComboEdits.h"
#include <QApplication>
#include <QDir>
#include <QDropEvent>
#include <QFileDialog>
#include <QMimeData>
#include <QUrl>

namespace zqDialogUtils {

namespace {

class DroppedFile : public QObject
{
    using QObject::QObject;
    bool eventFilter(QObject *edit, QEvent *event) override
    {
        if (event->type() == QEvent::Drop && static_cast<QDropEvent *>(event)->mimeData()->urls().value(0).isLocalFile())
            static_cast<QLineEdit *>(edit)->clear(); // it would stand amid the old path
        return false;
    }
};

} // namespace

void takePaths(QLineEdit *edit)
{
    edit->installEventFilter(new DroppedFile(edit));
    // Queued, since others are told of it first.
    QObject::connect(edit, &QLineEdit::textEdited, edit, [edit] {
        const QString text = edit->text(); // a fast typist is further on
        // setText() doesn't emit textEdited, so a rewrite can't start another. Of several lines
        // only the first counts. "~/a" loses its "~", and "/a" goes behind the home path.
        if (text.startsWith(u"file:///"))
            edit->setText(QUrl(text.section(u'\n', 0, 0)).toLocalFile());
        else if (text.startsWith(u"~/"))
            edit->setText(QDir::homePath() + text.sliced(1));
    }, Qt::QueuedConnection);
}

QLineEdit *dialogEdit(QString &text, const QString &hint, std::function<QString(const QString &)> choose)
{
    QLineEdit *edit = zqStSkinCtrls::editor(text);
    const auto open = [edit, choose = std::move(choose)] {
        if (const QString chosen = choose(platform::dialogStart(edit->text())); !chosen.isEmpty())
            edit->setText(chosen);
    };
    zqctrls::editButton(edit, "main/folders/browse", hint, open, QKeySequence(Qt::Key_F4));
    takePaths(edit);
    return edit;
}

QLineEdit *fileEdit(QString &fileName, const QString &filter, const QString &caption)
{
    return dialogEdit(fileName, tr("Choose a file"),
        [=](const QString &now) { return QFileDialog::getOpenFileName(QApplication::activeWindow(), caption, now, filter); });
}

QLineEdit *saveFileEdit(QString &fileName, const QString &filter, const QString &caption)
{
    return dialogEdit(fileName, tr("Choose a file"),
        [=](const QString &now) { return QFileDialog::getSaveFileName(QApplication::activeWindow(), caption, now, filter); });
}

QLineEdit *folderEdit(QString &folder, const QString &caption)
{
    QLineEdit *edit = dialogEdit(folder, tr("Choose a folder"),
        [=](const QString &now) { return QFileDialog::getExistingDirectory(QApplication::activeWindow(), caption, now); });
    edit->setMaxLength(4000); // as much as is stored
    return edit;
}

} // namespace zqDialogUtils
