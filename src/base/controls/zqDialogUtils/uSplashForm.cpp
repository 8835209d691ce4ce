/*
 * Puts a start picture on the screen and removes it without the caller's help.
 * ShowLogoSplashForm() shows the label at once, and the label watches the events of the whole
 * application until another widget is about to paint.
 */
#include "zqDialogUtils/uSplashForm.h"
#include <QApplication>
#include <QLabel>
#include <QPainter>
#include <QScreen>

namespace zqDialogUtils {

namespace {

// It goes past the window manager, for whose answer the start would have to wait, as it does with QSplashScreen.
class TLogoSplashForm : public QLabel
{
public:
    explicit TLogoSplashForm(const QIcon &picture) : QLabel(nullptr, Qt::SplashScreen | Qt::BypassWindowManagerHint), m_picture(picture)
    {
        setObjectName("LogoSplashForm");
        setAttribute(Qt::WA_ShowWithoutActivating);
        setAlignment(Qt::AlignLeft | Qt::AlignTop);
        setMargin(10);
        qApp->installEventFilter(this);
    }

private:
    void paintEvent(QPaintEvent *event) override
    {
        QPainter painter(this);
        m_picture.paint(&painter, rect());
        // Ended before QLabel opens its own painter on the same widget, to draw the text over the
        // picture.
        painter.end();
        QLabel::paintEvent(event);
    }
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        if (event->type() == QEvent::Paint && watched != this && watched->isWidgetType()) {
            // Only the first foreign paint counts. The object is still handling an event here,
            // hence deleteLater().
            qApp->removeEventFilter(this);
            hide();
            deleteLater();
        }
        return false;
    }

    const QIcon m_picture;
};

} // namespace

QLabel *ShowLogoSplashForm(const QIcon &picture, QSize size)
{
    auto *logo = new TLogoSplashForm(picture);
    logo->setGeometry(QRect(logo->screen()->geometry().center() - QPoint(size.width(), size.height()) / 2, size));
    logo->show();
    QGuiApplication::sync();
    return logo;
}

} // namespace zqDialogUtils
