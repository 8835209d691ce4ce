#pragma once
// What a BrowserView asks of the browser itself. That is the library zqieengine, loaded with the first one: loading it takes longer than
// all else that a tool's window needs.
#include "zqie/Browser.h"

namespace zqie {

class BrowserEngine
{
public:
    virtual ~BrowserEngine() = default;
    virtual void leave() = 0; // the view goes, and this with it, or as soon as all is printed
    virtual void load(const QString &address) = 0;
    virtual void setSiteFolder(const QString &folder) = 0;
    virtual void showPage(const QString &html, const QString &address) = 0;
    virtual void makePreview(int pageWidth) = 0;
    virtual void fitWidth() = 0; // the view has another one
    virtual void keepToWeb() = 0;
    virtual void saveDownloads() = 0;
    virtual QString address() const = 0;
    virtual QString title() const = 0;
    virtual bool mayGo(const std::function<bool()> &mayAsk) = 0;
    virtual QAction *action(BrowserView::Command command) = 0;
    virtual QList<BrowserView::Visit> history(BrowserView::Command direction) const = 0;
    virtual bool travelTo(int offset) = 0;
    virtual void clearHistory() = 0;
    virtual void setContextMenu(BrowserView::ContextMenu menu) = 0;
    virtual void find(const QString &text) = 0;
    virtual void runScript(const QString &script, std::function<void(const QVariant &)> done) = 0;
    virtual void catchForms(std::function<void(const BrowserView::Submission &)> caught) = 0;
    virtual void scanForms(const BrowserView::FormFiller &fill, bool onlyNew) = 0;
    virtual void watchForms(BrowserView::FormFiller fill) = 0;
};

} // namespace zqie
