/*
 * Finds the addresses under which a site may show the same page, by exchanging one mask of a pair
 * for another. Pairs with the same primary mask form a family, whose masks can all replace each
 * other if their stars stand at the same end. Add() admits only masks with a single star at one
 * end, and the matching and cutting rely on that. GetEquals() carries an address from family to
 * family until nothing new turns up or the list has grown long.
 */
#include "Crawlobjects/uEquivalentList.h"
#include "Crawlcommon/ScannerConsts.h"
#include <algorithm>

namespace Crawlobjects {

TEquivalentList::TEquivalentList(const QStringList &pairs, Qt::CaseSensitivity caseSensitivity) : m_case(caseSensitivity)
{
    // Cut at the first "=": "a*=b*=c" would give the alias "a*" and all the rest as primary. Lines
    // that Add() refuses are left out silently.
    for (const QString &pair : pairs)
        Add(pair.section(u'=', 0, 0), pair.section(u'=', 1));
}

bool TEquivalentList::CheckValidity(const QString &mask)
{
    return mask.count(u'*') == 1 && (mask.startsWith(u'*') || mask.endsWith(u'*'));
}

bool TEquivalentList::Add(const QString &alias, const QString &primary)
{
    // An empty result of Find() means that the alias is new, since a primary mask has at least its
    // star. A primary may have many aliases, but an alias has one primary.
    if (!CheckValidity(alias) || !CheckValidity(primary) || !Find(alias).isEmpty())
        return false;
    m_pairs.push_back({alias, primary});
    return true;
}

QString TEquivalentList::Find(const QString &alias) const
{
    const auto found = std::find_if(m_pairs.begin(), m_pairs.end(), [&](const Pair &pair) { return same(pair.alias, alias); });
    return found == m_pairs.end() ? QString() : found->primary;
}

QStringList TEquivalentList::GetAliasList(const QString &primary) const
{
    QStringList aliases{primary};
    for (const Pair &pair : m_pairs) {
        if (same(pair.primary, primary))
            aliases += pair.alias;
    }
    return aliases;
}

void TEquivalentList::Delete(const QString &alias)
{
    std::erase_if(m_pairs, [&](const Pair &pair) { return same(pair.alias, alias); });
}

void TEquivalentList::DeleteFamily(const QString &primary)
{
    std::erase_if(m_pairs, [&](const Pair &pair) { return same(pair.primary, primary); });
}

// The star stands for any run of characters, so the fixed part decides.
bool TEquivalentList::matches(const QString &url, const QString &mask) const
{
    return mask.startsWith(u'*') ? url.endsWith(QStringView(mask).sliced(1), m_case) : url.startsWith(QStringView(mask).chopped(1), m_case);
}

static QString transformed(const QString &url, const QString &mask, const QString &newMask)
{
    if (mask.startsWith(u'*'))
        return url.chopped(mask.size() - 1) + newMask.sliced(1);
    return newMask.chopped(1) + url.sliced(mask.size() - 1);
}

QStringList TEquivalentList::GetEquals(const QString &url) const
{
    // Without its anchor, or a mask such as "*.html" wouldn't fit the end. The anchor is put back
    // behind each result.
    const QString page = Crawlcommon::CutAnchor(url);
    struct Found
    {
        QString url, family; // the primary mask through which it was found
    };
    std::vector<Found> found{{page, {}}};
    const auto expand = [&](const QString &from, const QString &mask, const QString &family) {
        for (const QString &alias : GetAliasList(family)) {
            if (alias == mask || alias.startsWith(u'*') != mask.startsWith(u'*') || (alias.size() > mask.size() && matches(from, alias)))
                continue;
            const QString next = transformed(from, mask, alias);
            if (std::none_of(found.begin(), found.end(), [&](const Found &known) { return same(known.url, next); }))
                found.push_back({next, family});
        }
    };
    // Masks that lengthen each other's results would go on for ever.
    for (size_t i = 0; i < found.size() && found.size() < 100; ++i) {
        // A copy, because expand() appends to the vector and may move its elements.
        const Found current = found[i];
        // The family through which an address came has already been gone through, and each other
        // family is expanded once for each address, however many of its pairs fit.
        QStringList done{current.family};
        for (const Pair &pair : m_pairs) {
            if (done.contains(pair.primary, m_case))
                continue;
            const bool primary = matches(current.url, pair.primary), alias = matches(current.url, pair.alias);
            if (primary)
                expand(current.url, pair.primary, pair.primary);
            if (alias)
                expand(current.url, pair.alias, pair.primary);
            if (primary || alias)
                done += pair.primary;
        }
    }
    QStringList urls;
    for (const Found &one : found)
        urls += one.url + url.sliced(page.size());
    return urls;
}

} // namespace Crawlobjects
