/*
 * Plays the user: every 2 ms a timer looks for an active message box, which still works while the
 * tested code waits inside that box.
 */
#pragma once
#include <QAbstractButton>
#include <QApplication>
#include <QMessageBox>
#include <QTimer>

// In each message box presses the first of `buttons` that it has; else OK, else Cancel.
struct BoxUser
{
    BoxUser()
    {
        timer.callOnTimeout([this] {
            const auto box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
            if (!box)
                return;
            // Noted before `onBox` runs, so that it can count the present box too.
            told += box->text().simplified();
            if (onBox)
                onBox(*box);
            for (const QString &name : buttons + QStringList{"OK", "Cancel"}) {
                for (QAbstractButton *button : box->buttons()) {
                    if (button->text().remove(u'&') == name)
                        return button->click();
                }
            }
            // No known button was found; closing keeps the caller from waiting forever.
            box->close();
        });
        timer.start(2);
    }

    QStringList buttons, told;
    std::function<void(QMessageBox &box)> onBox;
    QTimer timer;
};
