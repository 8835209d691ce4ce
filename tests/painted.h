// What a widget paints after a change. Where it doesn't, the former state stays in sight.
//
//     EXPECT_EQ(painted(name, [&] { mark.click(); }).boundingRect(), name.rect());
#pragma once
#include <QCoreApplication>
#include <QPaintEvent>
#include <QWidget>
#include <functional>

inline QRegion painted(QWidget &widget, const std::function<void()> &change)
{
    struct : QObject
    {
        bool eventFilter(QObject *, QEvent *event) override
        {
            if (event->type() == QEvent::Paint)
                region += static_cast<QPaintEvent *>(event)->region();
            return false;
        }
        QRegion region;
    } seen;
    QCoreApplication::processEvents();
    widget.installEventFilter(&seen);
    change();
    QCoreApplication::processEvents();
    return seen.region;
}
