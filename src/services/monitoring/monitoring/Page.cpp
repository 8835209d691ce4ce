/*
 * Helpers for the pages: one fetches the Watchmgr manager, the other swaps two widgets in one
 * place.
 */
#include "monitoring/Page.h"
#include "core/Coreinst.h"

namespace monitoring {

Ref<Watchmgr::ImonManager> Manager()
{
    return core::manager<Watchmgr::ImonManager>("Watchmgr");
}

void ShowOneOf(QWidget *shown, QWidget *hidden)
{
    shown->show();
    // Hiding a focused widget would send the focus elsewhere, so it moves first.
    if (hidden->hasFocus())
        shown->setFocus();
    hidden->hide();
}

} // namespace monitoring
