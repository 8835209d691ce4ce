/*
 * Checks, backs up and restores a Firebird database in a separate worker program, and updates and
 * signs it in this process. runWorker sends one command at a time and keeps a worker that
 * succeeded in the context for the next command; one that failed is killed with its QProcess.
 * UpdateByScript runs the given scripts that are newer than the database, in the order of their
 * revisions. JavaScript inside them works through TdbmJavaFuncs, which extracts files by the
 * owner's own methods.
 */
#include "Vaultcommon/Signatures.h"
#include "Vaultengine/Databases.h"
#include "platform/objects/Text.h"
#include "platform/script/Script.h"
#include "platform/system/Application.h"
#include "zqBase/uKernelConsts.h"
#include <QProcess>
#include <csignal>
#include <sys/prctl.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace Vaultengine {
namespace {

constexpr char WorkerFoundDamage = '2';

// What the JavaScript of an update script sees as `db`.
class TdbmJavaFuncs
{
public:
    TdbmJavaFuncs(TdbmDatabaseFile &owner, const QString &folder) : m_owner(owner), m_folder(folder) {}

    // Each function of the prelude stores its arguments in fields of `db` and then reads a
    // property, and that reading does the work. The program runs in the same Script, so it can
    // call these functions or use `db` directly.
    void run(const QString &program)
    {
        platform::ScriptObject db;
        db.field("cArg1", cArg1).field("cArg2", cArg2).field("cArg3", cArg3).field("nArg1", nArg1).field("nArg2", nArg2).field("dArg1", dArg1);
        db.property("Error", [this] { return m_error; }).property("normalizePath", [this] { return ExpandPathMacros(cArg1); });
        const auto operation = [&](const char *name, bool (TdbmJavaFuncs::*perform)()) {
            db.property(name, [this, perform] {
                try {
                    return (this->*perform)();
                } catch (const Exception &error) {
                    // The text stays for `db.Error`, which a script can read after it has caught
                    // the failure. A later success doesn't clear it.
                    m_error = error.text();
                    throw;
                }
            });
        };
        operation("ExtractDB", &TdbmJavaFuncs::extractDB);
        operation("ExtractFile", &TdbmJavaFuncs::extractFile);
        operation("AddParam", &TdbmJavaFuncs::addParam);
        operation("Call", &TdbmJavaFuncs::call);
        platform::Script script;
        script.set("db", db);
        script.evaluate(uR"(
            function ExtractDB(AToFile, AFromTemplate) { db.cArg1 = AToFile; db.nArg1 = AFromTemplate; return db.ExtractDB; }
            function ExtractFile(AToFile, AFromTemplate) { db.cArg1 = AToFile; db.nArg1 = AFromTemplate; return db.ExtractFile; }
            function Call(ADll, AProc) { db.cArg1 = ADll; db.cArg2 = AProc; return db.Call; }
            function AddParam(AName, AValue) { db.cArg1 = AName; db.cArg2 = AValue; return db.AddParam; }
            function normalizePath(APath) { db.cArg1 = APath; return db.normalizePath; })"_s);
        script.evaluate(program);
    }

private:
    bool extract(const std::function<void(IzqArchiveObject &, const QString &target, TdbmDatabaseFile::Source source)> &make)
    {
        const QString target = jxFactory::PathInFolder(m_folder, cArg1);
        const auto source = nArg1 ? m_owner.FromTemplates : m_owner.FromBackup;
        const auto object = m_owner.FindArchiveObject(source, target);
        // An object that the archive lacks is no error: the script gets false.
        if (object)
            make(*object, target, source);
        return bool(object);
    }

    bool extractFile()
    {
        return extract([&](IzqArchiveObject &object, const QString &target, auto) {
            m_owner.ReplaceFile(target, [&](const QString &fresh) { m_owner.Extract(object, fresh); });
        });
    }

    bool extractDB()
    {
        return extract([&](IzqArchiveObject &object, const QString &target, auto source) { m_owner.RestoreObject(target, object, source); });
    }

    bool addParam()
    {
        if (!m_parameters)
            m_parameters = CreateOptions();
        m_parameters->SetValue(cArg1, cArg2);
        return true;
    }

