#include "Pagegrader/ReportPane.h"
#include "Gradecommon/AnReport.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "platform/system/Application.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QFileInfo>
#include <QKeyEvent>
#include <QScrollBar>
#include <QShortcut>

namespace Pagegrader {

using namespace zqStSkinCtrls;

// Tells of the links that it follows itself, those to another place of its page.
class ReportPane::View : public jxaddctl::TJXHTMLViewer
{
public:
    using TJXHTMLViewer::TJXHTMLViewer;
    std::function<void(int from)> jumped;
    int top() const { return verticalScrollBar()->value(); }

private:
    void watch(const std::function<void()> &act)
    {
        const int from = top();
        act();
        if (top() != from)
            jumped(from);
    }
    void mouseReleaseEvent(QMouseEvent *event) override { watch([&] { TJXHTMLViewer::mouseReleaseEvent(event); }); }
    void keyPressEvent(QKeyEvent *event) override
    {
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
            watch([&] { TJXHTMLViewer::keyPressEvent(event); });
        else
            TJXHTMLViewer::keyPressEvent(event);
    }
};

ReportPane::ReportPane(QWidget *caption)
    : m_view(named("WB", new View([this](const QString &link) { follow(link); }))),
      m_back(travelButton("BTN_1_BACK", "main/navigate/previos", tr("Back"), -1)),
      m_forward(travelButton("BTN_1_FORWARD", "main/navigate/next", tr("Forward"), 1)),
      m_refresh(named("BTN_1_REFRESH", toolButton("main/reload", tr("Refresh"), [this] {
          m_visits[m_current].top = m_view->top();
          load();
      })))
{
    m_view->setAccessibleName(tr("Report"));
    m_view->jumped = [this](int from) {
        if (!report().isEmpty())
            visit(report(), from);
    };
    setLayout(column({grow(group({}, {row({grow(caption), m_back, m_forward, m_refresh}), grow(m_view)}))}));
    layout()->setContentsMargins({});
    updateButtons();
}

QToolButton *ReportPane::travelButton(const char *name, const QString &picture, const QString &hint, int direction)
{
    QToolButton *button = named(name, toolButton(picture, hint, [this, direction] { travel(direction); }));
    new QShortcut(direction < 0 ? QKeySequence::Back : QKeySequence::Forward, this, [button] { button->click(); },
                  Qt::WidgetWithChildrenShortcut);
    return button;
}

void ReportPane::follow(const QString &link)
{
    // First, since anybody's address may look like one of the help's.
    if (link.startsWith("http", Qt::CaseInsensitive) || link.startsWith("mailto:", Qt::CaseInsensitive))
        zqHtmlPreview::OpenLink(link);
    else if (!Gradecommon::HandleInProcLink(this, link) && link.startsWith("file://"))
        zqFileUtils::OpenAssocBrowserNewWindow(link);
}

void ReportPane::showReport(const QString &file)
{
    if (!QFileInfo(file).isFile())
        return showHint("default.html");
    if (file == report())
        return;
    visit(file, m_view->top());
    load();
}

void ReportPane::showHint(const QString &page)
{
    clearHistory();
    m_view->JXLoadFromFile(platform::programFile("Templates/Analyzer/" + page));
    Q_EMIT OnDocComplete();
}

void ReportPane::clearHistory()
{
    m_visits.clear();
    m_current = 0;
    updateButtons();
}

void ReportPane::visit(const QString &file, int leftAt)
{
    if (!m_visits.empty()) {
        m_visits[m_current].top = leftAt;
        m_visits.resize(++m_current);
    }
    m_visits.push_back({file});
    updateButtons();
}

void ReportPane::travel(int steps)
{
    const QString left = report();
    m_visits[m_current].top = m_view->top();
    m_current += size_t(steps);
    if (report() == left)
        m_view->verticalScrollBar()->setValue(m_visits[m_current].top);
    else
        load();
    updateButtons();
}

void ReportPane::load()
{
    m_view->JXLoadFromFile(report());
    m_view->verticalScrollBar()->setValue(m_visits[m_current].top);
    Q_EMIT OnDocComplete();
}

void ReportPane::updateButtons()
{
    const bool canGoBack = m_current > 0, canGoForward = m_current + 1 < m_visits.size();
    if ((m_back->hasFocus() && !canGoBack) || (m_forward->hasFocus() && !canGoForward))
        m_view->setFocus();
    m_back->setEnabled(canGoBack);
    m_forward->setEnabled(canGoForward);
    m_refresh->setEnabled(!m_visits.empty());
}

} // namespace Pagegrader

#include "moc_ReportPane.cpp"
