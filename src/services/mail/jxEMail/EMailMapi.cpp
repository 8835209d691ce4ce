/*
 * Hands a filled-in mail to the user's mail program through xdg-email, after xdg-mime can be asked
 * which program is set for mail links. SendByMapi turns the named values into command line
 * options, copies the attachments to a temporary folder and starts the tool on a detached thread.
 * It waits up to five seconds for an early failure, which becomes an exception; a tool still
 * running by then counts as a success. The copies stay behind for the mail program, so a later
 * send clears away folders older than a week.
 */
#include "jxEMail/EMailMapi.h"
#include "platform/objects/Text.h"
#include "platform/system/Links.h"
#include "platform/system/Responds.h"
#include "platform/threads/Sync.h"
#include <QDateTime>
#include <QDir>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <thread>

namespace jxEMail {
namespace {

using namespace std::chrono_literals;

// The order matters: SendByMapi casts the tool's exit code to this type, so 0 becomes Done, 2
// FileMissing and 3 NoProgram.
enum XdgResult { Done, WrongCall, FileMissing, NoProgram, Failed }; // of xdg-email

[[noreturn]] void fail(XdgResult result)
{
    QString reason = tr("One or more unspecified errors occurred. No message was sent.");
    if (result == FileMissing)
        reason = tr("The specified attachment was not found. No message was sent.");
    else if (result == NoProgram)
        reason = tr("Unknown error occurred. Probably, your e-mail client has no mail Accounts. No message was sent.");
    const QString text = tr("The email was not transferred. Your e-mail client has returned the following error "
                            "message:\n%1\nPlease ensure your email client supports sending email messages via MAPI and the "
                            "specific settings are configured properly. Alternatively, you can use Sorvane to send emails.");
    throw EEMailMapiException(text.arg(reason));
}

void removeOldCopies()
{
    const QDir temporary(QDir::tempPath());
    // The prefix is the one SendByMapi gives its folders. Links are passed over, so that nothing
    // outside the temporary folder is emptied through one.
    for (const QFileInfo &folder : temporary.entryInfoList({QStringLiteral("eml_*")}, QDir::Dirs))
        if (folder.isWritable() && !folder.isSymLink() && folder.lastModified() < QDateTime::currentDateTime().addDays(-7))
            QDir(folder.filePath()).removeRecursively();
}

QStringList copyTo(const QTemporaryDir &folder, const AttachmentList &attachments)
{
    QStringList copies;
    for (const Attachment &attachment : attachments) {
        platform::requireAnswer(QFileInfo(attachment.fileName).path());
        // Each file gets a numbered folder, _tmp0, _tmp1 and so on, so the recipient still sees
        // the plain file name.
        const QString place = folder.filePath(QStringLiteral("_tmp%1").arg(copies.size())); // two may have one name
        // Thunderbird takes a comma or an apostrophe for the end of the name.
        copies << place + u'/' + QFileInfo(attachment.fileName).fileName().replace(u',', u'_').replace(u'\'', u'_');
        if (!QDir().mkpath(place) || !QFile::copy(attachment.fileName, copies.last()))
            fail(FileMissing);
    }
    return copies;
}

} // namespace

MailProgram CheckMapiClient()
{
    QProcess ask;
    ask.start(QStringLiteral("xdg-mime"), {"query", "default", "x-scheme-handler/mailto"});
    // A tool that can't be started or doesn't finish in time counts as no choice.
    const QString program = ask.waitForFinished() ? QString::fromUtf8(ask.readAllStandardOutput()).trimmed() : QString();
    if (program.isEmpty())
        return MailProgram::NoneChosen;
    // The answer is the name of a desktop file; one that no applications folder holds belongs to a
    // program that is gone.
    const bool found = !QStandardPaths::locate(QStandardPaths::ApplicationsLocation, program).isEmpty();
    return found ? MailProgram::Ready : MailProgram::Missing;
}

void SendByMapi(const core::InamedValues &params, const AttachmentList &attachments)
{
    const auto value = [&](const char *name) { return params.GetValue(QLatin1StringView(name)).toString(); };
    QStringList arguments{"--utf8"};
    // An empty value drops its option too, so no option stands without its argument.
    const auto add = [&](const char *option, const QString &text) {
        if (!text.isEmpty())
            arguments << QLatin1StringView(option) << text;
    };
    for (const MailAddress &to : ReadAddresses(value("email::to")))
        add("--to", to.address);
    for (const MailAddress &cc : ReadAddresses(value("email::cc")))
        add("--cc", cc.address);
    for (const MailAddress &bcc : ReadAddresses(value("email::bcc")))
        add("--bcc", bcc.address);
    add("--subject", value("email::subject"));
    if (!params.GetValue("email::Embedded").toBool() || attachments.size() > 1) // as the dialog shows it
        add("--body", value("email::body"));
    removeOldCopies();
    QTemporaryDir folder(QDir::tempPath() + QStringLiteral("/eml_XXXXXX"));
    for (const QString &copy : copyTo(folder, attachments))
        add("--attach", copy);

    // It may run as long as the mail program does. What goes wrong does so at once.
    struct Run
    {
        platform::Event ended{platform::Event::Manual};
        XdgResult result = Failed;
    };
    // Shared, because the thread may still write its result long after this function has returned.
    const auto run = std::make_shared<Run>();
    std::thread([run, arguments] {
        QProcess program;
        platform::letOutlive(program);
        program.start(QStringLiteral("xdg-email"), arguments);
        if (program.waitForFinished(-1))
            run->result = program.exitStatus() == QProcess::NormalExit ? XdgResult(program.exitCode()) : Failed;
        else if (program.error() == QProcess::FailedToStart)
            run->result = NoProgram;
        run->ended.set();
    }).detach();
    // The result is read only once the event is set, when the thread has finished writing it.
    if (platform::waitFor(run->ended, 5s) && run->result != Done)
        fail(run->result);
    // Reached on success only: after an exception the folder still removes itself and its copies.
    folder.setAutoRemove(attachments.isEmpty()); // the mail program may read them much later
}

} // namespace jxEMail
