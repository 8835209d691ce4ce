#pragma once
#include "Coreforms/Plugform.h"

class QMdiArea;

namespace Coreforms {

void SetWindowArea(QMdiArea *area); // by the host, before the first tool opens

using WindowMaker = std::function<TPluginForm *()>;
Ref<core::IPluginExtension> openPluginForm(const WindowMaker &make);

// For the export CreatePluginForm. What the window throws on its way removes it and passes on.
template<class Window>
Ref<core::IPluginExtension> CreatePluginFormExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return openPluginForm([&] { return new Window(helper, context); });
}

} // namespace Coreforms
