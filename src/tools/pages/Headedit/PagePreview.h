#pragma once
// A simple view of the page in a source editor. Both select the same, and what is typed here goes into the source there.
#include "Headedit/Downloads.h"
#include "zqHtmlPreview/HtmlView.h"
#include <QTextCursor>
#include <QTimer>

namespace zqSourceEdit {
class SourceEdit;
}

namespace Headedit {

using zqSourceEdit::SourceEdit;

QWidget *makePreviewPlace(); // on a tab that shows the preview at times

class PagePreview : public zqHtmlPreview::HtmlView
{
    Q_OBJECT

public:
    PagePreview(SourceEdit *source, Downloads *downloads);

    // Names the place of the page that the source holds from now on; its folder may be a web address.
    void setSources(const QString &folder, const QString &root);
    void RefreshPreview();
    void SyncSourceToPreview();
    void SyncPreviewToSource();
    bool enterChosen(); // the source's selection becomes what a change here is meant for; false: that can't be changed
    void edit(const std::function<void()> &change); // the source, there
    void copyChosen();
    void chooseAll();
    bool isPending() const { return m_refresh.isActive(); }
    bool isCut() const { return m_isCut; } // shows only the beginning of a long page

Q_SIGNALS:
    void refreshed();

protected:
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    bool tellsAddress(const QString &) const override { return true; }
    void keyPressEvent(QKeyEvent *event) override;
    void inputMethodEvent(QInputMethodEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    bool focusNextPrevChild(bool next) override { return QAbstractScrollArea::focusNextPrevChild(next); }

private:
    struct Letter // that the reader sees
    {
        QChar letter;
        int from, to; // in the source
    };
    static std::vector<Letter> lettersOf(const QString &source);
    bool beginsWord(int letter) const; // behind a blank or a tag
    QString marked(const QString &source) const;
    void findWords();
    int lengthOf(int word) const { return int(page().words()[size_t(word)].text.size()); }
    int sourceOf(Place place) const; // -1: it has no text
    enum Side { Before, Behind };    // the next letter, the last one
    Place placeOf(int source, Side side) const;
    bool showsChosen() const;
    void catchUp();
    bool enterText();
    void beginLine(const QString &tag);
    void erase(bool behind);
    void chooseWord(bool behind);
    void moveCaret(int key, bool extend);

    SourceEdit *m_source;
    zqHtmlPreview::PageSources m_from;
    std::vector<Letter> m_letters;
    std::vector<int> m_words; // the first letter of each word of the page, -1: it isn't in the source
    QTextCursor m_begun; // the tag that Return has written last: Backspace behind it takes it back
    QTimer m_refresh;
    bool m_stale = false; // wasn't seen since the last change
    bool m_isCut = false;
};

} // namespace Headedit
