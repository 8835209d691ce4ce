// Makes sure that the databases belong to this installation, and gives all of them and it a new identity. So a file that was copied in
// from another home, or from an earlier day, is found out.
#include "Vaultcommon/Config.h"
#include "Vaultcommon/Signatures.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QApplication>
#include <QCryptographicHash>
#include <QMessageBox>
#include <QPushButton>
#include <QUrl>
#include <cstdio>
#include <future>
#include <list>
#include <sys/stat.h>

using namespace Qt::StringLiterals;
using namespace Vaultcommon;

namespace Dbprobe {
namespace {

class EWrongSigned : public Exception
{
    using Exception::Exception;
};

QString advice()
{
    return tr("\n\nMost probably, this means that the database was changed manually. Sorvane will not run properly until you restore "
              "database from a backup file, because of unauthorized changes.\nPress Help to read more on what you should do now.");
}

[[noreturn]] void notSigned(const QString &file)
{
    throw ENotSigned(tr("Current Sorvane Database %1 is not signed.").arg(file) + advice());
}

struct File
{
    QString name;
    bool canBeHadAgain; // the backup tool makes a damaged one anew
};

QList<File> databaseFiles()
{
    const QString fileName = ExpandPathMacros(StandardConfigFile);
    if (!QFile::exists(fileName))
        throw Exception(tr("File \"Vaultconsole.cfg\" not found. Please reinstall Sorvane"));
    TdbmConfig config(fileName);
    QList<File> files;
    for (int i = 0; i < config.GetEntityCount(); ++i) {
        const auto entity = config.GetEntity(i);
        if (entity->GetValue("type").toString().toLower() == u"qdb" && entity->GetValue("name").toString().toLower() != u"_main")
            for (const FileMask &mask : FileMask::of(*entity))
                for (const QString &name : mask.files())
                    if (std::ranges::find(files, name, &File::name) == files.end())
                        files.append({name, IsYes(entity->GetValue("reinstallOnError"))});
    }
    return files;
}

const QString CheckedState = u"DBIDENT_Files"_s;

// It is another one after any change to the identity or to a database, and whatever a copy does to the file's date.
QString stateOfFiles()
{
    QByteArray state = IdentityBytes(ReadInstallationIdentity().value_or(QUuid()));
    for (const auto &[name, canBeHadAgain] : databaseFiles()) {
        struct stat file = {};
        stat(QFile::encodeName(name).constData(), &file);
        state += QString::asprintf("%s %lu %ld %ld.%ld\n", qUtf8Printable(name), file.st_ino, file.st_size, file.st_ctim.tv_sec, file.st_ctim.tv_nsec).toUtf8();
    }
    return QString::fromLatin1(QCryptographicHash::hash(state, QCryptographicHash::Sha1).toHex());
}

class Check
{
public:
    QString file; // the one that failed

    void run(bool stampOnly)
    {
        for (const File &known : databaseFiles())
            static_cast<File &>(m_databases.emplace_back()) = known;
        const auto identity = ReadInstallationIdentity();
        const auto closing = qScopeGuard([&] { forAll([](Entry &entry) { entry.connection.close(); }); });
        forAll([&](Entry &entry) {
            entry.connection.open(entry.name, {u"num_buffers=64"_s});
            const auto signature = ReadSignature(entry.connection);
            if (!signature)
                notSigned(entry.name);
            if (identity && !stampOnly && signature != identity && !signature->isNull())
                throw EWrongSigned(tr("Current Sorvane Database %1 contains an incorrect signature.").arg(entry.name) + advice());
        });
        // A rollback would bring files back that have the present identity.
        if (QFile::exists(ExpandPathMacros(StandardTransactionLog)))
            return;
        // After a kill in between there is no identity, and the next check only stamps.
        const QUuid fresh = QUuid::createUuid();
        WriteInstallationIdentity({});
        forAll([&](Entry &entry) {
            if (entry.connection.isOpen() && !WriteSignature(entry.connection, fresh))
                notSigned(entry.name);
        });
        WriteInstallationIdentity(fresh);
    }

private:
    struct Entry : File
    {
        platform::Database connection;
    };

