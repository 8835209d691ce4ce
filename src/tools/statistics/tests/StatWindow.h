// The statistics window in an area of its own, as the host opens it.
#pragma once
#include "Coreforms/Plugformbase.h"
#include "Pomvia/ReportTree.h"
#include "Statistics.h"
#include "plugin.h"
#include "zqSTDateFrame/uMonDate.h"
#include <QLabel>
#include <QMdiArea>
#include <QPushButton>
#include <QTest>
#include <QTimer>

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

// The constructor only prepares the area; a test calls open() itself and may close and reopen the
// window on the same project.
struct StatWindow : TrackedSite
{
    StatWindow()
    {
        area.resize(1300, 760);
        area.show();
        area.activateWindow();
        Coreforms::SetWindowArea(&area);
    }
    ~StatWindow()
    {
        close();
        Coreforms::SetWindowArea(nullptr);
    }

    void open()
    {
        form = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Pomvia"), project));
        window = form->GetWindow();
        // Cuts the delay between choosing a report and requesting it to a millisecond.
        get<QTimer>("NewReportTimer").setInterval(1);
    }
    void close()
    {
        // The pointer clears itself when the window is deleted, so a second call does nothing and
        // the wait below sees the real end.
        if (window)
            window->parentWidget()->close();
        if (!QTest::qWaitFor([this] { return !window; }, 60'000))
            qFatal("The window stays open");
    }
    // Finds actions, timers and menus as well as widgets. A missing name ends the run, a wrong
    // type throws std::bad_cast.
    template<class Control = QWidget>
    Control &get(const char *name) const
    {
        if (const auto found = window->findChild<QObject *>(name))
            return dynamic_cast<Control &>(*found);
        qFatal("There is no control %s", name);
    }
    void click(const char *name) const { get<QAbstractButton>(name).click(); }
    bool isIdle() const { return get<QPushButton>("RefreshAbortTBXButton").text() == "Refresh"; }
    void settle() const
    {
        // Lets a pending report timer fire first; otherwise the window could look idle before its
        // request has begun.
        QCoreApplication::processEvents();
        if (!QTest::qWaitFor([this] { return isIdle(); }, 60'000))
            qFatal("The request doesn't end");
    }

    zqStSkinTree::TTree &list() const { return get<zqStSkinTree::TTree>("ReportstVTree"); }
    Pomvia::TReportTree &table() const { return get<Pomvia::TReportTree>("Data1stVTree"); }
    void choose(const QString &report) const // in its category
    {
        // Skips the first category, the favorites, where the same report may be listed again.
        for (const zqStSkinTree::TNode *category : list().Root()->children().subspan(1)) {
            for (zqStSkinTree::TNode *node : category->shown()) {
                if (list().Items().cell(*node, 0).text == report)
                    return list().SetNodeFocused(node), settle();
            }
        }
        qFatal("There is no report %s", qPrintable(report));
    }
    void choose(zqSTDateFrame::TDateTypePeriod period, QDate date) const
    {
        auto &dates = get<zqSTDateFrame::Tfrm_MonDate>("DateFrame");
        // Sets the date for all four kinds of period before switching, so the new kind starts at
        // the right one.
        dates.SetSelectedDay(date), dates.SetSelectedWeek(date), dates.SetSelectedMonth(date), dates.SetSelectedYear(date);
        dates.SetTypePeriod(period);
        settle();
    }

    QMdiArea area;
    Ref<core::IPluginForm> form;
    QPointer<QWidget> window;
};
