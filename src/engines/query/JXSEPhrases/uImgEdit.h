#pragma once
// The controls with which phrases get their marks.
#include "JXSEPhrases/Phrases.h"
#include "zqUtils/Csv.h"
#include <QLineEdit>
#include <QPlainTextEdit>

namespace JXSEPhrases {

// A row of colours, a row of pictures, and "no mark". The arrow keys move inside.
class TImgSelect : public QWidget
{
public:
    explicit TImgSelect(const std::function<void(int mark)> &picked);
};

// One phrase with its mark before it.
class TImgEdit : public QLineEdit
{
public:
    TImgEdit();
    int Image() const { return m_mark; }
    void SetImage(int mark);

private:
    QAction *m_picture;
    int m_mark = NoMark;
};

// A phrase a line, with the marks in the margin. A mark belongs to the text, wherever that stands.
class TMultiImgEdit : public QPlainTextEdit
{
public:
    explicit TMultiImgEdit(zqUtils::Texts wanted);
    void LoadLines(TPhrases phrases); // sorted, each text once
    TPhrases StoreLines() const;
    void MarkSelectedLines(int mark);
    QString TextsOf(const QString &copied) const; // of a table, its column of these texts

protected:
    void insertFromMimeData(const QMimeData *source) override;
    void resizeEvent(QResizeEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void paintMarks();

    const zqUtils::Texts m_wanted;
    QWidget *m_margin;
    QHash<QString, int> m_marks;
};

} // namespace JXSEPhrases
