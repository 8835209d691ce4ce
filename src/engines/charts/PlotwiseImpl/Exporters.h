#pragma once
// Charts as pictures and their data as files.
//
//     TXGraphicExporter picture(chart, "PNG");
//     picture.SetSize(580, 270);
//     picture.SaveToFile(fileName);
#include "PlotwiseImpl/Chart.h"

namespace PlotwiseImpl {

// "BMP", "JPEG", "PNG", "EMF", "SVG", in any letter case; throws for another one.
class TXGraphicExporter
{
public:
    TXGraphicExporter(const TXChart &chart, const QString &format);
    void SetSize(int width, int height) { m_size = {width, height}; }
    void SetScale(double scale) { m_scale = scale; } // 2: twice the pixels for the same chart
    QImage Image() const;
    QByteArray Bytes() const;
    void SaveToFile(const QString &fileName) const;
    void CopyToClipboard() const;
    void EmailGraphic() const; // opens the user's mail program with the picture attached

private:
    void draw(QPainter &painter) const;

    const TXChart &m_chart;
    QString m_format;
    QSize m_size{580, 270};
    double m_scale = 1;
};

// One series as "Text" (tabs between the columns), "XML", "Excel" or "HTML".
QByteArray ExportData(const TXSeries &series, const QString &format);

} // namespace PlotwiseImpl
