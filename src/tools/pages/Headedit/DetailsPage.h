#pragma once
// The headings, pictures or links of the page: their texts can be changed in the list.
#include "Headedit/KeywordTable.h"
#include "Headedit/PageDocument.h"
#include <QUrl>

class QPushButton;

namespace zqie {
class PageViewer;
}

namespace Headedit {

class DetailsPage : public QWidget
{
    Q_OBJECT

public:
    enum Kind { Headings, Images, Links };
    explicit DetailsPage(Kind kind);

    QWidget *previewPlace() const { return m_place; } // none for pictures, which are shown by themselves
    void setPlace(const QUrl &page, const QString &siteFolder); // of the pictures
    void show(const PageAnalysis &page); // keeps the chosen row
    void setProtected(bool readOnly, bool keepLocked);
    void takeTyped(); // edited() tells at once what is just being typed
    void setChanged(bool changed);
    void showFocused(); // also in the preview
    void countKeywords(const QStringList &keywords, const JXHtmlLib::TjxWideHTMLParser &page);

Q_SIGNALS:
    void focused(const Headedit::PageDetail &detail);
    void edited(const Headedit::PageDetail &detail, const QString &text);
    void save();
    void undo();

private:
    QWidget *makeCounts();

    const Kind m_kind;
    std::vector<PageDetail> m_details;
    QUrl m_pageUrl;
    QString m_siteFolder;
    zqStSkinTree::TTree *m_list;
    QWidget *m_place = nullptr;
    zqie::PageViewer *m_picture = nullptr;
    KeywordTable *m_first = nullptr, *m_all; // of the first heading; of all
    QWidget *m_firstRepeats = nullptr, *m_repeats;
    QPushButton *m_save;
    bool m_readOnly = false, m_keepLocked = false;
};

} // namespace Headedit
