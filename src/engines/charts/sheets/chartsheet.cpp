// Every kind of chart with no value, one, few, negative and missing ones, and thousands: `chartsheet out.png`, to be looked at.
#include "PlotwiseImpl/Chart.h"
#include "platform/system/Application.h"
#include <QImage>
#include <QPainter>
#include <cmath>

using namespace PlotwiseImpl;

int main(int argc, char **argv)
{
    // Qt reads this when the application is made, so it must come first.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    const QStringList kinds = {"TXLineSeries", "TXBarSeries", "TXPieSeries", "TXPointsSeries"};
    const struct
    {
        const char *name;
        int values;
    } columns[] = {{"None", 0}, {"One", 1}, {"Negative and missing", 12}, {"Thousands", 3000}};
    const QSize cell(480, 300);
    // Four columns of 480 by four rows of 300 give a sheet of 1920 by 1200 pixels.
    QImage sheet(cell.width() * int(std::size(columns)), cell.height() * int(kinds.size()), QImage::Format_RGB32);
    sheet.fill(Qt::white);
    QPainter painter(&sheet);
    for (int row = 0; row < kinds.size(); ++row) {
        for (int column = 0; column < int(std::size(columns)); ++column) {
            TXChart chart;
            chart.title.text = QString("%1: %2").arg(kinds[row], columns[column].name);
            for (int series = 0; series < 2; ++series) {
                auto &values = chart.NewSeries(kinds[row]);
                values.title = QString("Site %1").arg(series + 1);
                for (int i = 0; i < columns[column].values; ++i) {
                    // Leaves out the fourth of every five values, in short series only: of twelve,
                    // days 4 and 9 are missing. A single value has index 0 and stays.
                    if (i % 5 == 3 && columns[column].values < 100)
                        values.AddY(qQNaN(), QString("Day %1").arg(i + 1));
                    else
                        values.AddY(30 * std::sin(i / 2.0 + series) + 12 * series, QString("Day %1").arg(i + 1));
                }
            }
            // Eight pixels on each side keep neighbours apart, which leaves 464 by 284 for a
            // chart.
            chart.Draw(painter, QRect(QPoint(column * cell.width(), row * cell.height()), cell).adjusted(8, 8, -8, -8));
        }
    }
    painter.end();
    // The exit code is 1 when the picture can't be written.
    return sheet.save(argc > 1 ? QString::fromLocal8Bit(argv[1]) : QString("charts.png")) ? 0 : 1;
}
