#pragma once
#include <QMap>
#include <QWidget>

namespace monitoring {

// What has been measured from one place, in bytes a second.
struct TSpeedRecord
{
    void Begin(); // another test
    void Add(int speed, const QString &whose = {}); // empty: the site's own
    bool IsMeasured() const { return Peak > 0; }

    int Minimum = 0, Peak = 0; // of the site that was measured last
    int Current = 0; // of the last test; 0: it gave none
    QString Error{}; // of that test, or whose speed it is
    QMap<QString, std::pair<int, int>> Extremes{}; // of each, as in a hotel's network the log-in page is measured
};

int ScaleFor(int peak); // the next of 1000, 2000, 5000, 10000 …

// A scale with a bar for the last speed, a pointer above it for the peak, and one below it for the minimum.
class TTwoGauge : public QWidget
{
public:
    explicit TTwoGauge(const QString &hint);
    void Show(const TSpeedRecord &record, int maximum);
    void PaintTo(QPainter &painter, const QRect &place) const;
    QSize sizeHint() const override { return {500, 64}; }

protected:
    void paintEvent(QPaintEvent *) override;

private:
    const QString m_hint;
    TSpeedRecord m_record;
    int m_maximum = 1000;
};

} // namespace monitoring
