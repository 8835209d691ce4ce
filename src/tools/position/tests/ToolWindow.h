#pragma once
#include "Posicore/reports/MainForm.h"
#include "QueryToolWindow.h"

class ToolWindow : public QueryToolWindow
{
public:
    using Pages = QMap<QString, JXSEBaseDlg::TBaseDocframe *(*)(JXSEBaseDlg::TReportManagerFrame &)>;

    // With pages, by the names of their exports, only those are shown.
    explicit ToolWindow(const QString &siteUrl, const Pages &pages = {}, int projectId = 0, Ready ready = WhenIdle)
        : QueryToolWindow([&](const Ref<IInterface> &site) { return new Form(site, pages); }, siteUrl, projectId, ready)
    {
    }

private:
    class Form : public Posicore::TZaraziMainForm
    {
    public:
        Form(const Ref<IInterface> &site, const Pages &pages) : TZaraziMainForm(std::make_shared<TestPlugin>("Zarazi"), site), m_pages(pages) {}

    private:
        struct Manager : Posicore::TZaraziReportManagerFrame
        {
            using TZaraziReportManagerFrame::TZaraziReportManagerFrame;
            TMakeReport *FindReport(const QString &proc) const override
            {
                const Pages &pages = static_cast<Form &>(Window()).m_pages;
                return pages.isEmpty() ? TZaraziReportManagerFrame::FindReport(proc) : pages.value(proc);
            }
        };
        JXSEBaseDlg::TReportManagerFrame *GetReportManagerFrame() override { return new Manager(*this); }
        const Pages m_pages;
    };
};
