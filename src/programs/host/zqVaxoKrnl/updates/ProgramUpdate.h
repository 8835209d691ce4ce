#pragma once
// Offers a newer program, and starts the loader that downloads and installs it.
#include "Patchcommon/UpdateAnswer.h"
#include "zqVaxoKrnl/updates/UpdateDialogs.h"

class QToolButton;

namespace zqVaxoKrnl {

class THostForm;
class TTaskBar;

class TProgramUpdate : public QObject
{
public:
    TProgramUpdate(THostForm &form, TTaskBar &taskBar, const QString &loader);

    bool CheckSoftwareUpdate(const Patchcommon::TUpdateAnswer &answer, bool manual); // whether the loader has been started
    static bool IsPending();                                                         // being downloaded, waiting, or being installed
    bool IsCritical() const { return m_offer.critical.has_value(); }

private:
    bool offer();
    void showReminder(bool shown);
    bool startLoaderUpdate();

    const QString m_loader;
    TUpdateOffer m_offer;
    QToolButton *m_button;
    QWidget *m_criticalBar;
};

} // namespace zqVaxoKrnl
