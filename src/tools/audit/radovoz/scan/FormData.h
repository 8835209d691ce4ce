#pragma once
// Forms that the user has filled in for the crawler.
#include "radovoz/scan/PageFlags.h"
#include <mutex>

namespace radovoz {

class TRadovozStorage;

struct TFormSubmission
{
    QString URL{};
    QByteArray Post{};          // null: the values are in the address
    QString Headers{};          // lines of "Name: value"
    QStringList SecretFields{}; // names of its password fields
};

struct TFormData
{
    int ID = 0; // as long as the site is open
    QString ParentURL{};
    QByteArray ParentBody{};
    // The addresses as they are shown, and as the crawl knows the form's result: passwords are asterisks.
    QString AbsURL{};
    QByteArray Post{};
    QString Headers{};
    bool Keep = true; // beyond the closing of the site
    // For the loader alone.
    QString SentURL{};
    QByteArray SentPost{};

    bool HasSecrets() const { return SentURL != AbsURL || SentPost != Post; }
    bool IsOf(const TPage &page) const { return page.URL == ParentURL && page.Body == ParentBody; }
    bool IsWantedBy(const QByteArray &html) const; // it asks for a password that the form sends, and not for a new one, say
};

// Those of one project. Any thread.
class TForms
{
public:
    QList<TFormData> All() const;
    QList<TFormData> Of(const TPage &page) const;
    std::optional<TFormData> FindByTarget(const QString &url, const QByteArray &post) const;

    void Assign(const QList<TFormData> &forms);
    // None: the page has it already. One that differs only in its passwords and tokens replaces the other.
    std::optional<TFormData> Add(const TPage &page, const TFormSubmission &submission, bool keep);
    void TakeTokens(const TPage &page, const QByteArray &html); // as it has just come
    void SetKept(int id, bool keep);
    std::optional<TFormData> Take(int id);

private:
    mutable std::mutex m_guard;
    QList<TFormData> m_forms;
    int m_lastId = 0;
};

// Gives the page a link to the form's result, unless it has one. A result that is new to the crawl joins `pagesToScan`.
// Returns the result's page.
int AddFormLink(IScanner &scanner, const TRadovozStorage &storage, int page, const TFormData &form, QList<int> &pagesToScan);

} // namespace radovoz
