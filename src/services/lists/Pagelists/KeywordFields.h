#pragma once
// The three keywords that a page is measured by, side by side.
#include <QWidget>
#include <array>

class QLineEdit;
class QPlainTextEdit;

namespace Pagelists {

using Keywords = std::array<QString, 3>;

class KeywordFields : public QWidget
{
    Q_OBJECT

public:
    explicit KeywordFields(int longest);

    void setKeywords(const Keywords &keywords); // as they are stored
    void enter(const Keywords &keywords);       // as if they were typed
    Keywords keywords() const;
    void tell(); // what is just being typed counts

Q_SIGNALS:
    void edited(const Pagelists::Keywords &keywords); // when a field is left

private:
    std::array<QLineEdit *, 3> m_fields;
    Keywords m_told;
};

// For keywords with commas between them, also when they are pasted from a list or a table, where each has a line.
QPlainTextEdit *keywordList();

} // namespace Pagelists
