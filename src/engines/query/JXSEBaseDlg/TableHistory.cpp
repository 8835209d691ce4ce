/*
 * Rebuilds the table of a history dialog from nothing at each change, rather than updating rows. A
 * reload detaches the old table, lets the derived class fill and sort a new one, binds that to the
 * tree and passes the texts and counts on to the form. Switches are kept in the stored settings,
 * and storing one triggers the next reload.
 */
#include "JXSEBaseDlg/TableHistory.h"
#include "JXSEBaseDlg/StoredSettings.h"
#include "JXSECmn/Comparison.h"
#include "platform/objects/Exception.h"
#include "zqScanUtils/UrlDecode.h"

namespace JXSEBaseDlg {

TTableHistory::TTableHistory(JXSEIntf::IJXSEReportDataAction &window, const THistorySetup &setup, const QString &layoutKey)
    : THistoryBaseForm(window, setup), m_layout(layoutKey), m_settings(setup.SettingsName)
{
}

void TTableHistory::Run()
{
    reload();
    Go();
}

void TTableHistory::reload()
{
    // The tree must let go of the old table before the assignment below drops this reference to
    // it.
    if (m_table)
        m_table->Bind(nullptr);
    m_table = NewTable(m_layout);
    try {
        const TFilled filled = fill(*m_table);
        sort(*m_table);
        m_table->Bind(&Tree());
        CheckTreeReportState(filled.status, filled.summary, {}, filled.description);
    } catch (const Exception &error) {
        Tree().Clear();
        CheckTreeReportState({});
        // Set after the state is reset, so that the message is what remains. It needs a label
        // named "StatusBar" in the form.
        findChild<QLabel *>("StatusBar")->setText(tr("Error building report: %1.").arg(error.text()));
    }
}

QLabel *TTableHistory::captionOf(QWidget *control, const QString &text)
{
    const auto label = new QLabel(text);
    label->setBuddy(control);
    return label;
}

bool TTableHistory::stored(const QString &name) const
{
    // Read() leaves the value alone if nothing is stored, so a switch never saved is off.
    bool isOn = false;
    TStoredSettings(m_settings).Read(name, isOn);
    return isOn;
}

void TTableHistory::store(const QVariantMap &values)
{
    TStoredSettings(m_settings).Write(values);
    reload();
}

void TTableHistory::addDay(zqTreeTable::ITreeTable &table, QDate day)
{
    // The same number identifies the row and is the value of its first cell: 1 January 2000 is
    // 36526.
    table.Row(JXSECmn::DayNumber(day));
    table.Cell(0).SetValue(JXSECmn::DayNumber(day));
}

TTableHistory::TFilled TTableHistory::historyFor(const QString &url, const TChangeSummary &summary, bool changesOnly)
{
    const QString text = changesOnly ? tr("History for '%1' (changes only).") : tr("History for '%1'."), shown = zqScanUtils::UrlToWide(url);
    return {text.arg(shown), summary, text.arg(zqScanUtils::FormatUrlWW(url, shown))};
}

} // namespace JXSEBaseDlg
