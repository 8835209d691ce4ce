#include "zqVaxoCtrls/uVServ.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"

namespace zqVaxoCtrls {

// The session may keep it longer than the window lives.
class TSessionport::Events : public Object<ISessionportEvents>
{
public:
    explicit Events(TSessionport *owner) : owner(owner) {}

    void SessionClosed(const QString &command) override { dispatch(&Handlers::OnSessionClosed, command); }
    void DataChanged(const QString &command) override { dispatch(&Handlers::OnDataChanged, command); }
    void CommandComplete(const QString &command, const QStringList &answer) override { dispatch(&Handlers::OnCommandComplete, command, answer); }
    void CommandAborted(const QString &command, const QStringList &answer) override { dispatch(&Handlers::OnCommandAborted, command, answer); }
    void Login() override { raise(&TSessionport::OnLogin); }
    void Logoff() override { raise(&TSessionport::OnLogoff); }
    void WrongLogin() override { raise(&TSessionport::OnWrongLogin); }
    void WrongUser() override { raise(&TSessionport::OnWrongUser); }

    TSessionport *owner;

private:
    // With a copy of the event: the handler may change or end its owner.
    template <class Event, class... Arguments> void call(Event event, const Arguments &...arguments)
    {
        if (!event)
            return;
        try {
            event(arguments...);
        } catch (const Exception &error) {
            if (!owner || !owner->OnException)
                throw;
            owner->OnException(error.text());
        }
    }
    void raise(std::function<void()> TSessionport::*event)
    {
        if (owner)
            call(owner->*event);
    }
    template <class Event, class... Arguments> void dispatch(Event Handlers::*event, const QString &command, const Arguments &...answer)
    {
        if (!owner)
            return;
        if (owner->All.*event)
            return call(owner->All.*event, command, answer...);
        const auto found = owner->m_commands.find(command.toLower());
        if (found != owner->m_commands.end() && found->second.Enabled)
            call(found->second.*event, command, answer...);
    }
};

static Ref<ISessionport> session()
{
    return core::manager<ISessionport>("Sessionport");
}

TSessionport::TSessionport() : m_events(std::make_shared<Events>(this)) {}

TSessionport::~TSessionport()
{
    m_events->owner = nullptr;
}

bool TSessionport::IsAvailable() const
{
    return bool(session());
}

bool TSessionport::IsLogged() const
{
    const auto found = session();
    return found && found->Logged();
}

void TSessionport::OpenSession(const QString &user, const QString &password)
{
    if (const auto found = session())
        found->OpenSession(user, password, m_events);
}

void TSessionport::CloseSession()
{
    if (const auto found = session())
        found->CloseSession(m_events);
}

void TSessionport::Communicate(const QString &command, const QString &data, bool secure)
{
    if (const auto found = session())
        found->Communicate(command, data, m_events, secure);
}

void TSessionport::Abort()
{
    if (const auto found = session())
        found->Abort(m_events);
}

} // namespace zqVaxoCtrls
