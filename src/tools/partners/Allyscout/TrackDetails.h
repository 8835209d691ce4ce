#pragma once
// What stands below the list of agreements.
#include "Allycore/Agreements.h"
#include "XSvxPack/SvxCharts.h"
#include <QGroupBox>

class QLabel;

namespace jxReport {
class IjxReport;
}
namespace zqStSkinTree {
class TTree;
}

namespace Allyscout {

class TAgreementDetails : public QGroupBox // the criteria in words, and the links that each user agent has found
{
public:
    TAgreementDetails();
    void Show(const Allycore::TjxPartnerAgreement *agreement);

private:
    void showLinks(const Allycore::TjxPartnerAgreement &agreement);

    zqStSkinTree::TTree *const m_criteria, *const m_links;
};

class TAgreementsChart : public QGroupBox
{
public:
    TAgreementsChart();
    void Show(const Allycore::TjxPartnerAgreements &agreements);
    bool HasFigures() const { return !m_chart->isHidden(); }
    void AddTo(jxReport::IjxReport &report) const;

private:
    XSvxPack::TXSvxVisualChart *const m_chart;
    QLabel *const m_empty, *const m_remark;
};

} // namespace Allyscout
