#pragma once
// The two lists of the history: sessions, and the messages of one of them.
#include "scheduler/History.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QThreadPool>

namespace scheduler {

class SessionsTree : public zqStSkinTree::TTree
{
public:
    SessionsTree();
    void list(const SessionFilter &filter); // the focused one stays so when it is still there, else the first is
    int focusedSession() const;             // 0: none
    bool focusSession(int session);         // false: it isn't listed

private:
    std::vector<Session> m_sessions;
    QHash<int, QString> m_projects;
    QHash<QString, QString> m_tools;
};

class DetailsTree : public zqStSkinTree::TTree
{
public:
    DetailsTree();
    void showSession(int session); // or none
    void readNew();                // soon, and in portions, so the window goes on answering

private:
    static constexpr size_t Portion = 250;
    qint64 lastId() const { return m_messages.empty() ? 0 : m_messages.back().id; }
    void readPortion();
    void append(const std::vector<SessionMessage> &more);

    platform::Database m_database = platform::openDatabase("scheduler"); // its own: after a failed write all wait for a connection's last transaction
    platform::Transaction m_transaction{m_database, platform::Transaction::Read}; // each new one costs a write
    int m_session = 0;
    std::vector<SessionMessage> m_messages;
    QTimer m_reading;
    QThreadPool m_reader; // last, since its work uses the others
};

} // namespace scheduler
