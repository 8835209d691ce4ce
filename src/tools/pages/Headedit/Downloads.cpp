#include "Headedit/Downloads.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "framework/contracts/Hubcfg.h"
#include "zqBase/BaseThread.h"
#include <QPointer>

namespace Headedit {

constexpr qint64 Largest = 16 << 20;

Downloads::~Downloads()
{
    if (const auto queue = core::manager<core::IJobManager>("jobqueue"))
        queue->Cancel(m_group);
}

const platform::HttpAnswer *Downloads::get(const QString &address)
{
    if (const auto found = m_answers.constFind(address); found != m_answers.cend())
        return found->get();
    m_answers.insert(address, nullptr);
    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    const auto connection = settings ? settings->ReadPomviaProfile(settings->LastProfile()).connection : platform::Connection();
    // Told also when the job is dropped before its turn: then nothing has answered.
    const std::shared_ptr<platform::HttpAnswer> answer(new platform::HttpAnswer, [address, window = QPointer<Downloads>(this)](auto *ended) {
        platform::postMain([=, answer = std::shared_ptr<platform::HttpAnswer>(ended)] {
            if (!window)
                return;
            window->m_answers[address] = answer;
            Q_EMIT window->finished(address);
        });
    });
    core::runJob(m_group, [=](zqBase::TBaseThread &thread) {
        try {
            *answer = platform::fetch({.url = address, .connection = connection, .total = std::chrono::minutes(1), .maxBody = Largest,
                .askLogin = false, .stopped = [&thread] { return thread.GetStopped(); }});
            if (answer->outcome != platform::HttpOutcome::Answered)
                answer->status = 0; // half a page would be edited as a whole one
        } catch (const Exception &error) {
            answer->text = error.text();
        }
    });
    return nullptr;
}

void Downloads::forgetFailed()
{
    m_answers.removeIf([](auto answer) { return *answer && (*answer)->status / 100 != 2; });
}

QByteArray Downloads::body(const QString &address)
{
    const platform::HttpAnswer *answer = get(address);
    return answer && answer->status / 100 == 2 ? answer->body : QByteArray();
}

} // namespace Headedit

#include "moc_Downloads.cpp"
