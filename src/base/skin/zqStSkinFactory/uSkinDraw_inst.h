#pragma once
// Draws every control of Qt's as the skin says: each kind is a class of the skin, and a control's own state chooses the values
// there. What a skin leaves out is drawn by the style beneath. Two properties of a widget choose another look:
//
//     startButton->setProperty("skin", "button green");   // another skin of the control's class
//     hint->setProperty("style", "gray_text");            // another text style
#include "zqStSkins/uSkins.h"
#include <QHash>
#include <QProxyStyle>
#include <QStyleOption>

namespace zqStSkinFactory {

using zqStSkins::TCustomSkin;
using zqStSkins::TDrawState;

class TSkinStyle : public QProxyStyle
{
public:
    TSkinStyle();

    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const override;
    void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
        const QWidget *widget) const override;

    int pixelMetric(PixelMetric metric, const QStyleOption *option = nullptr, const QWidget *widget = nullptr) const override;
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *data) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &size, const QWidget *widget) const override;
    QRect subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part, const QWidget *widget) const override;

    QIcon standardIcon(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const override;
    QPixmap standardPixmap(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const override;
    QPixmap generatedIconPixmap(QIcon::Mode mode, const QPixmap &pixmap, const QStyleOption *option) const override;
    QPalette standardPalette() const override;
    using QProxyStyle::polish;
    void polish(QApplication *application) override;
    void polish(QWidget *widget) override;
    void unpolish(QWidget *widget) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

    // The skin's, with what was set for the widget itself.
    static QFont fontOf(const zqStSkins::TSliceStateStyle &style, const QWidget *widget);
    static bool showsMnemonics(); // while Alt is down

private:
    // What a control of that class wears; none when the skin has no such class.
    const TCustomSkin *skin(const char *skinClass, const QWidget *widget) const;
    const TCustomSkin *skin(const char *skinClass, const QString &name = {}) const;

    const TCustomSkin *buttonSkin(const QStyleOption &option, const QWidget *widget) const;
    const TCustomSkin *toolBarSkin(const QStyleOption &option, const QWidget *widget) const;
    const TCustomSkin *toolButtonSkin(const QStyleOption &option, const QWidget *widget) const;

    void drawButton(const QStyleOptionButton &button, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const;
    void drawHeader(const QStyleOptionHeader &header, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const;
    void drawItem(const QStyleOptionViewItem &item, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const;
    void drawMenuItem(const QStyleOptionMenuItem &item, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const;
    void drawProgress(const QStyleOptionProgressBar &bar, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const;
    void drawWindowButtons(ComplexControl control, const QStyleOptionComplex &option, QPainter *painter, const QWidget *widget) const;
    static void applyProperties(QWidget *widget);
    void dropInvisible();
    static bool isLine(const QStyleOptionViewItem &item);

    mutable QHash<std::pair<const char *, QString>, const TCustomSkin *> m_skins;
};

} // namespace zqStSkinFactory
