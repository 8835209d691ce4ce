#pragma once
#include <QString>
#include <map>
#include <optional>

namespace Trackpages {

// The ids that the service has reserved for a project, and that no page carries yet. Each change is stored at once.
class TPageIDStorage
{
public:
    explicit TPageIDStorage(const QString &key); // of the registry

    qint64 Count() const;
    std::optional<int> Take(); // the lowest
    void Release(int id);
    void AddRange(int first, int last); // throws when that is none

private:
    void add(int first, int last);
    void save() const;

    const QString m_key;
    std::map<int, int> m_ranges; // first and last; none touches another
};

} // namespace Trackpages
