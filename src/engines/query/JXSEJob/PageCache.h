#pragma once
// Result pages as they came, for scans of the same evening and for a later look at them. Any thread.
#include "platform/database/Database.h"
#include <QDate>
#include <QDeadlineTimer>
#include <map>
#include <mutex>
#include <optional>
#include <set>

namespace JXSEJob {

struct CachedQuestion
{
    int seId = 0, toolId = 0, mode = 0;
    QString phrase, location;
    int page = 1;
    int project = 0; // which may look at the page again; the same question whichever it is
};

struct CachedPage
{
    QString address, html;
};

class PageCache
{
public:
    // The connection that the process has already, or a new one.
    static std::shared_ptr<PageCache> open();
    PageCache();
    ~PageCache();

    // `request`: digest of what would be sent, since an engine's rules may have changed.
    std::optional<CachedPage> findRecent(const CachedQuestion &question, const QByteArray &request); // of the last hour
    std::optional<CachedPage> findOfDay(const CachedQuestion &question, QDate day);
    QList<QDateTime> lastAnswers(const QList<CachedQuestion> &questions); // none where there is no page, or one that findRecent() gives
    // Pages that come within a second of a write wait in memory for the next one: the disk would set the pace of a quick scan.
    void store(const CachedQuestion &question, const QByteArray &request, const CachedPage &page);
    void trim(qint64 longest); // in bytes; the oldest pages go
    void forget(int project);  // all pages that no other project may look at again

private:
    struct Arrived
    {
        QByteArray request;
        QDateTime loaded;
        QString address;
        QByteArray packed;
    };
    void noteAsker(const CachedQuestion &question);
    void write();

    std::mutex m_mutex;
    platform::Database m_database;
    std::map<QString, Arrived> m_waiting; // by the question's digest
    std::set<std::pair<QString, int>> m_askers; // digests and projects, to be written with them
    QDeadlineTimer m_nextWrite;
};

} // namespace JXSEJob
