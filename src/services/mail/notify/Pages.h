#pragma once
// The pages around the messages.
#include "core/Log.h"

namespace zqHtmlPreview {
class HtmlView;
}

namespace ntfmgr {
class INotifyManager;
}

namespace notify {

QString pageFolder(); // their style sheet is found from here
QString page(const QString &fileName, const QString &message);

struct Command
{
    QString text;
    std::function<void()> run;
};
void addTextMenu(zqHtmlPreview::HtmlView *view, const QList<Command> &more = {});

// Web pages open in the browser, all else goes to the host.
void followLink(const Ref<IInterface> &sender, const QString &link);

// The one that makes the windows and outlives them.
ntfmgr::INotifyManager &managerOf(const Ref<IInterface> &context);

} // namespace notify
