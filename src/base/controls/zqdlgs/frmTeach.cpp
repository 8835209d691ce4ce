#include "zqdlgs/frmTeach.h"
#include "Coreforms/DSAMsg.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "framework/contracts/Host.h"
#include "zqBase/OnlineService.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QFileInfo>
#include <QKeyEvent>

using namespace zqStSkinCtrls;

namespace zqdlgs {

static bool mayDownload()
{
    return Coreforms::DSAMessage("VideoTourDownload", QMessageBox::Information, QApplication::applicationDisplayName(),
            tr("You are going to download a video tutorial from the Internet now.\r\nAn internet connection must be established.\r\n"
               "Press OK to start downloading."),
            QMessageBox::Ok | QMessageBox::Cancel, QMessageBox::Ok, QApplication::activeWindow()) == QMessageBox::Ok;
}

QPushButton *teachMeLink(const QString &plugin)
{
    return named("lbTeachMe", link(tr("Teach Me"), [plugin] { ShowTeachMe("vid_" + plugin); }, "main/teach me"));
}

void addTeachMe(QTabWidget &tabs, const QString &plugin)
{
    QHBoxLayout *corner = row({teachMeLink(plugin)});
    corner->setContentsMargins(0, 0, 8, 8);
    tabs.setCornerWidget(panel(corner));
}

bool ShowTeachMe(const QString &topic)
{
    const QString book = platform::programFolder() + "/Help/Video-Tutorial.chm";
    const bool isPage = QFileInfo(topic).suffix().startsWith("htm", Qt::CaseInsensitive);
    const QString page = isPage ? topic : topic + ".htm";
    if (QWidget *asking = QApplication::focusWidget(); asking && !QFileInfo::exists(book + '/' + page)) {
        QKeyEvent f1(QEvent::KeyPress, Qt::Key_F1, Qt::NoModifier); // without a video, the written help
        return QApplication::sendEvent(asking, &f1);
    }
    if (!mayDownload())
        return false;
    return core::Host()->openHelp(book, page);
}

bool ShowModalTeachMe(const QString &title, const QString &params)
{
    if (!zqBase::HasOnlineService() || !mayDownload())
        return false;
    const auto show = platform::exported<void(const QString &, const QString &, const QString &)>("zqie", "ShowBrowserDialog");
    show(tr("Video Tour: %1").arg(title), {}, platform::serverUrl(zqVaxoUtils::GetHost()) + "/cgi-bin/goto.pl?" + params);
    return true;
}

} // namespace zqdlgs
