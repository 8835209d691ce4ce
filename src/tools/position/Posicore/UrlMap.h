#pragma once
// Small numbers for addresses, from 1 in the order they were met. Spellings that decode alike are one address.
#include <QHash>
#include <QString>

namespace Posicore {

// False: an engine has told a bare host, and hides which of its pages it lists.
inline bool NamesPage(QStringView url)
{
    return url.contains(u'/');
}

class TUrlMap
{
public:
    int Add(const QString &url);
    int SetUrl(int id, const QString &url); // a known one keeps its id; this may leave gaps in the numbers
    int Locate(const QString &url) const; // 0: unknown
    QString getWideById(int id) const { return m_urls.value(id); }     // decoded, as it is shown
    QString getAnsiById(int id) const;                                 // as requests need it
    int getCount() const { return int(m_urls.size()); }

private:
    int m_next = 1;
    QHash<int, QString> m_urls;
    QHash<QString, int> m_ids; // of every spelling that was met
};

} // namespace Posicore
