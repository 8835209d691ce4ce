#pragma once
// The registry, with a question to the user for each failure. What has changed is on the disk when a call returns.
#include "Patchservice/Interfaces.h"

namespace Patchservice {

class TKey
{
public:
    TKey(RootKey root, const QString &key); // throws for a root itself
    const QString &Path() const { return m_path; } // for platform::Registry, to read

    void Create() const;
    void SetValue(const QString &name, const QVariant &value) const;
    void DeleteValue(const QString &name) const;
    void Delete() const;

private:
    QString m_path, m_shown;
};

void RetryRegFlush();

} // namespace Patchservice
