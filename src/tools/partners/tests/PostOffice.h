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
        m_server.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        m_server.start("/usr/bin/python3", {fixture("smtpd.py")});
        while (!m_server.canReadLine()) {
            if (!m_server.waitForReadyRead(60000))
                qFatal("The mail server doesn't start: it needs python3-aiosmtpd");
        }
        m_account->Set({.Name = "Office", .SenderName = "Jörg", .Address = "me@tea.test", .Server = "127.0.0.1",
                        .Port = m_server.readLine().trimmed().toInt(), .UserName = {}, .Password = {}});
        Allycore::GetEmailAccountManager()->SetDefault(m_account);
        Allycore::GetEmailAccountManager()->Save();
    }
    ~PostOffice()
    {
        m_account->Delete();
        Allycore::GetEmailAccountManager()->Save();
        m_server.kill();
        m_server.waitForFinished();
    }

    const QList<Mail> &mails()
    {
        while (m_server.canReadLine() || (m_server.waitForReadyRead(0) && m_server.canReadLine()))
            m_mails += QJsonDocument::fromJson(m_server.readLine()).toVariant().toMap();
        return m_mails;
    }
    QStringList all(const QString &field)
    {
        QStringList values;
        for (const Mail &mail : mails())
            values += mail[field].toString();
        return values;
    }

private:
    QProcess m_server;
    const Ref<jxEMailAccounts::IjxEmailAccount> m_account = Allycore::GetEmailAccountManager()->NewAccount();
    QList<Mail> m_mails;
};

// So many of the shipped templates become the cycle.
inline void useCycle(int project, int letters, Allycore::TEmailOptions options = {.RateLimited = false})
{
    Allycore::CopyShippedTemplates(project);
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
    Allycore::ExecSql(QString("UPDATE LETTER SET DATE_ON = DATEADD(-%1 SECOND TO DATE_ON) WHERE ID_PROJECT = :P").arg(days * 86400 + 1), {{"P", project}});
}
