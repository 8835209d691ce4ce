#pragma once
#include "dashboard/Profile.h"

namespace dashboard {

QString TemplateFile(const QString &name); // in Templates/DashBoard

Ref<core::IPluginHelper> ToolOf(const QString &reportId); // whose feed serves it; none when that isn't installed
zqxml::TXmlNode DefinitionOf(const QString &reportId); // none: it has none
QString DescriptionOf(const QString &reportId);
QList<TReportPlace> Catalogue(); // the reports that can be shown here

Ref<core::ISiteGeneric> DemoProject(); // none when the user has deleted it
TDashboardProfile DemoProfile(const core::ISiteGeneric &project);

} // namespace dashboard
