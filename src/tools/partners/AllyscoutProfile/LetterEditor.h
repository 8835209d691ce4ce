#pragma once
// What the letter window and the editor of templates share.
#include "Allycore/Letters.h"
#include "zqStSkinCtrls/Layouts.h"

class QTextEdit;

namespace AllyscoutProfile {

// Subject and body, as text or as HTML with bold, italic and links.
class TLetterEditor : public QWidget
{
public:
    enum Use { ForLetter, ForTemplate }; // the latter offers the placeholders
    explicit TLetterEditor(Use use, QList<zqStSkinCtrls::FormLine> linesAbove = {});

    void SetText(const Allycore::TLetterText &text);
    Allycore::TLetterText Text() const; // of HTML also the plain text, with the addresses of its links
    QLineEdit *SubjectEdit() const { return m_subject; }
    QTextEdit *BodyEdit() const { return m_body; }

private:
    bool isHtml() const { return m_format->currentIndex() == 1; }
    QWidget *placeholderButton();
    void changeFormat();
    void insertLink();
    void showState();

    QLineEdit *const m_subject;
    QTextEdit *const m_body;
    QComboBox *const m_format;
    QToolButton *m_bold, *m_italic, *m_link;
};

// The user's mail accounts. -1 is the default one.
class TAccountBox : public QComboBox
{
public:
    explicit TAccountBox(int id);
    void Load(int id);
    int Id() const { return currentData().toInt(); }
};

bool OfferMailSettings(); // is there an account? If not, the user is asked to add one

} // namespace AllyscoutProfile
