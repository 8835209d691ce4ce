/*
 * Keeps the order, widths and sorting of a table's columns as comma-separated lists in the
 * registry. save() writes the same three values below each of the given keys, while load() reads
 * only the first key that has a value of this kind. Order is a list of ids; the other two hold
 * pairs that pairsOf() takes apart. Items are checked one by one, so a damaged one doesn't cost
 * the rest. joined() merges two orders of ids.
 */
#include "zqTreeTable/KeptLayout.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"

using platform::Registry;
using namespace zqStSkinTree;

namespace zqTreeTable {

namespace {

const QString orderName = "ReportTree_Order", widthName = "ReportTree_Width", sortName = "ReportTree_Sort";
constexpr int narrowest = 6, widest = 30'000;

QString fullKey(const QString &key)
{
    return zqBase::RegSorvaneRoot() + u'\\' + key.trimmed();
}

QStringList itemsOf(const QString &key, const QString &name)
{
    return Registry::value(key, name, QString()).toString().split(u',', Qt::SkipEmptyParts);
}

// "-3=100"
std::vector<std::pair<int, int>> pairsOf(const QString &key, const QString &name)
{
    std::vector<std::pair<int, int>> pairs;
    for (const QString &item : itemsOf(key, name)) {
        bool isId = false, isValue = false;
        // The second section is all that follows the first "=", so "5", "5=x" and "5=80=9" fail to
        // convert and are dropped.
        const std::pair pair(item.section(u'=', 0, 0).toInt(&isId), item.section(u'=', 1).toInt(&isValue));
        if (isId && isValue)
            pairs.push_back(pair);
    }
    return pairs;
}

} // namespace

KeptLayout KeptLayout::load(const QStringList &keys)
{
    KeptLayout layout;
    // A view's key may be there for other settings.
    const auto found = std::find_if(keys.begin(), keys.end(), [](const QString &key) {
        return !Registry::valueNames(fullKey(key)).filter("ReportTree_", Qt::CaseInsensitive).isEmpty();
    });
    if (found == keys.end())
        return layout;
    const QString key = fullKey(*found);
    for (const QString &item : itemsOf(key, orderName)) {
        bool isId = false;
        // An id that is listed twice keeps its first place.
        if (const int id = item.toInt(&isId); isId && !layout.order.contains(id))
            layout.order << id;
    }
    // The sign means hidden and is kept; only the amount is checked. -100 passes, 5 and -40000
    // don't. The amount is taken in 64 bits because that of the smallest int doesn't fit into an
    // int.
    for (const auto &[id, width] : pairsOf(key, widthName))
        if (const qint64 size = qAbs(qint64(width)); size >= narrowest && size <= widest)
            layout.widths[id] = width;
    // Checked as a number first, so that the cast below yields only one of these two directions.
    for (const auto &[id, type] : pairsOf(key, sortName))
        if (type == stASC || type == stDesc)
            layout.sorts.push_back({id, TSortType(type)});
    return layout;
}

void KeptLayout::save(const QStringList &keys) const
{
    QStringList ids, sizes, sorting;
    for (const int id : order)
        ids << QString::number(id);
    for (const auto [id, width] : widths.asKeyValueRange())
        sizes << QString("%1=%2").arg(id).arg(width);
    for (const TSort &sort : sorts)
        sorting << QString("%1=%2").arg(sort.column).arg(sort.type);
    platform::remember([&] {
        for (const QString &key : keys) {
            Registry::setValue(fullKey(key), orderName, ids.join(u','));
            Registry::setValue(fullKey(key), widthName, sizes.join(u','));
            Registry::setValue(fullKey(key), sortName, sorting.join(u','));
        }
    });
}

QList<int> joined(QList<int> ids, const QList<int> &others)
{
    // `place` is where the next missing id goes: behind the one handled last, or at the front if
    // there was none. With ids 1, 2, 3 and others 1, 9, 3, the 1 sets it to 1, 9 goes in there,
    // and the result is 1, 9, 2, 3. The ids keep their own order throughout.
    qsizetype place = 0;
    for (const int id : others) {
        if (const qsizetype found = ids.indexOf(id); found >= 0)
            place = found + 1;
        else
            ids.insert(place++, id);
    }
    return ids;
}

} // namespace zqTreeTable
