// How much of the notification history is kept.
#include "Settingshub/Pages.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "framework/contracts/Notifications.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"

namespace Settingshub {

using namespace zqStSkinCtrls;

namespace {

Ref<core::IDbParams> settings()
{
    return core::Storage()->Section("notify.config");
}

struct Limit
{
    const char *isOn, *number, *option; // two settings, and what the running manager calls them
    bool on;
    int most;

    Limit(const char *isOnSetting, const char *numberSetting, const char *managersOption, int missing)
        : isOn(isOnSetting), number(numberSetting), option(managersOption), on(settings()->Read(isOn, true).toBool()),
          most(settings()->Read(number, missing).toInt())
    {
    }
    void save() const
    {
        const auto write = [](const char *name, const QVariant &value) {
            if (settings()->Read(name) != value)
                settings()->Write(name, value);
        };
        write(isOn, on);
        write(number, most);
    }
    QLayout *line(const QString &text, const QString &unit, int least, int greatest)
    {
        auto *box = editor(most, least, greatest);
        box->setObjectName(QLatin1String(number));
        box->setSingleStep(10);
        box->setSuffix(unit);
        auto *check = enables(editor(on, text), {box});
        check->setObjectName(QLatin1String(isOn));
        return row({check, box, stretch});
    }
};

Ref<ntfmgr::INotifyManager> running()
{
    return query<ntfmgr::INotifyManager>(core::Core()->Find("ntfmgr"));
}

void clearHistory()
{
    if (const auto manager = running())
        manager->RunEvent("events://history.clear"); // asks first
}

class TNotificationPage : public TSettingsPage
{
public:
    TNotificationPage()
    {
        auto *clear = named("btnClearHistory", button(tr("&Clear notification history"), &clearHistory));
        setLayout(column({group(tr("Notification history"), QList<LayoutItem>{
            column({m_days.line(tr("&Delete notifications older than"), tr(" days"), 0, 100000),
                    m_messages.line(tr("&Maximum messages to store in notification history:"), {}, 10, 1000000)}),
            row({clear, stretch})}), stretch}));
    }
    void Save() override
    {
        m_days.save();
        m_messages.save();
        if (const auto manager = running()) {
            for (const Limit *limit : {&m_days, &m_messages})
                manager->SetValue(QLatin1String(limit->option), limit->on ? limit->most : -1);
            manager->Apply();
        }
    }

private:
    Limit m_days{"notify.clear_period", "notify.keep_olders_days", "option://keep.olders", 30};
    Limit m_messages{"notify.clear_msg", "notify.messages_limit", "option://messages.limit", 200};
};

} // namespace

TSettingsPage *NewNotificationPage()
{
    return new TNotificationPage;
}

} // namespace Settingshub
