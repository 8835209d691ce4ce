#pragma once
// A message in a corner of the screen that doesn't take the focus: a caption, a page of HTML, and buttons to go through several.
// It can be used while a dialog is open, and steps back with the program when the user turns to another one.
//
//     m_balloon.setCaption("Sorvane");
//     m_balloon.setText(page, folder);
//     m_balloon.setMessages(2, 5); // "3/5" with arrows, which call OnNavigate
//     m_balloon.Show();
//     m_balloon.HideTimed(5000ms); // fades, unless the mouse comes
#include <QPropertyAnimation>
#include <QTimer>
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
enum TstNotifyAligned { naDesktop, naMainForm, naActiveForm }; // in whose corner

class THintNotifyDialog : public QWidget
{
public:
    THintNotifyDialog();

    void setCaption(const QString &caption);
    void setText(const QString &html, const QString &folder = {});
    void setStyle(TstNotifyStyle style);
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
    void wheelEvent(QWheelEvent *event) override;
    void enterEvent(QEnterEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void closeEvent(QCloseEvent *event) override;

private:
    void cancelHide();
    void joinModalDialog();

    QLabel *m_mark, *m_caption, *m_counter;
    QToolButton *m_previous, *m_next, *m_menu;
    zqHtmlPreview::HtmlView *m_text;
    QPropertyAnimation m_fade;
    QTimer m_timer;
    TstNotifyAligned m_aligned = naDesktop;
    Qt::Corner m_corner = Qt::BottomRightCorner;
    int m_unrolledHeight = 0;
    bool m_steppedBack = false;
};

} // namespace zqDialogUtils
