#include "zqVaxoCtrls/uVServ.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/OnlineService.h"

namespace zqVaxoCtrls {

// The session may keep it longer than the window lives.
class TSessionport::Events : public Object<ISessionportEvents>
{
public:
    Events(TSessionport *owner, std::stop_token stop) : owner(owner), m_stop(std::move(stop)) {}

    void SessionClosed(const QString &command, bool unattended) override { dispatch(&Handlers::OnSessionClosed, command, unattended); }
    void DataChanged(const QString &command) override { dispatch(&Handlers::OnDataChanged, command); }
    void CommandComplete(const QString &command, const QStringList &answer) override { dispatch(&Handlers::OnCommandComplete, command, answer); }
    void CommandAborted(const QString &command, const QStringList &answer) override { dispatch(&Handlers::OnCommandAborted, command, answer); }
    void Login() override { raise(&TSessionport::OnLogin); }
    void Logoff() override { raise(&TSessionport::OnLogoff); }
    void WrongLogin() override { raise(&TSessionport::OnWrongLogin); }
    void WrongUser() override { raise(&TSessionport::OnWrongUser); }
    bool IsStopped() const override { return m_stop.stop_requested(); }

    TSessionport *owner; // for its own thread alone
    platform::Handle thread = 0;

private:
    void onOwnThread(const std::function<void()> &work) { platform::sendMessage(thread, 0, qintptr(&work)); }
    // Calls a copy of the event: the handler may change or end its owner.
    template <class Event, class... Arguments> void call(Event event, const Arguments &...arguments)
    {
        if (!event)
            return;
        try {
            event(arguments...);
        } catch (const Exception &error) {
            if (!owner || !owner->OnException)
                throw;
            owner->OnException(error);
        }
    }
    void raise(std::function<void()> TSessionport::*event)
    {
        onOwnThread([&] { call(owner->*event); });
    }
    template <class Event, class... Arguments> void dispatch(Event Handlers::*event, const QString &command, const Arguments &...answer)
    {
        onOwnThread([&] {
            if (owner->All.*event)
                return call(owner->All.*event, command, answer...);
            const auto found = owner->m_commands.find(command.toLower());
            if (found != owner->m_commands.end() && found->second.Enabled)
                call(found->second.*event, command, answer...);
        });
    }

    const std::stop_token m_stop;
};

template <class I> static Ref<I> running()
{
    return query<I>(core::Core()->Find("Sessionport"));
}

template <class I = ISessionport> static Ref<I> session()
{
    if (const auto found = core::manager<I>("Sessionport"))
        return found;
    throw ESessionError(ssNoConnection, tr("Cannot load module %1").arg("Sessionport"));
}

TSessionport::TSessionport(std::stop_token stop)
    : m_events(std::make_shared<Events>(this, stop)), m_thread(new QObject), m_abort(stop, [this] { Abort(); })
{
    m_events->thread = platform::handleOf(m_thread.get());
    platform::handleMessages(m_thread.get(), [](const platform::Message &message) {
        (*reinterpret_cast<const std::function<void()> *>(message.wParam))();
        return 0;
    });
}

TSessionport::~TSessionport()
{
    m_events->owner = nullptr;
}

bool TSessionport::IsAvailable()
{
    return zqBase::HasOnlineService();
}

void TSessionport::Connect()
{
    session<ISessionportConnections>()->Connect(m_events);
}

bool TSessionport::IsLogged() const
{
    const auto found = running<ISessionport>();
    return found && found->Logged();
}

bool TSessionport::IsLocked() const
{
    const auto found = running<ISessionportConnections>();
    return found && found->Locked();
}

void TSessionport::OpenSession(const QString &user, const QString &password)
{
    session()->OpenSession(user, password, m_events);
}

void TSessionport::CloseSession()
{
    session()->CloseSession(m_events);
}

void TSessionport::Communicate(const QString &command, const QString &data, bool secure)
{
    session()->Communicate(command, data, m_events, secure);
}

void TSessionport::Abort()
{
    if (const auto found = running<ISessionport>())
        found->Abort(m_events);
}

} // namespace zqVaxoCtrls
