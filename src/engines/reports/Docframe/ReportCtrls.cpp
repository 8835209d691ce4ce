/*
 * Lets the user pick a ratio or a transaction by number from what the report's definition offers.
 * Init() finds the control's element under "ctrls" by its name, and the result of Update() decides
 * whether the control is shown. A pick goes through choose(), which sets CurrentId and calls
 * OnChange(); refilling the lists does neither.
 */
#include "Docframe/ReportCtrls.h"
#include "Docframe/Appearance.h"
#include "jxReportOnline/Online.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QButtonGroup>

using namespace zqStSkinCtrls;
using zqxml::TXmlNode;

namespace Docframe {

void TReportControl::SaveState(TXmlNode settings) const
{
    TXmlNode state = Child(settings, m_name);
    WriteFlag(state, "available", !isHidden());
    // A hidden control leaves the "current_id" stored earlier as it was. isHidden() speaks of the
    // control itself, so a hidden parent doesn't count.
    if (!isHidden())
        state.SetAttrValue("current_id", QString::number(CurrentId));
}

void TReportControl::Init(TXmlNode definition)
{
    setHidden(!Update(definition.FirstElement("ctrls").FirstElement(m_name)));
}

TReportControl::Choices TReportControl::choicesOf(TXmlNode element)
{
    const QStringList ids = jxReportOnline::DefinitionList(element.GetAttrValue("mask"));
    const QStringList texts = jxReportOnline::DefinitionList(element.GetAttrValue("text"));
    Choices choices;
    // Ids and texts pair up by position; three ids with two texts give two choices.
    for (qsizetype i = 0; i < std::min(ids.size(), texts.size()); ++i)
        choices.append({ids[i].toInt(), texts[i]});
    return choices;
}

void TReportControl::choose(int id)
{
    // CurrentId is already new when OnChange() runs, and picking the same id again calls nothing.
    if (std::exchange(CurrentId, id) != id)
        OnChange();
}

TRatioControl::TRatioControl() : TReportControl("ratio"), m_buttons(new QButtonGroup(this))
{
    setLayout(zqStSkinCtrls::fill(row({tr("Show:")})));
}

bool TRatioControl::Update(TXmlNode element)
{
    // buttons() returns a copy of the list, so the loop isn't disturbed when each deleted button
    // leaves the group.
    qDeleteAll(m_buttons->buttons());
    for (const auto &[id, caption] : choicesOf(element)) {
        // A single "&" would mark a shortcut key: "A&B" is passed as "A&&B" and shown as "A&B".
        auto *choice = new QRadioButton(QString(caption).replace('&', "&&"));
        m_buttons->addButton(choice);
        // Checked before the signal is connected, so filling doesn't call choose(). With duplicate
        // ids the first button wins.
        choice->setChecked(id == CurrentId && !m_buttons->checkedButton());
        connect(choice, &QRadioButton::toggled, this, [this, id = id](bool on) { on ? choose(id) : void(); });
        layout()->addWidget(choice);
    }
    return !m_buttons->buttons().isEmpty();
}

TTransactionControl::TTransactionControl() : TReportControl("transactions"), m_box(named("cbTransaction", new QComboBox))
{
    m_box->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    m_box->setAccessibleName(tr("Transaction"));
    setLayout(zqStSkinCtrls::fill(row({tr("for:"), m_box})));
    // activated comes from the user's choice only; currentIndexChanged would also fire while
    // fill() rebuilds the box.
    connect(m_box, &QComboBox::activated, this, [this] { choose(m_box->currentData().toInt()); });
}

void TTransactionControl::SetTransactions(TXmlNode list)
{
    // A null node keeps the former transactions, while an element without children clears them.
    if (!list)
        return;
    m_ofSite.clear();
    for (const TXmlNode transaction : list.Elements())
        m_ofSite.append({transaction.GetAttrValue("id").toInt(), transaction.GetAttrValue("name")});
    fill();
}

bool TTransactionControl::Update(TXmlNode element)
{
    m_ofReport = element.AttributeExists("mask") ? choicesOf(element) : Choices{{0, tr("All transactions")}};
    fill();
    return ReadFlag(element, "enabled", false);
}

void TTransactionControl::fill()
{
    m_box->clear();
    // The report's own entries come first, then the site's, so both setters can refill the box in
    // any order.
    for (const auto &[id, name] : m_ofReport + m_ofSite)
        m_box->addItem(name, id);
    m_box->setCurrentIndex(std::max(m_box->findData(CurrentId), 0));
}

} // namespace Docframe
