#pragma once
// What the windows of the query tools are made of.
#include "JXSECmn/Fib.h"
#include "XSvxPack/SvxCharts.h"
#include <QLabel>
#include <QStatusBar>

namespace Profframe {
class IProfframe;
}

namespace JXSECmn {

Ref<Profframe::IProfframe> NewProfframe(); // the selector of named profiles; none without its library

// The base of report pages: they belong to a database from StartUp() to DeStartUp().
class TJXSEFrame : public QWidget
{
public:
    using QWidget::QWidget;
    virtual void StartUp(const std::shared_ptr<TFib> &database);
    virtual void DeStartUp();
    bool Started() const { return bool(m_database); }

    Ref<zqDataStore::IDataStore> Store; // the report's

protected:
    std::shared_ptr<TFib> m_database;
};

// A status bar's panel: picture and text, or a control in their place. It is as wide as they need.
class TStatusPanel : public QWidget
{
public:
    explicit TStatusPanel(QWidget *control = nullptr);
    void SetText(const QString &text);
    void SetPicture(const QIcon &picture);
    void SetPriority(int priority) { setVisible(priority > 0); } // 0 hides it

private:
    QLabel *m_picture, *m_text;
};

//     TStatusPanel *main = bar->AddPanel(1); // takes the room that the others leave
//     main->setToolTip(tr("…"));
class TTBXStatusBar : public QStatusBar
{
public:
    explicit TTBXStatusBar(QWidget *parent = nullptr);
    TStatusPanel *AddPanel(int stretch = 0, QWidget *control = nullptr);
    TStatusPanel *Panel(int index) const { return m_panels.at(index); }

private:
    QList<TStatusPanel *> m_panels;
};

// The switches at the chart's corner (3D, grid, labels) that the user has clicked, kept for "report" and "subreport". The others
// follow the settings.
void ChartSaveCfg(const XSvxPack::IXSvxChart &chart, const QString &name, int clicked);
void ChartLoadCfg(XSvxPack::IXSvxChart &chart, const QString &name);

} // namespace JXSECmn
