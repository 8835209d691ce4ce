#include "zqie/BrowserEngine.h"
#include "platform/system/Application.h"
#include <QTimer>

namespace zqie {

static bool isEngineStarted = false;

static void startEngine()
{
    if (!std::exchange(isEngineStarted, true))
        platform::exported<void()>("zqieengine", "StartBrowserEngine")();
}

void BrowserView::whenEngineRuns(QObject *context, std::function<void()> then)
{
    if (isEngineStarted)
        return then();
    constexpr std::chrono::milliseconds toDraw(15);
    QTimer::singleShot(toDraw, context, [=] {
        startEngine();
        QTimer::singleShot(toDraw, context, then);
    });
}

BrowserView::BrowserView(QWidget *parent) : QWidget(parent)
{
    startEngine();
    m_engine = platform::exported<BrowserEngine *(BrowserView *)>("zqieengine", "NewBrowserEngine")(this);
}

BrowserView::~BrowserView()
{
    m_engine->leave();
}

void BrowserView::finishPrinting()
{
    if (isEngineStarted)
        platform::exported<void()>("zqieengine", "FinishPrinting")();
}

void BrowserView::load(const QString &address) { m_engine->load(address); }
void BrowserView::setSiteFolder(const QString &folder) { m_engine->setSiteFolder(folder); }
void BrowserView::showPage(const QString &html, const QString &address) { m_engine->showPage(html, address); }
void BrowserView::makePreview(int pageWidth) { m_engine->makePreview(pageWidth); }
void BrowserView::resizeEvent(QResizeEvent *) { m_engine->fitWidth(); }
void BrowserView::keepToWeb() { m_engine->keepToWeb(); }
void BrowserView::saveDownloads() { m_engine->saveDownloads(); }
QString BrowserView::address() const { return m_engine->address(); }
QString BrowserView::title() const { return m_engine->title(); }
bool BrowserView::mayGo(const std::function<bool()> &mayAsk) { return m_engine->mayGo(mayAsk); }
QAction *BrowserView::action(Command command) const { return m_engine->action(command); }
QList<BrowserView::Visit> BrowserView::history(Command direction) const { return m_engine->history(direction); }
bool BrowserView::travelTo(int offset) { return m_engine->travelTo(offset); }
void BrowserView::clearHistory() { m_engine->clearHistory(); }
void BrowserView::setContextMenu(ContextMenu menu) { m_engine->setContextMenu(menu); }
void BrowserView::find(const QString &text) { m_engine->find(text); }
void BrowserView::runScript(const QString &script, std::function<void(const QVariant &)> done) { m_engine->runScript(script, std::move(done)); }
void BrowserView::catchForms(std::function<void(const Submission &)> caught) { m_engine->catchForms(std::move(caught)); }
void BrowserView::ScanFormsFromDOM(FormFiller fill) { m_engine->scanForms(fill, false); }
void BrowserView::watchForms(FormFiller fill) { m_engine->watchForms(std::move(fill)); }

} // namespace zqie

#include "moc_Browser.cpp"
