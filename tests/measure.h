#pragma once
// For benchmarks: a program folder of their own, tables that are filled, and the time that a person waits.
#include "platform/database/Database.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <cstdio>
#include <ctime>

// Made before the application, whose windows then appear on no screen unless QT_QPA_PLATFORM names one.
struct OwnHome : QTemporaryDir
{
    OwnHome()
    {
        for (const char *place : {"SORVANE_HOME", "XDG_CONFIG_HOME"})
            qputenv(place, path().toUtf8());
        if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
            qputenv("QT_QPA_PLATFORM", "offscreen");
    }
};

// :I counts from 1.
inline void repeat(platform::Database &database, int count, const QString &statements)
{
    platform::execute(database, QString("EXECUTE BLOCK AS DECLARE I INT = 0; BEGIN WHILE (I < %1) DO BEGIN I = I + 1; ").arg(count)
                                    + statements + " END END");
}

inline void measure(const char *what, const std::function<void()> &work)
{
    QElapsedTimer time;
    time.start();
    const std::clock_t before = std::clock();
    work();
    for (int turn = 0; turn < 3; ++turn) // until it is painted
        QCoreApplication::processEvents();
    std::printf("%-58s %5lld ms (processor %ld)\n", what, time.elapsed(), (std::clock() - before) * 1000 / CLOCKS_PER_SEC);
    std::fflush(stdout); // a file, too, has it at once
}
