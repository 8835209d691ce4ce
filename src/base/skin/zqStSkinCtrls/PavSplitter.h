#pragma once
// What a splitter of split() can do besides being dragged.
//
//     addSnapButton(m_split = split(Qt::Horizontal, {folders, sites}), 0, tr("Hide or show the folders"));
#include <QSplitter>

namespace zqStSkinCtrls {

// A button on the handle beside the first or the last pane, which puts that pane away and brings it back as large as it was.
void addSnapButton(QSplitter *splitter, int pane, const QString &hint);

// Dragging the first moves the second one's handle by the same distance; not the other way round.
void continueSplitter(QSplitter *first, QSplitter *second);

// A tip tells the share of what lies before the handle while that is dragged: "37.5".
void showPercent(QSplitter *splitter);

} // namespace zqStSkinCtrls
