#pragma once
// The posted jobs, the files of the focused one with their progress, and the log of their connections.
#include "zqSTFilesJobs/uFilesJobsClasses.h"
#include <QWidget>

class QPlainTextEdit;
class QPushButton;

namespace zqStSkinTree {
class TTree;
}

namespace zqSTDriveFrame {

class TTfrm_BasePostJob : public QWidget
{
public:
    explicit TTfrm_BasePostJob(QWidget *parent = nullptr);
    ~TTfrm_BasePostJob() override;

    zqSTFilesJobs::TRootFilesJob &Jobs() const { return *m_jobs; }

private:
    zqSTFilesJobs::TBaseFilesJob *focusedJob() const;
    void initializeList();
    void showProgress();

    zqStSkinBaseControl::TVirtualTree m_model;
    zqSTFilesJobs::TRootFilesJob *const m_jobs;
    zqStSkinTree::TTree *const List;
    QPlainTextEdit *const ListBox;
    QPushButton *m_start, *m_cancel;
    QTimer m_ticks;            // while a job runs
    bool m_listsFiles = false; // they are known only after the scan
};

} // namespace zqSTDriveFrame
