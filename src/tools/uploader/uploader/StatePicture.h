#pragma once
// How the connection is: a picture, in a turning ring while the server is asked, and a word.
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include <QWidget>

class QLabel;

namespace uploader {

class TStatePicture : public QWidget
{
public:
    TStatePicture();

    void SetState(zqSTFilesCommon::TSTFTPState state, bool connected);
    std::function<void()> OnDblClick;

protected:
    void paintEvent(QPaintEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *) override { OnDblClick(); }

private:
    QLabel *const m_text;
    QTimer m_frames;
    int m_frame = 0;
    bool m_connected = false, m_lost = false;
};

} // namespace uploader
