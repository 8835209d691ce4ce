/*
 * Shows a message box unless the user has settled it before, and keeps that decision in the
 * registry under the message's name. What is stored is the opposite of what callers see: true
 * there means that the message is no longer shown.
 */
#include "Coreforms/DSAMsg.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include <QCheckBox>

namespace Coreforms {

static QString key()
{
    return zqBase::RegCoreKey() + "\\UI\\DontShowAgain";
}

bool DSAIdentsGetState(const QString &ident)
{
    return !platform::Registry::value(key(), ident, false).toBool();
}

void DSAIdentsSetState(const QString &ident, bool shown)
{
    // Being shown is the default, so it is stored by having no value at all.
    if (shown)
        platform::remember([&] { platform::Registry::removeValue(key(), ident); });
    else
        platform::remember(key(), ident, true);
}

QMessageBox::StandardButton DSAMessage(const QString &ident, QMessageBox::Icon icon, const QString &caption, const QString &text,
                                       QMessageBox::StandardButtons buttons, QMessageBox::StandardButton settled, QWidget *parent,
                                       const QString &settlingText)
{
    if (!DSAIdentsGetState(ident))
        return settled;
    QMessageBox box(icon, caption, text, buttons, parent);
    auto *never = new QCheckBox(settlingText.isEmpty() ? tr("Don't show this again") : settlingText);
    box.setCheckBox(never);
    const auto pressed = QMessageBox::StandardButton(box.exec());
    // With Ok as the settled button, ticking the box and pressing Cancel stores nothing; otherwise
    // the next call would answer Ok for someone who had chosen Cancel.
    if (never->isChecked() && (pressed == settled || settled == QMessageBox::NoButton))
        DSAIdentsSetState(ident, false);
    return pressed;
}

} // namespace Coreforms
