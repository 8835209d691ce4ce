#pragma once
// The online service for a window or a worker: sends commands, and gives each answer to the handler of its command.
//
//     m_service.Command("sites").OnCommandComplete = [this](const QString &, const QStringList &answer) { showSites(answer); };
//     m_sites->setVisible(TSessionport::IsAvailable());
//     m_service.Communicate("sites", "&project=" + id);
//
// Handlers run on the thread that made it; while another one sends with it, that thread has to serve messages.
#include "framework/contracts/Session.h"
#include <QObject>
#include <functional>
#include <map>
#include <stop_token>

namespace zqVaxoCtrls {

class TSessionport
{
public:
    using CommandEvent = std::function<void(const QString &command)>;
    using AnswerEvent = std::function<void(const QString &command, const QStringList &answer)>;
    struct Handlers
    {
        bool Enabled = true;
        std::function<void(const QString &command, bool unattended)> OnSessionClosed;
        CommandEvent OnDataChanged;
        AnswerEvent OnCommandComplete, OnCommandAborted;
    };

    explicit TSessionport(std::stop_token stop = {}); // a stop aborts its commands, also those that are yet to come
    ~TSessionport();
    TSessionport(const TSessionport &) = delete;
    TSessionport &operator=(const TSessionport &) = delete;

    Handlers &Command(const QString &name) { return m_commands[name.toLower()]; } // made when missing

    static bool IsAvailable(); // without a service every command fails at once
    void Connect();            // to hear of the whole session: OnSessionClosed, OnDataChanged, OnLogin, OnLogoff
    bool IsLogged() const;
    bool IsLocked() const;
    void OpenSession(const QString &user, const QString &password);
    void CloseSession();
    void Communicate(const QString &command, const QString &data = {}, bool secure = false); // throws ESessionError
    void Abort();                                                                            // any thread

    Handlers All; // where one is set, it gets the events in place of the command's own
    std::function<void()> OnLogin, OnLogoff, OnWrongLogin, OnWrongUser;
    std::function<void(const Exception &error)> OnException; // of handlers; without it they reach the caller

private:
    class Events;

    std::map<QString, Handlers> m_commands;
    Ref<Events> m_events;
    std::unique_ptr<QObject> m_thread; // by which other threads reach this one
    std::stop_callback<std::function<void()>> m_abort;
};

} // namespace zqVaxoCtrls
