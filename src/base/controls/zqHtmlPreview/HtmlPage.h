#pragma once
// An HTML page laid out for a width: what HtmlView and printing draw. Colors may be those that the skin names ("accent").
#include <QFont>
#include <QRect>
#include <QString>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <vector>

class QPainter;

namespace zqHtmlPreview {

// Where a page's pictures and style sheets come from.
struct PageSources
{
    QString folder;    // of the page, or its web address
    QString root = {}; // of the site's files: "/logo.png"
    // Gives what it has of a web address, at once. Without it nothing comes from the network.
    std::function<QByteArray(const QString &address)> web = {};
    bool isWebPage = false; // looks as in a browser, not as a part of the suite
    bool isPaper = false;   // which can't be scrolled: long addresses may go on in the next line, and styles for print hold
    // A report of 100,000 rows takes most of a minute to read, and calls this at each. An Abort at every call ends that.
    std::function<void()> row = {};
};

QString ReadHtmlFile(const QString &fileName); // throws when it can't be read
QString MarkOfWord(int number);                // nobody sees it in the page
QString WithInterfaceStyle(QString html);      // puts its address in the place that pages keep for it

class HtmlPage
{
public:
    HtmlPage(const QString &html, const PageSources &sources);
    ~HtmlPage();

    QSize layOut(int width); // wider than asked for when something doesn't fit
    void draw(QPainter &painter, const QRect &part) const;

    // In the order of the text; pictures are words without text. `link` counts in links(), -1: none.
    struct Word
    {
        QRect rect;
        QString text{};
        QFont font{};
        int link = -1;
        int paragraph = 0; // within which lines break for want of room
        bool isAfterBlank = false; // which isn't a word itself, since the line ended there
        Qt::LayoutDirection direction = Qt::LeftToRight;
        bool isHeading = false; // also of a table's columns, or a row with "break-after: avoid"
        int mark = -1;          // that MarkOfWord() has put before it
    };
    const std::vector<Word> &words() const { return m_words; }
    QRect seenPart(int word) const; // null: hidden, as a menu is until the mouse is over its title
    const std::vector<QString> &links() const { return m_links; } // the addresses as the page writes them
    int anchor(const QString &name) const;                        // its top, -1: none
    const QString &title() const;

    // Tells where the mouse is, for what changes its look under it. True when it has to be drawn again.
    bool hover(QPoint point);

    // The tops of the pages when each is that high, and the end of the last. No line of text and no usual row of
    // a table is cut, no heading stands alone at the end, and there is room for a table's captions to be repeated.
    std::vector<int> pageBreaks(int height) const;
    std::vector<int> columnBreaks(int width) const; // the same from left to right, between columns where there are any
    QRect captionsAt(int top, int height) const; // of the table that goes on there; null: none
    // What draws each of those pages. draw() looks at the whole document for every part; this does once for all.
    using Drawing = std::function<void(QPainter &)>;
    std::vector<Drawing> pages(const std::vector<int> &breaks) const;

private:
    void read(const QString &html, const PageSources &sources);

    struct Document;

    std::unique_ptr<Document> m_document;
    struct Captions
    {
        QRect rect;
        int tableEnd = 0;
        void end(std::span<const Word> rows); // of the table
    };
    std::vector<Word> m_words, m_rows; // the latter without texts
    std::vector<Captions> m_captions;
    std::set<int> m_columns; // where cells of tables begin
    std::vector<QString> m_links;
    QSize m_size;
};

} // namespace zqHtmlPreview
