/*
 * Lets tests drive a journal by hand and then read from its database what it wrote. Toy tools take
 * the place of the installed ones once per process, while tables, settings and the journal itself
 * are renewed for each test. Windows and tasks cause the events, m_now tells the journal the time,
 * and records() and notes() read the rows back. Time stands still until a test calls pass() or
 * setClock().
 */
#pragma once
// An empty journal with a clock in the test's hand, the projects Alder (2) and Birch (3) beside the first one, and these tools:
// "Ranking" and "Audit" are recorded, "Mailer" only has notes, "Silent" says no to both.
#include "Logbookmgr/Recording.h"
#include "ToolWindow.h"
#include "ToyTasks.h"
#include "platform/system/Application.h"
#include "print.h"
#include "zqStSkins/uSkinManager.h"
#include <gmock/gmock.h>

namespace recorded {

using namespace Logbookmgr;

class Tool : public toys::Helper
{
public:
    Tool(const QString &name, const QMap<QString, QString> &marks) : Helper(name), m_marks(marks) {}
    core::ExtensionAttributes Extension(const Guid &) const override { return core::ExtensionAttributes(&m_marks); }

private:
    const QMap<QString, QString> m_marks;
};

class Tools : public toys::Plugins
{
public:
    Tools() : Plugins({}) {}
    // An unknown name yields the journal's own helper. That is how "journal" is still found, and a
    // misspelt tool name gets it too.
    Ref<core::IPluginHelper> ByName(const QString &name) const override { return m_tools.value(name, m_journal); }
    // QMap gives its values by key, so the tools come as Audit, Mailer, Ranking, Silent whatever
    // order is asked for.
    QList<Ref<core::IPluginHelper>> Extensions(const Guid &, const core::PluginOrder &) const override { return m_tools.values(); }

private:
    using Marks = QMap<QString, QString>;
    // Fetched while the former plugin manager is still registered; SetUpTestSuite puts this object
    // in its place only after construction.
    const Ref<core::IPluginHelper> m_journal = core::PluginManager()->ByName("journal");
    const QMap<QString, Ref<core::IPluginHelper>> m_tools{
        {"Ranking", std::make_shared<Tool>("Ranking", Marks{{"JournalTracking", "True"}})},
        {"Audit", std::make_shared<Tool>("Audit", Marks{{"JournalTracking", "True"}})},
        {"Mailer", std::make_shared<Tool>("Mailer", Marks{{"AllowJournalNotes", "True"}})},
        {"Silent", std::make_shared<Tool>("Silent", Marks{{"JournalTracking", "False"}, {"AllowJournalNotes", "True"}})}};
};

using toys::ToolWindow;

inline void post(const Ref<ToolWindow> &window, JournalEvent event, const QVariant &data = {})
{
    core::EventManager()->Channel(JournalChannel)->Post(window, event, data);
}

class Journal : public testing::Test
{
protected:
    static constexpr int Alder = 2, Birch = 3, Minute = 60000;

    static void SetUpTestSuite()
    {
        // Runs again for the suite of a derived fixture. The cast finds the tools already in
        // place, so the projects aren't inserted twice.
        if (std::dynamic_pointer_cast<Tools>(core::PluginManager()))
            return;
        EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        platform::Database projects = platform::openDatabase("zqVaxoKrnl.dll");
        platform::execute(projects, "UPDATE SITES SET DESCRIPTION = 'Zelkova'");
        platform::execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION) VALUES (2, 1, 'Alder')");
        platform::execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION) VALUES (3, 1, 'Birch')");
        core::Storage()->Configure(projects.file());
        core::Core()->Register("plugmgr", std::make_shared<Tools>());
    }
    void SetUp() override
    {
        // The database outlives a test, and so do settings that a test has written; both are reset
        // before the journal starts.
        for (const QString table : {"JOBS", "JOB_NOTES", "PROFILES"})
            execute("DELETE FROM " + table);
        JournalConfig().write();
        start();
    }
    void TearDown() override { end(); }

    void start()
    {
        // The journal asks for the time through this fixture, so it has to be gone before the
        // fixture is; end() sees to that.
        m_journal = CreateJournal([this] { return m_now; });
        core::Core()->Register("Logbookmgr", m_journal);
    }
    // May run twice, as when a test ends the journal itself and TearDown follows; the second call
    // finds nothing left to release.
    void end()
    {
        core::Core()->Register("Logbookmgr", {});
        m_journal.reset();
    }
    // Both clocks advance alike. setClock() moves only the wall clock, which is how a test plays a
    // sleep of the machine or a changed clock.
    void pass(qint64 milliseconds) { m_now = {stampOf(millisecondsOf(m_now.wall) + milliseconds), m_now.steady + milliseconds}; }
    void setClock(const QString &time) // "2026-03-10 09:00"
    {
        m_now.wall = {QDate::fromString(time.left(10), Qt::ISODate), QTime::fromString(time.mid(11), Qt::ISODate)};
    }
    void work(const QString &tool, int project, qint64 milliseconds)
    {
        const auto window = ToolWindow::open(tool, project);
        pass(milliseconds);
        window->close();
    }
    static Ref<toys::Task> newTask(const QString &tool, int project)
    {
        return std::dynamic_pointer_cast<toys::Task>(core::PluginManager()->ByName(tool)->CreateExtension(core::ITask::iid, core::SiteManager()->ById(project)));
    }

    static void execute(const QString &sql) { platform::execute(*JournalDatabase(), sql); }
    // Reads the first column only, so a test that wants several joins them with || in its SQL.
    static QStringList select(const QString &oneColumn)
    {
        const auto database = JournalDatabase();
        platform::Transaction transaction(*database, platform::Transaction::Read);
        QStringList values;
        for (platform::Query query(transaction, oneColumn); query.next();)
            values << query.text(0);
        return values;
    }
    static QStringList records() // tool, project, kind, milliseconds
    {
        return select(QString("SELECT PLUGIN_NAME || ' ' || PROJECT_ID || ' ' || TASK_TYPE || ' ' || %1 FROM JOBS ORDER BY JOB_ID").arg(SpentSql));
    }
    static QStringList notes() { return select("SELECT NOTE_DATA FROM JOB_NOTES ORDER BY NOTE_ID"); }
    // The check is false for every row, so inserts fail until the constraint is dropped by its
    // name.
    static void refuse(const QString &table, bool refused) // new rows
    {
        execute("ALTER TABLE " + table + (refused ? " ADD CONSTRAINT REFUSED CHECK (1 = 0)" : " DROP CONSTRAINT REFUSED"));
    }

    Moment m_now{{QDate(2026, 3, 10), QTime(9, 0)}, 5000};
    Ref<IJournal> m_journal;
};

} // namespace recorded
