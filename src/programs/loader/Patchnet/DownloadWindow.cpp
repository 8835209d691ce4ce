/*
 * Shows the progress of a download that runs on another thread. That thread changes m_figures
 * under m_guard through the watcher methods, and a timer in the window copies them and fills the
 * labels, so the downloading thread doesn't touch the labels. Cancelling only sets the atomic
 * m_isStopped, which the download reads through IsStopped.
 */
#include "Patchnet/DownloadWindow.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QSystemTrayIcon>
#include <QTimer>

using namespace zqStSkinCtrls;
using Patchcommon::Say;

namespace Patchnet {

// Days appear only from the first full one on: 90,061,000 ms are one day and 3,661 s, thus
// "01/01:01:01". From 30 days on it shows "00:00:00", as an estimate that long says nothing.
QString FormatDuration(qint64 milliseconds)
{
    constexpr qint64 day = 86'400'000;
    const qint64 shown = milliseconds < 30 * day ? milliseconds : 0;
    return (shown < day ? QString() : QString::asprintf("%02lld/", shown / day)) + QTime::fromMSecsSinceStartOfDay(int(shown % day)).toString("hh:mm:ss");
}

TfrmProgress::Labels::Labels()
    : lbTotalFiles(new QLabel), lbTotalSize(new QLabel), lbBandWidth(new QLabel(u" "_qs)), lbTotalElapsedTime(new QLabel), lbTotalRemainingTime(new QLabel),
      layout(row({column({lbTotalSize, lbBandWidth, lbTotalFiles}), stretch, column({lbTotalElapsedTime, lbTotalRemainingTime, new QLabel})}))
{
    // Room for the longest text, so that the layout doesn't shift when the time gains or loses
    // digits.
    lbTotalRemainingTime->setMinimumWidth(lbTotalRemainingTime->fontMetrics().horizontalAdvance(tr("Remaining time: %1").arg("00/00:00:00")));
}

// The labels come as a parameter because the base class needs their layout before m_labels exists.
TfrmProgress::TfrmProgress(const Labels &labels)
    : TProgressWindow(tr("Sorvane Updater"), tr("Cancel"), labels.layout, {named("Button1", button(tr("Minimize to tray"), [this] { Minimize(); }))}),
      m_labels(labels)
{
    Heading->setText(tr("Please wait while Sorvane downloads update files..."));
    lbUpdateMsg->hide();
    CoolTrayIcon->setToolTip(tr("Sorvane Updater: please wait..."));
    findChild<QWidget *>("Button1")->setVisible(QSystemTrayIcon::isSystemTrayAvailable());
    OnCancel = [this] {
        if (Say(QMessageBox::Question, windowTitle(), tr("Do you really want to cancel this update?"), QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes) {
            // The download ends only at its next look at the flag; until then the button must not
            // ask again.
            CancelButton->setEnabled(false);
            m_isStopped = true;
        }
    };
    m_run.start();
    m_sample.start();
    const auto timer = new QTimer(this);
    timer->callOnTimeout(this, &TfrmProgress::showFigures);
    timer->start(100);
    showFigures();
}

void TfrmProgress::ResetTotals(int files, qint64 size)
{
    const std::lock_guard lock(m_guard);
    // `arrived` is carried over because showFigures subtracts an earlier reading from it; starting
    // at 0 would give a negative rate.
    m_figures = {.caption = m_figures.caption, .files = files, .size = size, .arrived = m_figures.arrived};
}

void TfrmProgress::FileDone(qint64 size)
{
    const std::lock_guard lock(m_guard);
    ++m_figures.filesDone;
    m_figures.sizeDone += size;
    // The finished file is now part of sizeDone and would otherwise be counted twice.
    m_figures.ofFile = m_figures.fileSize = 0;
}

void TfrmProgress::ShowCaption(const QString &text)
{
    const std::lock_guard lock(m_guard);
    m_figures.caption = text;
}

void TfrmProgress::ShowBytes(qint64 ofFile, qint64 fileSize, qint64 arrived)
{
    const std::lock_guard lock(m_guard);
    m_figures.ofFile = ofFile;
    m_figures.fileSize = fileSize;
    // Added up, unlike ofFile, which also contains bytes from earlier runs. The rate thus counts
    // only what has really been transferred.
    m_figures.arrived += arrived;
}

bool TfrmProgress::AskRetry(const QString &error)
{
    if (Say(QMessageBox::Critical, tr("Sorvane Updater"), error, QMessageBox::Retry | QMessageBox::Cancel) != QMessageBox::Retry)
        m_isStopped = true; // the user knows why: no further message
    // Also false if the user has cancelled in the window while the question was open.
    return !m_isStopped;
}

void TfrmProgress::showFigures()
{
    // The lock lasts to the end of this statement: long enough for the copy, and released before
    // the slower work on the labels.
    const Figures now = (std::lock_guard(m_guard), Figures(m_figures));
    // Without a told total, the size of the current file stands in once bytes have come: 1000 of
    // 4000 give 25 percent. If the total is still 0, or less than what is done, no percentage is
    // shown.
    const qint64 done = now.sizeDone + now.ofFile, all = now.size || now.ofFile == 0 ? now.size : now.sizeDone + now.fileSize;
    const bool isKnown = all > 0 && done <= all;
    const QLocale locale;
    StepLabel->setText(now.caption);
    SetPercent(isKnown ? int(done * 100 / all) : -1);
    m_labels.lbTotalSize->setText(isKnown ? tr("Size: %1 of %2").arg(locale.toString(done), locale.toString(all)) : tr("Size: %1").arg(locale.toString(done)));
    m_labels.lbTotalElapsedTime->setText(tr("Elapsed time: %1").arg(FormatDuration(m_run.elapsed())));
    m_labels.lbTotalFiles->setText(now.files ? tr("Files: %1 of %2").arg(now.filesDone).arg(now.files) : QString());
    if (now.files)
        CoolTrayIcon->setToolTip(m_labels.lbTotalFiles->text());
    if (m_sample.hasExpired(2000)) {
        // exchange and restart both return the old value and begin the next sample. 409,600 bytes
        // in 2000 ms are 204.8 per ms, shown as 200.00 kb/s; with 2,048,000 bytes to go, 10 s
        // remain.
        const double perMillisecond = double(now.arrived - std::exchange(m_arrivedAtSample, now.arrived)) / double(m_sample.restart());
        m_labels.lbBandWidth->setText(tr("Transfer rate: %1 kb/s").arg(locale.toString(perMillisecond * 1000 / 1024, 'f', 2)));
        m_labels.lbTotalRemainingTime->setText(
            tr("Remaining time: %1").arg(isKnown && perMillisecond > 0 ? FormatDuration(qint64(double(all - done) / perMillisecond)) : QString()));
    }
}

} // namespace Patchnet
