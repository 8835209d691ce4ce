#pragma once
// What the online service has measured: the present state, and reports over a period.
#include "Docframe/Docframe.h"
#include "Sessionxml/Requests.h"
#include "monitoring/Page.h"
#include <QTimer>

class QGroupBox;
class QPushButton;

namespace zqSTDateFrame {
class Tfrm_MonDate;
}
namespace zqStSkinTree {
class TNode;
class TTree;
}

namespace monitoring {

// A frame, and the one request that runs for it.
class TFramePage : public TmonPage
{
public:
    QString Activity() const override;
    bool HasReport() const override { return !isBusy() && m_frame->IsReportVisible(); }
    Ref<jxReport::IjxReport> GetReport() override { return m_frame->GetOutputReport(); }
    Docframe::IDocframe &Frame() const { return *m_frame; }

protected:
    TFramePage(const Ref<core::ISiteGeneric> &site, const Docframe::TDocframeOptions &options);

    Sessionxml::TRequestParams newRequest(const QString &report, const QVariantMap &values) const;
    void send(const Sessionxml::TRequestParams &request);
    void abort(); // nothing more is heard of it
    virtual bool isBusy() const { return bool(m_running); }
    void showAnswer(const Sessionxml::TRequestParams &request, const zqxml::TXmlDocument &answer);
    virtual void answerShown(const Sessionxml::TRequestParams &) {}
    virtual void finished(bool succeeded) = 0;

    const Ref<core::ISiteGeneric> m_site;
    const zqxml::TXmlDocument m_menu; // <groups> and <reports>
    const Ref<Docframe::IDocframe> m_frame;

private:
    void take(const Sessionxml::TRequestNotice &notice);

    const Ref<Sessionxml::IXmlRequestManager> m_sender;
    Sessionxml::TRequestParams m_running;
};

class TStatusPage : public TFramePage
{
public:
    explicit TStatusPage(const Ref<core::ISiteGeneric> &site);
    void Refresh() override { ask(false); }

    std::function<void(bool succeeded)> OnFinished;

protected:
    bool event(QEvent *event) override;

private:
    void ask(bool unattended);
    void finished(bool succeeded) override;
};

struct TmonHistoryInfo
{
    int PeriodType = 0; // a zqSTDateFrame::TDateTypePeriod
    QDate Date;
};

class TReportsPage : public TFramePage
{
public:
    explicit TReportsPage(const Ref<Watchmgr::ImonProject> &project);

    void Refresh() override;
    void ShowProject() override;
    // False: the menu has no such report. The period is "day", "week", "month" or "year".
    bool ShowReport(const QString &report, const QString &period, QDate date, bool onlyCache);
    bool FollowLink(const Docframe::TDocframeEvents::Link &link);
    void LoadState(zqxml::TXmlNode state);
    void SaveState(zqxml::TXmlNode state) const;

    struct Line
    {
        QString text{};
        const char *style = "text";
    };
    Line RefreshedLine() const; // how old the report is

private:
    void fillTree();
    zqStSkinTree::TNode *rowOf(const QString &report) const;
    zqxml::TXmlNode currentReport() const;
    void makeCurrent(zqStSkinTree::TNode *row);
    void setPeriod(const TmonHistoryInfo &period);
    Sessionxml::TRequestParams reportRequest() const;
    bool showCached(); // false: there is none, or it lacks what has happened since
    bool isWhole(const QDateTime &fetched) const;
    void startSoon();
    void start();
    void cancel();
    bool isBusy() const override { return m_timer->isActive() || TFramePage::isBusy(); }
    void answerShown(const Sessionxml::TRequestParams &request) override;
    void finished(bool succeeded) override;
    void showBusy();

    const Ref<Watchmgr::ImonProject> m_project;
    QList<zqxml::TXmlNode> m_entries; // of the menu, by the rows' data
    zqStSkinTree::TTree *m_tree;
    zqStSkinTree::TNode *m_current = nullptr;
    zqSTDateFrame::Tfrm_MonDate *m_calendar;
    QGroupBox *m_sheet;
    QPushButton *m_refresh, *m_cancel;
    QTimer *m_timer;
    bool m_isKept = false; // an older answer to what is asked
    bool m_quiet = false; // tree and calendar are changed by us
};

} // namespace monitoring
