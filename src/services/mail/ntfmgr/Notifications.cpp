/*
 * Collects log messages for a history table and keeps the windows that plugins provide. A message
 * goes from the subscription into m_unsaved, waits there for the timer or for the next call of
 * History(), and is then written with the others in one transaction that also removes old rows.
 * Options for the removal are read at that moment, so a change takes effect with the next write.
 * Apply() starts the manager, Shutdown() ends it.
 */
#include "framework/contracts/Notifications.h"
#include "Timetabstub/Scheduler.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "core/Managers.h"
#include "core/Sites.h"
#include "platform/database/Database.h"
#include <QTimer>

namespace ntfmgr {

using Timetabstub::TimeStamp;

class TNotifyManager : public core::TBaseManager<INotifyManager, core::INamedParams>
{
public:
    TNotifyManager()
    {
        m_later.setSingleShot(true);
        m_later.setInterval(500);
        m_later.callOnTimeout([this] { saveLogged(); });
    }
    ~TNotifyManager() override { Shutdown(); }

    QVariant GetValue(const QString &name) const override { return m_options.value(name); }
    void SetValue(const QString &name, const QVariant &value) override { m_options[name] = value; }
    bool Exists(const QString &name) const override { return m_options.contains(name); }

    void Apply() override
    {
        // Windows already made mean that Apply has run; a second call would make them twice.
        if (!m_windows.isEmpty())
            return;
        m_log = core::Subscription("log::messages", [this](const auto &, int, const QVariant &value) {
            const auto item = fromVariant<core::ILogItem>(value);
            // The mask drops flags or-ed in above the low 16 bits.
            if (item && (item->Record().kind & 0xFFFF) != core::MessageWindow) {
                m_unsaved.append(item);
                // A running timer isn't restarted, or a steady flow of messages would put off the
                // write for ever.
                if (!m_later.isActive())
                    m_later.start();
            }
        });
        m_projects = core::Subscription("projects::overpatched", [this](const auto &, int, const QVariant &changes) {
            for (const auto &[project, change] : changes.value<core::ProjectChanges>()) {
                // History() writes waiting messages first, so those of the deleted project go too.
                if (change == core::ProjectChange::Deleted)
                    platform::execute(History(), "DELETE FROM MESSAGES WHERE PROJECT_ID = :PROJECT", {{"PROJECT", project}});
            }
        });
        for (const platform::Guid &window : std::initializer_list<platform::Guid>{core::INotifyForm::iid, core::INotifyHistory::iid, core::INotifyMeX::iid}) {
            for (const auto &plugin : core::PluginManager()->Extensions(window))
                m_windows.append(plugin->CreateExtension(window, self()));
        }
    }

    void SetEvent(const QString &link, std::function<void()> handler) override { m_events[link] = std::move(handler); }
    bool HasEvent(const QString &link) const override { return m_events.contains(link); }
    void RunEvent(const QString &link) override
    {
        // value() returns a copy, so the handler may change m_events while it runs; an unknown
        // link gives an empty one, which isn't called.
        if (const auto handler = m_events.value(link))
            handler();
    }

    platform::Database &History() override
    {
        if (!m_history.isOpen())
            m_history.open(platform::openDatabase("notify.dll").file());
        save();
        return m_history;
    }

    void Shutdown() override
    {
        // The subscriptions end first, so that no message joins the queue behind the last write.
        m_log.end();
        m_projects.end();
        m_events.clear();
        m_windows.clear();
        saveLogged();
        m_history.close();
    }

private:
    // Messages come in bursts, and each commit waits for the disk.
    void save()
    {
        m_later.stop();
        if (m_unsaved.isEmpty())
            return;
        platform::Transaction transaction(m_history);
        platform::Query insert(transaction, "INSERT INTO MESSAGES (GROUP_NAME, PROJECT_ID, STATUS, CREATE_DATE, CREATE_TIME, TEXT,"
                                            " ADD_INFO) VALUES (:SOURCE, :PROJECT, :STATUS, :DAY, :TIME, :TEXT, :INFO)");
        for (const auto &item : std::as_const(m_unsaved)) {
            const core::TLogItemRecord &record = item->Record();
            const TimeStamp time{record.time.date(), record.time.time()};
            insert.bind("SOURCE", record.source.left(100)).bind("PROJECT", record.projectId).bind("STATUS", record.kind & 0xFFFF)
                .bind("DAY", time.day()).bind("TIME", time.milliseconds()).bind("TEXT", record.text)
                .bind("INFO", record.data.toString()).execute();
        }
        removeOld(transaction);
        transaction.commit();
        // Cleared after the commit: when something above throws, the messages stay for the next
        // write.
        m_unsaved.clear();
    }

    void removeOld(platform::Transaction &transaction)
    {
        // With 30 days and 990 as the last day before today, rows up to day 960 go. Without an
        // earlier day MAX is null and nothing is deleted.
        if (const int days = m_options.value("option://keep.olders", -1).toInt(); days >= 0) { // the clock may be ahead just now, so
            transaction.execute("DELETE FROM MESSAGES WHERE CREATE_DATE <="                     // ages count from the last day before
                                " (SELECT MAX(CREATE_DATE) FROM MESSAGES WHERE CREATE_DATE < :TODAY) - :DAYS",
                                TimeStamp::now().day(), days);
        }
        // The subquery finds the newest row that is too many: with limit 3 and the IDs 7, 6, 5, 4
        // it is 4. With three rows or fewer it is null, which deletes nothing.
        if (const int limit = m_options.value("option://messages.limit", -1).toInt(); limit >= 0) {
            transaction.execute("DELETE FROM MESSAGES WHERE ID <= (SELECT FIRST 1 SKIP (:LIMIT) ID FROM MESSAGES ORDER BY ID DESC)", limit);
        }
    }

    void saveLogged()
    {
        if (m_unsaved.isEmpty())
            return;
        // The timer and the destructor lead here, where no caller could handle the exception.
        try {
            History();
        } catch (const Exception &error) {
            core::logError("notify", error.text()); // for the message window, so not kept itself
        }
    }

    QMap<QString, QVariant> m_options;
    QMap<QString, std::function<void()>> m_events;
    core::Subscription m_log, m_projects;
    QList<Ref<core::ILogItem>> m_unsaved;
    QTimer m_later;
    platform::Database m_history;
    QList<Ref<core::IPluginExtension>> m_windows;
};

} // namespace ntfmgr

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<ntfmgr::TNotifyManager>();
}
