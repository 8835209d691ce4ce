#pragma once
// What a report page or a history dialog tells the tool's window, which prints, saves and mails it.
#include "JXSEIntf/Interfaces.h"
#include <QDate>
#include <QMap>

class QWidget;

namespace JXSECmn {
struct TLocalize;
}
namespace XSvxPack {
class TXSvxVisualChart;
}
namespace zqStSkinTree {
class TTree;
}

namespace JXSEIntf {

struct TMainReportData
{
    zqStSkinTree::TTree *Tree = nullptr; // these two are left out while they are hidden
    XSvxPack::TXSvxVisualChart *Chart = nullptr;
    QWidget *Form = nullptr; // splashes and dialogs come over it; none: the tool's window

    QString Caption, Title, GroupCaption, Description; // on the screen and in the report, each
    bool PlainDescription = false;                     // it is HTML, and translated already
    QString SelectorName, SelectorValue;               // "Profile:" and its name
    QDate LastScanDate;
    std::function<QString(const JXSECmn::TLocalize &)> Compare; // what is compared, as HTML; may be none
    TChangeSummary Summary;
    QString SummaryCaption;
    QMap<QString, QString> Variables; // of the template, as HTML: "Name" for %Name%

    std::function<void()> OnLockInterface, OnUnLockInterface; // around the output
};

} // namespace JXSEIntf
