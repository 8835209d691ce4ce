#pragma once
// The three keywords that a page is measured by.
#include "Pagelists/KeywordFields.h"

class QPlainTextEdit;
class QPushButton;

namespace Headedit {

class KeywordsPage : public QWidget
{
    Q_OBJECT

public:
    KeywordsPage();

    QWidget *previewPlace() const { return m_place; }
    void setKeywords(const std::array<QString, 3> &keywords, bool editable);

Q_SIGNALS:
    void edited(const std::array<QString, 3> &keywords);
    void metaWanted(); // answered with takeMeta()

public:
    void takeMeta(const QString &keywords); // the content of the page's own keywords tag
    void takeTyped() { m_fields->tell(); }

private:
    Pagelists::KeywordFields *m_fields;
    QPlainTextEdit *m_meta;
    QPushButton *m_get;
    QWidget *m_place;
};

} // namespace Headedit
