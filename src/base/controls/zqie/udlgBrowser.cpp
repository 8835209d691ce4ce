#include "zqie/udlgBrowser.h"
#include "zqdlgs/Dialogs.h"
#include "zqie/Browser.h"
#include <QProgressBar>
#include <QShortcut>

using namespace zqStSkinCtrls;

namespace zqie {

namespace {

class TdlgBrowser : public zqdlgs::TdlgSimple1
{
public:
    TdlgBrowser(const QString &header, const QString &info, const QString &address)
        : TdlgSimple1(header, info, 0, QDialogButtonBox::Close)
    {
        auto browser = new BrowserView;
        browser->setContextMenu(BrowserView::FieldsOnly);
        browser->saveDownloads();
        auto bar = new QProgressBar;
        bar->setFixedWidth(120);
        bar->setTextVisible(false);
        connect(browser, &BrowserView::progress, bar, [bar](int percent) {
            bar->setValue(percent);
            bar->setVisible(percent < 100);
        });
        QList<LayoutItem> tools;
        for (const auto command : {BrowserView::Back, BrowserView::Forward, BrowserView::Stop, BrowserView::Reload}) {
            auto tool = new QToolButton;
            tool->setDefaultAction(browser->action(command));
            tool->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
            tool->setAutoRaise(true);
            tools += tool;
        }
        setContent(column({row(tools + QList<LayoutItem>{stretch}), grow(browser)}), {bar});
        new QShortcut(QKeySequence::Cancel, this, [this] { reject(); }); // the page would keep the key
        resize(1024, 720);
        browser->load(address);
    }
};

} // namespace

void ShowModalBrowser(const QString &header, const QString &info, const QString &address)
{
    TdlgBrowser(header, info, address).exec();
}

} // namespace zqie

// For programs that shouldn't load a browser before they need one.
extern "C" void ShowBrowserDialog(const QString &header, const QString &info, const QString &address)
{
    zqie::ShowModalBrowser(header, info, address);
}
