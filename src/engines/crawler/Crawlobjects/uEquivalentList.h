#pragma once
// Forms of address under which a site shows the same pages, as pairs of masks: "http://a.test/*" and "http://www.a.test/*".
#include <QString>
#include <QStringList>
#include <vector>

namespace Crawlobjects {

class TEquivalentList
{
public:
    explicit TEquivalentList(Qt::CaseSensitivity caseSensitivity = Qt::CaseSensitive) : m_case(caseSensitivity) {}
    explicit TEquivalentList(const QStringList &pairs, Qt::CaseSensitivity); // lines of alias=primary

    static bool CheckValidity(const QString &mask); // one star, at its beginning or end
    bool Add(const QString &alias, const QString &primary); // false: one is no mask, or the alias is there already
    QString Find(const QString &alias) const;               // its primary mask
    QStringList GetAliasList(const QString &primary) const; // the primary mask first
    void Delete(const QString &alias);
    void DeleteFamily(const QString &primary);
    int GetCount() const { return int(m_pairs.size()); }
    void Clear() { m_pairs.clear(); }

    QStringList GetEquals(const QString &url) const; // the address itself first

private:
    struct Pair
    {
        QString alias, primary;
    };
    bool same(const QString &a, const QString &b) const { return a.compare(b, m_case) == 0; }
    bool matches(const QString &url, const QString &mask) const;

    const Qt::CaseSensitivity m_case;
    std::vector<Pair> m_pairs;
};

} // namespace Crawlobjects
