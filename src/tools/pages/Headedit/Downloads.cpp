/*
 * Fetches addresses in background jobs and keeps each answer, so that asking again costs nothing.
 * The first request stores a null entry and starts a job; its result replaces the entry and
 * finished() is emitted. Callers then ask again for the answer.
 */
#include "Headedit/Downloads.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "framework/contracts/Hubcfg.h"
#include "zqBase/BaseThread.h"
#include <QPointer>

namespace Headedit {

// 16 << 20 is 16,777,216 bytes, the limit for one body.
constexpr qint64 Largest = 16 << 20;

Downloads::~Downloads()
{
    if (const auto queue = core::manager<core::IJobManager>("jobqueue"))
        queue->Cancel(m_group);
}

const platform::HttpAnswer *Downloads::get(const QString &address, const QString &sentBy)
{
    if (const auto found = m_answers.constFind(address); found != m_answers.cend())
        return found->get();
    // Entered before the job starts, so a second request meanwhile finds it and starts no other.
    m_answers.insert(address, nullptr);
    const auto work = [address, sentBy, connection = Hubcfg::UserConnection()](zqBase::TBaseThread &thread) {
        try {
            // At least a minute in total: a timeout of 30 seconds gives 60, one of 90 stays 90.
            const auto longest = std::max<std::chrono::milliseconds>(std::chrono::minutes(1), connection.timeout);
            auto answer = platform::fetch({.url = address, .connection = connection, .total = longest, .maxBody = Largest,
                .askLogin = false, .sentBy = sentBy.isEmpty() ? address : sentBy, .stopped = [&thread] { return thread.GetStopped(); }});
            if (answer.outcome != platform::HttpOutcome::Answered)
                answer.status = 0; // half a page would be edited as a whole one
            return answer;
        } catch (const Exception &error) {
            return platform::HttpAnswer{.text = error.text()};
        }
    };
    core::runJob(m_group, work, [address, window = QPointer(this)](const std::optional<platform::HttpAnswer> &answer) {
        // The object may be gone before its job ends.
        if (!window)
            return;
        window->m_answers[address] = std::make_shared<platform::HttpAnswer>(answer.value_or(platform::HttpAnswer()));
        Q_EMIT window->finished(address);
    });
    return nullptr;
}

void Downloads::forgetFailed()
{
    // Null entries are still on their way and stay. Status 404 / 100 is 4, so it goes, as does 0;
    // 204 stays.
    m_answers.removeIf([](auto answer) { return *answer && (*answer)->status / 100 != 2; });
}

QByteArray Downloads::body(const QString &address, const QString &sentBy)
{
    const platform::HttpAnswer *answer = get(address, sentBy);
    return answer && answer->status / 100 == 2 ? answer->body : QByteArray();
}

} // namespace Headedit

#include "moc_Downloads.cpp"
