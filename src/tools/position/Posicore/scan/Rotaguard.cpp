#include "Posicore/scan/Rotaguard.h"
#include "JXSECmn/Values.h"
#include "Posicore/scan/Online.h"
#include "core/Coreinst.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqdlgs/Dialogs.h"
#include <QApplication>
#include <QMessageBox>

using namespace zqStSkinCtrls;

namespace Posicore {
namespace {

constexpr char Section[] = "Ranking", Switch[] = "Rotaguard";
constexpr int BalanceAge = 10; // seconds

class TIPSecuritySettings : public zqdlgs::TdlgSimple3
{
public:
    TIPSecuritySettings(int project, const TScanWeight &scan, std::optional<qint64> balance)
        : TdlgSimple3(tr("Safe IP rotation"),
              tr("Run your ranking reports at lightning speed thanks to the rotating IPs feature - this mode will protect your IP from a search "
                 "engine ban. We also make sure the search engine CAPTCHAs are solved.")),
          m_project(project), m_on(IsRotaguardOn(project))
    {
        setWindowTitle(tr("Ranking: IP rotation settings"));
        const auto number = [](qint64 value) { return QLocale().toString(value); };
        const bool isLow = balance && *balance < scan.Units();
        const auto units = [&](qint64 count) { return text(tr("%1 units").arg(number(count)), isLow ? "red_alert" : "bold"); };
        const auto active = named("cbActivateSecurityIP", editor(m_on, tr("&Accelerate rank checks for this project using a safe IP rotation feature")));
        const auto details = named("pnDetails", panel(column({
            form({{tr("Balance:"), balance ? units(*balance) : text(tr("unknown"))}, {tr("Estimated cost per scan in current report:"), units(scan.Units())}}),
            text(tr("The number of units required to run the current ranking report with the current profile settings:"), "hint_text"),
            form({{tr("Keywords"), number(scan.Keywords)}, {tr("Search engines"), number(scan.Engines)}, {tr("SERPs scan depth"), number(scan.Depth)}}),
            named("lbProduct", text(tr("%1 * %2 * %3 = %4 queries (units)").arg(number(scan.Keywords), number(scan.Engines), number(scan.Depth), number(scan.Units())))),
            row({zqStSkinCtrls::button(tr("&Top up your balance"), RotaguardOrder), stretch})})));
        const auto warning = named("lbWarning", notice(Notice::Error,
            tr("Your balance does not cover this report. Reduce the keywords or search engines of the profile, or <a href='order'>top up your balance.</a>"),
            RotaguardOrder));
        const auto note = named("lbNote", text(tr("IP rotation is not available for scans started by the Scheduler."), "hint_text"));
        setContent(column({active, details, warning, note, stretch}), {link(tr("Learn more"), [] { OpenServicePage("rotaguard-help"); })});
        setMinimumWidth(540);
        const auto refresh = [=, this](bool on) {
            details->setVisible(on);
            warning->setVisible(on && isLow);
            note->setVisible(!(on && isLow));
            layout()->activate();
            resize(width(), qMax(layout()->totalHeightForWidth(width()), minimumSizeHint().height()));
        };
        connect(active, &QCheckBox::toggled, this, refresh);
        refresh(m_on);
    }

