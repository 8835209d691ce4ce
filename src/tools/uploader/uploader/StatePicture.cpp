/*
 * Draws the state of the connection as an icon above a word. SetState keeps the flags, sets the
 * word and starts or stops the timer; each timeout advances the frame and repaints. The running
 * timer is itself the sign for paintEvent to draw the ring, so no separate flag can disagree with
 * it.
 */
#include "uploader/StatePicture.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/cssColors.h"
#include <QPainter>

using namespace zqSTFilesCommon;
using namespace zqStSkinCtrls;
using zqStSkins::HTMLToColor;

namespace uploader {

constexpr int RingSize = 52, PictureSize = 32, Frames = 12;

TStatePicture::TStatePicture() : m_text(named("lb_State", new QLabel))
{
    m_text->setAlignment(Qt::AlignCenter);
    setLayout(column({m_text}));
    layout()->setContentsMargins(0, RingSize + 4, 0, 0);
    m_frames.setInterval(120);
    m_frames.callOnTimeout([this] {
        m_frame = (m_frame + 1) % Frames;
        update();
    });
}

void TStatePicture::SetState(TSTFTPState state, bool connected)
{
    const bool works = state == sfWork || state == sfFileWork;
    m_text->setText(state == sfConnect ? tr("Connecting") : works ? tr("Busy") : connected ? tr("Ready") : tr("Offline"));
    m_connected = connected;
    m_lost = state == sfLostConnect;
    // sfConnect and sfDisconnect turn the ring as work does. A timer that already runs isn't
    // started again, which would delay its next step.
    if (!works && state != sfConnect && state != sfDisconnect)
        m_frames.stop();
    else if (!m_frames.isActive())
        m_frames.start();
    update();
}

void TStatePicture::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const QRect ring((width() - RingSize) / 2, 0, RingSize, RingSize);
    constexpr int inset = (RingSize - PictureSize) / 2;
    zqStSkins::DrawPicture(painter, ring.adjusted(inset, inset, -inset, -inset), zqStSkins::icon(m_connected ? "uploader/connect" : "main/disconnected"),
                           HTMLToColor(m_connected ? "ok" : m_lost ? "err" : "ink2"));
    if (!m_frames.isActive())
        return;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(HTMLToColor("accent"), 2, Qt::SolidLine, Qt::RoundCap));
    // Angles count in sixteenths of a degree, and negative ones run clockwise: frame 1 starts at
    // -480, which is -30 degrees.
    painter.drawArc(ring.adjusted(2, 2, -2, -2), -m_frame * 360 / Frames * 16, 100 * 16);
}

} // namespace uploader
