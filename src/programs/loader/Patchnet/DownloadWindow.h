#pragma once
#include "Patchcommon/ProgressWindow.h"
#include "Patchnet/Download.h"
#include "platform/system/Application.h"
#include <QElapsedTimer>
#include <mutex>

namespace Patchnet {

QString FormatDuration(qint64 milliseconds); // "01:02:03", "01/01:01:01"

// Shows what the downloading thread tells it, ten times a second.
class TfrmProgress : public Patchcommon::TProgressWindow, public IDownloadWatcher
{
public:
    TfrmProgress() : TfrmProgress(Labels()) {}

    // These and the next on the downloading thread.
    void ResetTotals(int files, qint64 size); // no files: a single one, whose size is the whole
    void FileDone(qint64 size);

    bool IsStopped() const override { return m_isStopped || platform::isEnding(); }
    void ShowCaption(const QString &text) override;
    void ShowBytes(qint64 ofFile, qint64 fileSize, qint64 arrived) override;
    bool AskRetry(const QString &error) override;

private:
    struct Labels
    {
        Labels();
        QLabel *lbTotalFiles, *lbTotalSize, *lbBandWidth, *lbTotalElapsedTime, *lbTotalRemainingTime;
        QLayout *layout;
    };
    struct Figures
    {
        QString caption;
        int files = 0, filesDone = 0;
        qint64 size = 0, sizeDone = 0; // the second of whole files
        qint64 fileSize = 0, ofFile = 0;
        qint64 arrived = 0;
    };

    explicit TfrmProgress(const Labels &labels);
    void showFigures();

    const Labels m_labels;
    std::atomic<bool> m_isStopped = false;
    std::mutex m_guard;
    Figures m_figures;
    QElapsedTimer m_run, m_sample;
    qint64 m_arrivedAtSample = 0;
};

} // namespace Patchnet