    void accept() override
    {
        if (zqVaxoUtils::TZQStorage().WriteVariant(m_project, Section, Switch, m_on))
            TdlgSimple3::accept();
        else
            tellWrong(button(QDialogButtonBox::Ok), tr("The setting could not be saved."));
    }

private:
    const int m_project;
    bool m_on;
};

} // namespace

bool IsRotaguardOn(int hostProject)
{
    return zqVaxoUtils::TZQStorage().ReadVariant(hostProject, Section, Switch, false).toBool();
}

void RotaguardOrder()
{
    const Hubcfg::TUserInfo user = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg")->ReadUser();
    const quint32 check = JXSECmn::CalcCRC32ForString(user.Name + user.Password);
    OpenServicePage(QString("swc&id=%1&cr=%2&type=i")
            .arg(QString::fromLatin1(QUrl::toPercentEncoding(user.Name)), QString::number(check, 16).toUpper().rightJustified(8, u'0')));
}

std::optional<qint64> GetProxyBalance(int maxAge)
{
    zqVaxoUtils::TZQStorage storage;
    const QDateTime asked = storage.ReadVariant("Rotaguard", "RotaguardTimestamp").toDateTime();
    if (const qint64 age = asked.msecsTo(QDateTime::currentDateTime()); asked.isValid() && age >= 0 && age < maxAge * 1000)
        return storage.ReadVariant("Rotaguard", "RotaguardBalance").toLongLong();
    bool isNumber = false;
    const qint64 balance = call_sessionport("get_balance").value_or(QString()).toLongLong(&isNumber);
    if (!isNumber)
        return {};
    storage.WriteVariant("Rotaguard", "RotaguardBalance", QString::number(balance));
    storage.WriteVariant("Rotaguard", "RotaguardTimestamp", QDateTime::currentDateTime());
    return balance;
}

bool ShowIPSecuritySettings(int hostProject, const TScanWeight &scan, std::optional<qint64> balance)
{
    return TIPSecuritySettings(hostProject, scan, balance).exec() == QDialog::Accepted;
}

bool ScanDespiteLowBalance()
{
    QMessageBox box(QMessageBox::Warning, tr("Low balance"), tr("Your IP rotation balance is not enough to run this ranking report to its end."),
        QMessageBox::NoButton, QApplication::activeWindow());
    box.setInformativeText(tr("The scan will switch back to your own IP address half-way, so the report may end with errors or wrong figures. "
                              "If you have just topped up your balance, wait about 10 minutes before you scan again."));
    QPushButton *const ignore = box.addButton(tr("Ignore and continue"), QMessageBox::AcceptRole);
    QPushButton *const add = box.addButton(tr("Add units"), QMessageBox::ActionRole);
    box.addButton(tr("Cancel report scanning"), QMessageBox::RejectRole);
    box.setDefaultButton(ignore);
    box.exec();
    if (box.clickedButton() == add)
        RotaguardOrder();
    return box.clickedButton() == ignore;
}

void ShowIPSecurityDoNotRequire()
{
    QMessageBox::warning(QApplication::activeWindow(), tr("Information"),
        tr("The \"Indexed pages\" and \"Competitors' indexation\" reports do not query rankings, so IP rotation is not available for them."));
}

TRotaguardButton::TRotaguardButton()
{
    setObjectName("btnRotaguard");
    connect(this, &QPushButton::clicked, this, &TRotaguardButton::edit);
}

void TRotaguardButton::SetScan(int hostProject, const TSelection &selection)
{
    m_project = hostProject;
    m_scan.reset();
    if (ReportToPluginId(selection.Report) != toolIndexation)
        m_scan = {int(selection.Keywords.size()), int(selection.Engines.size()), selection.Profile.PagesPerQuery()};
    refresh();
}

bool TRotaguardButton::MayScan()
{
    return !refresh() || ScanDespiteLowBalance();
}

bool TRotaguardButton::refresh()
{
    if (isHidden())
        return false;
    const bool isOn = m_scan && IsRotaguardOn(m_project);
    const auto balance = isOn ? GetProxyBalance(BalanceAge) : std::nullopt;
    const bool isShort = balance && (*balance <= 0 || *balance <= m_scan->Units());
    const QString state = !m_scan ? tr("not available") : !isOn ? tr("off") : !balance ? tr("balance unknown")
        : !isShort ? tr("on") : *balance > 0 ? tr("low balance") : tr("zero balance");
    setText(tr("IP rotation: %1").arg(state));
    return isShort;
}

void TRotaguardButton::edit()
{
    if (!m_scan)
        return ShowIPSecurityDoNotRequire();
    if (!ShowIPSecuritySettings(m_project, *m_scan, GetProxyBalance(BalanceAge)))
        return;
    refresh();
    if (IsScanning && IsScanning()) {
        QMessageBox::information(this, tr("Information"),
            tr("Changes will be applied to the next scanning because the current scanning is already in progress."));
    }
}

} // namespace Posicore
