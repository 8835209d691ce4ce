#pragma once
#include "Coreforms/Plugform.h"

class QMdiArea;

namespace Coreforms {

void SetWindowArea(QMdiArea *area); // by the host, before the first tool opens

using WindowMaker = std::function<TPluginForm *()>;
Ref<core::IPluginExtension> openPluginForm(const WindowMaker &make);

// For the export that the descriptor names. What the window throws on its way removes it and passes on.
//     extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
//     { return Coreforms::CreatePluginFormExtension<AuditForm>(helper, context); }
template<class Window>
Ref<core::IPluginExtension> CreatePluginFormExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return openPluginForm([&] { return new Window(helper, context); });
}

// For a tool that never has more than one window: gives the open one, if there is one.
Ref<core::IPluginExtension> findPluginForm(const Ref<core::IPluginHelper> &helper);
template<class Window>
Ref<core::IPluginExtension> CreateOnlyPluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    const auto open = findPluginForm(helper);
    return open ? open : CreatePluginFormExtension<Window>(helper, context);
}

} // namespace Coreforms
