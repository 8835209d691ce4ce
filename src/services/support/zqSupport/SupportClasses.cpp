/*
 * Turns a support request into a mail message and delivers it. TReportInfoRec is filled first,
 * from the request, the registry, the default mail account and the log files. SendReport then
 * packs the attachments into a temporary folder, gathers the mail values and lets GoesByMail
 * choose the way: SMTP, or the online service, for which upload compresses the composed message
 * and sends it in numbered chunks. Failures travel as exceptions.
 */
#include "zqSupport/SupportClasses.h"
#include "Sessionxml/Commands.h"
#include "core/Coreinst.h"
#include "jxEMail/MailSender.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqBase/Ulogout.h"
#include "zqSupport/Zip.h"
#include "zqUtils/Gzip.h"
#include "zqcommon/SorvanedeskVersions.h"
#include <QCoreApplication>
#include <QDir>
#include <QTemporaryDir>

namespace zqSupport {

using namespace sendmgr;

namespace {

bool isLog(const QString &file)
{
    // QFileInfo compares the places, not the spelling, so a log attached under another form of its
    // path is still recognised.
    return std::ranges::any_of(SorvaneLogs(), [&](const TSorvaneLog &log) { return QFileInfo(log.File) == QFileInfo(file); });
}

QString techInfo(const TReportInfoRec &report)
{
    // The empty strings at the front become line breaks, which part this block from the message
    // text that SendReport puts right before it.
    QStringList lines{"", "", "------------------------- BEGIN TECHNICAL INFO -------------------------", ""};
    if (const auto log = core::LogManager(); log && report.Kind == ProblemsReport && report.Options & AddMeXData && !log->Text().isEmpty())
        lines += log->Text();
    lines += zqcommon::GetSorvanedeskVersionsInfo(report.Kind == FeatureRequest ? 48 : report.Kind == SupportRequest ? 243 : 255);
    lines += {"-------------------------- END TECHNICAL INFO --------------------------", "",
              "Report created on: " + QDateTime::currentDateTimeUtc().toString("yyyy/MM/dd hh:mm:ss") + " (GMT)"};
    return lines.join("\r\n");
}

// The archives go into the folder.
jxEMail::AttachmentList packed(const TReportInfoRec &report, const QTemporaryDir &folder, const TProgress &progress)
{
    jxEMail::AttachmentList attachments;
    QStringList loose;
    for (int count = 0; const QString &file : report.Attachments) {
        progress(tr("Attaching files... %1% complete").arg(++count * 100 / report.Attachments.size()));
        const QFileInfo info(file);
        if (!info.isFile() || !info.isReadable())
            throw Exception(tr("Cannot read %1. Perhaps the file is in use. Try to attach it later.").arg(file));
        // A log gets a zip of its own whatever the options say: Vaultconsole.log becomes
        // Vaultconsole.zip. With compression on, other files wait in loose for a common archive,
        // except those that are zips already. What goes unpacked is left out silently if it is
        // empty.
        if (isLog(file))
            jxEMail::AddOnce(attachments, {CreateZip(folder.filePath(info.completeBaseName() + ".zip"), {file})});
        else if (report.Options & CompressAttach && info.suffix().toLower() != u"zip")
            loose += file;
        else if (info.size())
            jxEMail::AddOnce(attachments, {file});
    }
    // Otherwise CreateZip would store a path listed twice as two entries, the second under a
    // numbered name.
    loose.removeDuplicates();
    if (!loose.isEmpty())
        attachments.append({CreateZip(folder.filePath(TextsOf(report.Kind).Subject + ".zip"), loose)});
    return attachments;
}

QString refusalText(const zqVaxoCtrls::ESessionError &error)
{
    switch (error.number()) {
    case zqVaxoCtrls::ssServiceLocked:
        return tr("Error transferring report: Datacenter is under maintenance. Please try again later.");
    case zqVaxoCtrls::ssLocked:
        return tr("Error transferring report: External commands cannot be executed. Please try again later.");
    default:
        return tr("Error transferring report. Please try again later.") + u' ' + error.text();
    }
}

void upload(const TReportInfoRec &report, const QByteArray &message, std::stop_token stop, const TProgress &progress)
{
    constexpr int longestChunk = 102400, mostTries = 3;
    progress(tr("Compressing report... Please wait."));
    const QByteArray text = zqUtils::Gzip(message).toBase64();
    // The count is at least 1, and the size is rounded up past the even share, so the chunks cover
    // the whole text and none exceeds longestChunk. For 250,000 characters: count 3, size 83,334,
    // and a last chunk of 83,332.
    const qsizetype count = text.size() / longestChunk + 1, size = text.size() / count + 1;
    QString code;
    // tries counts the failures in a row of the current chunk, be it a refusal or a session error.
    // Only an OK moves chunk on and clears it; the third failure ends the upload.
    for (int chunk = 0, tries = 0, serviceTries = 0; chunk < count;) {
        progress(tr("Transferring report... %1% complete").arg(chunk * 100 / count));
        Sessionxml::TParams params;
        params.Add("BLOCKS", "gzbody").AddLiteral(Sessionxml::RequestBlock("gzbody", text.mid(chunk * size, size)));
        params.Add("typ_req", report.Kind).Add("sub_req", report.Subject).Add("CHUNKS", count).Add("CHUNK", chunk + 1);
        params.Add("CHUNK_CODE", code).Add("CHUNK_TRY", serviceTries);
        try {
            const Sessionxml::TAnswer answer = Sessionxml::Ask("supReport /POST", params, {.stop = stop});
            // Both values go back to the service with the next request. When Ask throws, they keep
            // what the last answer gave.
            code = answer.Value("CHUNK_CODE");
            serviceTries = answer.Number("CHUNK_TRY").value_or(0);
            if (answer.Value("CHUNK_STATUS").compare(u"OK", Qt::CaseInsensitive) == 0) {
                ++chunk;
                tries = 0;
            } else if (++tries == mostTries) {
                throw Exception(tr("Error transferring report. Please try again later.") + u' ' + tr("The service has refused a part of it."));
            }
        } catch (const zqVaxoCtrls::ESessionError &error) {
            using namespace zqVaxoCtrls;
            if (QList<int>{ssCanceled, ssRefused, ssAborted}.contains(error.number()))
                throw Abort();
            // Only this type of error is worth another try, and not when it reports a lock. Others
            // end the upload at once.
            const bool mayPass = dynamic_cast<const Sessionxml::ESessionportCommandAbort *>(&error) && error.number() != ssLocked && error.number() != ssServiceLocked;
            if (!mayPass || ++tries == mostTries)
                throw Exception(refusalText(error));
        }
    }
}

} // namespace

QList<TSorvaneLog> SorvaneLogs()
{
    const QString folder = platform::programFolder();
    return {{log_DBM, folder + "/DB/Vaultry/Vaultconsole.log", tr("Vaultry log")},
            {log_Kernel, zqBase::ExceptionLogFile(), tr("Sorvane Kernel log")},
            {log_Update, folder + "/Updates/Log/update.log", tr("Update log")}};
}

TKindTexts TextsOf(RequestKind kind)
{
    if (kind == FeatureRequest)
        return {tr("Suggest a new feature"), tr("Feature request"), tr("Suggest a New Feature"), tr("Tell us which functions you’d like to see in the future versions of Sorvane.")};
    if (kind == SupportRequest)
        return {tr("Ask a question"), tr("Support request"), tr("Ask a Question"), tr("Submit a question to the Sorvane support service.")};
    return {tr("Report a bug"), tr("Problems report"), tr("Report a Bug"), tr("Please provide the details about the program's incorrect behavior.")};
}

// Kind must stay declared before Subject in the struct: members are initialised in that order, and
// TextsOf reads Kind.
TReportInfoRec::TReportInfoRec(const TRequest &request)
    : Kind(request.kind), Options(request.options), FromName(platform::Registry::value(zqBase::RegUserKey(), "DefName").toString()),
      FromEMail(platform::Registry::value(zqBase::RegUserKey(), "Username").toString()), Subject(TextsOf(Kind).Subject), MessageText(request.text)
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    // The default account fills just the fields that the registry left empty.
    if (const auto account = accounts ? accounts->GetDefault() : nullptr) {
        FromName = FromName.isEmpty() ? account->Get().SenderName : FromName;
        FromEMail = FromEMail.isEmpty() ? account->Get().Address : FromEMail;
    }
    for (const TSorvaneLog &log : SorvaneLogs()) {
        // The size is 0 for a missing file too, so neither an absent nor an empty log is attached.
        if (request.logs & log.Bit && QFileInfo(log.File).size())
            Attachments += log.File;
    }
}

