// Links that are checked without being read: places in pages, mail and FTP addresses.
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/Escapes.h"
#include "platform/network/Mime.h"
#include "platform/objects/Text.h"
#include "scanner/SiteScanner.h"
#include <QRegularExpression>

namespace scanner {

using namespace Crawlcommon;
using namespace Crawlopsintf;

namespace {

// Stored in RespCode; the ErrorSource stored beside it tells that this is no HTTP status.
enum { respPassed = 1, respNoAnchor = 2, respBadSyntax = 4 }; // in place of a status

// Writes the whole verdict in one change of the page, so that no reader sees a new state with an
// old phrase. Without a content type the page keeps the one it has.
void storeVerdict(IPageStorage &store, int id, TErrorSource source, int code, const QString &phrase, const char *contentType = nullptr)
{
    store.ChangePage(id, [&](TPage &page) {
        page.CheckState = csChecked;
        page.ErrorSource = source;
        page.RespCode = code;
        page.CondPhrase = phrase;
        if (contentType)
            page.ContentTypeS = QLatin1StringView(contentType);
    });
}

const QString hostPattern = QStringLiteral(R"((?:\d{1,3}(?:\.\d{1,3}){3}|(?:[\da-z](?:[\da-z-]*[\da-z])?\.)*[a-z](?:[\da-z-]*[\da-z])?))");

QRegularExpression whole(const QString &pattern)
{
    return QRegularExpression(QRegularExpression::anchoredPattern(pattern), QRegularExpression::CaseInsensitiveOption);
}

// "someone@a.test", "Some%20One%20<someone@a.test>"
bool isMailbox(QString mailbox)
{
    static const QString atom = QStringLiteral(R"((?:%[\da-f]{2}|[-\w!$&'*+~])+)");
    static const QRegularExpression address = whole(atom + QStringLiteral("(?:\\.") + atom + QStringLiteral(")*@") + hostPattern);
    static const QRegularExpression phrase = whole(QStringLiteral(R"("?(?:%[\da-f]{2}|[-\w!$&'*+~.])*"?)"));
    // Only the escapes that divide the parts are undone. "%20" stays, as the search for the blank
    // below and both patterns expect it.
    mailbox.replace(QStringLiteral("%40"), QStringLiteral("@"));
    mailbox.replace(QStringLiteral("%3c"), QStringLiteral("<"), Qt::CaseInsensitive);
    mailbox.replace(QStringLiteral("%3e"), QStringLiteral(">"), Qt::CaseInsensitive);
    const qsizetype open = mailbox.indexOf(u'<'), blank = mailbox.lastIndexOf(QStringLiteral("%20"));
    const qsizetype start = open >= 0 ? open + 1 : blank >= 0 ? blank + 3 : 0;
    const bool closed = mailbox.endsWith(u'>');
    // Both brackets or none. chopped(closed) takes one character off if there is a ">", and none
    // otherwise.
    return closed == (open >= 0) && phrase.match(mailbox.first(open >= 0 ? open : start)).hasMatch()
        && address.match(platform::asciiMailAddress(mailbox.sliced(start).chopped(closed))).hasMatch();
}

bool isMailAddress(const QString &url)
{
    // A header needs its "=": "subject=Hi" passes, "subject" alone fails.
    static const QRegularExpression headers = whole(QStringLiteral(R"([-\w!#$%'"()*+,./:;<>[\]\\^`{}|~@]*=[-\w!#$%'"()*+,./:;<>[\]\\^`{}|~@?=]*)"));
    const qsizetype mark = url.indexOf(u'?');
    QString recipients = url.mid(7, mark < 0 ? -1 : mark - 7);
    recipients.replace(QStringLiteral("%2c"), QStringLiteral(","), Qt::CaseInsensitive);
    for (const QString &recipient : recipients.isEmpty() ? QStringList() : recipients.split(u',')) {
        if (!isMailbox(recipient))
            return false;
    }
    for (const QString &header : mark < 0 ? QStringList() : url.sliced(mark + 1).split(u'&')) {
        if (!headers.match(header).hasMatch())
            return false;
    }
    return !recipients.isEmpty() || mark >= 0;
}

bool isFtpAddress(const QString &url)
{
    // The set is left open here, since a path may hold more characters than a name or password;
    // each use below adds its own and closes it.
    static const QString character = QStringLiteral(R"((?:%[\da-f]{2}|[-\w$.+!*'(),~)");
    static const QRegularExpression address = whole(QStringLiteral("ftp://(?:") + character + QStringLiteral("&=])+(?::") + character
        + QStringLiteral("&=])*)?@)?") + hostPattern + QStringLiteral("(?::\\d+)?(?:/") + character + QStringLiteral(":@&=/])*(?:;type=[aid])?)?"));
    return address.match(url).hasMatch();
}

} // namespace

// The links to one page's places are checked in a row.
std::shared_ptr<const QSet<QString>> TSiteScanner::anchorsIn(const QString &commaText)
{
    // Guards the one cached set. Callers get shared ownership, so their set stays whole when
    // another thread puts the next page's in its place.
    const std::lock_guard lock(m_anchorsGuard);
    // Compared by the text of the anchors and not by page, so a page that was read again with
    // other anchors gets a new set.
    if (!m_anchors || m_anchorsText != commaText) {
        const QStringList names = SplitCommaText(commaText);
        m_anchors = std::make_shared<const QSet<QString>>(names.begin(), names.end());
        m_anchorsText = commaText;
    }
    return m_anchors;
}

// Loads nothing: the verdict comes from the anchors stored with the page that the link leads into,
// so that page has to be read first.
void checkAnchor(TSiteScanner &scanner, IPageStorage &store, const TPage &page)
{
    scanner.Fire(&TBaseAnalyseContextHandler::OnStartAnalysingAnchContent, scanner, page.ID);
    const QString anchor = GetAnchor(page.URL);
    const auto target = store.Page(store.InvokeUrlToScan(CutAnchor(page.URL)));
    const auto anchors = scanner.anchorsIn(target ? target->Anchors : QString());
    // The verdict if none of the tests below applies, also when the store has no such page.
    TExcode excode = NeedsNoPlace(anchor) ? exNotLoaded : exNoSuchAnchor;
    // The order counts: an empty anchor is wrong whatever became of the page, and a page without
    // an answer proves nothing about its places. The name is looked up as written and then
    // decoded, so "#%C3%A9t%C3%A9" finds "été".
    if (anchor.isEmpty())
        excode = exAnchorMissing;
    else if (target && target->ErrorSource != esAnswer)
        excode = exNotLoaded;
    else if (anchors->contains(anchor) || anchors->contains(QString::fromUtf8(QByteArray::fromPercentEncoding(anchor.toUtf8()))))
        excode = exPassed;
    const QString phrase = excode == exPassed ? QStringLiteral(" OK") : excode == exNotLoaded ? tr("Not checked")
                         : excode == exAnchorMissing ? tr("Anchor is missing") : tr("Anchor does not exist");
    // A place that couldn't be checked is stored as passed, so that only the phrase tells of it
    // and it isn't counted as a broken link.
    storeVerdict(store, page.ID, esAnchor, excode == exPassed || excode == exNotLoaded ? respPassed : respNoAnchor, phrase);
    scanner.Fire(&TBaseAnalyseContextHandler::OnFinishAnalysingAnchContent, scanner, page.ID, excode);
}

// The caller has judged the address; this stores the verdict. The content type is set here because
// no server is asked for one.
static TExcode checkSyntax(IPageStorage &store, const TPage &page, bool passed, TErrorSource source, const char *contentType)
{
    const QString phrase = passed ? tr(" OK - Checked syntax only") : tr("Incorrect syntax in URL");
    storeVerdict(store, page.ID, source, passed ? respPassed : respBadSyntax, phrase, contentType);
    return passed ? exPassed : exBadSyntax;
}

void checkMailto(TSiteScanner &scanner, IPageStorage &store, const TPage &page)
{
    // compare() gives 0 for equal texts, so this is skipped for a bare "mailto:".
    if (page.URL.compare(u"mailto:", Qt::CaseInsensitive))
        scanner.Fire(&TBaseAnalyseContextHandler::OnStartAnalysingMailContent, scanner, page.ID);
    // Needless escapes are undone first, so that the patterns see the plain characters.
    const TExcode excode = checkSyntax(store, page, isMailAddress(platform::withPlainEscapes(page.URL)), esMailto, "mailto:");
    scanner.Fire(&TBaseAnalyseContextHandler::OnFinishAnalysingMailContent, scanner, page.ID, excode);
}

void checkFtp(TSiteScanner &scanner, IPageStorage &store, const TPage &page)
{
    scanner.Fire(&TBaseAnalyseContextHandler::OnStartAnalysingFtpSyntax, scanner, page.ID);
    const TExcode excode = checkSyntax(store, page, isFtpAddress(page.URL), esFtp, "ftp:");
    scanner.Fire(&TBaseAnalyseContextHandler::OnFinishAnalysingFtpSyntax, scanner, page.ID, excode);
}

} // namespace scanner
