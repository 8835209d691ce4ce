#pragma once
// A list of words, one a line, with a mark of its own for each: a color, with a number if wanted, or a picture.
#include <QHash>
#include <QIcon>
#include <QPlainTextEdit>
#include <functional>

namespace jxaddctl {

class TTibColorMemo : public QPlainTextEdit
{
public:
    explicit TTibColorMemo(QWidget *parent = nullptr);

    QColor GetColorByWord(const QString &word) const { return m_colors.value(word); } // invalid: none
    QIcon GetImageByWord(const QString &word) const { return m_images.value(word); }
    void SetColorByWord(const QString &word, const QColor &color); // an invalid one removes it
    void SetImageByWord(const QString &word, const QIcon &image);  // which goes before the color
    void SetActiveSelectionColor(const QColor &color); // of every line that the selection touches
    void SetActiveSelectionImage(const QIcon &image);

    std::function<int(const QColor &color)> TibColorMemoGetColorNumber; // drawn in the mark, also where there is no color; -1: none

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void paintGutter(QWidget *gutter);
    QStringList selectedLines() const;

    QWidget *m_gutter;
    QHash<QString, QColor> m_colors;
    QHash<QString, QIcon> m_images;
};

} // namespace jxaddctl
