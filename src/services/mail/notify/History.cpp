// The messages of the past.
#include "Timetabstub/Scheduler.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "notify/Pages.h"
#include "framework/contracts/Notifications.h"
#include "platform/database/Database.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QAction>
#include <QApplication>
#include <QMenu>
#include <QMessageBox>
#include <QPointer>
#include <QTextDocumentFragment>

using namespace zqStSkinCtrls;
using zqStSkinTree::TCell;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace notify {

static bool clearHistory(platform::Database &history)
{
    if (!zqdlgs::MayLose(QApplication::activeWindow(), tr("Confirm"), tr("Do you really want to clear history?")))
        return false;
    platform::execute(history, "DELETE FROM MESSAGES");
    return true;
}

class TfmNotifyHistory : public zqdlgs::TdlgSimple1
{
public:
    explicit TfmNotifyHistory(platform::Database &history)
        : TdlgSimple1(tr("Notification History"), {}, 20202, QDialogButtonBox::Close), m_history(history), m_list(named("grdHistory", new TTree)),
          m_preview(named("htmPreview", new zqHtmlPreview::HtmlView([](const QString &) {}))),
          m_none(named("htmNoHistory", new zqHtmlPreview::HtmlView)), m_clear(named("btnClear", stopButton(tr("Clear history"), [this] { clear(); })))
    {
        m_list->setColumns({{.caption = tr("Message"), .stretch = true}, {.caption = tr("Date"), .width = 100}, {.caption = tr("Time"), .width = 100}});
        m_list->setIndentation(0);
        m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
        addListMenu();
        addTextMenu(m_preview);
        m_none->setHtml(page("_nohistory.html", {}), pageFolder());
        connect(m_list, &TTree::OnNodeFocus, this, [this](const TNode *row) {
            m_preview->setHtml(row ? page("_notification.html", m_texts[row->data]) : QString(), pageFolder());
        });

        auto both = named("splitter", split(Qt::Vertical, {grow(m_list, 2), grow(m_preview)}));
        both->setChildrenCollapsible(false);
        m_pages = new QStackedWidget;
        m_pages->addWidget(both);
        m_pages->addWidget(m_none);
        m_clear->setAutoDefault(false);
        setContent(column({grow(m_pages)}), {m_clear});
        setMinimumSize(500, 400);
        resize(720, 520);
        {
            const TTree::TUpdate update(*m_list);
            load();
        }
        showPage();
        zqUtils::storePlacement(this, "Notify\\UI\\History", {"splitter", "grdHistory"});
    }

private:
    void addListMenu()
    {
        auto menu = new QMenu(this);
        menu->addAction(tr("Select All"), m_list, &TTree::selectAll);
        auto remove = menu->addAction(tr("Delete Selected"), this, [this] { deleteSelected(); });
        remove->setShortcut(QKeySequence::Delete);
        addAction(remove);
        menu->addSeparator();
        menu->addAction(tr("Clear History"), this, [this] { clear(); });
        m_list->setNodePopupMenu(menu);
    }

    void load()
    {
        const QIcon marks[] = {{}, style()->standardIcon(QStyle::SP_MessageBoxCritical), style()->standardIcon(QStyle::SP_MessageBoxWarning),
                               style()->standardIcon(QStyle::SP_MessageBoxInformation)};
        platform::Transaction transaction(m_history, platform::Transaction::Read);
        platform::Query rows(transaction, "SELECT ID, STATUS, CREATE_DATE, CREATE_TIME, TEXT FROM MESSAGES"
                                          " ORDER BY CREATE_DATE DESC, CREATE_TIME DESC, ID DESC");
        while (rows.next()) {
            const int level = rows.integer(1);
            const auto time = Timetabstub::TimeStamp::of(rows.integer(2), rows.integer(3));
            const QString text = m_texts[rows.large(0)] = rows.text(4);
            m_list->add({TCell{.text = QTextDocumentFragment::fromHtml(text).toPlainText().simplified(),
                               .pictures = level > 0 && level < 4 ? QList<QIcon>{marks[level]} : QList<QIcon>()},
                         TCell{.text = QLocale().toString(time.date, QLocale::ShortFormat), .value = time.date},
                         TCell{.text = time.time.toString("hh:mm"), .value = time.time}},
                        rows.large(0));
        }
    }

    void showPage()
    {
        const auto rows = m_list->Root()->shown();
        m_pages->setCurrentIndex(rows.empty());
        m_clear->setEnabled(!rows.empty());
        if (!rows.empty() && !m_list->GetNodeFocused())
            m_list->SetNodeFocused(rows.front());
    }

    void clear()
    {
        if (!clearHistory(m_history))
            return;
        m_list->Clear();
        showPage();
    }

    void deleteSelected()
    {
        const auto rows = m_list->getSelected();
        platform::Transaction transaction(m_history);
        transaction.run([&] {
            platform::Query remove(transaction, "DELETE FROM MESSAGES WHERE ID = :ID");
            for (const TNode *row : rows)
                remove.bind("ID", row->data).execute();
        });
        m_list->Items().Remove(rows);
        showPage();
    }

    platform::Database &m_history;
    QMap<qint64, QString> m_texts; // by ID
    TTree *m_list;
    zqHtmlPreview::HtmlView *m_preview, *m_none;
    QPushButton *m_clear;
    QStackedWidget *m_pages;
};

class TNotifyHistory : public core::TPluginExtension<core::INotifyHistory>
{
public:
    TNotifyHistory(const Ref<core::IPluginHelper> &helper, ntfmgr::INotifyManager &manager) : TPluginExtension(helper), m_manager(manager)
    {
        manager.SetEvent("events://history.show", [this] { show(); });
        manager.SetEvent("events://history.clear", [this] {
            if (auto history = database())
                clearHistory(*history);
        });
    }

private:
    platform::Database *database()
    {
        try {
            return &m_manager.History();
        } catch (const Exception &) {
            QMessageBox::critical(QApplication::activeWindow(), tr("Error"), tr("Unable to access notification history database."));
            return nullptr;
        }
    }

    void show()
    {
        if (m_form)
            return m_form->activateWindow();
        if (auto history = database()) {
            TfmNotifyHistory form(*history);
            m_form = &form;
            form.exec();
        }
    }

    ntfmgr::INotifyManager &m_manager;
    QPointer<QDialog> m_form;
};

} // namespace notify

extern "C" Ref<core::IPluginExtension> CreateHistoryForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return std::make_shared<notify::TNotifyHistory>(helper, notify::managerOf(context));
}
