/*
 * Runs one mail server process for all tests and collects what it receives. Each PostOffice writes
 * an empty line to the process, reads a port of its own in reply and makes a default account for
 * that port. The process then prints each mail as a line of JSON with its port, by which mails()
 * tells its own from those of other tests. The functions at the end prepare templates, addressees
 * and the age of letters.
 */
#pragma once
// A real mail server (fixtures/smtpd.py tells what it refuses), and the default account, which leads there.
#include "Allycore/Database.h"
#include "Allycore/KernelMail.h"
#include "fixtures.h"
#include <QJsonDocument>
#include <QProcess>

class PostOffice
{
public:
    using Mail = QVariantMap; // "to", "from", "subject", "plain", "html"

    PostOffice()
    {
        m_server.write("\n");
        while (!m_port) {
            if (!m_server.canReadLine() && !m_server.waitForReadyRead(60000))
                qFatal("The mail server doesn't start: it needs python3-aiosmtpd");
            m_port = m_server.readLine().trimmed().toInt(); // 0: a late mail of another test
        }
        m_account->Set({.Name = "Office", .SenderName = "Jörg", .Address = "me@tea.test", .Server = "127.0.0.1",
                        .Port = m_port, .UserName = {}, .Password = {}});
        Allycore::GetEmailAccountManager()->SetDefault(m_account);
        Allycore::GetEmailAccountManager()->Save();
    }
    ~PostOffice()
    {
        m_account->Delete();
        Allycore::GetEmailAccountManager()->Save();
    }

    const QList<Mail> &mails()
    {
        // Takes what has arrived without waiting for more, so a test has to ask again until its
        // mail is there. Mails for another port are read and dropped. take() also removes the
        // port, which leaves just the fields of Mail.
        while (m_server.canReadLine() || (m_server.waitForReadyRead(0) && m_server.canReadLine()))
            if (Mail mail = QJsonDocument::fromJson(m_server.readLine()).toVariant().toMap(); mail.take("port") == m_port)
                m_mails += mail;
        return m_mails;
    }
    QStringList all(const QString &field)
    {
        QStringList values;
        // A mail without the field adds an empty string, so the positions match those of mails().
        for (const Mail &mail : mails())
            values += mail[field].toString();
        return values;
    }

private:
    static QProcess &server() // one for all tests, since it takes its time to start; it ends when the program does
    {
        static QProcess &process = *[] {
            auto *const started = new QProcess;
            started->setProcessChannelMode(QProcess::ForwardedErrorChannel);
            started->start("/usr/bin/python3", {fixture("smtpd.py")});
            return started;
        }();
        return process;
    }

    QProcess &m_server = server();
    int m_port = 0;
    const Ref<jxEMailAccounts::IjxEmailAccount> m_account = Allycore::GetEmailAccountManager()->NewAccount();
    QList<Mail> m_mails;
};

// So many of the shipped templates become the cycle.
inline void useCycle(int project, int letters, Allycore::TEmailOptions options = {.RateLimited = false})
{
    Allycore::CopyShippedTemplates(project);
    // letters must not exceed the project's templates or the places in options.Templates.
    for (int i = 0; i < letters; ++i)
        options.Templates[size_t(i)] = Allycore::GetTemplateForProject(project)[i].Id;
    Allycore::SetEmailOptions(project, options);
}

inline void addAddressee(int project, const QString &domain, const QString &emails)
{
    Allycore::AddSite(project, domain, Allycore::ssAutomatic, true, true);
    Allycore::SetEmailsForSite(domain, emails);
}

inline void letDaysPass(int project, int days)
{
    // Moves the letters back instead of the clock forward. The extra second puts them past the
    // limit and not right on it: 2 days are 172801 seconds.
    Allycore::ExecSql(QString("UPDATE LETTER SET DATE_ON = DATEADD(-%1 SECOND TO DATE_ON) WHERE ID_PROJECT = :P").arg(days * 86400 + 1), {{"P", project}});
}
