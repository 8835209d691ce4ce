#pragma once
// The texts of letters, their addressees and accounts. Any thread.
#include "framework/contracts/EmailAccounts.h"
#include <QStringList>
#include <optional>

namespace Allycore {

struct TTemplateVariables
{
    QString MyProjectUrl{}, MyProjectDescription{}, MyAdditionalText{}, MyEmail{}, MyEmailName{}, PartnerDomain{}, AccountName{};
    int AccountId = -1; // -1: there is none to send by

    void UseAccount(int id); // the default one in place of an unknown one
};

struct TLetterText
{
    QString Subject{}, Body{};
    std::optional<QString> BodyHtml{}; // of one that was written as HTML

    QString Html() const;
    TLetterText Filled(const TTemplateVariables &variables) const;
    bool operator==(const TLetterText &) const = default;
};

// Replaces "<PartnerDomain>" and the other placeholders, whatever the case of their letters.
enum TTextKind { tkPlain, tkHtml };
QString CorrectMessageBody(QString text, const TTemplateVariables &variables, TTextKind kind = tkPlain);

QString UnknownPlaceholder(const TLetterText &text); // the first that would be sent as it stands: "<First name>"; empty: there is none

QString HtmlEscape(const QString &text);
QString TextToHtml(const QString &text); // a whole page
// A web archive of the two texts alone: what the page names is not packed. Gives the new file's name.
QString SaveHtmlAsMht(const QString &html, const QString &text, const QString &folder);

QString MakeEmailList(const QString &mailboxes, const QString &domain); // of names, one a line; comma text
QString WithoutExcluded(const QString &addresses); // that are never to be used; comma texts
QStringList WithAddresses(QStringList known, const QString &found);         // found: comma text
QString SortCommaText(const QString &text);                              // each entry once

Ref<jxEMailAccounts::IjxEmailAccountManager> GetEmailAccountManager(); // or none
int GetDefaultAccountId();                                             // -1: none
bool IsValidEmailAccount(int id);

} // namespace Allycore
