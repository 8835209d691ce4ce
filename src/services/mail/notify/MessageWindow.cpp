// The messages of tools, each on a page of its own, docked into the main window.
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "notify/Pages.h"
#include "framework/contracts/Notifications.h"
#include "framework/contracts/SendManager.h"
#include "platform/network/Urls.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "platform/threads/Messages.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDockWidget>
#include <QFileDialog>
#include <QPointer>
#include <QToolButton>

using namespace zqStSkinCtrls;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace notify {

// The messages of one source, by project.
class TLogFrame : public QSplitter
{
public:
    explicit TLogFrame(const QList<Command> &commands)
        : m_sites(named("lstSites", new TTree)), m_view(named("viewer", new zqHtmlPreview::HtmlView([](const QString &link) {
              followLink(std::make_shared<Object<core::IHostLinkWindow>>(), link);
          })))
    {
        m_sites->setColumns({{.caption = tr("Website"), .width = 100, .stretch = true}, {.caption = tr("URL"), .width = 100, .stretch = true}});
        m_sites->setIndentation(0);
        m_sites->hide();
        addWidget(m_sites);
        addWidget(m_view);
        setStretchFactor(1, 1);
        setSizes({320, 640});
        addTextMenu(m_view, commands);
        m_later.setSingleShot(true);
        m_later.setInterval(100);
        connect(&m_later, &QTimer::timeout, this, [this] { showLines(); });
        connect(m_sites, &TTree::OnNodeFocus, this, [this] { showSoon(); });
    }

    void Add(const core::TLogItemRecord &record)
    {
        const int project = std::max(record.projectId, 0);
        const auto [site, isNew] = m_logs.try_emplace(project);
        if (isNew) {
            const auto known = project ? core::SiteManager()->ById(project) : nullptr;
            site->second.row = m_sites->add({known ? known->GetDescription() : tr("No project"),
                                             known ? platform::readableUrl(known->GetUrl()) : QString()}, project);
        }
        QStringList &lines = site->second.lines;
        lines.prepend(QString("%1 <b>[%2]</b>  %3").arg(record.time.toString("dd.MM.yyyy hh:mm:ss"), tr("Error"), record.text));
        if (lines.size() > 300) // the page would take ever longer to show; the whole log can be saved
            lines.removeLast();
        m_sites->SetNodeFocused(site->second.row);
        m_sites->setVisible(project);
        showSoon();
    }

protected:
    void resizeEvent(QResizeEvent *event) override
    {
        if (const auto fitting = width() < height() ? Qt::Vertical : Qt::Horizontal; fitting != orientation()) { // docked at a side
            setOrientation(fitting);
            const int length = std::max(width(), height());
            setSizes({length / 4, length - length / 4});
        }
        QSplitter::resizeEvent(event);
    }

private:
    void showSoon()
    {
        if (!m_later.isActive())
            m_later.start();
    }

    void showLines()
    {
        if (const TNode *row = m_sites->GetNodeFocused())
            m_view->setHtml(page("_mex.html", m_logs[int(row->data)].lines.join("<br><br>")), pageFolder());
    }

    struct Log
    {
        TNode *row = nullptr;
        QStringList lines{}; // the newest one first
    };
    std::map<int, Log> m_logs;
    TTree *m_sites;
    zqHtmlPreview::HtmlView *m_view;
    QTimer m_later; // many messages at once are shown once
};

class TMessengerX : public QTabWidget
{
public:
    TMessengerX()
    {
        setObjectName("MessengerX");
        setTabPosition(South);
        setDocumentMode(true);
        auto *buttons = row({});
        const auto add = [&](const char *name, const Command &command, const QString &hint, const QString &picture) {
            m_commands += command;
            buttons->addWidget(named(name, toolButton(picture, hint, command.run)));
        };
        if (const auto support = core::manager<sendmgr::ISendManager>("sendmgr"); support && support->CanSend()) {
            add("btnReport", {tr("&Report a bug"), [support] { support->SendRequest({sendmgr::ProblemsReport, sendmgr::AllLogs}); }},
                tr("Mail descriptions of problems to support"), "main/mail-to");
        }
        add("btnSave", {tr("&Save as..."), [this] { save(); }}, tr("Save log to file"), "main/edit/save");
        m_commands += {tr("Cl&ose"), [this] { parentWidget()->hide(); }};
        buttons->setContentsMargins(0, 0, 4, 0);
        setCornerWidget(panel(buttons), Qt::BottomRightCorner);
    }

    void AddMessage(const core::TLogItemRecord &record)
    {
        TLogFrame *&frame = m_pages[record.source];
        if (!frame) {
            frame = new TLogFrame(m_commands);
            addTab(frame, record.source);
        }
        frame->Add(record);
        setCurrentWidget(frame);
    }

private:
    void save()
    {
        const QString file = QFileDialog::getSaveFileName(this, tr("Messages save"), platform::documentsStart() + "/messages.log",
                                                          tr("Log files (*.log);;All files (*)"));
        if (!file.isEmpty())
            platform::writeFile(file, core::LogManager()->Text().toUtf8());
    }

    QList<Command> m_commands;
    QMap<QString, TLogFrame *> m_pages;
};

class TNotifyMeX : public core::TPluginExtension<core::INotifyMeX>
{
public:
    TNotifyMeX(const Ref<core::IPluginHelper> &helper, ntfmgr::INotifyManager &manager)
        : TPluginExtension(helper), m_manager(manager), m_log("log::messages", [this](const auto &, int, const QVariant &value) {
              const auto item = fromVariant<core::ILogItem>(value);
              if (item && (item->Record().kind & 0xFFFF) == core::MessageWindow)
                  show(item->Record());
          })
    {
    }
    ~TNotifyMeX() override { delete m_window; }

private:
    void show(const core::TLogItemRecord &record)
    {
        const auto dock = qobject_cast<QDockWidget *>(platform::objectOf(m_manager.GetValue("option://mex.parent").value<platform::Handle>()));
        if (!dock)
            return;
        if (!m_window) {
            m_window = new TMessengerX;
            dock->setWidget(m_window);
        }
        m_window->AddMessage(record);
        dock->show();
    }

    ntfmgr::INotifyManager &m_manager;
    QPointer<TMessengerX> m_window; // the dock may go first
    core::Subscription m_log;
};

} // namespace notify

extern "C" Ref<core::IPluginExtension> CreateMeXForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return std::make_shared<notify::TNotifyMeX>(helper, notify::managerOf(context));
}
