#include "JXSEJob/PageCache.h"
#include "platform/network/Urls.h"

namespace JXSEJob {

using platform::Query;
using platform::Transaction;

static QString digest(const CachedQuestion &question)
{
    const QStringList parts{QString::number(question.seId), QString::number(question.toolId), QString::number(question.mode),
                            question.phrase, question.location, QString::number(question.page)};
    return platform::md5Text(parts.join(QChar(0)));
}

static std::optional<CachedPage> read(Query &query)
{
    if (!query.next())
        return {};
    return CachedPage{query.text(0), QString::fromUtf8(qUncompress(query.bytes(1)))};
}

std::shared_ptr<PageCache> PageCache::open()
{
    static std::mutex guard;
    static std::weak_ptr<PageCache> opened;
    const std::lock_guard lock(guard);
    auto cache = opened.lock();
    if (!cache)
        opened = cache = std::make_shared<PageCache>();
    return cache;
}

PageCache::PageCache() : m_database(platform::openDatabase("SECACHE")) {}

PageCache::~PageCache()
{
    try {
        write();
    } catch (const Exception &error) {
        qWarning("%s", error.what());
    }
}

// "+ 0" keeps the index of the times out of these statements: through it each would pass all pages of the hour or the day.
std::optional<CachedPage> PageCache::findRecent(const CachedQuestion &question, const QByteArray &request)
{
    const QDateTime now = QDateTime::currentDateTimeUtc();
    const std::lock_guard lock(m_mutex);
    if (m_waiting.contains(digest(question)))
        write();
    Transaction transaction(m_database, Transaction::Read);
    Query query(transaction, "SELECT FIRST 1 ADDRESS, PAGE FROM PAGES WHERE ASKED = :ASKED AND REQUEST = :REQUEST"
                             " AND LOADED + 0 BETWEEN :FIRST AND :LAST ORDER BY LOADED + 0 DESC", digest(question), request, now.addSecs(-3600), now);
    const auto page = read(query);
    if (page)
        noteAsker(question);
    return page;
}

std::optional<CachedPage> PageCache::findOfDay(const CachedQuestion &question, QDate day)
{
    const std::lock_guard lock(m_mutex);
    write();
    Transaction transaction(m_database, Transaction::Read);
    Query query(transaction, "SELECT FIRST 1 ADDRESS, PAGE FROM PAGES WHERE ASKED = :ASKED AND LOADED + 0 >= :FIRST AND LOADED + 0 < :LAST"
                             " ORDER BY LOADED + 0 DESC", digest(question), day.startOfDay().toUTC(), day.addDays(1).startOfDay().toUTC());
    return read(query);
}

// As an expression, since the index would fetch the rows one by one, in no order.
QList<QDateTime> PageCache::lastAnswers(const QList<CachedQuestion> &questions)
{
    const std::lock_guard lock(m_mutex);
    write();
    QHash<QString, QDateTime> known;
    Transaction transaction(m_database, Transaction::Read);
    Query last(transaction, "SELECT ASKED || '', MAX(LOADED) FROM PAGES GROUP BY 1 HAVING MAX(LOADED) < :RECENT",
               QDateTime::currentDateTimeUtc().addSecs(-3600));
    while (last.next())
        known.insert(last.text(0), last.dateTime(1));
    QList<QDateTime> answers;
    for (const CachedQuestion &question : questions)
        answers += known.value(digest(question));
    return answers;
}

void PageCache::store(const CachedQuestion &question, const QByteArray &request, const CachedPage &page)
{
    const Arrived arrived{request, QDateTime::currentDateTimeUtc(), page.address, qCompress(page.html.toUtf8(), 6)};
    const std::lock_guard lock(m_mutex);
    m_waiting[digest(question)] = arrived;
    noteAsker(question);
    if (m_nextWrite.hasExpired())
        write();
}

void PageCache::noteAsker(const CachedQuestion &question)
{
    if (question.project)
        m_askers.emplace(digest(question), question.project);
}

void PageCache::write()
{
    const auto pages = std::exchange(m_waiting, {});
    const auto askers = std::exchange(m_askers, {});
    if (pages.empty() && askers.empty())
        return;
    Transaction transaction(m_database);
    transaction.run([&] {
        Query former(transaction, "DELETE FROM PAGES WHERE ASKED = :ASKED AND LOADED + 0 >= :TODAY");
        Query added(transaction, "INSERT INTO PAGES VALUES (:ASKED, :LOADED, :REQUEST, :ADDRESS, :PACKED, :PAGE)");
        for (const auto &[asked, page] : pages) {
            former.bind("ASKED", asked).bind("TODAY", page.loaded.toLocalTime().date().startOfDay().toUTC()).execute();
            added.bind("ASKED", asked).bind("LOADED", page.loaded).bind("REQUEST", page.request).bind("ADDRESS", page.address);
            added.bind("PACKED", page.packed.size()).bind("PAGE", page.packed).execute();
        }
        Query asker(transaction, "UPDATE OR INSERT INTO ASKERS VALUES (:ASKED, :PROJECT)");
        for (const auto &[asked, project] : askers)
            asker.bind("ASKED", asked).bind("PROJECT", project).execute();
    });
    m_nextWrite.setRemainingTime(std::chrono::seconds(1));
}

void PageCache::trim(qint64 longest)
{
    const std::lock_guard lock(m_mutex);
    write();
    Transaction transaction(m_database);
    transaction.run([&] {
        // Deletes, counted from the newest on, all that stands behind the limit.
        Query pages(transaction, "SELECT LOADED, PACKED FROM PAGES ORDER BY LOADED DESC");
        for (qint64 room = longest; pages.next();) {
            room -= pages.large(1);
            if (room >= 0)
                continue;
            const QDateTime oldest = pages.dateTime(0);
            pages.close();
            Query(transaction, "DELETE FROM PAGES WHERE LOADED <= :OLDEST").bind("OLDEST", oldest).execute();
            break;
        }
    });
}

void PageCache::forget(int project)
{
    const std::lock_guard lock(m_mutex);
    write();
    Transaction transaction(m_database);
    transaction.run([&] {
        Query(transaction, "DELETE FROM ASKERS WHERE PROJECT = :PROJECT").bind("PROJECT", project).execute();
        Query(transaction, "DELETE FROM PAGES P WHERE NOT EXISTS (SELECT * FROM ASKERS A WHERE A.ASKED = P.ASKED)").execute();
        Query(transaction, "DELETE FROM ASKERS A WHERE NOT EXISTS (SELECT * FROM PAGES P WHERE P.ASKED = A.ASKED)").execute();
    });
}

} // namespace JXSEJob