bool CanSend()
{
    return zqBase::HasOnlineService() || !zqBase::SupportAddress().isEmpty();
}

bool GoesByMail()
{
    // Mail needs a support address, and is taken when there is no online service or the registry
    // value asks for it. False can also mean that there is no way at all, so ask CanSend first.
    return !zqBase::SupportAddress().isEmpty()
        && (!zqBase::HasOnlineService() || platform::Registry::value(zqBase::RegCoreKey(), "SendLogViaSMTP", false).toBool());
}

void SendReport(const TReportInfoRec &report, std::stop_token stop, const TProgress &progress)
{
    progress(tr("Formatting report... Please wait."));
    // Its destructor deletes the archives, so it has to live until the message is sent or
    // composed.
    const QTemporaryDir folder;
    const jxEMail::AttachmentList attachments = packed(report, folder, progress);
    // With this switch the message is addressed to its sender instead of support, and the service
    // branch also writes a copy into the DEBUG folder.
    const bool isDebugged = platform::hasSwitch("supportdebug");
    const auto params = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    const std::pair<const char *, QVariant> values[] = {
        {"email::to", isDebugged ? report.FromEMail : zqBase::SupportAddress()}, {"email::replyto", report.FromEMail}, {"email::replytoname", report.FromName},
        {"email::subject", report.Subject}, {"email::body", report.MessageText + techInfo(report)}, {"email::account_id", -1}, {"email::AutoAuthenticateUI", true},
        {"email::mailer", QString("Sorvane %1 (Support Center %1)").arg(QCoreApplication::applicationVersion())}};
    for (const auto &[name, value] : values)
        params->SetValue(name, value);
    // Packing does not look at the token, so a stop during it takes effect here, before anything
    // is sent.
    if (stop.stop_requested())
        throw Abort();
    if (GoesByMail()) {
        progress(tr("Transferring report... Please wait."));
        return jxEMail::SendBySmtp(*params, attachments, stop);
    }
    jxEMailAccounts::EmailAccount sender;
    sender.SenderName = report.FromName;
    sender.Address = report.FromEMail;
    const QByteArray message = jxEMail::ComposeMail(*params, attachments, sender);
    if (isDebugged && QDir().mkpath(platform::programFolder() + "/DEBUG"))
        platform::writeFile(platform::programFolder() + QDateTime::currentDateTime().toString("'/DEBUG/Report_'dd.MM.yy_hh.mm.zzz'.txt'"), message);
    // Holds back the upload alone; the mail branch has returned by now.
    if (!platform::hasSwitch("notsend"))
        upload(report, message, stop, progress);
}

} // namespace zqSupport
