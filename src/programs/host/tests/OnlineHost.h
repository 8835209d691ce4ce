// The host with a stand-in for the online service.
#pragma once
#include "Sessionxml/Commands.h"
#include "framework/contracts/Monitoring.h"
#include "modal.h"
#include "online/Account.h"
#include "online/Clients.h"
#include "online/LoggedOn.h"
#include "online/News.h"
#include "online/Projects.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/AccountDialogs.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include <QLineEdit>
#include <QTest>

namespace zqVaxoKrnl {

// "a|b;c|d"
inline std::string rows(const QString &sql)
{
    // Bars join the columns of a row and semicolons the rows. NULL and an empty text look alike:
    // (5, NULL) and (6, 'x') give "5|;6|x". Without rows the result is empty.
    platform::Transaction transaction(ProjectsDatabase(), platform::Transaction::Read);
    QStringList found;
    for (platform::Query query(transaction, sql); query.next();) {
        QStringList values;
        for (int column = 0; column < query.columnCount(); ++column)
            values += query.value(column).toString();
        found += values.join(u'|');
    }
    return found.join(u';').toStdString();
}

// Sends key events, so what the field does with keys takes effect, which setText() would bypass.
// The old text is cleared first.
inline void type(QDialog &dialog, const char *field, const QString &text)
{
    QTest::mouseClick(&control(dialog, field), Qt::LeftButton); // some take no key before
    control<QLineEdit>(dialog, field).clear();
    QTest::keyClicks(&control(dialog, field), text);
}

// Handles events while it waits, so timers and answers go on arriving; returns true as soon as the
// condition holds and false after 30 s.
inline bool soon(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 30000);
}

// In place of the real manager, whose requests would come between those that the tests count.
struct QuietMonitoring : Object<Watchmgr::ImonSynchronizer>
{
    bool Synchronize(QString &) override { return true; }
};

// Gives each test a new service, emptied tables and an account that the service accepts. Tests set
// projects and clients on the service before start() logs on, since the log-on fetches them.
class Online : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        platform::Registry::setValue(zqBase::RegPluginsKey(), "testtool.so", platform::libraryFolder() + "/../test-tools/Testtool.so");
        OpenProjects();
    }
    Online()
    {
        core::Core()->Register("Watchmgr", query<IInterface>(std::make_shared<QuietMonitoring>()));
        ChangeProjects(zqBase::pufSites, [](platform::Transaction &transaction) {
            for (const QString table : {"SITES", "NEWS", "KTB$HIST"})
                platform::Query(transaction, "DELETE FROM " + table).execute();
        });
        ChangeProjects(zqBase::pufSites, [this](platform::Transaction &transaction) { // nothing to fetch, until a test adds a client
            SetHistoryStamp("CLIENTS", QString::number(clients->stamp), transaction);
        });
        addAccountCommands(service);
        addNewsCommands(service, {{"Older", "2026.1.2.3.4.5", "<p>Größer</p>"}, {"", "2026.2.3", "<p>Newer</p>"}});
        ChangeUser([&](Hubcfg::TUserInfo &user) { user = {service.user, service.password, true, {}}; });
    }
    ~Online() override
    {
        // The host has to be gone before its projects are deleted.
        form.reset();
        ChangeProjects(zqBase::pufSites, [](platform::Transaction &transaction) { platform::Query(transaction, "DELETE FROM SITES").execute(); });
    }

    // After a log-on the list of requests is emptied, so that a test counts just its own.
    void start(bool logOn = true)
    {
        form = std::make_unique<THostForm>();
        if (logOn) {
            form->RunCommand("acLogin");
            service.forgetRequests();
        }
    }
    // A notice travels with the answer to a request; nop is sent to fetch it and so shows up in
    // commands().
    void announce(const QString &notices)
    {
        service.notify(notices);
        Sessionxml::Ask("nop");
    }
    QString confirmed() const { return service.requests("confirm").last()["data"] + u' ' + service.requests("confirm").last()["ids"]; }
    // Hands over the lines since the last call and empties the list, after posted events have been
    // handled.
    std::vector<std::string> log()
    {
        QCoreApplication::processEvents();
        return std::exchange(m_log, {});
    }

    InstalledService service;
    const std::shared_ptr<OnlineProjects> projects = addProjectCommands(service);
    const std::shared_ptr<OnlineClients> clients = addClientCommands(service, projects);
    std::unique_ptr<THostForm> form;

private:
    std::vector<std::string> m_log;
    // Declared after m_log, so it is destroyed first and can't write into a list that is gone.
    core::Subscription m_logged{"log::messages", [this](const auto &, int, const QVariant &item) {
                                    m_log.push_back(fromVariant<core::ILogItem>(item)->Record().text.toStdString());
                                }};
};

} // namespace zqVaxoKrnl
