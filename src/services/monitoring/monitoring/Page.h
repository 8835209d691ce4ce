#pragma once
#include "Watchmgr/Watchmgr.h"
#include "framework/contracts/Report.h"
#include <QWidget>

namespace monitoring {

inline const QString PluginName = QStringLiteral("Monitoring");

Ref<Watchmgr::ImonManager> Manager();
void ShowOneOf(QWidget *shown, QWidget *hidden); // of two buttons in one place; the keyboard stays there

// A tab of the window. It is made for one project, and what it has started ends with it.
class TmonPage : public QWidget
{
public:
    virtual void Refresh() = 0;
    virtual void ShowProject() {}          // the monitored project has been reloaded
    virtual QString Activity() const = 0;  // what it is waiting for; empty: nothing
    virtual bool HasReport() const { return false; }
    virtual Ref<jxReport::IjxReport> GetReport() { return {}; }

    std::function<void()> OnChange = [] {}; // of any of these answers
};

} // namespace monitoring
