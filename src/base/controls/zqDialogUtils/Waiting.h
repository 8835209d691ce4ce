#pragma once
#include "zqDialogUtils/uSplashFactory.h"
#include <QDialog>

namespace zqDialogUtils {

// While a page waits for the network: its dialog can do nothing but stop that, by the splash's button or by being closed.
class TWaiting : QObject
{
public:
    TWaiting(const QWidget &page, const QString &text, const QString &button, const std::function<void()> &stop)
        : m_closed(controlsOf(*page.window())), m_splash(text, button, stop, page.window())
    {
        if (const auto dialog = qobject_cast<QDialog *>(page.window()))
            connect(dialog, &QDialog::finished, this, stop);
    }
    void setText(const QString &text) { m_splash.setText(text); } // any thread

private:
    static QList<QWidget *> controlsOf(const QWidget &window)
    {
        QList<QWidget *> controls = window.findChildren<QWidget *>(Qt::FindDirectChildrenOnly);
        controls.removeIf([](const QWidget *each) { return each->isWindow(); });
        return controls;
    }

    Closed m_closed;
    Splash m_splash;
};

} // namespace zqDialogUtils