    // Works on several at once: somebody waits for this, and much of it is waiting for the disk. With more they only hinder each other.
    void forAll(const std::function<void(Entry &)> &work)
    {
        // Neither the host nor the repair may wait for a damaged cache, nor for a knowledge base that its publisher has used.
        const auto check = [&work](Entry &entry) {
            try {
                work(entry);
            } catch (const Exception &) {
                if (!entry.canBeHadAgain)
                    throw;
            }
        };
        std::vector<std::future<void>> results;
        for (Entry &entry : m_databases) {
            results.push_back(std::async(std::launch::async, check, std::ref(entry)));
            // The first connection starts the engine, and puts our signal handlers back after that.
            const size_t atOnce = std::exchange(m_engineRuns, true) ? 4 : 1;
            if (results.size() >= atOnce)
                results[results.size() - atOnce].wait();
        }
        for (auto result = results.begin(); const Entry &entry : m_databases) {
            try {
                (result++)->get();
            } catch (...) {
                file = entry.name;
                throw;
            }
        }
    }

    std::list<Entry> m_databases;
    bool m_engineRuns = false;
};

void tell(const QString &caption, const QString &text, const QString &topic = {})
{
    const QString page = topic.isEmpty() ? topic : platform::programFile("Help/Vaultry.chm/" + topic);
    if (!qobject_cast<QApplication *>(QCoreApplication::instance())) {
        // There is no Help to press.
        const QString plain = page.isEmpty() ? text : text.section(u'\n', 0, -2) + u'\n' + tr("What you should do now: %1").arg(page);
        std::fprintf(stderr, "\n%s\n", qPrintable(plain));
        return;
    }
    platform::callMain([&] {
        QMessageBox box(QMessageBox::Critical, caption, text, QMessageBox::Ok);
        if (!page.isEmpty()) {
            QPushButton *help = box.addButton(QMessageBox::Help);
            help->disconnect(SIGNAL(clicked())); // the box stays
            QObject::connect(help, &QPushButton::clicked, [&] { zqFileUtils::OpenAssocBrowserNewWindow(QUrl::fromLocalFile(page).toString(QUrl::FullyEncoded)); });
        }
        box.exec();
    });
}

} // namespace
} // namespace Dbprobe

// False: the user has been told what is wrong. Failures other than of a signature are also thrown, unless the switch -logex is given.
extern "C" bool CheckDbIdent(bool stampOnly)
{
    using namespace Dbprobe;
    Check check;
    try {
        check.run(stampOnly);
        return true;
    } catch (const ENotSigned &error) {
        tell(tr("Error: database not signed"), error.text(), u"db_not_signed.htm"_s);
    } catch (const EWrongSigned &error) {
        tell(tr("Error: invalid DB signature"), error.text(), u"invalid_database_signature.htm"_s);
    } catch (const Exception &error) {
        const QString text = tr("Database: %1\r\n\r\n%2").arg(check.file, error.text());
        const auto *failure = dynamic_cast<const platform::DatabaseError *>(&error);
        if (failure && failure->isDamage())
            tell(tr("Error"), text + tr("\n\nSorvane will not run until you restore a backup.\nPress Help to read more on what you should do now."), u"db_damaged.htm"_s);
        else
            tell(tr("Error"), text);
        if (!platform::hasSwitch("logex"))
            throw Exception(tr("Database: %1\r\n%2").arg(check.file, error.text()));
    }
    return false;
}

// The check takes longer than the host's whole start. So the host makes it when it ends, and the loader only if that has failed or a file
// has been touched since.
extern "C" void CheckDbIdentAhead()
{
    using namespace Dbprobe;
    try {
        Check().run(false);
        platform::Registry::setValue(zqBase::RegCoreKey(), CheckedState, stateOfFiles());
    } catch (const Exception &) { // the next start tells
    }
}

extern "C" bool IsDbIdentChecked()
{
    using namespace Dbprobe;
    try {
        return platform::Registry::value(zqBase::RegCoreKey(), CheckedState).toString() == stateOfFiles();
    } catch (const Exception &) {
        return false;
    }
}
