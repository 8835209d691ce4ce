#pragma once
// Pages as a list keeps them: whole addresses, or paths of files.
#include <QStringList>
#include <optional>

namespace zqListMgr {

struct TEntries
{
    enum Kind { AnyPages, SitePages, Files };
    Kind kind = AnyPages;
    QString root{};        // the site's address or the folder, with a slash at its end; may be empty
    bool resolves = true;  // addresses without a site belong to the root
    bool shortened = true; // shown as they lie below the root

    std::optional<QString> NormalizeEntry(const QString &typed) const; // none: no page for this list
    // Statistics list the pages of "/shop/" with that folder, and others beside it. Such a list gets whole addresses.
    QStringList WholeLines(QStringList lines) const;
    QString Relative(const QString &entry) const; // as the user could type it
    QString Shown(const QString &entry) const;    // and with readable letters
};

// Whether the page lies in the site, which may have moved to https or "www." since its address was entered.
bool URLIsChild(QStringView site, QStringView url);

} // namespace zqListMgr
