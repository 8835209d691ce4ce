#include "TlsServer.h"
#include "platform/network/Smtp.h"
#include <gtest/gtest.h>

using namespace platform;

// The system's tool encrypts, and the test answers. A server that keeps no readable passwords can't check hidden ones, though many offer it.
TEST(Smtp, HidesPasswordsInEncryptedConnectionsOnlyIfItMust)
{
    TlsServer server;
    const int port = server.serve();
    QByteArray offered, tried;
    server.write("220 test\r\n");
    QObject::connect(&server, &QProcess::readyRead, &server, [&] {
        while (server.canReadLine()) {
            const QByteArray line = server.readLine().trimmed();
            if (line.startsWith("EHLO"))
                server.write("250-test\r\n250 AUTH " + offered + "\r\n");
            else if (line.startsWith("AUTH"))
                tried = line.mid(5), server.write("535 Enough\r\n");
            else if (line == "CONNECTION CLOSED")
                server.write("220 test\r\n"); // to the next one
        }
    });
    const struct { QByteArray offered; bool hidesPassword; QByteArray tried; } cases[] = {
        {"CRAM-MD5 PLAIN", false, "PLAIN"},
        {"CRAM-MD5 PLAIN", true, "CRAM-MD5"},
        {"GSSAPI CRAM-MD5", false, "CRAM-MD5"},
    };
    for (const auto &c : cases) {
        offered = c.offered;
        EXPECT_THROW(sendMail({.server = "localhost", .port = port, .security = SmtpMail::Ssl, .timeout = std::chrono::seconds(10),
                               .login = SmtpLogin{"me", "secret"}, .hidesPassword = c.hidesPassword, .sender = "me@a.test",
                               .recipients = {"you@b.test"}, .message = "Subject: x\r\n\r\n"}), SmtpLoginRefused) << c.offered.toStdString();
        EXPECT_EQ(tried, c.tried);
    }
    try {
        sendMail({.server = "127.0.0.1", .port = port, .security = SmtpMail::Ssl, .sender = "me@a.test", .recipients = {"you@b.test"}});
        ADD_FAILURE();
    } catch (const Exception &error) {
        EXPECT_TRUE(error.text().contains("server's own name")) << error.text().toStdString();
    }
}
