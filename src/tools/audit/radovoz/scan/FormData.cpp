/*
 * Keeps the forms that the user has filled in, each in two versions: one as it is sent, and one
 * with asterisks for passwords, by which the crawl and the user know it. formOf makes both from a
 * submission, and TForms stores them under one mutex, replaces outdated ones and puts fresh page
 * tokens into what is sent. AddFormLink then enters a form's result into the crawl by the masked
 * version alone. A difference between the two versions is what marks a form as having secrets.
 */
#include "radovoz/scan/FormData.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "radovoz/RadovozStorage.h"
#include "zqUTF/EncodingUtils.h"
#include <QUrl>

namespace radovoz {

namespace {

const QByteArray Asterisks = "********";

// Works on "name=value" pairs as in a query. Names are decoded before the comparison, but written
// back as they came: with "pass word" secret, "user=a&pass+word=b" becomes
// "user=a&pass+word=********".
QByteArray maskedPairs(const QByteArray &text, const QStringList &secrets)
{
    QByteArrayList pairs = text.split('&');
    for (QByteArray &pair : pairs) {
        const QByteArray name = pair.left(pair.indexOf('='));
        if (secrets.contains(QUrl::fromPercentEncoding(QByteArray(name).replace('+', ' '))))
            pair = name + '=' + Asterisks;
    }
    return pairs.join('&');
}

// Does the same for a multipart body, whose first line is its delimiter. A value runs from the
// blank line after its name to the next delimiter, or to the end of the body if there is none.
QByteArray maskedParts(QByteArray body, const QStringList &secrets)
{
    const QByteArray boundary = "\r\n" + body.left(body.indexOf("\r\n"));
    for (const QString &name : secrets) {
        const QByteArray head = "; name=\"" + name.toUtf8() + "\"\r\n\r\n";
        // The next search starts at the asterisks just written, so several fields of one name are
        // all masked and the loop moves on.
        for (qsizetype start = 0; (start = body.indexOf(head, start)) >= 0;) {
            start += head.size();
            const qsizetype end = body.indexOf(boundary, start);
            body.replace(start, (end < 0 ? body.size() : end) - start, Asterisks);
        }
    }
    return body;
}

TFormData formOf(const TPage &page, const TFormSubmission &submission)
{
    TFormData form{.ParentURL = page.URL, .ParentBody = page.Body, .Headers = submission.Headers,
                   .SentURL = Crawlcommon::CutAnchor(platform::canonicalUrl(submission.URL)), .SentPost = submission.Post};
    const QStringList &secrets = submission.SecretFields;
    // One past the question mark, and 0 if there is none, in which case the address has nothing to
    // mask.
    const qsizetype query = form.SentURL.indexOf(u'?') + 1;
    form.AbsURL = query ? form.SentURL.first(query) + QString::fromUtf8(maskedPairs(form.SentURL.sliced(query).toUtf8(), secrets)) : form.SentURL;
    // An empty body is passed on untouched, so a null one, which means that the values are in the
    // address, stays null.
    if (form.SentPost.isEmpty())
        form.Post = form.SentPost;
    else
        form.Post = form.SentPost.startsWith("--") ? maskedParts(form.SentPost, secrets) : maskedPairs(form.SentPost, secrets);
    return form;
}

// What isn't sent as it stood in the form is a password, or a token that has changed since. An old form may show what is now kept secret.
bool differsOnlyInSecrets(const TFormData &form, const TFormData &old)
{
    const QByteArrayList fresh = form.Post.split('&'), shown = old.Post.split('&'), sent = old.SentPost.split('&');
    if (form.AbsURL != old.AbsURL || fresh.size() != shown.size())
        return false;
    for (qsizetype i = 0; i < shown.size(); ++i) {
        // TakeTokens changes SentPost but not Post, so an old pair that is shown as "t=aaaaaaaa"
        // and sent as "t=bbbbbbbb" is known to be a token. A new "t=cccccccc" may then replace it,
        // as the name before "=" agrees. The second test covers a password that the old form still
        // shows in clear.
        const bool isSecret = sent.value(i) != shown[i] || fresh[i].endsWith('=' + Asterisks);
        if (fresh[i] != shown[i] && (!isSecret || !fresh[i].startsWith(shown[i].left(shown[i].indexOf('=') + 1))))
            return false;
    }
    return true;
}

} // namespace

// Masks the sent data anew, with the password fields of this HTML as the secret names. If that
// changes anything, the form has a value for one of them; a page with only differently named
// password fields leaves the data alone.
bool TFormData::IsWantedBy(const QByteArray &html) const
{
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(QString::fromUtf8(html));
    QStringList passwords;
    for (const auto *input : parser.Root.GetTags(u"input")) {
        if (input->GetParam(u"type").compare(u"password", Qt::CaseInsensitive) == 0)
            passwords += zqUTF::DecodeAmpersand(input->GetParam(u"name").toString());
    }
    return formOf({}, {.URL = SentURL, .Post = SentPost, .SecretFields = passwords}).HasSecrets();
}

QList<TFormData> TForms::All() const
{
    const std::lock_guard lock(m_guard);
    return m_forms;
}

// All() takes the lock and gives it back. The mutex isn't recursive, so this method must not hold
// it as well.
QList<TFormData> TForms::Of(const TPage &page) const
{
    QList<TFormData> forms = All();
    forms.removeIf([&](const TFormData &form) { return !form.IsOf(page); });
    return forms;
}

std::optional<TFormData> TForms::FindByTarget(const QString &url, const QByteArray &post) const
{
    const std::lock_guard lock(m_guard);
    // Forms that differ only in their passwords look alike here. The search runs from the back, so
    // the one added last wins.
    const auto found = std::find_if(m_forms.rbegin(), m_forms.rend(), [&](const TFormData &form) { return form.AbsURL == url && form.Post == post; });
    return found == m_forms.rend() ? std::nullopt : std::optional(*found);
}

void TForms::Assign(const QList<TFormData> &forms)
{
    const std::lock_guard lock(m_guard);
    m_forms = forms;
    // The counter runs on rather than starting again, so an ID from before can't come to mean
    // another form.
    for (TFormData &form : m_forms)
        form.ID = ++m_lastId;
}

std::optional<TFormData> TForms::Add(const TPage &page, const TFormSubmission &submission, bool keep)
{
    TFormData form = formOf(page, submission);
    const std::lock_guard lock(m_guard);
    const auto isSame = [&](const TFormData &other) {
        // Post is compared too: if a field has become secret since, the sent data is equal but the
        // shown data isn't, and the form has to replace the old one.
        return other.IsOf(page) && other.SentURL == form.SentURL && other.SentPost == form.SentPost && other.Post == form.Post;
    };
    if (std::any_of(m_forms.begin(), m_forms.end(), isSame))
        return {};
    // Has to come after the test for duplicates, since an identical form would pass this one as
    // well and be replaced under a new ID.
    m_forms.removeIf([&](const TFormData &other) { return other.IsOf(page) && differsOnlyInSecrets(form, other); });
    form.ID = ++m_lastId;
    form.Keep = keep;
    m_forms += form;
    return form;
}

// Many sites take a log-in only with the token that they have just put into its page, in a hidden field; with some, each form of a page has its
// own. Its length stays the same, but for very long ones.
void TForms::TakeTokens(const TPage &page, const QByteArray &html)
{
    const std::lock_guard lock(m_guard);
    const auto isLogIn = [&](const TFormData &form) { return form.HasSecrets() && form.IsOf(page) && !form.SentPost.startsWith("--"); };
    // Spares the parsing of a page for which no log-in is kept. Multipart bodies are left out, as
    // the code below splits at "&".
    if (std::ranges::none_of(m_forms, isLogIn))
        return;
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(QString::fromUtf8(html));
    QHash<QByteArray, QByteArray> tokens;
    const auto take = [&](const JXHtmlLib::TjxWideTagNode &part) {
        constexpr int shortest = 8;
        for (const auto *input : part.GetTags(u"input")) {
            const QByteArray value = zqUTF::DecodeAmpersand(input->GetParam(u"value").toString()).toUtf8();
            if (input->GetParam(u"type").compare(u"hidden", Qt::CaseInsensitive) == 0 && value.size() >= shortest)
                tokens[input->GetParam(u"name").toUtf8()] = value;
        }
    };
    const auto decoded = [](QByteArray text) { return QByteArray::fromPercentEncoding(text.replace('+', ' ')); };
    for (TFormData &form : m_forms) {
        if (!isLogIn(form))
            continue;
        // First the hidden fields of the whole page, then those of the forms that lead to the sent
        // address. The later ones overwrite the earlier, so a form's own token wins over one of
        // the same name elsewhere.
        take(parser.Root);
        for (const auto *each : parser.Root.GetTags(u"form")) {
            if (platform::resolveUrl(page.URL, zqUTF::DecodeAmpersand(each->GetParam(u"action").toString())) == form.SentURL)
                take(*each);
        }
        QByteArrayList pairs = form.SentPost.split('&');
        for (QByteArray &pair : pairs) {
            constexpr int longSize = 32;
            const qsizetype start = pair.indexOf('=') + 1, size = decoded(pair.mid(start)).size();
            const QByteArray token = tokens.value(decoded(pair.left(start - 1)));
            // Lengths are compared decoded. A value of 20 bytes is replaced by one of 20 but not
            // of 24, while 40 and 44 are both above 32 and pass. A pair without "=" has start 0
            // and stays as it is.
            if (start && !token.isEmpty() && (token.size() == size || std::min(token.size(), size) > longSize))
                pair = pair.left(start) + token.toPercentEncoding();
        }
        // Only the sent version changes. Post keeps the old token, so the result stays the same
        // target for the crawl.
        form.SentPost = pairs.join('&');
    }
}

void TForms::SetKept(int id, bool keep)
{
    const std::lock_guard lock(m_guard);
    for (TFormData &form : m_forms) {
        if (form.ID == id)
            form.Keep = keep;
    }
}

std::optional<TFormData> TForms::Take(int id)
{
    const std::lock_guard lock(m_guard);
    for (qsizetype i = 0; i < m_forms.size(); ++i) {
        if (m_forms[i].ID == id)
            return m_forms.takeAt(i);
    }
    return {};
}

int AddFormLink(IScanner &scanner, const TRadovozStorage &storage, int page, const TFormData &form, QList<int> &pagesToScan)
{
    // Held to the end, so that looking for the link and adding it are one step. The masked address
    // and body go into the crawl, not the password.
    const auto lock = storage.Store().Lock();
    const int target = storage.Store().InvokeUrlToScan(form.AbsURL, form.Post);
    const QList<TLinkInfo> links = storage.GetInLinks(target);
    if (std::none_of(links.begin(), links.end(), [&](const TLinkInfo &link) { return link.Parent == page && !qstrcmp(link.Source, FormSource); })) {
        scanner.AddLink({.Parent = page, .URL = form.AbsURL, .OrgURL = form.AbsURL, .Body = form.Post, .Source = FormSource},
                        scanner.IsSiteURL(form.AbsURL), false, &pagesToScan);
    }
    return target;
}

} // namespace radovoz