    // A library of ours by its name, or any by its path.
    bool call()
    {
        // Taken out before anything can fail, so the next Call doesn't inherit them. Without an
        // AddParam before it, the procedure gets a null Ref.
        const auto parameters = std::exchange(m_parameters, {});
        const QString library = cArg1.contains(u'/') || cArg1.contains(u'\\') ? ExpandPathMacros(cArg1) : cArg1;
        if (!QFile::exists(platform::libraryFile(library)))
            throw Exception(tr("Cannot load module %1\r\n%2").arg(library, qt_error_string(ENOENT)));
        void (*procedure)(const Ref<InamedValues> &);
        try {
            procedure = platform::exported<void(const Ref<InamedValues> &)>(library, cArg2.toUtf8().constData());
        } catch (const Exception &error) {
            throw Exception(tr("Can't execute the procedure %1::%2").arg(library, cArg2) + "\r\n" + error.text());
        }
        procedure(parameters);
        return true;
    }

    TdbmDatabaseFile &m_owner;
    QString m_folder, m_error;
    QString cArg1, cArg2, cArg3;
    int nArg1 = 0, nArg2 = 0;
    double dArg1 = 0;
    Ref<InamedValues> m_parameters;
};

} // namespace

QUuid SigningIdentity(TdbmContext &context)
{
    // Without the option, or with its one fixed word in any letter case, the identity of this
    // installation is used, or a null QUuid if there is none to read.
    const QString given = context.GetOptions().GetValue("qdb_sign_guid").toString();
    if (given.isEmpty() || given.compare(u"Sorvane", Qt::CaseInsensitive) == 0)
        return ReadInstallationIdentity().value_or(QUuid());
    return ParseIdentity(given);
}

class TdbmWorker : public QProcess
{
public:
    TdbmWorker()
    {
        // The kernel sends SIGKILL when the parent dies, but not if it was already dead when prctl
        // was called; the second check catches that, since the child then has another parent.
        setChildProcessModifier([parent = getpid()] { // it must not write on while the next program rolls back
            if (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0 || getppid() != parent)
                _exit(1);
        });
        start(platform::libraryFolder() + "/../bin/Vaultworker", QStringList());
    }
    ~TdbmWorker() override
    {
        // A failed worker must be gone before the next try writes the same file.
        kill();
        waitForFinished();
    }
};

void TdbmFirebirdDatabase::runWorker(const QStringList &command, const QString &made, const QString &failure)
{
    int crashes = 0;
    m_owner.RunWithRetry([&] {
        if (!made.isEmpty())
            QFile::remove(made);
        // Out of the context until it has succeeded: when this throws, the last reference goes and
        // the worker is killed, so the next try starts a new one.
        auto worker = std::exchange(m_owner.context().worker, {});
        if (!worker)
            worker = std::make_shared<TdbmWorker>();
        // Each word ends with a zero byte, and an empty word ends the command: a check sends
        // "check", zero, the path, zero, zero.
        for (const QString &word : command)
            worker->write(QFile::encodeName(word) + '\0');
        worker->write("", 1);
        QByteArray answer;
        // Waits in steps of 100 ms so that Pulse keeps being called. The loop ends with the
        // closing zero byte of the answer or with the worker.
        while (!answer.endsWith('\0') && worker->state() != QProcess::NotRunning) {
            worker->waitForReadyRead(100);
            answer += worker->readAll();
            m_owner.events().Pulse();
        }
        const bool ended = answer.endsWith('\0');
        if (ended && answer.startsWith('0')) {
            m_owner.context().worker = worker;
            return;
        }
        // Cuts off the status digit in front and the zero byte behind. Without a whole answer
        // there is only what QProcess can tell.
        const QString text = failure + tr("\r\nError message:\r\n%1").arg(ended ? QString::fromUtf8(answer.sliced(1).chopped(1)) : worker->errorString());
        // Some damage makes it crash, and then each time.
        const bool crashed = !ended && worker->exitStatus() == QProcess::CrashExit && worker->exitCode() == SIGSEGV;
        // The first three crashes by SIGSEGV are thrown as ordinary failures; the fourth, like
        // damage that the worker reports itself, becomes an EKVError. The count lies outside the
        // lambda to outlast the tries.
        if (answer.startsWith(WorkerFoundDamage) || (crashed && ++crashes > 3))
            throw EKVError(text);
        throw Exception(text);
    });
}

