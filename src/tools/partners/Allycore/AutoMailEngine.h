#pragma once
// The workers of the correspondence.
#include "Allycore/ErrorsForm.h"
#include "Allycore/KernelMail.h"
#include "Allycore/Worker.h"

namespace Allycore {

// One cycle: finds the addresses that are missing, then sends the letters that are due. What fails is tried once more.
class TAutoMailEngine : public TPartnerWorker
{
    Q_OBJECT

public:
    // `agreed`: the sites that the user has been asked about. A scheduled run has none, and writes to all that are due.
    explicit TAutoMailEngine(int projectId, std::optional<QStringList> agreed = {}) : m_project(projectId), m_agreed(std::move(agreed)) {}

    TMailingStatus Outcome() const { return m_outcome; } // msNotDue and msNoAccount: there was nothing to send
    int SentCount() const { return m_sent; }
    int FailedCount() const { return m_failed; }
    void ShowError() override;

Q_SIGNALS:
    void OnSiteAddresses(const QString &domain, ZQEMailFind::TZQEMailFindSiteStatus status, const QString &emails);
    void OnSiteLetter(const QString &domain, Allycore::TLetterStatus status);

private:
    void Execute() override;
    void findAddresses();
    QStringList find(const ZQEMailFind::TZQEMailFindConfig &config, const TEmailOptions &options); // gives those that failed
    void sendLetters();
    QList<int> send(TZQEMailSend &sender, const TZQEMailSendConfig &config, int percentBefore);
    void keep(QList<ZQEMailFindC::TSiteError> &errors, const ZQEMailFindC::TSiteError &error);

    const int m_project;
    const std::optional<QStringList> m_agreed;
    std::atomic<TMailingStatus> m_outcome = msDue;
    std::atomic<int> m_sent = 0, m_failed = 0;
    TPartnerShowMailErrorForm m_errorsForm; // of the main thread
};

// A letter written by hand. What goes wrong is a message.
class TLetterSender : public TPartnerWorker
{
public:
    TLetterSender(int projectId, const TLetter &letter) : m_project(projectId), m_letter(letter) {}
    TLetterStatus Status() const { return m_status; }

private:
    void Execute() override;

    const int m_project;
    const TLetter m_letter;
    std::atomic<TLetterStatus> m_status = lsWaiting;
};

// The addresses of one site, which it stores. Read them after its end.
class TAddressSearch : public TPartnerWorker
{
public:
    TAddressSearch(int projectId, const QString &domain) : m_project(projectId), m_domain(domain) {}
    const ZQEMailFind::TZQEMailFindSiteRecord &Result() const { return m_result; }
    void ShowError() override;

private:
    void Execute() override;

    const int m_project;
    const QString m_domain;
    ZQEMailFind::TZQEMailFindSiteRecord m_result;
};

} // namespace Allycore
