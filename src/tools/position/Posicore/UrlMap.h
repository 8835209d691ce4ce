#pragma once
// Small numbers for addresses, from 1 in the order they were met. Spellings that decode alike are one address.
#include <QHash>
#include <QStringList>

namespace Posicore {

class TUrlMap
{
public:
    int Add(const QString &url);
    int Locate(const QString &url) const; // 0: unknown
    QString getWideById(int id) const { return m_urls.value(id - 1); } // decoded, as it is shown
    QString getAnsiById(int id) const;                                 // as requests need it
    int getCount() const { return int(m_urls.size()); }

private:
    QStringList m_urls;
    QHash<QString, int> m_ids; // of every spelling that was met
};

} // namespace Posicore
