#include "zqie/PageViewer.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/ServerCode.h"
#include "zqie/Browser.h"
#include <QFile>
#include <QRegularExpression>
#include <QUrl>

using namespace std::chrono_literals;

namespace zqie {

PageViewer::PageViewer(int pageWidth) : m_pageWidth(pageWidth), m_text(zqStSkinCtrls::text({}, "gray_text"))
{
    m_text->setAlignment(Qt::AlignCenter);
    addWidget(m_text);
    m_calm.setSingleShot(true);
    m_calm.setInterval(150ms); // not for each page that the arrow keys pass
    connect(&m_calm, &QTimer::timeout, this, &PageViewer::loadWanted);
}

void PageViewer::load(const QString &address, const QString &siteFolder)
{
    if (address.isEmpty())
        return tell({});
    m_wanted = address;
    m_siteFolder = siteFolder;
    m_marked.clear();
    m_calm.start();
}

void PageViewer::tell(const QString &text)
{
    m_wanted.clear();
    m_text->setText(text);
    setCurrentWidget(m_text);
    if (m_browser)
        m_browser->load("about:blank");
}

void PageViewer::find(const QString &text)
{
    m_marked = text;
    if (m_browser)
        m_browser->find(text);
}

void PageViewer::showEvent(QShowEvent *event)
{
    QStackedWidget::showEvent(event);
    m_calm.start();
}

void PageViewer::loadWanted()
{
    if (m_wanted.isEmpty() || !isVisible())
        return;
    if (!m_browser) {
        return BrowserView::whenEngineRuns(this, [this] {
            if (!m_browser) {
                m_browser = new BrowserView;
                m_browser->makePreview(m_pageWidth);
                connect(m_browser, &BrowserView::loaded, this, [this] { m_browser->find(m_marked); });
                addWidget(m_browser);
            }
            loadWanted();
        });
    }
    m_browser->setSiteFolder(m_siteFolder);
    const QUrl url = QUrl::fromUserInput(std::exchange(m_wanted, {}));
    // What its server has yet to run, browsers take for a download.
    static const QRegularExpression program("\\.(php\\d?|phtml|aspx?|jspx?|cfm)$", QRegularExpression::CaseInsensitiveOption);
    if (QFile file(url.toLocalFile()); file.fileName().contains(program) && file.open(QIODevice::ReadOnly))
        m_browser->showPage(zqUTF::MarkupOf(zqUTF::PageToUnicode(file.readAll()), u' '), url.toString(QUrl::FullyEncoded));
    else
        m_browser->load(url.toString(QUrl::FullyEncoded));
    setCurrentWidget(m_browser);
}

} // namespace zqie
