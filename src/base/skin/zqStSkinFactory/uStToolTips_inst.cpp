/*
 * Builds a widget's tool tip from its text, its hintTitle and hintPicture properties and the
 * shortcut of a tool button's default action, then shows it. A titled or overlong tip is turned
 * into HTML; other tips go to QToolTip as they are.
 */
#include "zqStSkinFactory/uStToolTips_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QAction>
#include <QBuffer>
#include <QPainter>
#include <QTextDocument>
#include <QToolButton>
#include <QToolTip>

namespace zqStSkinFactory {

static QString asHtml(const QString &tip)
{
    // Line breaks are replaced after the escaping, which would otherwise turn the br tags into
    // visible text.
    return Qt::mightBeRichText(tip) ? tip : tip.toHtmlEscaped().replace('\n', "<br>");
}

static QString withTitle(const QString &title, const QString &tip, const QIcon &picture)
{
    QByteArray image;
    if (!picture.isNull()) {
        QPixmap drawn(16, 16);
        drawn.fill(Qt::transparent);
        QPainter painter(&drawn);
        zqStSkins::DrawPicture(painter, drawn.rect(), picture, zqStSkins::SkinManager().getColor("paper"));
        // Painting has to end before the pixmap is saved.
        painter.end();
        QBuffer buffer(&image);
        drawn.save(&buffer, "png");
        image = "<td style='padding-right: 8px'><img src='data:image/png;base64," + image.toBase64() + "'></td>";
    }
    return "<table><tr>" + QString::fromLatin1(image) + "<td><b>" + title.toHtmlEscaped() + "</b><br>" + asHtml(tip) + "</td></tr></table>";
}

bool ShowToolTip(QWidget *widget, const QPoint &position)
{
    QString tip = widget->toolTip();
    if (tip.isEmpty())
        return false;
    const auto button = qobject_cast<QToolButton *>(widget);
    const QAction *action = button ? button->defaultAction() : nullptr;
    QString title = widget->property("hintTitle").toString();
    // The shortcut goes to the title, or to the tip when there is no title. A text that already
    // has a bracket, such as "Save (all)", gets no second one.
    if (QString &first = title.isEmpty() ? tip : title; action && !action->shortcut().isEmpty() && !first.contains('('))
        first = QString("%1 (%2)").arg(first, action->shortcut().toString(QKeySequence::NativeText));
    // Only HTML is wrapped.
    if (!title.isEmpty())
        tip = withTitle(title, tip, zqStSkins::icon(widget->property("hintPicture").toString()));
    else if (!Qt::mightBeRichText(tip) && QFontMetrics(QToolTip::font()).horizontalAdvance(tip) > 640)
        tip = "<div>" + asHtml(tip) + "</div>";
    QToolTip::showText(position, tip, widget, {}, widget->toolTipDuration());
    return true;
}

} // namespace zqStSkinFactory