void TdbmFirebirdDatabase::Validate(const QString &file)
{
    runWorker({u"check"_s, file}, {}, tr("Error validating the database \"%1\".").arg(name()));
}

void TdbmFirebirdDatabase::Backup(const QString &file, const QString &backup)
{
    runWorker({u"backup"_s, file, backup}, backup, tr("Error backing up the database \"%1\" to the file \"%2\".").arg(name(), backup));
}

void TdbmFirebirdDatabase::Restore(const QString &file, const QString &backup)
{
    // The source comes first in the command. `file` is deleted before each try, so it must not be
    // the only copy of anything.
    runWorker({u"restore"_s, backup, file}, file, tr("Error restoring the database \"%1\" from the file \"%2\".").arg(name(), backup));
}

void TdbmFirebirdDatabase::RestoreRows(const QString &file, const QString &backup)
{
    runWorker({u"restorerows"_s, backup, file}, file, tr("Error restoring the database \"%1\" from the file \"%2\".").arg(name(), backup));
}

int TdbmFirebirdDatabase::ReadRevision(const QString &file)
{
    Vaultscript::TdbmIBScriptExecutor executor(file);
    m_owner.RunWithRetry([&] { executor.GetConnection(); });
    return executor.ReadRevision();
}

void TdbmFirebirdDatabase::allowJava(Vaultscript::TdbmIBScriptExecutor &executor)
{
    // Extracted files are placed relative to the folder of the live database, even when the
    // executor works on another file. The lambda holds `this`, so the executor must not outlive
    // this object.
    executor.runJava = [this](const QString &program) { TdbmJavaFuncs(m_owner, QFileInfo(m_liveFile).path()).run(program); };
}

void TdbmFirebirdDatabase::UpdateByScript(const QString &file, ArchiveObjects scripts)
{
    Vaultscript::TdbmIBScriptExecutor executor(file);
    allowJava(executor);
    m_owner.RunWithRetry([&] { executor.GetConnection(); });
    int current = executor.ReadRevision();
    // A database that gives 0 is taken to be at the revision in the options.
    if (current == 0) {
        current = m_owner.context().GetOptions().GetValue("revision").toInt();
        m_owner.LogText(u"... %1"_s.arg(current));
    }
    const auto revision = [](const Ref<IzqArchiveObject> &script) { return RevisionOf(*script); };
    // At revision 41, scripts 40 and 41 go, and 42 and 43 stay.
    scripts.removeIf([&](const auto &script) { return revision(script) <= current; });
    if (scripts.isEmpty())
        return;
    // Scripts of equal revision keep the order in which they were given.
    std::ranges::stable_sort(scripts, {}, revision);
    m_owner.LogText(tr("  updating the database \"%1\"...").arg(QFileInfo(m_liveFile).completeBaseName()));
    for (const auto &script : scripts) { // each by itself, or the hooks of one would swallow the failures of those before it
        executor.RunUpdate(QString::fromUtf8(script->GetData()), revision(script));
        m_owner.events().Pulse();
    }
    m_owner.LogOk();
}

void TdbmFirebirdDatabase::Sign(const QString &file, QUuid identity)
{
    platform::Database database;
    m_owner.RunWithRetry([&] { database.open(file); });
    const QString support = zqBase::SupportAddress();
    // The message names the live file, not the `file` that was opened. An empty support address
    // leaves out the part about assistance.
    if (!WriteSignature(database, identity))
        throw ENotSigned(tr("Current Sorvane Database \"%1\" is not signed.\r\n\r\nMost probably, this means that the database was changed "
                            "manually. Sorvane will not run properly until you restore the database from a backup file, because of unauthorized "
                            "changes.\nPress \"Help\" to read more on what you should do now%2.")
                             .arg(m_liveFile, support.isEmpty() ? support : tr(", or contact %1 for assistance").arg(support)));
}

} // namespace Vaultengine
