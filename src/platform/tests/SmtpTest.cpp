#include "platform/network/Smtp.h"
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace platform;

// The system's tool encrypts, and the test answers. A server that keeps no readable passwords can't check hidden ones, though many offer it.
TEST(Smtp, HidesPasswordsInEncryptedConnectionsOnlyIfItMust)
{
    QTemporaryDir folder;
    const QString certificate = folder.filePath("certificate"), key = folder.filePath("key");
    QProcess server;
    server.start("openssl", {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-subj", "/CN=a",
                             "-addext", "subjectAltName=DNS:localhost", "-out", certificate, "-keyout", key});
    ASSERT_TRUE(server.waitForFinished() && server.exitCode() == 0) << server.readAllStandardError().toStdString();
    server.start("openssl", {"s_server", "-accept", "127.0.0.1:0", "-cert", certificate, "-key", key});
    QByteArray said, offered, tried;
    while (!said.contains("ACCEPT 127.0.0.1:") && server.waitForReadyRead())
        said += server.readAllStandardOutput();
    const int port = said.trimmed().mid(said.trimmed().lastIndexOf(':') + 1).toInt();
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
    qputenv("SSL_CERT_FILE", certificate.toUtf8());
    for (const auto &c : cases) {
        offered = c.offered;
        EXPECT_THROW(sendMail({.server = "localhost", .port = port, .security = SmtpMail::Ssl, .timeout = std::chrono::seconds(10),
                               .login = SmtpLogin{"me", "secret"}, .hidesPassword = c.hidesPassword, .sender = "me@a.test",
                               .recipients = {"you@b.test"}, .message = "Subject: x\r\n\r\n"}), SmtpLoginRefused) << c.offered.toStdString();
        EXPECT_EQ(tried, c.tried);
    }
    qunsetenv("SSL_CERT_FILE");
    server.kill();
    server.waitForFinished();
}
