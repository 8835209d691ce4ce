// Stands in for the online service. It knows the session and one account; other commands come in groups, a file each under
// online/, or from the test itself. It reads and frames with code of its own, so that it can find faults in ours.
//
//     LoggedOn service;                                   // online/LoggedOn.h: one that the code under test talks to
//     service.on("get_balance", [](const OnlineRequest &request, OnlineReply &reply) { reply.add("balance", request["id"]); });
//     service.next("get_balance", {.cutAfter = 10});      // once
//     EXPECT_EQ(service.requests("get_balance").size(), 1);
#pragma once
#include "WebServer.h"
#include <QStringList>

inline QByteArray onlineCrc(const QByteArray &bytes)
{
    quint32 sum = ~0u;
    for (const char c : bytes) {
        sum ^= uchar(c);
        for (int bit = 0; bit < 8; ++bit)
            sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    return QByteArray::number(~sum, 16).toUpper().rightJustified(8, '0');
}

// Both ways; on the wire it is in hexadecimal digits.
inline QByteArray onlineXor(const QByteArray &key, QByteArray text)
{
    for (qsizetype i = 0; i < text.size(); ++i)
        text[i] = char(text[i] ^ key[i % key.size()]);
    return text;
}

struct OnlineRequest
{
    QString command;
    QMap<QString, QString> fields;    // decoded; those of blocks as they came
    QMap<QString, QByteArray> blocks; // whose framing and checksums were right: the text between the markers
    WebRequest web;

    QString operator[](const QString &field) const { return fields.value(field); }
    QByteArray block(const QString &name) const { return QByteArray::fromBase64(blocks.value(name)); }
};

struct OnlineReply
{
    int status = 0;
    QString message;
    QList<QByteArray> lines;
    bool wrongChecksums = false;

    void add(const QString &name, const QString &value) { lines += (name + u'=' + value).toUtf8(); }
    void add(const QString &name, qint64 value) { add(name, QString::number(value)); }
    void fail(int number, const QString &text) { status = number, message = text; }

    void addXml(const QString &name, const QByteArray &xml) // also packed
    {
        const QByteArray text = xml.toBase64();
        xmlBlocks += name;
        add(name + "_crc", checksum(text));
        add(name + "_encoding", "mime");
        lines += name.toUtf8() + "_DATA=---BEGIN_DATA---" + text + "---END_DATA---";
    }
    // Adds a block between markers of its own name, in Base64. Gives the checksum, for the field that the command has for it.
    QString addBlock(const QString &name, const QByteArray &bytes)
    {
        const QByteArray text = bytes.toBase64();
        lines += "---BEGIN_" + name.toUtf8() + "---" + text + "---END_" + name.toUtf8() + "---";
        return checksum(text);
    }
    QString checksum(const QByteArray &text) const { return QString::fromLatin1(onlineCrc(wrongChecksums ? text + '!' : text)); }

    QStringList xmlBlocks;
};

struct OnlineTrouble
{
    int status = 0; // in place of the command's answer
    QString message{};
    int sleep = 0; // minutes of a lock
    int http = 200;
    QList<QByteArray> head{};
    std::chrono::milliseconds delay{};
    qsizetype cutAfter = -1;
    bool wrongChecksums = false;
    std::optional<QByteArray> body{};
    int times = 1;
};

class OnlineService
{
public:
    // They run one at a time, on the server's threads, and may call the service.
    using Handler = std::function<void(const OnlineRequest &request, OnlineReply &reply)>;
    enum Access { LoggedOnOnly, Anybody };
    static inline const QByteArray cookie = "svd", passwordKey = "qwertzuiop", textKey = "abc", clientsKey = "vorpin", userKey = "user-key";

    OnlineService()
    {
        on("open", [this](const OnlineRequest &request, OnlineReply &reply) { open(request, reply); }, Anybody);
        on("close", [this](const OnlineRequest &, OnlineReply &) { endSession(); });
        on("nop", [](const OnlineRequest &, OnlineReply &) {}, Anybody);
        for (const char *command : {"confirm", "unsupp"})
            on(command, [](const OnlineRequest &, OnlineReply &) {});
        m_web.serve("/", [this](const WebRequest &request) { return answer(request); });
    }

    QString url() const { return m_web.url(); }
    WebServer &web() { return m_web; } // for what lies outside the session
    QByteArray edition(const QString &address = {}) const // the lines for BIN/edition.ini
    {
        return "[Service]\nAddress=" + (address.isEmpty() ? url() : address).toUtf8() + "\nCookie=" + cookie + "\nPasswordKey=" + passwordKey
            + "\nTextKey=" + textKey + "\nClientsKey=" + clientsKey + "\nUserKey=" + userKey + '\n';
    }

    // For data that handlers share with the test, while requests may come.
    std::unique_lock<std::recursive_mutex> lock() const { return std::unique_lock(m_mutex); }
    QString user = "ann@example.org", password = "secret-1";

    void on(const QString &command, Handler handler, Access access = LoggedOnOnly)
    {
        const auto locked = lock();
        m_commands[command] = {std::move(handler), access};
    }
    void onLogOn(std::function<void(OnlineReply &reply)> addTo) { lock(), m_logOn += std::move(addTo); } // stamps, for example
    void next(const QString &command, const OnlineTrouble &trouble) { lock(), m_troubles[command] += QList<OnlineTrouble>(trouble.times, trouble); }
    void notify(const QString &notices) { lock(), m_notices += notices; } // "sites=5": with the next answer that succeeds
    void endSession() { lock(), m_session.clear(); }

    QList<OnlineRequest> requests(const QString &command = {}) const
    {
        const auto locked = lock();
        QList<OnlineRequest> found = m_requests;
        found.removeIf([&](const OnlineRequest &request) { return !command.isEmpty() && request.command != command; });
        return found;
    }
    QString commands() const // "open sites confirm"
    {
        QStringList names;
        for (const OnlineRequest &request : requests())
            names += request.command;
        return names.join(u' ');
    }
    void forgetRequests() { lock(), m_requests.clear(); }

private:
    // What is wrong with it; empty when nothing is.
    static QString read(OnlineRequest &request)
    {
        const WebRequest &web = request.web;
        const bool post = web.method == "POST";
        for (const QByteArray &field : (post ? web.body : web.path.mid(web.path.indexOf('?') + 1)).split('&')) {
            const qsizetype equals = field.indexOf('=');
            if (equals < 0)
                continue;
            QByteArray value = field.sliced(equals + 1);
            if (!post || !value.startsWith("---BEGIN_"))
                value = QByteArray::fromPercentEncoding(value.replace('+', ' '));
            request.fields.insert(QString::fromUtf8(QByteArray::fromPercentEncoding(field.first(equals))), QString::fromUtf8(value));
        }
        request.command = request["command"];
        if (request["client"] != "soft" || web.value("Sessionport") != "1.0" || !web.value("Cookie").contains("Sessionport=" + cookie))
            return "Not the desktop client";
        for (const QString &name : request["BLOCKS"].split(u',', Qt::SkipEmptyParts)) {
            const QString begin = "---BEGIN_" + name + "---", end = "---END_" + name + "---", data = request[name + "_DATA"];
            if (!data.startsWith(begin) || !data.endsWith(end))
                return "Block " + name + " is not framed";
            const QByteArray text = data.sliced(begin.size()).chopped(end.size()).toLatin1();
            const QByteArray inner = request[name + "_v_crc"].toLatin1();
            if (request[name + "_CRC"].toLatin1() != onlineCrc(text) || (!inner.isEmpty() && inner != onlineCrc(QByteArray::fromBase64(text))))
                return "Block " + name + " has a wrong checksum";
            request.blocks.insert(name, text);
        }
        return {};
    }

    void open(const OnlineRequest &request, OnlineReply &reply)
    {
        if (request["user"] != user)
            return reply.fail(2, "No such user");
        if (onlineXor(passwordKey, QByteArray::fromHex(request["password"].toLatin1())) != password.toUtf8())
            return reply.fail(3, "Wrong password");
        m_session = "sid=" + QByteArray::number(m_web.port()) + '.' + QByteArray::number(++m_sessions) + '.';
        for (const auto &addTo : std::as_const(m_logOn))
            addTo(reply);
    }

    WebAnswer answer(const WebRequest &web)
    {
        OnlineRequest request{.command = {}, .fields = {}, .blocks = {}, .web = web};
        const QString fault = read(request);
        const auto locked = lock();
        m_requests += request;
        QList<OnlineTrouble> &troubles = m_troubles[request.command];
        const OnlineTrouble trouble = troubles.isEmpty() ? OnlineTrouble() : troubles.takeFirst();
        const auto [handler, access] = m_commands.value(request.command, {{}, Anybody});
        OnlineReply reply;
        reply.wrongChecksums = trouble.wrongChecksums;
        if (trouble.status || trouble.http != 200 || trouble.body)
            reply.fail(trouble.status, trouble.message);
        else if (!fault.isEmpty() || !handler)
            reply.fail(99, fault.isEmpty() ? "Unknown command " + request.command : fault);
        else if (access == LoggedOnOnly && (m_session.isEmpty() || !web.value("Cookie").contains(m_session)))
            reply.fail(6, "The session is closed");
        else
            handler(request, reply);

        if (reply.status == 0 && !m_notices.isEmpty() && trouble.http == 200 && !trouble.body) {
            reply.status = 7;
            reply.add("ServerMessage", m_notices.takeFirst());
        }
        if (!reply.xmlBlocks.isEmpty())
            reply.add("BLOCKS", reply.xmlBlocks.join(u','));
        if (trouble.sleep)
            reply.add("SessionSleep", trouble.sleep);
        const QString head = "SessionStatus=" + QString::number(reply.status) + "\r\nSessionMessage=" + reply.message + "\r\nCommandConfirm=" + request.command;
        WebAnswer answer{.status = trouble.http, .lines = trouble.head, .body = trouble.body.value_or(head.toUtf8() + "\r\n" + reply.lines.join("\r\n")),
                         .breakAfter = trouble.cutAfter, .delay = trouble.delay};
        if (request.command == "open" && !m_session.isEmpty())
            answer.lines += "Set-Cookie: " + m_session + "; path=/";
        return answer;
    }

    mutable std::recursive_mutex m_mutex;
    QMap<QString, std::pair<Handler, Access>> m_commands;
    QList<std::function<void(OnlineReply &)>> m_logOn;
    QMap<QString, QList<OnlineTrouble>> m_troubles;
    QStringList m_notices;
    QList<OnlineRequest> m_requests;
    QByteArray m_session;
    int m_sessions = 0;
    WebServer m_web; // last, so that it ends first
};
