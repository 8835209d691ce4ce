#include "print.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "zqVaxoCtrls/uVServ.h"
#include <gmock/gmock.h>

using namespace zqVaxoCtrls;

namespace {

// Answers every command with its data.
class Session : public Object<ISessionport>
{
public:
    void OpenSession(const QString &, const QString &, const Ref<ISessionportEvents> &events) override { events->Login(); }
    void CloseSession(const Ref<ISessionportEvents> &events) override { events->Logoff(); }
    void Communicate(const QString &command, const QString &data, const Ref<ISessionportEvents> &events, bool) override
    {
        events->CommandComplete(command, {data});
        last = events;
    }
    void Abort(const Ref<ISessionportEvents> &) override {}
    bool Logged() const override { return true; }

    Ref<ISessionportEvents> last;
};

TEST(SessionComponent, GivesAnswersToTheirCommands)
{
    auto service = std::make_unique<TSessionport>();
    EXPECT_FALSE(service->IsAvailable());
    EXPECT_FALSE(service->IsLogged());

    const auto session = std::make_shared<Session>();
    core::Core()->Register("Sessionport", query<IInterface>(session));
    EXPECT_TRUE(service->IsLogged());
    QStringList got;
    service->Command("Sites").OnCommandComplete = [&](const QString &command, const QStringList &answer) { got += command + answer.join(""); };
    service->Communicate("sites", "1");
    service->Communicate("pages", "2");
    service->Command("sites").Enabled = false;
    service->Communicate("sites", "3");
    EXPECT_EQ(got, QStringList("sites1"));

    service->All.OnCommandComplete = [](const QString &, const QStringList &) { throw Exception("broken"); };
    EXPECT_THROW(service->Communicate("sites"), Exception);
    service->OnException = [&](const Exception &error) { got += error.text(); };
    service->Communicate("sites");
    EXPECT_EQ(got.last(), "broken");

    service.reset();
    session->last->CommandComplete("sites", {}); // too late, and harmless
    core::Core()->Register("Sessionport", {});
}

} // namespace
