/*
 * Keeps a set of positive ids as inclusive ranges in a sorted map, mirrored as text in one
 * registry value. The constructor parses that text; Take(), Release() and AddRange() change the
 * map and then write the whole of it back. Both loading and adding go through add(), which merges
 * ranges that overlap or adjoin.
 */
#include "Trackpages/PageIds.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"

namespace Trackpages {

TPageIDStorage::TPageIDStorage(const QString &key) : m_key(key)
{
    // An entry reads "count:first:last", such as "3:10:12". Malformed ones are skipped, and add()
    // is used so that loading neither throws nor writes.
    for (const QString &range : platform::Registry::value(key, "ReservedIDs").toString().split(u',')) {
        const int first = range.section(u':', 1, 1).toInt(), last = range.section(u':', 2, 2).toInt();
        if (first > 0 && last >= first && range.section(u':', 0, 0).toInt() > 0)
            add(first, last);
    }
}

qint64 TPageIDStorage::Count() const
{
    qint64 count = 0;
    for (const auto &[first, last] : m_ranges)
        count += last - first + 1;
    return count;
}

std::optional<int> TPageIDStorage::Take()
{
    if (m_ranges.empty())
        return {};
    const auto [first, last] = *m_ranges.begin();
    m_ranges.erase(first);
    if (first < last)
        m_ranges[first + 1] = last;
    save();
    return first;
}

void TPageIDStorage::Release(int id)
{
    if (id > 0)
        AddRange(id, id);
}

void TPageIDStorage::AddRange(int first, int last)
{
    if (first <= 0 || last < first)
        throw Exception(tr("Cannot reserve IDs for pages"));
    add(first, last);
    save();
}

void TPageIDStorage::add(int first, int last)
{
    for (auto other = m_ranges.begin(); other != m_ranges.end();) {
        // Apart means that at least one id lies between: beside 10 to 12, 14 stays separate, while
        // 13 merges into 10 to 13. Subtracting from `first` can't overflow, as adding to `last`
        // could.
        if (other->first - 1 > last || other->second < first - 1) {
            ++other;
            continue;
        }
        first = std::min(first, other->first);
        last = std::max(last, other->second);
        other = m_ranges.erase(other);
    }
    m_ranges[first] = last;
}

void TPageIDStorage::save() const
{
    QStringList ranges;
    for (const auto &[first, last] : m_ranges)
        ranges += QString::asprintf("%d:%d:%d", last - first + 1, first, last);
    platform::Registry::setValue(m_key, "ReservedIDs", ranges.join(u','));
}

} // namespace Trackpages
