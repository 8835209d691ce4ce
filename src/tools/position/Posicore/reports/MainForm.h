#pragma once
// The position checker's window. Its tabs are listed in data/settings/JXSEPlugs.xml.
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/ReportManager.h"

namespace Posicore {

class TZaraziMainForm : public JXSEBaseDlg::TBaseForm
{
public:
    using TBaseForm::TBaseForm;

protected:
    int FindProject(const QString &url) override;
    JXSEBaseDlg::TReportManagerFrame *GetReportManagerFrame() override;
    QString PlacementKey() const override { return QStringLiteral("Zarazi\\UI\\MainForm"); }
};

class TZaraziReportManagerFrame : public JXSEBaseDlg::TReportManagerFrame
{
public:
    explicit TZaraziReportManagerFrame(JXSEBaseDlg::TBaseForm &window);

    // The wizard for new projects asks for a first scan. True once, for that report of that site.
    bool TakeAutoScan(int report);

protected:
    int ReadLastReport() const override;

private:
    int m_autoScan = 0; // the report
};

} // namespace Posicore
