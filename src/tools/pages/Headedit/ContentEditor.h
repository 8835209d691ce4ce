#pragma once
// The page's source below its preview, with a tool bar for both.
#include "Headedit/KeywordTable.h"
#include "Headedit/PagePreview.h"
#include "zqSourceEdit/SourceEdit.h"

class QLabel;
class QPushButton;
class QStackedWidget;
class QToolButton;

namespace zqie {
class PageViewer;
}

namespace Headedit {

class ContentEditor : public QWidget
{
    Q_OBJECT

public:
    explicit ContentEditor(Downloads *downloads);

    SourceEdit *source() const { return m_source; }
    PagePreview *preview() const { return m_preview; }
    zqie::PageViewer *viewer() const { return m_viewer; }
    // The preview is shown on several tabs, in one at a time.
    void showPreviewIn(QWidget *place);
    QWidget *previewPlace() const { return m_place; }
    void setLookedAt(bool only); // in the viewer; else the preview can be edited

    // None of the page can be changed, or what lies in the locked part of its template can't.
    void setProtected(bool readOnly, std::function<bool(int place)> locked);
    void setChanged(bool changed);
    void setKeywords(const QStringList &keywords);

Q_SIGNALS:
    void save();
    void find();
    void findNext(bool backward);

private:
    QLayout *makeToolBar();
    void replaceChosen(const std::function<void()> &change);
    void cut() { replaceChosen([this] { m_source->cut(); }); }
    void copy() { m_preview->hasFocus() ? m_preview->copyChosen() : m_source->copy(); }
    void paste() { replaceChosen([this] { m_source->paste(); }); }
    void showMenu(const QPoint &place);
    void toggleTag(const QString &tag, bool wanted);
    void wrapTextColor();
    void updateFormatButtons();
    void updateEditable();
    void countKeywords();

    SourceEdit *m_source;
    PagePreview *m_preview;
    zqie::PageViewer *m_viewer;
    QStackedWidget *m_views; // of these two
    QLabel *m_note;
    QWidget *m_place;
    KeywordTable *m_counts;
    QLabel *m_words;
    QWidget *m_repeats;
    QPushButton *m_save;
    QMap<QString, QToolButton *> m_tags; // "B", "I", "U"
    QToolButton *m_cut, *m_paste, *m_palette;
    QStringList m_keywords;
    QTimer m_counting;
    bool m_readOnly = true;
    std::function<bool(int)> m_locked;
};

} // namespace Headedit
