#include "JXSEBaseDlg/ReportManager.h"
#include "JXSEBaseDlg/BaseDocframe.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSECmn/Common.h"
#include "JXSECmn/Engines.h"
#include "core/Fields.h"
#include "core/Log.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqcommon/uNoises.h"
#include "zqdlgs/frmTeach.h"
#include "zqxml/Xml.h"
#include <QApplication>
#include <QFile>
#include <QMessageBox>
#include <QTabBar>
#include <QTimer>

using namespace zqStSkinCtrls;
using JXSEIntf::IJXSEReport;

namespace JXSEBaseDlg {

TReportManagerFrame::TReportManagerFrame(TBaseForm &window, const TTool &tool)
    : m_window(window), m_tool(tool), m_tabs(named("ReportTBXPageControl", new QTabBar)), m_place(named("DataPanel", panel(column({}))))
{
    m_tabs->setDrawBase(false);
    m_tabs->setExpanding(false);
    auto top = row({grow(m_tabs), zqdlgs::teachMeLink(m_tool.PluginName)});
    top->setContentsMargins(8, 0, 8, 0);
    auto line = skinned("line", new QWidget);
    line->setFixedHeight(1);
    m_place->layout()->setContentsMargins(8, 8, 8, 8);
    setLayout(fill(column({top, line, grow(m_place)}, 0)));
}

TReportManagerFrame::~TReportManagerFrame()
{
    closePage();
}

void TReportManagerFrame::StartUp(const std::shared_ptr<JXSECmn::TFib> &database)
{
    loadReports();
    TJXSEFrame::StartUp(database);
    if (m_reports.isEmpty())
        return static_cast<QBoxLayout *>(m_place->layout())->addWidget(notice(Notice::Error, tr("No reports found.")), 0, Qt::AlignTop);
    m_tabs->setCurrentIndex(qMax(0, tabOf(ReadLastReport())));
    openTab(m_tabs->currentIndex());
    m_tabs->setFocus();
    connect(m_tabs, &QTabBar::currentChanged, this, [this](int index) {
        openTab(index);
        FillData();
    });
}

void TReportManagerFrame::DeStartUp()
{
    m_afterStop = {};
    StopScan();
    closePage();
    TJXSEFrame::DeStartUp();
}

// ---- tabs

void TReportManagerFrame::loadReports()
{
    const QString file = platform::programFile("BIN/JXSEPlugs.xml");
    if (!QFile::exists(file))
        return;
    const auto document = zqxml::TXmlDocument::CreateFromFile(file);
    for (const zqxml::TXmlNode plugin : document.GetRootNode().Elements()) {
        if (plugin.GetName().compare("plugin", Qt::CaseInsensitive) || plugin.GetAttrValue("id") != QString::number(m_tool.PluginId))
            continue;
        for (const zqxml::TXmlNode entry : plugin.Elements()) {
            bool numbered = false;
            const TReportTab tab{entry.GetAttrValue("id").toInt(&numbered), entry.GetAttrValue("name"), entry.GetAttrValue("hint"),
                entry.GetAttrValue("description"), FindReport(entry.GetAttrValue("proc"))};
            if (!numbered || !tab.Make)
                continue;
            QList<QIcon> picture;
            if (const int image = entry.GetAttrValue("image").toInt())
                JXSECmn::AddIdImageToList(image, picture);
            m_reports += tab;
            m_tabs->setTabToolTip(m_tabs->addTab(picture.value(0), SplitReportText(tab.FullName, true)), tab.Hint);
        }
        return;
    }
}

TReportManagerFrame::TMakeReport *TReportManagerFrame::FindReport(const QString &proc) const
{
    try {
        return platform::exported<TMakeReport>(m_tool.Library, qPrintable(proc));
    } catch (const Exception &) {
        return nullptr;
    }
}

static QString projectKey(const TTool &tool, TBaseForm &window)
{
    return QString("%1\\Projects\\%2").arg(tool.PluginName).arg(window.GetLocalProjectId());
}

int TReportManagerFrame::ReadLastReport() const
{
    return core::readValues(projectKey(m_tool, m_window)).value("report_id").toInt();
}

void TReportManagerFrame::WriteLastReport(int reportId) const
{
    core::writeValues(projectKey(m_tool, m_window), {{"report_id", reportId}});
}

int TReportManagerFrame::tabOf(int reportId) const
{
    const auto found = std::ranges::find(m_reports, reportId, &TReportTab::ReportId);
    return found == m_reports.end() ? -1 : int(found - m_reports.begin());
}

void TReportManagerFrame::closePage()
{
    const std::unique_ptr<TBaseDocframe> page(std::exchange(m_page, nullptr));
    if (page)
        page->DeStartUp();
}

void TReportManagerFrame::openTab(int index)
{
    const TReportTab &tab = m_reports[index];
    closePage();
    WriteLastReport(tab.ReportId);
    std::unique_ptr<TBaseDocframe> page(tab.Make(*this));
    m_button = named("StartStopTBXButton", mainButton({}, [this] { press(); }));
    m_button->setMinimumWidth(80);
    m_errors = named("ErrorPanel", new TErrorScanFrame([this] { m_page->ErrorScan(); }));
    page->PlaceScanControls(m_button, m_errors);
    page->SetReportTitles(tab.FullName, tab.Description, tab.Hint);
    m_place->layout()->addWidget(page.get());
    page->StartUp(m_database);
    m_window.setProperty("helpContext", page->property("helpContext"));
    m_page = page.release();
    m_configure = false;
    UpdateStartCaption();
}

void TReportManagerFrame::FillData()
{
    if (IsScanning()) {
        m_afterStop = [this] { FillData(); };
        StopScan();
    } else if (m_page) {
        HideErrorLabelButton();
        m_page->ReportDataChange(m_tool.PluginId, m_reports[m_tabs->currentIndex()].ReportId);
    }
}

bool TReportManagerFrame::ApplyLayout(const Ref<core::InamedValues> &values)
{
    static const QHash<QString, int> dashboardReports{{"dash_SiteRankings", -10111}, {"dash_Competitors", -10112}, {"dash_Score", -6012},
        {"dash_InboundLinks", -10011}, {"dash_Competition", -10012}};
    const int tab = values ? tabOf(dashboardReports.value(values->GetValue("report::id").toString())) : -1;
    if (tab < 0 || !m_page)
        return false;
    const int profile = values->GetValue("profile::id").toInt();
    if (IsScanning()) {
        const bool shown = tab == m_tabs->currentIndex() && (!profile || profile == m_page->ProfileId());
        if (shown || QMessageBox::warning(this, tr("Warning"), tr("Do you want to stop scanning?"), QMessageBox::Ok | QMessageBox::Cancel)
                != QMessageBox::Ok)
            return true;
    }
    if (IsScanning()) { // still, after the question
        m_afterStop = [this, values] { ApplyLayout(values); };
        StopScan();
        return true;
    }
    if (m_window.IsBusy() || QApplication::activeModalWidget()) { // a command of this page may be waiting for its work, further down the stack
        QTimer::singleShot(300, this, [this, values] { ApplyLayout(values); });
        return true;
    }
    if (tab != m_tabs->currentIndex()) {
        const QSignalBlocker silent(m_tabs);
        m_tabs->setCurrentIndex(tab);
        openTab(tab);
    }
    m_page->WantProfile(profile);
    FillData();
    return true;
}

void TReportManagerFrame::ShowWebBrowser(bool show, const QString &fileName)
{
    if (!m_page)
        return;
    if (show)
        m_page->View().ShowPage(fileName);
    m_configure = show;
    UpdateStartCaption();
}

// ---- the scan

void TReportManagerFrame::UpdateStartCaption()
{
    if (!m_page)
        return;
    const bool scans = IsScanning();
    m_button->setText(scans ? tr("Stop") : m_configure ? tr("Configure") : m_page->GetStartCaption());
    m_button->setIcon(zqStSkins::icon(QString("main/colored-buttons/") + (scans ? "stop" : m_configure ? "configure" : "start")));
    skinned(scans ? "button red" : "button green", m_button);
    m_button->setVisible(m_page->CanConfigureAndRun());
}

void TReportManagerFrame::press()
{
    if (IsScanning())
        return StopScan();
    if (!m_configure)
        return StartScan();
    try {
        m_page->ShowProfileManager();
    } catch (const Exception &error) {
        m_window.ShowMsg(error.text(), core::LogError);
    }
}

void TReportManagerFrame::setState(State state)
{
    m_state = state;
    for (int i = 0; i < m_tabs->count(); ++i)
        m_tabs->setTabEnabled(i, state == Idle || i == m_tabs->currentIndex());
    UpdateStartCaption();
    m_window.UpdateState();
}

void TReportManagerFrame::StartScan()
{
    if (!m_page || m_configure || m_window.IsBusy() || m_window.isClosing())
        return;
    if (m_page->IsCustomStart())
        return m_page->DoCustomStart();
    m_failedEarlier = false;
    m_retriesLeft = JXSECmn::GetRetryConnect();
    HideErrorLabelButton();
    run(&IJXSEReport::StartScan);
}

void TReportManagerFrame::run(void (IJXSEReport::*step)())
{
    setState(Scanning);
    m_window.SetReqProgress(true, tr("Starting..."), 100, 0, tr("Starting..."));
    m_window.SetMainStatusText(tr("Scanning... Press 'Stop' to end the task."));
    try {
        (m_page->*step)();
    } catch (const Abort &) {
        return endScan();
    } catch (const Exception &error) {
        JXSECmn::MexUnError(error.text());
        return endScan();
    }
    HideErrorLabelButton(); // the page tells of new errors by events, which are yet to come
}

void TReportManagerFrame::StopScan()
{
    if (m_state != Scanning)
        return;
    setState(Stopping);
    m_stopping.emplace(tr("Finishing task... Please wait."), &m_window);
    try {
        m_page->StopScan();
    } catch (const Exception &error) {
        m_stopping.reset();
        setState(Scanning);
        JXSECmn::MexUnError(error.text());
    }
}

void TReportManagerFrame::FinishScan()
{
    if (m_state == Idle)
        return;
    QString refusal;
    if (m_state == Scanning && !m_window.isClosing()) {
        if (m_failed && m_retriesLeft > 0 && m_page->MayRescanHelp()) {
            --m_retriesLeft;
            return run(&IJXSEReport::RescanErrors);
        }
        if (m_page->HasNextPhase() && m_page->CanStartNextPhase(refusal)) {
            m_failedEarlier |= m_failed;
            m_retriesLeft = JXSECmn::GetRetryConnect();
            return run(&IJXSEReport::StartNextPhase);
        }
    }
    endScan();
    zqcommon::Noise(m_tool.PluginName);
    if (!refusal.isEmpty())
        QMessageBox::warning(this, tr("Warning"), refusal);
}

void TReportManagerFrame::endScan()
{
    m_stopping.reset();
    m_retriesLeft = 0;
    m_window.SetReqProgress(false, {}, 0, 0, {});
    if (m_failed || m_failedEarlier || (m_page && m_page->HasScanErrors())) // also those whose repetition was stopped
        m_errors->ShowButton();
    setState(Idle);
    if (const auto next = std::exchange(m_afterStop, {}))
        QMetaObject::invokeMethod(this, next, Qt::QueuedConnection); // it may end the page, which is calling
    else if (!m_window.isClosing())
        m_page->BuildReportFull();
}

void TReportManagerFrame::ShowErrorLabelButton()
{
    QMetaObject::invokeMethod(this, [this] {
        m_failed = true;
        if (m_page)
            m_retriesLeft > 0 ? m_errors->ShowInfo() : m_errors->ShowButton();
    });
}

void TReportManagerFrame::ShowErrInfo()
{
    m_errors->ShowInfo();
}

void TReportManagerFrame::HideErrorLabelButton()
{
    QMetaObject::invokeMethod(this, [this] {
        m_failed = false;
        if (m_page)
            m_errors->hide();
    });
}

} // namespace JXSEBaseDlg
