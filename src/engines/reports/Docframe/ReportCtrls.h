#pragma once
// The filters above a report, as far as its definition offers them under <ctrls>.
#include "zqxml/Xml.h"
#include <QWidget>
#include <functional>

class QButtonGroup;
class QComboBox;

namespace Docframe {

// One of several numbers. The choice is kept in the child of that name of the report's settings.
class TReportControl : public QWidget
{
public:
    int CurrentId = 0;
    std::function<void()> OnChange; // by the user

    void LoadState(zqxml::TXmlNode settings) { CurrentId = settings.FirstElement(m_name).GetAttrValue("current_id").toInt(); }
    void SaveState(zqxml::TXmlNode settings) const;
    void Init(zqxml::TXmlNode definition); // of the report; none hides it

protected:
    using Choices = QList<std::pair<int, QString>>;
    explicit TReportControl(const char *name) : m_name(name) {}
    static Choices choicesOf(zqxml::TXmlNode element);
    virtual bool Update(zqxml::TXmlNode element) = 0; // whether the report offers it
    void choose(int id);

private:
    const char *const m_name;
};

class TRatioControl : public TReportControl
{
public:
    TRatioControl();

private:
    bool Update(zqxml::TXmlNode element) override;

    QButtonGroup *m_buttons;
};

class TTransactionControl : public TReportControl
{
public:
    TTransactionControl();
    void SetTransactions(zqxml::TXmlNode list);

private:
    bool Update(zqxml::TXmlNode element) override;
    void fill();

    QComboBox *m_box;
    Choices m_ofReport, m_ofSite;
};

} // namespace Docframe
