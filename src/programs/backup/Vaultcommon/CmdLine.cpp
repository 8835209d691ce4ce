/*
 * Turns the arguments of the backup tool into a set of actions and a configuration, and finds out
 * whether other programs of the suite are at work. Parser first collects all arguments, then loads
 * the configuration and lays the collected options over it, because the argument that names the
 * configuration file may come last. Errors leave as exceptions that carry the usage text.
 * TryExclusiveUse stands apart from the parser: it takes the caller's mutex and then checks for
 * the suite through SuiteIsRunning.
 */
#include "Vaultcommon/CmdLine.h"
#include "Vaultcommon/Config.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>

using namespace Qt::StringLiterals;

namespace Vaultcommon {
namespace {

QString usage()
{
    return tr("USAGE: %1 <command> [<option> ...]\r\n"
              "commands:\r\n"
              "  b  - perform the backup of data files\r\n"
              "  r  - restore data files from the backup\r\n"
              "  o  - optimize Sorvane data\r\n"
              "  v  - validate data files\r\n"
              "options:\r\n"
              " -b <file> - specify the backup file name\r\n"
              " -p <password> - use the specified password\r\n"
              " -r <directory> - specify backup file directory name\r\n"
              "-delc <value> delete all but <value> last files\r\n"
              "-deld <value> delete all backup files older than <value> days\r\n"
              "-delw <value> delete all backup files older than <value> weeks\r\n"
              "-delm <value> delete all backup files older than <value> months")
        .arg(QFileInfo(QCoreApplication::applicationFilePath()).fileName());
}

[[noreturn]] void RaiseBadCommandLine()
{
    throw EBadCommandLine(tr("Bad command line!") + "\r\n" + usage());
}

// Good for one run, since parse() uses up m_rest. command() and option() only fill the members,
// and parse() evaluates them once the arguments are through.
class Parser
{
public:
    explicit Parser(const QStringList &arguments) : m_rest(arguments) {}

    CommandLine parse()
    {
        while (!m_rest.isEmpty()) {
            // Lower case is for commands and switches alone. value() takes its argument straight
            // from m_rest, so passwords and file names keep their letters.
            const QString argument = m_rest.takeFirst().toLower();
            if (argument.size() > 1 && (argument[0] == u'-' || argument[0] == u'/'))
                option(argument.sliced(1));
            else
                command(argument);
        }
        const auto config = CreateStandardConfig(m_configFile);
        const auto options = config->GetOptions();
        m_options["delete_backups"] = m_rules.join(u';');
        // "-r /mnt/b -b x.vfm" gives /mnt/b/x.vfm. An absolute file name stays as it is, and so
        // does one that begins with a macro, which would otherwise end up behind the folder.
        const QString folder = m_options.value("backup_root").toString(), file = m_options.value("storage_backup").toString();
        if (!folder.isEmpty() && !file.isEmpty() && !file.startsWith(u'%'))
            m_options["storage_backup"] = QDir(folder).filePath(file);
        // Empty values are passed over, so without -del switches a "delete_backups" from the
        // configuration file stays in force.
        for (const auto [name, value] : m_options.asKeyValueRange())
            if (!value.toString().isEmpty())
                options->SetValue(name, value);
        if (m_automatic && m_actions && !(m_actions & Restore))
            options->SetValue("splash::autoclose", true);
        // Has to follow the loop above, because the default name is built in the folder that
        // "backup_root" gives. Only a -b on the command line prevents it, not a name from the
        // configuration file.
        if (m_automatic && m_actions & Backup && m_options.value("storage_backup").toString().isEmpty())
            options->SetValue("storage_backup", DefaultBackupFileName(options));
        return {m_actions, config};
    }

private:
    void command(const QString &word)
    {
        static const QHash<QString, int> letters{{"b", Backup},  {"r", Restore | Update}, {"o", Optimize | Update},
                                                 {"u", Update}, {"g", Update | Reset},   {"v", Validate}};
        // Only the first of these two words is taken. A second one falls through to the letters,
        // isn't found there and raises an error.
        if ((word == u"commit" || word == u"rollback") && !m_options.contains("terminate_transaction")) {
            m_options["continious_transaction"] = true;
            m_options["terminate_transaction"] = word == u"commit" ? 1 : -1;
            return;
        }
        // An unknown word gives 0, which is refused below. The check runs after every command, so
        // "r b" and "b r" both fail, while "r u" passes.
        const int actions = letters.value(word);
        m_actions |= actions;
        // A restore replaces what the others would have worked on.
        if (!actions || (m_actions & Restore && m_actions & ~(Restore | Update)))
            RaiseBadCommandLine();
    }

