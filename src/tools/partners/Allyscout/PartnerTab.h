#pragma once
// A tab of the tool's window. It needs no window around it: the window asks it what to show in the status bar, on the Start
// button and in a report, whenever it says OnChanged.
//
//     auto tab = new TSummaryTab;
//     tab->SetProject({.Id = OpenProject(7, url), .GlobalId = 7, .Url = url});
//     tab->Reload();
#include "Allycore/Worker.h"
#include <QDateTime>
#include <QWidget>

namespace core {
class InamedValues;
}
namespace jxReport {
class IjxReport;
}
namespace zqStSkinTree {
class TTree;
}

namespace Allyscout {

struct TProject
{
    int Id = 0;       // the tool's own
    int GlobalId = 0; // the host's
    QString Url{};
};

struct TReportSource
{
    zqStSkinTree::TTree *Tree = nullptr; // without one, or without rows, there is no report
    QString Title{}, Description{};      // in English: reports translate them
    QString Filter{};                    // that leaves out rows
    QString ReportId = "tree";
    std::function<void(jxReport::IjxReport &)> Fill{}; // what it shows besides the tree
};

class TPartnerTab : public QWidget
{
    Q_OBJECT

public:
    ~TPartnerTab() override;

    const TProject &Project() const { return m_project; }
    void SetProject(const TProject &project); // never while it is busy

    // Reads all anew: whenever it comes to the front, for another project, and after its lists' commands. Also while it is busy.
    virtual void Reload() = 0;
    virtual QString StartCaption() const { return {}; } // empty: nothing to start here
    virtual const char *StartPicture() const { return "start"; }
    virtual TReportSource ReportSource() = 0;

    void Start(); // the window's button
    void Stop();
    void StopAndWait(); // OnFinish is then no longer called
    bool IsBusy() const { return m_worker && m_worker->IsRunning(); }
    bool HasErrors() const;
    void ShowErrors(); // of the workers since the last Start()

    int Percent() const { return m_worker ? m_worker->Percent() : 0; }
    QString StatusText() const;
    void DescribeList(core::InamedValues &report) const; // how many of the sites these are, and of which day

Q_SIGNALS:
    void OnChanged(); // raise it when StartCaption() or ReportSource() would answer otherwise

protected:
    virtual void DoStart() {} // makes a worker and gives it to Run(), or tells why it can't

    // Starts it, shows its progress, and keeps it for its errors. `finished` may run the next one.
    void Run(std::shared_ptr<Allycore::TPartnerWorker> worker, std::function<void(Allycore::TFinishCode)> finished);
    void SetStatusText(const QString &text, const QString &dayCaption = {}, const QDateTime &day = {}); // while nothing runs: "12 sites"

private:
    TProject m_project;
    std::shared_ptr<Allycore::TPartnerWorker> m_worker;
    QList<std::shared_ptr<Allycore::TPartnerWorker>> m_earlier;
    QString m_status, m_progress, m_dayCaption;
    QDateTime m_day;
    bool m_finishing = false;
};

} // namespace Allyscout
