/*
 * Makes painters out of functions. CellDraw() wraps one that fills a cell and perhaps one that
 * compares, and the other factories here build on it. The two for maps share mapDraw(), which
 * looks up text and picture by row id, and differ only in where a picture index leads.
 * CompareText() gives these their order and is tuned for long texts with the same beginning.
 */
#include "zqTreeTable/uTreeDraws.h"
#include "core/Images.h"
#include "zqDataStore/uMultiMaps.h"
#include "zqTreeTable/uTreeSlices.h"
#include "zqUtils/ValueFormat.h"
#include <QCollator>
#include <cstring>

using zqDataStore::TIntMultiMap;

namespace zqTreeTable {

namespace {

class TCellDraw : public Object<ITreeDraw, ITreeCompare>
{
public:
    TCellDraw(TFillCell fill, TCompareValues compare) : m_fill(std::move(fill)), m_compare(std::move(compare)) {}

    // Without a comparing function the interface is denied, so the column counts as not sortable.
    // Otherwise Compare() would call an empty std::function, which throws.
    Answer ask(const Guid &wanted) override { return wanted == ITreeCompare::iid && !m_compare ? Answer() : Object::ask(wanted); }
    void FillCell(qintptr value, TCell &cell) override { m_fill(value, cell); }
    int Compare(qintptr a, qintptr b, TSortType type) override { return type == stNone ? 0 : m_compare(a, b, type); }

private:
    TFillCell m_fill;
    TCompareValues m_compare;
};

constexpr int textColumn = 9, pictureColumn = 13;

// Leaves the map's cursor alone: its owner may be walking it when the tree is drawn.
QVariant valueOf(const TIntMultiMap &rows, qintptr id, int column)
{
    // A missing row and a missing column both end in an invalid QVariant, which callers show as
    // empty text or no picture.
    const auto row = rows.items().find(int(id));
    if (row == rows.items().end())
        return {};
    const auto value = row->second.find(column);
    return value == row->second.end() ? QVariant() : value->second;
}

Ref<ITreeDraw> mapDraw(std::shared_ptr<TIntMultiMap> rows, std::function<QIcon(int index)> pictureOf, const QString &style)
{
    // Both functions hold copies of the shared pointer, so the map lives at least as long as the
    // painter.
    return CellDraw(
        [=](qintptr id, TCell &cell) {
            cell.text = valueOf(*rows, id, textColumn).toString();
            cell.style = style;
            // Tested for validity because a missing value would convert to 0, which is an index
            // like others.
            const QVariant index = valueOf(*rows, id, pictureColumn);
            if (const QIcon picture = index.isValid() ? pictureOf(index.toInt()) : QIcon(); !picture.isNull())
                cell.pictures << picture;
        },
        [=](qintptr a, qintptr b, TSortType) {
            return CompareText(valueOf(*rows, a, textColumn).toString(), valueOf(*rows, b, textColumn).toString());
        });
}

} // namespace

Ref<ITreeDraw> CellDraw(TFillCell fill, TCompareValues compare)
{
    return std::make_shared<TCellDraw>(std::move(fill), std::move(compare));
}

int CompareText(QStringView a, QStringView b)
{
    // Made once per thread, at its first comparison, as sorting calls this very often.
    thread_local const QCollator collator = [] {
        QCollator ofUser;
        ofUser.setCaseSensitivity(Qt::CaseInsensitive);
        return ofUser;
    }();
    constexpr qsizetype step = 4; // one machine word
    const qsizetype common = qMin(a.size(), b.size());
    qsizetype same = 0;
    // Skips the common start four characters at a time. The match is exact, so a difference in
    // case ends it and is left to the collator.
    while (same + step <= common && !std::memcmp(a.data() + same, b.data() + same, step * sizeof(QChar)))
        same += step;
    // Goes back to the last slash or blank, so that the collator gets whole words. For "shops/red"
    // and "shops/rest" the loop above stops at 8, this goes back to 6, and "red" is compared with
    // "rest".
    while (same && a[same - 1] != u'/' && a[same - 1] != u' ') // some languages have letters of two signs
        --same;
    return collator.compare(a.sliced(same), b.sliced(same));
}

Ref<ITreeDraw> DateDraw()
{
    // The comparison subtracts two truth values and so yields -1, 0 or 1. A plain difference of
    // two qintptr might not fit into the int.
    return CellDraw(
        [](qintptr days, TCell &cell) {
            if (days)
                cell.value = zqUtils::FromDays(double(days)).date();
        },
        [](qintptr a, qintptr b, TSortType) { return (a > b) - (a < b); });
}

Ref<ITreeDraw> MMapSeDraw(std::shared_ptr<TIntMultiMap> rows, std::shared_ptr<core::ImageList> images, const QString &style)
{
    // Without an image list the cells still show their text.
    return mapDraw(std::move(rows), [images](int index) { return images ? images->image(index) : QIcon(); }, style);
}

Ref<ITreeDraw> MMapPhraseDraw(std::shared_ptr<TIntMultiMap> rows, const QString &style)
{
    return mapDraw(std::move(rows), LocalImage, style);
}

} // namespace zqTreeTable
