#include "zqStSkinFactory/uStToolTips_inst.h"
#include <QAction>
#include <QTextDocument>
#include <QToolButton>
#include <QToolTip>

namespace zqStSkinFactory {

bool ShowToolTip(QWidget *widget, const QPoint &position)
{
    QString tip = widget->toolTip();
    if (tip.isEmpty())
        return false;
    const auto button = qobject_cast<QToolButton *>(widget);
    const QAction *action = button ? button->defaultAction() : nullptr;
    if (action && !action->shortcut().isEmpty() && !tip.contains('('))
        tip = QString("%1 (%2)").arg(tip, action->shortcut().toString(QKeySequence::NativeText));
    // Only HTML is wrapped.
    if (!Qt::mightBeRichText(tip) && QFontMetrics(QToolTip::font()).horizontalAdvance(tip) > 640)
        tip = "<div>" + tip.toHtmlEscaped().replace('\n', "<br>") + "</div>";
    QToolTip::showText(position, tip, widget, {}, widget->toolTipDuration());
    return true;
}

} // namespace zqStSkinFactory
