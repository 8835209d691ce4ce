#pragma once
// The HTML of a page, with colours and line numbers. Line ends, blanks and all else that isn't edited come back as they were.
#include <QPlainTextEdit>
#include <functional>

namespace zqSourceEdit {

class SourceEdit : public QPlainTextEdit
{
public:
    SourceEdit();

    void setSource(const QString &page);
    QString source() const; // the page, edited
    QString text() const;   // the same with '\n' for each line end: places in it are those of the cursor

    int selectionStart() const { return textCursor().selectionStart(); }
    int selectionEnd() const { return textCursor().selectionEnd(); }
    void select(int from, int to);
    void replace(int from, int length, const QString &with); // one step for Undo

    // The markup that Copy and Cut take along in place of the selection; null: that itself.
    void setCopied(const QString &text) { m_copied = text; }
    // Text from elsewhere is pasted as people read it, "<title>" and lines included; else it's source.
    void setPastesText(bool on) { m_pastesText = on; }

    // Places that nobody may change: they are grey, and typing does nothing there.
    void setLocked(std::function<bool(int place)> locked);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;
    QMimeData *createMimeDataFromSelection() const override;
    void insertFromMimeData(const QMimeData *pasted) override;

private:
    class Numbers;
    class Colours;
    int numbersWidth() const;
    void paintNumbers(QPaintEvent &event);

    Numbers *m_numbers;
    Colours *m_colours;
    QString m_lineEnd = "\r\n"; // of new lines
    bool m_mixed = false;
    QString m_copied;
    bool m_pastesText = false;
};

} // namespace zqSourceEdit
