#pragma once
#include <QTest>
#include <QWidget>

// With SCREENSHOTS=folder the tests leave pictures of what they see.
inline void shoot(QWidget &window, const QString &name)
{
    if (const QString folder = qEnvironmentVariable("SCREENSHOTS"); !folder.isEmpty()) {
        QTest::qWait(100);
        window.grab().save(folder + '/' + name + ".png");
    }
}
