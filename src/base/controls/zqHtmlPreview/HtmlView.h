#pragma once
// A page of HTML in a window: scrolls, selects and copies text, follows links.
//
//     auto view = new HtmlView([this](const QString &address) { follow(address); });
//     view->setHtml(page.replace("%NAME%", name.toHtmlEscaped()), platform::programFile("Templates/monitoring"));
//
// Links reach the handler as the page writes them: compare them as text, since QUrl changes "action://HostForm/x". Links to a
// place in the same page ("#top") are followed here. Without a handler the others do what OpenLink() does.
#include <QAbstractScrollArea>
#include <functional>
#include <memory>

namespace zqHtmlPreview {

class HtmlPage;

class HtmlView : public QAbstractScrollArea
{
public:
    using LinkHandler = std::function<void(const QString &address)>;
    explicit HtmlView(LinkHandler follow = {}, QWidget *parent = nullptr);
    ~HtmlView() override;

    // Throws when it can't be read. Without a folder the file's own counts.
    void LoadFromFile(const QString &fileName, const QString &folder = {});
    // The page's pictures and style sheets lie in the folder.
    void setHtml(const QString &html, const QString &folder = {});
    const QString &html() const { return m_html; }
    const QString &folder() const { return m_folder; }

    QString selectedText() const { return text(m_from, m_to); }
    void selectAll();
    void copy() const;
    void scrollTo(const QString &anchor);
    // What the page needs to be shown without scrolling.
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool focusNextPrevChild(bool next) override;
    bool viewportEvent(QEvent *event) override;
    QSize sizeHint() const override { return {320, 160}; }

private:
    struct Place // between two characters
    {
        int word = 0, character = 0;
        auto operator<=>(const Place &) const = default;
    };
    QString text(Place from, Place to) const;
    void layOut();
    QPoint offset() const;
    Place placeAt(QPoint point) const;
    int linkAt(QPoint point) const;
    void follow(int link);
    void drawFocus(QPainter &painter) const;
    void drawSelection(QPainter &painter, const QRect &part) const;

    LinkHandler m_follow;
    QString m_html, m_folder;
    std::unique_ptr<HtmlPage> m_page;
    Place m_from, m_to;
    int m_pressed = -1, m_focused = -1; // links
    bool m_selecting = false;
};

// Web and mail addresses in the user's browser; nothing else, since a page may come from outside.
void OpenLink(const QString &address);

} // namespace zqHtmlPreview
