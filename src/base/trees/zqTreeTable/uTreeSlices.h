#pragma once
// Slices for the cells of tree tables. They stand from left to right in the order in which they were added, unless docked otherwise.
//
//     void CreateSlices(qintptr, TSlices &slices) override { slices.Add(SliceDib()), slices.Add(SliceText()); }
//     void FillSlices(qintptr id, TSlices &slices) override
//     {
//         SetSliceDib(*slices.GetSlice(0), LocalImage(keyword(id).mark));
//         SetSliceText(*slices.GetSlice(1), keyword(id).text);
//     }
//
// Setting what a slice of another kind has is an Exception.
#include "zqTreeTable/uTreeDraws.h"

namespace zqTreeTable {

std::unique_ptr<TSlice> SliceText();
std::unique_ptr<TSlice> SliceDib();
std::unique_ptr<TSlice> SliceCheck();
std::unique_ptr<TSlice> SliceImage();
std::unique_ptr<TSlice> SliceGroup(TSlices slices);

TSlice &SliceLeft(TSlice &slice);
TSlice &SliceRight(TSlice &slice);
TSlice &SliceTop(TSlice &slice); // the next ones stand below it: see TTree::setRowAutoHeight()

enum TTextFlag { tfDefault = -1, tfCenter = 1, tfRight = 2, tfVCenter = 4, tfWrap = 0x10, tfSingleLine = 0x20, tfEllipsis = 0x8000 };
enum TZeroFormat { zeroEmpty = 10, zeroDash = 11, zeroBlank = 12 }; // any other format shows "0"

void SetSliceText(TSlice &slice, const QString &text, int flags = tfDefault); // in the style "link" the text is the link
void SetSliceI64(TSlice &slice, qint64 value, int format, int flags = tfDefault);
void SetSliceInt(TSlice &slice, int value, int format, int flags = tfDefault);
void SetSliceDib(TSlice &slice, const QIcon &picture); // a null one takes no room; Width and Height give it another size than 16
void SetSliceImage(TSlice &slice, std::shared_ptr<core::ImageList> images, int index);
void SetSliceCheck(TSlice &slice, bool checked);
void SetSliceStylePtr(TSlice &slice, const zqStSkins::TSliceStyles *style);

// The mark of a keyword or site: 0 to 15 are colors, 256 to 271 pictures. Null for any other.
QIcon LocalImage(int index);

} // namespace zqTreeTable