    void option(const QString &name)
    {
        if (name.contains(u'/')) // a path without its -b: the backup would go elsewhere
            RaiseBadCommandLine();
        // The first letter decides, so "-backup" works like "-b". Only the -del, -s and -u
        // switches look at the rest.
        switch (name[0].unicode()) {
        case '?': throw EUsage();
        case 'a': m_automatic = true; break;
        case 'b': m_options["storage_backup"] = value(); break;
        case 'c': m_configFile = value(); break;
        case 'i': m_options["installation_mode"] = true; break;
        case 'p': m_options["password"] = value(); break;
        case 'r': m_options["backup_root"] = value(); break;
        case 't': m_options["transaction_log"] = value(); break;
        case 'l':
        case 'm': break; // switches that are read at the start
        case 'd':
            if (name.size() != 4 || !name.startsWith(u"del") || !u"cdwm"_s.contains(name[3]))
                RaiseBadCommandLine();
            // "-delc 3 -deld 30" becomes "c=3;d=30" once parse() has joined the rules. The value
            // isn't checked here; ApplyDeletePolicy skips what isn't a positive number.
            m_rules << name.last(1) + u'=' + value();
            m_automatic = true;
            break;
        case 's':
            if (name == u"s-")
                m_options["qdb_sign_guid"] = u"Sorvane"_s;
            break;
        case 'u':
            // Clears the flag only from commands already read: "r -u-" restores without Update,
            // but in "-u- r" the command sets it again.
            if (name == u"u-")
                m_actions &= ~Update;
            break;
        default: RaiseBadCommandLine();
        }
    }

    QString value() // may begin with a slash, as absolute paths do
    {
        // A leading minus is taken for the next switch, so a value can't begin with one.
        if (m_rest.isEmpty() || m_rest.first().startsWith(u'-'))
            RaiseBadCommandLine();
        return m_rest.takeFirst();
    }

    QStringList m_rest, m_rules;
    QString m_configFile = StandardConfigFile;
    QVariantMap m_options;
    int m_actions = 0;
    bool m_automatic = false;
};

} // namespace

// As EUsage derives from EBadCommandLine, a caller that treats the two differently has to catch
// EUsage first.
EUsage::EUsage() : EBadCommandLine(usage()) {}

CommandLine ParseCommandLine(const QStringList &arguments)
{
    return Parser(arguments).parse();
}

bool SuiteIsRunning()
{
    // A mutex that exists shows that its program runs. A switch such as -mw leaves that one
    // program out of the check.
    const auto runs = [](const QString &mutex, const char *unless) { return !platform::hasSwitch(unless) && platform::NamedMutex::exists(mutex); };
    return runs(zqBase::HostSignature, "mw") || runs(zqBase::UpdateSignature, "mu") || runs(zqBase::DownloadSignature, "md");
}

std::optional<QString> TryExclusiveUse(platform::NamedMutex &vaultry)
{
    // The host takes its own mutex first and looks at ours then: in this order one of the two always sees the other.
    const bool locked = vaultry.tryLock();
    if (!SuiteIsRunning())
        return locked ? std::nullopt : std::optional(u"Sorvane Vaultry"_s);
    // On a refusal the mutex is given back, so that the caller never holds it without leave. After
    // nullopt it stays locked, and the caller must keep it for as long as it works.
    if (locked)
        vaultry.unlock();
    return u"Sorvane"_s;
}

} // namespace Vaultcommon
