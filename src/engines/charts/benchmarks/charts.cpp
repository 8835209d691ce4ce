// How long charts take to draw, on a picture as large as a tool window.
#include "PlotwiseImpl/Chart.h"
#include "platform/system/Application.h"
#include <QElapsedTimer>
#include <QImage>
#include <QPainter>
#include <cmath>
#include <cstdio>

using namespace PlotwiseImpl;

// Draws the same chart 50 times. The mean includes a slow first run, while the best time is the
// one least disturbed by other work.
static void measure(const char *what, const TXChart &chart)
{
    // Made once, outside the timed part, so that allocating it doesn't count.
    QImage image(1200, 600, QImage::Format_RGB32);
    // The best time starts far above any real one, so the first run replaces it.
    double best = 1e9, sum = 0;
    constexpr int Runs = 50;
    for (int run = 0; run < Runs; ++run) {
        QElapsedTimer timer;
        timer.start();
        QPainter painter(&image);
        chart.Draw(painter, image.rect());
        painter.end();
        const double time = double(timer.nsecsElapsed()) / 1e6;
        best = std::min(best, time);
        sum += time;
    }
    std::printf("%-40s %6.2f ms, at best %.2f\n", what, sum / Runs, best);
}

template<class Kind>
static void fill(TXChart &chart, int series, int points)
{
    for (int i = 0; i < series; ++i) {
        auto &values = chart.NewSeries<Kind>();
        values.title = QString("Site %1").arg(i + 1);
        // Each series has its own level, a wave, and a scatter of 0 to 40 that is the same in
        // every run. The second value of the first series is 100 + 1.3 + 6, about 107.3.
        for (int j = 0; j < points; ++j)
            values.AddY(100 * (i + 1) + 40 * std::sin(j / 30.0) + (j * 7919 + i * 31) % 41);
    }
}

int main(int argc, char **argv)
{
    // Has to be set before the application is made, which picks the platform; no display is needed
    // then.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    TXChart lines, more, bars, pies;
    fill<TXLineSeries>(lines, 4, 1250);
    measure("5,000 points in 4 lines", lines);
    fill<TXLineSeries>(more, 4, 5000);
    measure("4 lines of 5,000 points", more);
    fill<TXBarSeries>(bars, 4, 1250);
    measure("5,000 bars in 4 series", bars);
    fill<TXPieSeries>(pies, 1, 5000);
    measure("a pie of 5,000 values", pies);
}
