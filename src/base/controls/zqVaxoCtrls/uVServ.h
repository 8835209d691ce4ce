#pragma once
// The online service for a window: sends commands, and gives each answer to the handler of its command.
//
//     m_service.Command("sites").OnCommandComplete = [this](const QString &, const QStringList &answer) { showSites(answer); };
//     m_sites->setVisible(m_service.IsAvailable());
//     m_service.Communicate("sites", "project=" + id);
#include "framework/contracts/Session.h"
#include <functional>
#include <map>

namespace zqVaxoCtrls {

class TSessionport
{
public:
    using CommandEvent = std::function<void(const QString &command)>;
    using AnswerEvent = std::function<void(const QString &command, const QStringList &answer)>;
    struct Handlers
    {
        bool Enabled = true;
        CommandEvent OnSessionClosed, OnDataChanged;
        AnswerEvent OnCommandComplete, OnCommandAborted;
    };

    TSessionport();
    ~TSessionport();
    TSessionport(const TSessionport &) = delete;
    TSessionport &operator=(const TSessionport &) = delete;

    Handlers &Command(const QString &name) { return m_commands[name.toLower()]; } // made when missing

    bool IsAvailable() const; // without it the calls do nothing
    bool IsLogged() const;
    void OpenSession(const QString &user, const QString &password);
    void CloseSession();
    void Communicate(const QString &command, const QString &data = {}, bool secure = false);
    void Abort();

    Handlers All; // where one is set, it gets the events in place of the command's own
    std::function<void()> OnLogin, OnLogoff, OnWrongLogin, OnWrongUser;
    std::function<void(const QString &error)> OnException; // of handlers; without it they reach the caller

private:
    class Events;

    std::map<QString, Handlers> m_commands;
    Ref<Events> m_events;
};

} // namespace zqVaxoCtrls
