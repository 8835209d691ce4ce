#pragma once
// Shows a page that is only looked at: in a browser without scripts, or a sentence in its place.
//
//     auto preview = new PageViewer;
//     preview->load("https://a.test/");
//     preview->tell(tr("3 pages are selected."));
#include <QStackedWidget>
#include <QTimer>

class QLabel;

namespace zqie {

class BrowserView;

class PageViewer : public QStackedWidget
{
public:
    explicit PageViewer(int pageWidth = 0); // as in BrowserView::makePreview()

    void load(const QString &address, const QString &siteFolder = {}); // once it is seen
    void tell(const QString &text);
    void find(const QString &text); // marks it in the page

protected:
    void showEvent(QShowEvent *event) override;

private:
    void loadWanted();

    const int m_pageWidth;
    QLabel *m_text;
    BrowserView *m_browser = nullptr; // with the first page: it is slow to start
    QString m_wanted, m_siteFolder, m_marked;
    QTimer m_calm;
};

} // namespace zqie
