#pragma once
// The system's tool plays an encrypted server at "localhost"; the test writes its answers.
//
//     TlsServer server;
//     const int port = server.serve({"-www"});
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

class TlsServer : public QProcess
{
public:
    ~TlsServer() override { stop(); }

    int serve(const QStringList &options = {})
    {
        stop();
        start("openssl", QStringList{"s_server", "-accept", "127.0.0.1:0", "-cert", certificate(), "-key", folder() + "/key"} + options);
        QByteArray said;
        while (!said.contains("ACCEPT 127.0.0.1:") && waitForReadyRead())
            said += readAllStandardOutput();
        return said.trimmed().mid(said.trimmed().lastIndexOf(':') + 1).toInt();
    }

    // The only one that the test's process trusts. A process reads them once, so all tests in it share this one.
    static QString certificate()
    {
        static const QString file = [] {
            const QString made = folder() + "/certificate";
            QProcess tool;
            tool.start("openssl", {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-subj", "/CN=a",
                                   "-addext", "subjectAltName=DNS:localhost", "-out", made, "-keyout", folder() + "/key"});
            EXPECT_TRUE(tool.waitForFinished() && tool.exitCode() == 0) << tool.readAllStandardError().toStdString();
            qputenv("SSL_CERT_FILE", made.toUtf8());
            return made;
        }();
        return file;
    }
    static QString folder()
    {
        static const QTemporaryDir made;
        return made.path();
    }

private:
    void stop()
    {
        kill();
        waitForFinished();
    }
};
