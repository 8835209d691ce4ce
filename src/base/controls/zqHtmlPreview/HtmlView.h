#pragma once
// A page of HTML in a window: scrolls, selects and copies text, follows links.
//
//     auto view = new HtmlView([this](const QString &address) { follow(address); });
//     view->setHtml(page.replace("%NAME%", name.toHtmlEscaped()), platform::programFile("Templates/monitoring"));
//
// Links reach the handler as the page writes them: compare them as text, since QUrl changes "action://HostForm/x". Links to a
// place in the same page ("#top") are followed here. Without a handler the others do what OpenLink() does.
#include "zqHtmlPreview/HtmlPage.h"
#include <QAbstractScrollArea>

namespace zqHtmlPreview {

class HtmlView : public QAbstractScrollArea
{
public:
    using LinkHandler = std::function<void(const QString &address)>;
    explicit HtmlView(LinkHandler follow = {}, QWidget *parent = nullptr);
    ~HtmlView() override;

    // Throws when it can't be read. Without a folder the file's own counts.
    void LoadFromFile(const QString &fileName, const QString &folder = {});
    // The page's pictures and style sheets lie in the folder.
    void setHtml(const QString &html, const QString &folder = {}) { setPage(html, {folder}); }
    void setPage(const QString &html, const PageSources &sources);
    const QString &html() const { return m_html; }
    const QString &folder() const { return m_sources.folder; }

    QString selectedText() const { return text(m_from, m_to); }
    void selectAll();
    void copy() const;
    void scrollTo(const QString &anchor);
    // What the page needs to be shown without scrolling.
    int heightForWidth(int width) const override;

protected:
    struct Place // between two characters
    {
        int word = 0, character = 0;
        auto operator<=>(const Place &) const = default;
    };
    const HtmlPage &page() const { return *m_page; }
    Place selectedFrom() const { return m_from; } // where it began
    Place selectedTo() const { return m_to; }
    void select(Place from, Place to); // and shows its end
    QRect caret(Place place) const;    // on the page
    virtual bool tellsAddress(const QString &link) const; // as its tip; else it's a command of the suite

    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    bool focusNextPrevChild(bool next) override;
    bool viewportEvent(QEvent *event) override;
    QSize sizeHint() const override { return {320, 160}; }

private:
    QString text(Place from, Place to) const;
    void layOut();
    void describe();
    QPoint offset() const;
    Place placeAt(QPoint point) const;
    int linkAt(QPoint point) const;
    void follow(int link);
    void drawFocus(QPainter &painter) const;
    void drawSelection(QPainter &painter, const QRect &part) const;

    LinkHandler m_follow;
    QString m_html;
    PageSources m_sources;
    std::unique_ptr<HtmlPage> m_page;
    Place m_from, m_to;
    int m_pressed = -1, m_focused = -1; // links
    bool m_selecting = false;
};

// Web and mail addresses in the user's browser; nothing else, since a page may come from outside.
void OpenLink(const QString &address);

} // namespace zqHtmlPreview
