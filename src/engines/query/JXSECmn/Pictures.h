#pragma once
// The pictures that cells, filters and summaries of the query tools share.
#include <QIcon>

namespace JXSECmn {

// How a row has changed, and how far its query is.
enum TStatePicture { dibAdd, dibRem, dibUp, dibDn, dibUpDn, dibOk, dibScan, dibPause, dibError, dibUpdate };
QIcon StatePicture(TStatePicture state);
QIcon KindPicture(int kind);    // of a result, see JXSEJobCmn::kindNumber(); none for an ordinary one
QString ColorIdToImage(int id); // the picture of a change marker (-80 to -88); empty for any other id

// Marks of keywords and sites: 0 to 15 colours, 256 to 271 pictures; anything else has none.
QIcon ImageToLocal(int mark);
QIcon ImageToConfig(int mark); // the colours bear their numbers
QList<QIcon> GetColorList();
QList<QIcon> GetNumberColorList();
int GetColorIndex(int stored); // of a mark that older data keeps as its colour, 0xBBGGRR; -1: there is no such mark

} // namespace JXSECmn
