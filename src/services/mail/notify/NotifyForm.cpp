// The balloon with errors, warnings and information.
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "notify/Pages.h"
#include "notify/Templates.h"
#include "framework/contracts/Notifications.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/uNotifyDlg.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include <QMenu>
#include <QPointer>

namespace notify {

using namespace std::chrono_literals;

class TNotifyForm : public core::TPluginExtension<core::INotifyForm>
{
public:
    TNotifyForm(const Ref<core::IPluginHelper> &helper, ntfmgr::INotifyManager &manager)
        : TPluginExtension(helper), m_manager(manager), m_log("log::messages", [this](const auto &, int, const QVariant &value) {
              const auto item = fromVariant<core::ILogItem>(value);
              if (item && levelOf(item) >= core::LogError && levelOf(item) <= core::LogInformation)
                  show(item);
          })
    {
        manager.SetEvent("events://form.close_all", [this] { closeAll(); });
    }
    ~TNotifyForm() override { delete m_balloon; }

private:
    static int levelOf(const Ref<core::ILogItem> &item) { return item->Record().kind & 0xFFFF; }

    // It isn't made before there is a message: the start of the program would wait for it.
    void makeBalloon()
    {
        m_menu.addAction(tr("Show History"), [this] { m_manager.RunEvent("events://history.show"); });
        m_menu.addSeparator();
        m_first = m_menu.addAction(tr("First Message"), [this] { goTo(0); });
        m_last = m_menu.addAction(tr("Last Message"), [this] { goTo(m_items.size() - 1); });
        m_menu.addSeparator();
        m_menu.addAction(tr("Close All messages"), [this] { closeAll(); });

        m_balloon = new zqDialogUtils::THintNotifyDialog;
        m_balloon->setPopup(&m_menu);
        const auto size = [this](const QString &width, const QString &height) {
            return QSize(m_manager.GetValue("option://form." + width).toInt(), m_manager.GetValue("option://form." + height).toInt());
        };
        const QSize usual = size("def_width", "def_height"), chosen = size("width", "height");
        m_balloon->resize(chosen.isEmpty() ? usual : chosen);
        m_balloon->OnClose = [this, given = m_balloon->size()] {
            if (m_balloon->size() == given) // then another size in the settings still counts
                return;
            m_manager.SetValue("option://form.width", m_balloon->width());
            m_manager.SetValue("option://form.height", m_balloon->height());
        };
        addTextMenu(m_balloon->findChild<zqHtmlPreview::HtmlView *>());
        m_balloon->OnNavigate = [this](int step) { goTo(m_index + step); };
        m_balloon->OnUrlClick = [this](const QString &link) { follow(link); };
        m_balloon->OnCloseQuery = [this] { return m_fades || closeCurrent(); };
        m_balloon->OnTimer = [this] { tick(); };
        m_balloon->OnCancelHide = [this] { m_fades = false; };
        m_balloon->OnMouseEnter = [this] { m_balloon->StopTimer(); };
        m_balloon->OnMouseLeave = [this] { startTimer(); };
    }

    void show(const Ref<core::ILogItem> &item)
    {
        if (!m_balloon)
            makeBalloon();
        m_items.removeIf([&record = item->Record()](const Ref<core::ILogItem> &other) {
            return other->Record().projectId == record.projectId && other->Record().text.compare(record.text, Qt::CaseInsensitive) == 0;
        });
        m_items.append(item);
        goTo(m_items.size() - 1);
        m_balloon->Show();
    }

    void goTo(qsizetype index)
    {
        m_index = std::clamp<qsizetype>(index, 0, m_items.size() - 1);
        const core::TLogItemRecord &record = m_items[m_index]->Record();
        const struct
        {
            zqDialogUtils::TstNotifyStyle style;
            QString caption;
        } levels[] = {{zqDialogUtils::nsError, tr("Error")}, {zqDialogUtils::nsWarning, tr("Warning")}, {zqDialogUtils::nsInfo, tr("Information")}};
        const auto &level = levels[levelOf(m_items[m_index]) - core::LogError];
        m_balloon->setStyle(level.style);
        m_balloon->setCaption("Sorvane: " + level.caption);
        const auto site = record.projectId > 0 ? core::SiteManager()->ById(record.projectId) : nullptr;
        const QString whose = site ? "<b>" + zqVaxoCtrls::ProjectCaptions()[site->GetId()].toHtmlEscaped() + "</b><br>" : QString(); // another one may be open
        m_balloon->setText(page("_notification.html", whose + record.text), pageFolder());
        m_balloon->setMessages(int(m_index), int(m_items.size()));
        m_first->setEnabled(m_index > 0);
        m_last->setEnabled(m_index < m_items.size() - 1);
        startTimer();
    }

    void startTimer()
    {
        m_balloon->StopTimer();
        m_fades = false;
        m_countdown = m_manager.GetValue("option://form.timeout").toInt();
        if (!m_items.isEmpty() && m_items[m_index]->Record().kind & core::HidesByItself && m_countdown > 0)
            m_balloon->StartTimer(1s);
    }

    void tick()
    {
        if (--m_countdown > 0)
            return;
        m_balloon->StopTimer();
        m_fades = true; // the messages stay, to be read with the next one
        m_balloon->HideTimed(m_manager.GetValue("option://form.losstime").toInt() * 1s);
    }

    // Whether that was the last one.
    bool closeCurrent()
    {
        if (!m_items.isEmpty())
            m_items.removeAt(m_index);
        if (!m_items.isEmpty())
            goTo(m_index);
        return m_items.isEmpty();
    }

    void closeAll()
    {
        m_items.clear();
        if (m_balloon)
            m_balloon->Hide();
    }

    void follow(const QString &link)
    {
        const auto item = m_items.value(m_index);
        if (!item)
            return;
        followLink(item, link);
        // Meanwhile other messages may have come.
        if (const qsizetype index = m_items.indexOf(item); index >= 0 && item->Record().kind & core::GoesWhenClicked) {
            m_index = index;
            m_balloon->Hide();
        }
    }

    ntfmgr::INotifyManager &m_manager;
    TemplatesRegistration m_templates;
    QList<Ref<core::ILogItem>> m_items;
    qsizetype m_index = 0;
    int m_countdown = 0;
    bool m_fades = false;
    QMenu m_menu;
    QAction *m_first = nullptr, *m_last = nullptr;
    QPointer<zqDialogUtils::THintNotifyDialog> m_balloon; // it may end with the main window
    core::Subscription m_log;
};

} // namespace notify

extern "C" Ref<core::IPluginExtension> CreateNotifyForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return std::make_shared<notify::TNotifyForm>(helper, notify::managerOf(context));
}
