// The export and its window.
#include "Patchcommon/ProgressWindow.h"
#include "Patchengine/Progress.h"
#include "Patchengine/UpdateRun.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include <QLabel>
#include <QPushButton>

using namespace Patchcommon;
using platform::postMain;

namespace Patchengine {

TProgress::TProgress(TProgressWindow &window) : m_window(window)
{
    window.Heading->setText(tr("Please wait while Sorvane is being updated..."));
    window.StepLabel->setText(tr("Starting..."));
    window.CancelButton->setEnabled(false);
    window.OnCancel = [this] {
        m_cancelled = true;
        m_window.CancelButton->setText(tr("Interrupting..."));
        m_window.CancelButton->setEnabled(false);
    };
}

void TProgress::Step(const QString &text, int percent, const QString &message)
{
    postMain([=, this] {
        m_window.StepLabel->setText(text);
        m_window.SetPercent(percent);
    });
    Message(message);
}

void TProgress::Message(const QString &text)
{
    postMain([=, this] { m_window.lbUpdateMsg->setText(m_window.fontMetrics().elidedText(text, Qt::ElideMiddle, m_window.lbUpdateMsg->width())); });
}

void TProgress::End(const QString &text)
{
    Step({}, 100);
    postMain([=, this] { m_window.Heading->setText(text); });
}

void TProgress::AllowCancel(bool allowed)
{
    m_cancelled = false;
    postMain([=, this] {
        m_window.CancelButton->setText(tr("Cancel"));
        m_window.CancelButton->setEnabled(allowed);
    });
}

} // namespace Patchengine

extern "C" int InitUpdateEngine()
{
    LoadSkin();
    TProgressWindow window(tr("Sorvane Updater - Update progress"), tr("Abort"));
    Patchengine::TProgress progress(window);
    TEngineResult result = UpdateFailed;
    window.Run([&] { result = Patchengine::RunUpdate(progress); });
    return result;
}
