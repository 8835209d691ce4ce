#pragma once
// A control made of slices alone, for what no control of Qt's shows: those of its skin, then its own, which come from a template
// of the skin ("link", "helplink"). Active slices can be clicked; a key does it too.
//
//     auto help = new TstCtrls("panel", "helplink");
//     help->SetCaption(tr("Teach Me"));
//     connect(help, &TstCtrls::ActiveSliceExecute, …);
//
// Its properties "skin" and "style" are those of every widget.
#include "zqStSkins/uSkins.h"
#include <QWidget>

namespace zqStSkins {

class TstCtrls : public QWidget
{
    Q_OBJECT

public:
    explicit TstCtrls(const QString &skinClass, const QString &itemsTemplate = {}, QWidget *parent = nullptr);

    void SetCaption(const QString &caption); // for the slice "caption"
    void SetImage(const QIcon &image);       // for the slice "image"
    QString Caption() const { return m_caption; }
    TSlices &getItems() { return m_items; } // call Realign() after a change
    void Realign();

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

Q_SIGNALS:
    void ActiveSliceExecute(zqStSkins::TSlice &slice); // after the event that the slice itself names

protected:
    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    const TCustomSkin *skinObject() const;
    void loadItems();
    void press(const QMouseEvent &event, TActiveSlice::TExecuteType by);
    void execute(TSlice *slice);
    void setHot(TSlice *slice);

    QString m_skinClass, m_template, m_caption;
    QIcon m_image;
    TSlices m_items;
    TSlice *m_hot = nullptr, *m_pressed = nullptr;
};

} // namespace zqStSkins
