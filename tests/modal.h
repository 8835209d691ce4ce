// What a user does in modal dialogs. Say it before the call that opens the dialog:
//
//     inDialog("Keywords", [](QDialog &dialog) {
//         control<QPlainTextEdit>(dialog, "MultiEdit").setPlainText("green tea");
//         press(dialog, QDialogButtonBox::Ok);
//     });
//     list.AddPhrasesByDialog();
#pragma once
#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QPointer>
#include <QPushButton>
#include <QTimer>
#include <gtest/gtest.h>

// Acts once, as soon as a dialog whose title begins so is on top. One that is still open afterwards fails the test.
inline void inDialog(const QString &title, std::function<void(QDialog &dialog)> act)
{
    const auto timer = new QTimer(qApp);
    QObject::connect(timer, &QTimer::timeout, [=] {
        const QPointer dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        if (!dialog || !dialog->windowTitle().startsWith(title))
            return;
        timer->stop();
        act(*dialog);
        if (dialog && dialog->isVisible()) {
            ADD_FAILURE() << "still open: " << title.toStdString();
            dialog->done(0);
        }
        timer->deleteLater();
    });
    timer->start(1);
}

template<class Control = QWidget>
Control &control(const QObject &window, const char *name)
{
    if (const auto found = window.findChild<Control *>(name))
        return *found;
    qFatal("There is no control %s", name);
}

inline void press(QDialog &dialog, QDialogButtonBox::StandardButton button)
{
    dialog.findChild<QDialogButtonBox *>()->button(button)->click();
}

inline void answer(const QString &title, QDialogButtonBox::StandardButton button)
{
    inDialog(title, [button](QDialog &dialog) { press(dialog, button); });
}
