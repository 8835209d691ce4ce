/*
 * Prepares the text of letters and the addresses they go to and come from. UseAccount puts the
 * sender's data into the variables, and TLetterText::Filled passes subject, body and HTML through
 * CorrectMessageBody with them. UnknownPlaceholder runs the same filling with empty variables to
 * see what is left over. The result becomes a page through Html and an archive through
 * SaveHtmlAsMht. The address helpers take or give comma text, and the account helpers answer with
 * null, -1 or false when there is no account manager.
 */
#include "Allycore/Letters.h"
#include "ZQEMailFind/SiteScanner.h"
#include "core/Coreinst.h"
#include "platform/network/Mime.h"
#include "platform/network/Urls.h"
#include "platform/system/Files.h"
#include "zqUtils/CommaText.h"
#include <QBuffer>
#include <QRegularExpression>
#include <QUrl>
#include <QUuid>

using namespace Qt::StringLiterals;

namespace Allycore {

// Later steps count one line feed for each break; a carriage return left over would stand between
// two of them and hide an empty line.
static QString withPlainBreaks(QString text)
{
    return text.replace(u"\r\n"_s, u"\n"_s);
}

// All the account fields are set anew, so without an account the name and address of a former one
// don't stay behind. AccountId is then -1, and the manager, which may be null, isn't touched.
void TTemplateVariables::UseAccount(int id)
{
    AccountId = IsValidEmailAccount(id) ? id : GetDefaultAccountId();
    const auto account = AccountId == -1 ? nullptr : GetEmailAccountManager()->ById(AccountId);
    const jxEMailAccounts::EmailAccount values = account ? account->Get() : jxEMailAccounts::EmailAccount();
    AccountName = values.Name;
    MyEmailName = values.SenderName;
    MyEmail = values.Address;
}

// HTML that is present wins even when it is empty; only its absence makes a page of Body.
QString TLetterText::Html() const
{
    return BodyHtml ? *BodyHtml : TextToHtml(Body);
}

// A value may bring line breaks into the subject; simplified() turns them into single spaces, so
// it stays one line.
TLetterText TLetterText::Filled(const TTemplateVariables &variables) const
{
    return {CorrectMessageBody(Subject, variables).simplified(), CorrectMessageBody(Body, variables),
            BodyHtml ? std::optional(CorrectMessageBody(*BodyHtml, variables, tkHtml)) : std::nullopt};
}

// Who makes the name bold leaves the brackets outside. Such tags stay, wherever they stand in it.
static void fillHtml(QString &html, const QString &name, const QString &value)
{
    // Each letter gets a group before it for the tags there, and one more group stands before the
    // closing bracket: 8 groups for "MyEmail". The names consist of letters alone, so nothing in
    // them needs escaping.
    QString pattern = u"&lt;"_s;
    for (const QChar letter : name)
        pattern += u"((?:<[^<>]*>)*)"_s + letter;
    const QRegularExpression placeholder(pattern + u"((?:<[^<>]*>)*)&gt;"_s, QRegularExpression::CaseInsensitiveOption);
    qsizetype done = 0;
    for (auto found = placeholder.match(html); found.hasMatch(); found = placeholder.match(html, done)) {
        // Tags in front of the first letter go before the value, the others after it:
        // "&lt;<b>MyEmail</b>&gt;" becomes the value within <b> and </b>.
        const QString filled = found.captured(1) + value + found.capturedTexts().sliced(2).join(QString());
        html.replace(found.capturedStart(), found.capturedLength(), filled);
        // The search goes on behind the value. One that contains its own placeholder would
        // otherwise be filled without end.
        done = found.capturedStart() + filled.size();
    }
}

QString CorrectMessageBody(QString text, const TTemplateVariables &variables, TTextKind kind)
{
    // The order matters, as a value is searched for the placeholders that follow it:
    // "<PartnerDomain>" within MyAdditionalText is filled too. MyCustomVariable is a second name
    // for that text.
    const std::pair<QString, QString> placeholders[] = {
        {u"MyProjectUrl"_s, variables.MyProjectUrl},         {u"MyProjectDescription"_s, variables.MyProjectDescription},
        {u"MyAdditionalText"_s, variables.MyAdditionalText}, {u"MyCustomVariable"_s, variables.MyAdditionalText},
        {u"MyEmail"_s, variables.MyEmail},                   {u"MyEmailName"_s, variables.MyEmailName},
        {u"PartnerDomain"_s, variables.PartnerDomain}};
    for (const auto &[name, value] : placeholders) {
        // The value is escaped before its breaks become tags; the other way round the tags would
        // show as text.
        if (kind == tkHtml)
            fillHtml(text, name, HtmlEscape(withPlainBreaks(value)).replace(u'\n', u"<br>"_s));
        else
            text.replace(u'<' + name + u'>', value, Qt::CaseInsensitive);
    }
    return text;
}

QString UnknownPlaceholder(const TLetterText &text)
{
    // Many letters bring the HTML code of a link along, or that for forums. Other mail programs, and letters from the web, have "%name%" or "[Name]".
    static const QRegularExpression placeholder(
        uR"(<(?!([abipsu]|[bht]r|[uo]l|li|t[dh]|h\d|em|strong|small|big|center|font|span|div|table|tbody|code|pre)>)(?<name>\p{L}[\w -]{0,40})>)"
        uR"(|\[(?!(url|img|[biu]|at|dot)\])(?&name)\](?!\()|\{ ?(?&name)\}|(?<!\S)%(?&name)%)"_s,
        QRegularExpression::UseUnicodePropertiesOption | QRegularExpression::CaseInsensitiveOption);
    // Known placeholders vanish with empty variables, so a match is an unknown one. The line feed
    // can't be part of a name, which keeps a match from spanning subject and body.
    const TLetterText filled = text.Filled({});
    return placeholder.match(filled.Subject + u'\n' + filled.Body).captured();
}

QString HtmlEscape(const QString &text)
{
    // The text ends at its first null character; without one indexOf gives -1, and left(-1) is the
    // whole text.
    return text.left(text.indexOf(QChar())).toHtmlEscaped();
}

QString TextToHtml(const QString &text)
{
    // Double breaks go first, or they would be used up as single ones: "a", an empty line, "b"
    // gives "a<p>b".
    return u"<html><body>"_s + HtmlEscape(withPlainBreaks(text)).replace(u"\n\n"_s, u"<p>"_s).replace(u'\n', u"<br>"_s) + u"</body></html>"_s;
}

QString SaveHtmlAsMht(const QString &html, const QString &text, const QString &folder)
{
    // The underscore in the boundary doesn't occur in base64, so no body can contain it. The same
    // id names the file, which keeps letters in one folder apart.
    const QByteArray id = QUuid::createUuid().toByteArray(QUuid::Id128), boundary = "=_NextPart_" + id;
    QBuffer archive;
    archive.open(QIODevice::WriteOnly);
    archive.write("MIME-Version: 1.0\r\nContent-Type: multipart/alternative;\r\n\tboundary=\"" + boundary + "\"\r\n\r\n");
    const QString directed = QString(html).replace(u"<html><body>"_s, u"<html><body dir=\"auto\">"_s); // Hebrew and Arabic begin at the right
    // In multipart/alternative the last part is the preferred one, hence plain text before HTML.
    for (const auto &[type, body] : {std::pair("plain", text), std::pair("html", directed)}) {
        archive.write("--" + boundary + "\r\nContent-Type: text/" + type + "; charset=\"utf-8\"\r\nContent-Transfer-Encoding: base64\r\n\r\n");
        platform::writeBase64(archive, withPlainBreaks(body).toUtf8().replace('\n', "\r\n"));
    }
    archive.write("--" + boundary + "--\r\n");
    const QString fileName = folder + u'/' + QString::fromLatin1(id) + u".mht"_s;
    platform::writeFile(fileName, archive.data());
    return fileName;
}

QString MakeEmailList(const QString &mailboxes, const QString &domain)
{
    const QString host = platform::withoutWww(QUrl(u"http://"_s + domain).host(QUrl::EncodeUnicode)).toString();
    QStringList addresses;
    for (const QString &name : mailboxes.simplified().split(u' ', Qt::SkipEmptyParts))
        addresses += name + u'@' + host;
    return addresses.join(u',');
}

QStringList WithAddresses(QStringList known, const QString &found)
{
    // The first spelling of an address stays, and repeats within the found ones are dropped too.
    for (const QString &address : zqUtils::SplitCommaText(found)) {
        if (!known.contains(address, Qt::CaseInsensitive))
            known += address;
    }
    return known;
}

QString WithoutExcluded(const QString &addresses)
{
    QStringList allowed = zqUtils::SplitCommaText(addresses);
    allowed.removeIf([excluded = ZQEMailFind::ExcludedAddresses()](const QString &address) { return excluded.contains(address); });
    return zqUtils::CommaText(allowed);
}

QString SortCommaText(const QString &text)
{
    // The map sorts by the entry in small letters and keeps the first spelling: "b@x", "A@x",
    // "a@x" give "A@x", "b@x".
    QMap<QString, QString> entries;
    for (const QString &entry : zqUtils::SplitCommaText(text)) {
        if (!entry.isEmpty() && !entries.contains(entry.toLower()))
            entries[entry.toLower()] = entry;
    }
    return zqUtils::CommaText(entries.values());
}

Ref<jxEMailAccounts::IjxEmailAccountManager> GetEmailAccountManager()
{
    return core::manager<jxEMailAccounts::IjxEmailAccountManager>(u"jxEMailAccounts"_s);
}

int GetDefaultAccountId()
{
    const auto accounts = GetEmailAccountManager();
    const auto account = accounts ? accounts->GetDefault() : nullptr;
    return account ? account->ID() : -1;
}

bool IsValidEmailAccount(int id)
{
    const auto accounts = GetEmailAccountManager();
    return accounts && accounts->ById(id);
}

} // namespace Allycore
