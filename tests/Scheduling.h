/*
 * Starts a scheduler over an emptied job table before each test and takes it down afterwards, with
 * toy tools and, on request, made-up clients. The helpers change jobs, settings and accounts
 * through the host's own database, storage and managers, so a test can alter the surroundings of a
 * running scheduler. Work posted to the event loop moves on only when the test lets it run, with
 * events() for example.
 */
#pragma once
// Each test has a scheduler that has just started, no jobs, and the tools of ToyTasks.h.
#include "Timetabstub/SchedulerDb.h"
#include "ToyTasks.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/EmailAccounts.h"
#include "online/Edition.h"
#include "platform/system/Application.h"
#include "print.h"
#include <QApplication>
#include <gmock/gmock.h>

class Scheduling : public testing::Test
{
protected:
    using Job = Ref<Timetabstub::ITaskDefinition>;

    static void SetUpTestSuite()
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        core::Core()->Register("plugmgr", std::make_shared<toys::Plugins>(QStringList{"Toy", "Multi", "Missing", "Other"}));
    }
    void SetUp() override
    {
        toys::calls.clear();
        // The jobs and the setting are put in order before restart(), so that the new scheduler
        // starts with them.
        execute("DELETE FROM JOBS");
        setConfig("concurrent_activities", 10);
        restart();
    }
    void TearDown() override
    {
        // The scheduler stops first, while the services that its jobs may call are still
        // registered.
        close();
        core::Core()->Register("clients", {});
        core::Core()->Register("sendmgr2", {});
        s_edition.reset();
    }

    void close()
    {
        if (!m_scheduler)
            return;
        // The order matters: first no new runs, then an end to the running ones, then events() to
        // let what they posted arrive. Only after that is the scheduler expected to be idle and
        // shut down.
        m_scheduler->SetActive(false);
        m_scheduler->StopRunningTasks();
        events();
        EXPECT_EQ(m_scheduler->State(), Timetabstub::IScheduler::OffIdle);
        m_scheduler->Shutdown();
        m_scheduler.reset();
        // Without this the next lookup would find the scheduler that has been shut down.
        core::Core()->Register("Timetabler", {});
    }
    void restart()
    {
        // A test may also call this midway, to see what a new scheduler reads back from the
        // database. A failed ASSERT leaves only this method, and its caller goes on.
        close();
        m_scheduler = core::manager<Timetabstub::IScheduler>("Timetabler");
        ASSERT_TRUE(m_scheduler);
        ASSERT_EQ(m_scheduler, query<Timetabstub::IScheduler>(core::SchedulerManager()));
        m_jobs = m_scheduler->ScheduleManager();
    }
    static void events()
    {
        // Handling one event may post another, so several rounds are made. They don't wait for
        // what comes later, such as a timer.
        for (int i = 0; i < 5; ++i)
            QCoreApplication::processEvents();
    }
    static void setConfig(const QString &key, const QVariant &value)
    {
        // Written first, so that a listener that reads the setting on the event finds the new
        // value.
        core::Storage()->Section("scheduler.config")->Write(key, value);
        core::EventManager()->Channel("scheduler.config")->Post({}, 0);
    }
    static void execute(const QString &sql) { platform::execute(Timetabstub::SchedulerDatabase(), sql); }
    static QStringList rows(const QString &sql)
    {
        platform::Transaction transaction(Timetabstub::SchedulerDatabase());
        platform::Query query(transaction, sql);
        QStringList rows;
        while (query.next()) {
            QStringList values;
            for (int i = 0; i < query.columnCount(); ++i)
                values.append(query.text(i));
            rows.append(values.join(' '));
        }
        return rows;
    }

    static Ref<core::ISiteGeneric> project() { return core::SiteManager()->ById(1); }
    static Job add(const QString &name, const QString &tool = "Toy", bool withProject = false)
    {
        return toys::addJob(name, tool, withProject ? project() : nullptr);
    }
    static void makeDue(const Job &job)
    {
        // A day back, so that the time has passed at whatever hour the test runs.
        job->SetNextRunDateTime(Timetabstub::TimeStamp::of(Timetabstub::TimeStamp::now().day() - 1, 0));
        job->Save();
    }
    static int addAccount(int port) // the default one from now on
    {
        const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
        const auto account = accounts->NewAccount();
        jxEMailAccounts::EmailAccount values;
        values.Address = "me@agency.test";
        values.Server = "127.0.0.1";
        values.Port = port;
        account->Set(values);
        accounts->SetDefault(account);
        return account->ID();
    }
    // "Ann" (1) and "Bob" (11) may see everything, "Eve" (5) nothing.
    static void installClients()
    {
        struct Client : Object<clients::IClientViewer>
        {
            // The index picks from the arrays below unchecked, so it has to stay under
            // GetClientCount(). Index 1 gives Eve with id 5, the one without permission.
            explicit Client(int index) : index(index) {}
            QString GetName() const override { return std::array{"Ann", "Eve", "Bob"}[index]; }
            QString GetServerId() const override { return std::array{"1", "5", "11"}[index]; }
            bool HasPermission(int, const QString &) const override { return index != 1; }
            bool IsActive() const override { return true; }
            const int index;
        };
        struct Manager : Object<clients::IClientManager>
        {
            Ref<clients::IClientViewer> GetClient(int index) const override { return std::make_shared<Client>(index); }
            int GetClientCount() const override { return 3; }
            Ref<clients::IClientViewer> FindClient(const QString &) const override { return {}; } // only the report engine asks
            bool Synchronize(QString &) override { return false; }
        };
        core::Core()->Register("clients", std::make_shared<Manager>());
        core::Core()->Register("sendmgr2", std::make_shared<Manager>());
        // A second call in the same test keeps the edition that is there; TearDown() removes it.
        if (!s_edition)
            s_edition.emplace("[Service]\nAddress=http://127.0.0.1:1");
    }

    static inline std::optional<Edition> s_edition;
    Ref<Timetabstub::IScheduler> m_scheduler;
    Ref<Timetabstub::IScheduleManager> m_jobs;
};
