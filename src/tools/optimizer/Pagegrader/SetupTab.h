#pragma once
// The chosen page's keywords, and what it looks like.
#include "Pagegrader/PageSheet.h"

namespace zqie {
class PageViewer;
}

namespace Pagegrader {

// A page's free list of keywords, with commas between them.
QString WithKeywords(const QString &list, const QString &more);
QString WithNewKeywords(const QString &list, const QStringList &keywords); // those that it hasn't yet

class SetupTab : public QWidget
{
    Q_OBJECT

public:
    explicit SetupTab(PageSheet &pages);

    void load();                               // the chosen page
    void reload();                             // once it was read: it may have changed, or its log-in is known by now
    void takeKeywords(const QString &content); // of the page's own META tag
    void setRetrieving(bool retrieving);

Q_SIGNALS:
    void retrieveClicked(); // also to stop it

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void saveList();
    void loadKeywords();
    void showPreview();

    PageSheet &m_pages;
    Pagelists::KeywordFields *m_fields;
    QPlainTextEdit *m_list;
    QPushButton *m_retrieve, *m_load;
    zqie::PageViewer *m_preview;
    QString m_previewed;
    QDateTime m_changed; // of its file
};

} // namespace Pagegrader
