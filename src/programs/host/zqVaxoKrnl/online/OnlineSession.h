#pragma once
// The host's side of the session with the online service: it logs on when somebody needs that, shows the state, and passes on
// answers and change notices. Main thread. What works with the service registers itself in THostForm::addCommands():
//
//     session.OnNotice("news", [&session](const QString &ids) { session.Send("news", TParams().Add("ids", ids)); });
//     session.OnAnswer("news", [&session](const TAnswer &answer) { store(answer), session.Confirm("news", answer); });
#include "Sessionxml/Wire.h"
#include "zqVaxoCtrls/uVServ.h"
#include <QTimer>

class QToolButton;

namespace zqVaxoKrnl {

using Sessionxml::TAnswer, Sessionxml::TParams;

class THostForm;
class TTaskBar;

class TOnlineSession : public QObject
{
public:
    explicit TOnlineSession(THostForm &form);
    ~TOnlineSession() override;
    void ShowStatus(TTaskBar &taskBar); // once the menus are there

    bool IsLogged() const { return m_logged; }
    bool IsLoggingOn() const { return m_loggingOn && !m_logged; }
    bool OpenServiceSession(bool unattended = false); // asks for what isn't stored; false also while it is at that already
    void CloseAtEnd();                                // never fails, and doesn't wait long
    void ForgetPassword();                            // it has changed

    // Both return when the answer's handler has run, and throw ESessionError. The second is for what the user waits for.
    void Send(const QString &command, const QString &data = {});
    void SendAndWait(const QString &command, const QString &data = {}, const QString &waitText = {});
    void Abort() { m_service.Abort(); } // what these wait for
    void OnAnswer(const QString &command, std::function<void(const TAnswer &answer)> handler);
    void OnLogOn(std::function<void(const TAnswer &answer)> handler) { m_logOnHandlers += std::move(handler); }

    // Of the notices that come together one is handled; the service repeats the others. Kinds without a handler are turned down.
    void OnNotice(const QString &kind, std::function<void(const QString &ids)> handler) { m_noticeHandlers[kind] = std::move(handler); }
    void HandleNotices(const QString &text) { dataChanged(text); } // that have come in another way
    void RemovePending(const QString &kind);
    void Confirm(const QString &kind, const TAnswer &answer);
    // Confirms with the time of the table's last change, and for a notice the number of its changes that will yet be fetched.
    void Confirm(const QString &kind, const QString &ids, const QString &table, std::optional<qsizetype> toFetch = {});
    qsizetype PendingCount() const { return m_pendingChanges.size(); }

private:
    void addCommands();
    void sendOpen(const QString &user, const QString &password, bool unattended);
    void opened(const TAnswer &answer);
    void sessionClosed(const QString &command, bool unattended);
    void commandAborted(const QString &command, const TAnswer &answer);
    void armLockTimer(const TAnswer &answer);
    void dataChanged(const QString &text);
    void showConnectionState(bool logged);

    THostForm &m_form;
    zqVaxoCtrls::TSessionport m_service;
    QToolButton *m_indicator = nullptr;
    QTimer m_lockTimer;
    QString m_password; // typed in this run, also when it isn't to be remembered
    QString m_refusal;  // of the running log-on
    bool m_logged = false, m_loggingOn = false;
    QList<std::function<void(const TAnswer &)>> m_logOnHandlers;
    QHash<QString, std::function<void(const QString &)>> m_noticeHandlers;
    QStringList m_pendingChanges; // "kind=ids", sorted
    int m_noticeDepth = 0;
};

TOnlineSession *OnlineSession(); // none without a service

struct TNoticeIds
{
    explicit TNoticeIds(const QString &ids);
    QStringList deletions, changes; // as they came: a deletion begins with "d"
};

// A table's last change as the service counts time: days from the year 1 on, and milliseconds of that day.
std::pair<qint64, qint64> HistoryTimeStamp(const QString &table);

void AppException(const Exception &error); // into the message log; unless it is the service's, into the exception log too

} // namespace zqVaxoKrnl
