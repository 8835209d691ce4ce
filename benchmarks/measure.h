#pragma once
// For benchmarks of windows: fills their tables, and times what a person waits for.
#include "platform/database/Database.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <cstdio>
#include <ctime>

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
    std::printf("%-44s %5lld ms (processor %ld)\n", what, time.elapsed(), (std::clock() - before) * 1000 / CLOCKS_PER_SEC);
}
