/*
 * Finds Thunderbird profiles in the user's home folder and turns their preferences into sending
 * accounts. FindEmailClients looks in each known place and gives the text of prefs.js to
 * thunderbirdAccounts, which first collects all preferences into a table. It then follows the keys
 * from account to identity to SMTP server, because each of these only names the next. Nothing is
 * written, and no password is asked for.
 */
#include "Settingshub/uEmailClients.h"
#include "platform/network/Connection.h"
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>

using namespace jxEMailAccounts;

namespace Settingshub {

// Gives one entry for each usable identity, so an account with two identities can appear twice.
static QList<TEmailData> thunderbirdAccounts(const QString &text)
{
    static const QRegularExpression preference(R"(^\s*(?:user_)?pref\((.*)\);\s*$)", QRegularExpression::MultilineOption);
    QHash<QString, QString> values;
    for (const QRegularExpressionMatch &found : preference.globalMatch(text)) {
        // The two arguments of a pref call become a JSON array once brackets are put around them:
        // "mail.smtpserver.smtp1.port", 587 gives a name and a number. Numbers and booleans are
        // kept as text. If a name occurs twice, the later line wins.
        const QJsonArray pair = QJsonDocument::fromJson('[' + found.captured(1).toUtf8() + ']').array();
        values[pair.at(0).toString()] = pair.at(1).toVariant().toString();
    }
    QList<TEmailData> accounts;
    for (const QString &key : values.value("mail.accountmanager.accounts").split(u',', Qt::SkipEmptyParts)) {
        const QString type = values.value("mail.server." + values.value("mail.account." + key + ".server") + ".type");
        // Leaves out accounts that aren't for mail, such as local folders and newsgroups.
        if (!QStringList{"pop3", "imap", "http"}.contains(type, Qt::CaseInsensitive))
            continue;
        bool isDefault = key == values.value("mail.accountmanager.defaultaccount");
        for (const QString &identity : values.value("mail.account." + key + ".identities").split(u',', Qt::SkipEmptyParts)) {
            const auto own = [&](const char *name) { return values.value("mail.identity." + identity + u'.' + name).trimmed(); };
            // An identity that names no server of its own sends through the default one.
            const QString server = own("smtpServer").isEmpty() ? values.value("mail.smtp.defaultserver") : own("smtpServer");
            const auto smtp = [&](const char *name) { return values.value("mail.smtpserver." + server + u'.' + name).trimmed(); };
            EmailAccount account;
            account.Address = own("useremail");
            account.SenderName = own("fullName");
            account.Server = smtp("hostname");
            account.UserName = smtp("username");
            const int encryption = smtp("try_ssl").toInt();
            // 0 is plain, 1 and 2 are StartTls, and higher values are Ssl. A missing value reads
            // as 0.
            account.Security = encryption == 0 ? Plain : encryption <= 2 ? StartTls : Ssl;
            // A positive port that is written down wins; otherwise the usual one for the
            // encryption is taken, 465, 587 or 25.
            account.Port = smtp("port").toInt() > 0 ? smtp("port").toInt() : account.Security == Ssl ? 465 : account.Security == StartTls ? 587 : 25;
            // Method 1 is none; a password, which is the usual one, isn't always written.
            const bool logsIn = !smtp("authMethod").isEmpty() ? smtp("authMethod").toInt() > 1
                : !smtp("auth_method").isEmpty()              ? smtp("auth_method").toInt() > 0
                                                              : !account.UserName.isEmpty();
            const bool hidesPassword = QStringList{"4", "6"}.contains(smtp("authMethod")); // "encrypted password", NTLM
            account.AuthFlags = !logsIn ? 0 : hidesPassword ? ServerNeedsLogin | SecurePasswordAuthentication : ServerNeedsLogin;
            // The default mark goes to the first identity that is accepted and is then used up. If
            // the first of two lacks an address, the second gets the mark.
            if (!account.Server.isEmpty() && !account.Address.isEmpty())
                accounts += {account, std::exchange(isDefault, false)};
        }
    }
    return accounts;
}

QList<TEmailClient> FindEmailClients()
{
    const std::pair<const char *, const char *> places[] = {
        {"Mozilla Thunderbird", ".thunderbird"}, {"Mozilla Thunderbird (Snap)", "snap/thunderbird/common/.thunderbird"},
        {"Mozilla Thunderbird (Flatpak)", ".var/app/org.mozilla.Thunderbird/.thunderbird"}};
    QList<TEmailClient> clients;
    for (const auto &[name, folder] : places) {
        // The places are relative to the home folder; each kind of installation keeps its profiles
        // elsewhere.
        const QString profile = platform::mozillaProfile(QDir::home().filePath(folder));
        // An empty profile is ruled out before opening, as the path would otherwise be /prefs.js.
        // A profile without usable accounts is still listed, with an empty list.
        if (QFile preferences(profile + "/prefs.js"); !profile.isEmpty() && preferences.open(QIODevice::ReadOnly))
            clients += {name, thunderbirdAccounts(QString::fromUtf8(preferences.readAll()))};
    }
    return clients;
}

} // namespace Settingshub
