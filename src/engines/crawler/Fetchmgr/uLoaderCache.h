#pragma once
// Answers of earlier loads in a folder: for each one its files, and a catalogue of all.
#include "platform/network/Http.h"
#include <QDateTime>
#include <QElapsedTimer>
#include <QHash>
#include <mutex>
#include <optional>

namespace Fetchmgr {

struct TCacheItem
{
    bool interrupted = false; // only the beginning
    QString location{};       // after redirections
    QDateTime timestamp{};    // of the first time
    platform::HttpHead head{};
    QByteArray body{};
};

// Any thread.
class TLoaderCache
{
public:
    explicit TLoaderCache(const QString &folder);
    ~TLoaderCache();

    static QString MakeKey(const QString &url, const QByteArray &requestBody, const QByteArray &requestHead);
    std::optional<TCacheItem> FindItem(const QString &key) const; // none when its files are damaged
    void WriteItem(const QString &key, const TCacheItem &item);
    void ClearCache();

private:
    struct Entry
    {
        QDateTime timestamp;
        bool interrupted;
        QString location, digest;
    };
    void readCatalogue();
    void saveCatalogue();
    QString file(const QString &name) const { return m_folder + u'/' + name; }

    const QString m_folder;
    mutable std::mutex m_guard; // of what follows
    QHash<QString, Entry> m_entries;
    QElapsedTimer m_saved;
    bool m_changed = false;
};

} // namespace Fetchmgr
