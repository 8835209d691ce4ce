/*
 * Displays a report file in an HTML viewer and keeps a history of visits, which are reports with a
 * scroll position. Choosing a report or jumping within one adds a visit, and load() brings the
 * viewer to the current one. m_shown tells what the viewer holds, so load() reads a file when that
 * differs and otherwise just scrolls. Hint pages stand outside the history and clear both.
 */
#include "Pagegrader/ReportPane.h"
#include "Gradecommon/AnReport.h"
#include "Gradecore/ReportText.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoNav/BackForward.h"
#include <QFileInfo>
#include <QKeyEvent>
#include <QScrollBar>

namespace Pagegrader {

using namespace zqStSkinCtrls;

// loadAbridged() passes this to the shortened text and follow() recognizes it, so both must use
// the same value.
static const QString WholeReportLink = "report:whole";

// Tells of the links that it follows itself, those to another place of its page.
class ReportPane::View : public jxaddctl::TJXHTMLViewer
{
public:
    using TJXHTMLViewer::TJXHTMLViewer;
    std::function<void(int from)> jumped;
    int top() const { return verticalScrollBar()->value(); }
    void loadAbridged(const QString &file)
    {
        try {
            setHtml(Gradecore::Abridged(QString::fromUtf8(platform::readFile(file)), WholeReportLink), QFileInfo(file).path());
        } catch (const Exception &) {
            JXLoadFromFile(file); // tells why
        }
    }

private:
    void watch(const std::function<void()> &act)
    {
        // A jump is noticed by the scroll position having changed. Keys other than Enter are not
        // watched, or plain scrolling would fill the history.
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

struct ReportPane::Visit : zqVaxoNav::TPlace
{
    explicit Visit(const TReport &report) : report(report) {}
    QString caption() const override { return report.Text; }
    // A copy, so the visit does not depend on the list that the report came from.
    const TReport report;
    int top = 0;
};

ReportPane::ReportPane(QWidget *caption)
    : m_view(named("WB", new View([this](const QString &link) { follow(link); }))),
      m_history(new zqVaxoNav::TBackForward(zqStSkins::icon("main/mimetypes/file2"))),
      m_refresh(named("BTN_1_REFRESH", toolButton("main/reload", tr("Refresh"), [this] { reload(); })))
{
    m_view->setAccessibleName(tr("Report"));
    m_view->jumped = [this](int from) {
        // Hint pages have no visit, so jumps within them are not recorded.
        if (current())
            visit(current()->report, from);
    };
    m_history->NearestFirst = true;
    m_history->OnSaveState = [this](zqVaxoNav::TPlace &) { current()->top = m_view->top(); };
    m_history->OnRestore = [this](zqVaxoNav::TPlace &) { load(); };
    setLayout(fill(column({grow(group({}, {row({grow(caption), m_history, m_refresh}), grow(m_view)}))})));
}

ReportPane::Visit *ReportPane::current() const
{
    // The cast holds because visit() adds nothing but Visit objects to the history. The result is
    // null while that is empty.
    return static_cast<Visit *>(m_history->Current());
}

void ReportPane::follow(const QString &link)
{
    if (link == WholeReportLink) {
        // Marks the file as wanted in full; the reload then makes load() take the branch without
        // shortening.
        m_whole = report();
        return reload();
    }
    // First, since anybody's address may look like one of the help's.
    if (platform::isWebUrl(link) || link.startsWith("mailto:", Qt::CaseInsensitive))
        zqHtmlPreview::OpenLink(link);
    else if (!Gradecommon::HandleInProcLink(this, link) && link.startsWith("file://"))
        zqFileUtils::OpenAssocBrowserNewWindow(link);
}

void ReportPane::showReport(const TReport *report)
{
    if (!report || !QFileInfo(report->File).isFile())
        return showHint("default.html");
    if (current() && current()->report == *report)
        return;
    visit(*report, m_view->top());
    // startWith() clears the history but not m_shown. If the same report is shown again after a
    // refill, its scroll position is therefore kept instead of going to 0.
    if (*report == m_shown)
        current()->top = m_view->top();
    load();
}

void ReportPane::showHint(const QString &page)
{
    m_history->Clear();
    m_shown.reset();
    // reload() needs a current visit, and there is none now.
    m_refresh->setEnabled(false);
    m_view->JXLoadFromFile(platform::programFile("Templates/Analyzer/" + page));
    Q_EMIT OnDocComplete();
}

void ReportPane::startWith(const TReport *report)
{
    m_history->Clear();
    showReport(report);
}

void ReportPane::visit(const TReport &report, int leftAt)
{
    // Must come before Add(), after which current() is the new visit.
    if (current())
        current()->top = leftAt;
    m_history->Add(std::make_shared<Visit>(report));
}

void ReportPane::reload()
{
    current()->top = m_view->top();
    m_shown.reset();
    load();
}

void ReportPane::load()
{
    // The exchange records the new report and compares the former one. Going back within a report
    // finds them equal and leaves the text alone; after a reset they differ and the file is read
    // again. Showing another report clears m_whole, so a later return gives the abridged form.
    if (std::exchange(m_shown, current()->report) != current()->report) {
        if (m_shown->File == m_whole) {
            m_view->JXLoadFromFile(m_whole);
        } else {
            m_whole.clear();
            m_view->loadAbridged(m_shown->File);
        }
    }
    // Set after loading, since the scroll range depends on the text.
    m_view->verticalScrollBar()->setValue(current()->top);
    m_refresh->setEnabled(true);
    Q_EMIT OnDocComplete();
}

} // namespace Pagegrader

#include "moc_ReportPane.cpp"
