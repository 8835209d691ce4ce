#pragma once
// A message in a corner of the screen that doesn't take the focus: a caption, a page of HTML, and buttons to go through several.
// It can be used while a dialog is open, and steps back with the program when the user turns to another one.
// A new one waits for the user's return, unless the program has no window to return to.
//
//     m_balloon.setCaption("Sorvane");
//     m_balloon.setText(page, folder);
//     m_balloon.setMessages(2, 5); // "3/5" with arrows, which call OnNavigate
//     m_balloon.Show();
//     m_balloon.HideTimed(5000ms); // fades, unless the mouse comes
#include <QTimer>
#include <QVariantAnimation>
#include <QWidget>
#include <chrono>
#include <functional>

class QLabel;
class QMenu;
class QToolButton;

namespace zqHtmlPreview {
class HtmlView;
}

namespace zqDialogUtils {

enum TstNotifyStyle { nsError, nsWarning, nsInfo };
enum TstNotifyAnimate { nmNone, nmFade, nmScrollHorizontal, nmScrollVertical }; // how it comes and goes
enum TstNotifyAligned { naDesktop, naMainForm, naActiveForm }; // in whose corner

class THintNotifyDialog : public QWidget
{
public:
    THintNotifyDialog();

    void setCaption(const QString &caption);
    void setText(const QString &html, const QString &folder = {});
    void setStyle(TstNotifyStyle style);
    void setAnimate(TstNotifyAnimate animate) { m_animate = animate; }
    void setAligned(TstNotifyAligned aligned, Qt::Corner corner = Qt::BottomRightCorner) { m_aligned = aligned, m_corner = corner; }
    void setPopup(QMenu *menu); // of the header's menu button; it stays the caller's
    void setMessages(int index, int count); // from 0; the arrows are there from two messages on

    void Show(); // also ends a fade
    void Hide(); // asks OnCloseQuery
    void RollUp(bool rolled); // leaves the header, where its bottom was
    bool IsShowing() const { return isVisible() || m_steppedBack; }
    void HideTimed(std::chrono::milliseconds time); // not while the mouse is in it
    void StartTimer(std::chrono::milliseconds period) { m_timer.start(period); } // OnTimer; until StopTimer() or it is hidden
    void StopTimer();

    std::function<void(const QString &address)> OnUrlClick;
    std::function<void(int step)> OnNavigate; // -1 or 1
    std::function<bool()> OnCloseQuery;
    std::function<void()> OnClose, OnTimer, OnStopTimer, OnCancelHide, OnMouseEnter, OnMouseLeave;

protected:
    bool event(QEvent *event) override;
    bool eventFilter(QObject *parent, QEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void enterEvent(QEnterEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void closeEvent(QCloseEvent *event) override;

private:
    void showShare(double share);
    void showWhole();
    void moveToCorner();
    void cancelHide();
    void joinModalDialog();

    QLabel *m_mark, *m_caption, *m_counter;
    QToolButton *m_previous, *m_next, *m_menu;
    zqHtmlPreview::HtmlView *m_text;
    QVariantAnimation m_appear, m_fade;
    QTimer m_timer;
    TstNotifyAnimate m_animate = nmFade;
    TstNotifyAligned m_aligned = naDesktop;
    Qt::Corner m_corner = Qt::BottomRightCorner;
    int m_unrolledHeight = 0;
    int m_lifted = 0; // above the buttons of a dialog
    bool m_userIsAway;
    bool m_steppedBack = false;
    bool m_asks = false;
};

} // namespace zqDialogUtils
