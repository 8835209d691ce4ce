#include "notify/Pages.h"
#include "core/Coreinst.h"
#include "framework/contracts/Notifications.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include <QMenu>

namespace notify {

QString pageFolder()
{
    return platform::programFile("Templates/Notify");
}

QString page(const QString &fileName, const QString &message)
{
    const QString file = pageFolder() + '/' + fileName;
    // Without its page a message still has to be read.
    return QFile::exists(file) ? QString::fromUtf8(platform::readFile(file)).replace("%s", message) : message;
}

void addTextMenu(zqHtmlPreview::HtmlView *view, const QList<Command> &more)
{
    view->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(view, &QWidget::customContextMenuRequested, view, [view, more](const QPoint &point) {
        QMenu menu;
        menu.addAction(tr("&Copy"), view, [view] { view->copy(); })->setEnabled(!view->selectedText().isEmpty());
        menu.addAction(tr("Se&lect all"), view, [view] { view->selectAll(); });
        menu.addSeparator();
        for (const Command &command : more)
            menu.addAction(command.text, view, command.run);
        menu.exec(view->viewport()->mapToGlobal(point));
    });
}

void followLink(const Ref<IInterface> &sender, const QString &link)
{
    if (platform::isWebUrl(link))
        zqHtmlPreview::OpenLink(link);
    else
        core::EventManager()->Channel("ui.notify.forms")->Post(sender, 10, link);
}

ntfmgr::INotifyManager &managerOf(const Ref<IInterface> &context)
{
    const auto manager = query<ntfmgr::INotifyManager>(context);
    if (!manager)
        throw Exception(tr("Notifications are made by their manager only."));
    return *manager;
}

} // namespace notify
