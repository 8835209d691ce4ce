#pragma once
// Puts the tracking code into the files of a page list, and takes it out. Each step reads the file as it is now, and replaces it in
// one go: whenever the work ends, a page is old or new.
#include "Trackpages/PageIds.h"
#include "Trackpages/PageList.h"
#include <QSet>

namespace Trackpages {

struct TWorkOptions
{
    QString homeFolder{}, scriptUrl{};
    bool backups = false;
    std::function<void(int count)> requestIds{};
    std::function<bool(const TPage &page, int id)> mayReuse{}; // the id of a missing page of that name
};

// For one command. Rows stay in their places; Tidy() the list afterwards.
class TPageWork
{
public:
    TPageWork(TPageList &pages, TPageIDStorage &ids, const TScripts &scripts, TWorkOptions options);

    // Each passes over a page that it isn't meant for. A failure becomes the page's status; only Abort and the session's errors pass.
    void InsertPageCode(TPage &page);
    void RemovePageCode(TPage &page);
    void RepairPageCode(TPage &page);

    static bool CanInsert(const TPage &page);
    static bool CanRemove(const TPage &page);

    QStringList written; // the files that have changed

private:
    void tryOn(TPage &page, const std::function<void()> &step);
    void putCode(TPage &page);
    int newId();
    void write(TPage &page, const QByteArray &old, const QByteArray &bytes, bool backup);

    const int m_site;
    TPageIDStorage &m_ids;
    const TScripts &m_scripts;
    const TWorkOptions m_options;
    QSet<int> m_used;
    QHash<QString, TPage *> m_missing; // by their names
};

// Whether files have come anew without the code that the list tells of, as in a new design. Looks for a moment only.
bool HasLostCode(const TPageList &pages, const QString &homeFolder, const TScripts &scripts);

// When tracking ends. Gives the files that keep their code, each with the reason.
QStringList RemoveAllTrackingCode(const TPageList &pages, const QString &homeFolder);

} // namespace Trackpages
