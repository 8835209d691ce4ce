#pragma once
// Charts, their colour themes and palettes as bytes. What is damaged throws and leaves the chart as it was.
#include "PlotwiseImpl/Chart.h"

namespace PlotwisePack {

using namespace PlotwiseImpl;

// With the points when the chart's isDataSerialized is on. The back image's picture is never stored.
QByteArray SaveChart(const TXChart &chart);
// `clearFirst`: what the text leaves out gets its default. Stored series replace those of the chart; trend and average find
// theirs again by name.
void LoadChart(TXChart &chart, const QByteArray &text, bool clearFirst);
void CopyChart(const TXChart &source, TXChart &target, bool withData, bool clearFirst); // with the picture
void ClearChart(TXChart &chart);

// A theme holds every colour of a chart and the palette, nothing of its series. Colours that it lacks are
// those of the default theme.
QByteArray SaveTheme(const TXChart &chart);
void LoadTheme(TXChart &chart, const QByteArray &text);
void DefaultTheme(TXChart &chart);

QByteArray SavePalette(const QList<QColor> &palette);
QList<QColor> LoadPalette(const QByteArray &bytes);

} // namespace PlotwisePack
