#pragma once
// The link tool's window. Its tabs are listed in data/settings/JXSEPlugs.xml.
#include "JXSEBaseDlg/BaseForm.h"

namespace Refreports {

class TDezariMainForm : public JXSEBaseDlg::TBaseForm
{
public:
    using TBaseForm::TBaseForm;

protected:
    int FindProject(const QString &url) override;
    JXSEBaseDlg::TReportManagerFrame *GetReportManagerFrame() override;
    QString PlacementKey() const override { return QStringLiteral("Dezari\\UI\\MainForm"); }
};

} // namespace Refreports
