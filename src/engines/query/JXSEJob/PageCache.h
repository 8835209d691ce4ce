#pragma once
// Result pages as they came, for scans of the same evening and for a later look at them. Any thread.
#include "platform/database/Database.h"
#include <QDate>
#include <QDeadlineTimer>
#include <map>
#include <mutex>
#include <optional>

namespace JXSEJob {

struct CachedQuestion
{
    int seId = 0, toolId = 0, mode = 0;
    QString phrase, location;
    int page = 1;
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
    // Pages that come within a second of a write wait in memory for the next one: the disk would set the pace of a quick scan.
    void store(const CachedQuestion &question, const QByteArray &request, const CachedPage &page);
    void trim(qint64 longest); // in bytes; the oldest pages go

private:
    struct Arrived
    {
        QByteArray request;
        QDateTime loaded;
        QString address;
        QByteArray packed;
    };
    void write();

    std::mutex m_mutex;
    platform::Database m_database;
    std::map<QString, Arrived> m_waiting; // by the question's digest
    QDeadlineTimer m_nextWrite;
};

} // namespace JXSEJob
