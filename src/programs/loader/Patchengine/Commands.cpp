#include "Patchengine/Commands.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateServer.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/RetryRegistry.h"
#include "Patchservice/UCommonUnit.h"
#include "zqUtils/CommaText.h"
#include <QProcessEnvironment>
#include <QRegularExpression>

using namespace Patchcommon;
using namespace Patchservice;

namespace Patchengine {
namespace {

std::optional<QString> environmentValue(const QString &name)
{
    const auto environment = QProcessEnvironment::systemEnvironment();
    for (const QString &each : QStringList{name} + environment.keys()) {
        if (!each.compare(name, Qt::CaseInsensitive) && environment.contains(each))
            return environment.value(each);
    }
    return {};
}

// Takes the arguments, and the closing bracket, from the text.
QStringList takeArguments(QStringView &text)
{
    QStringList arguments;
    bool isQuoted = false;
    while (!text.isEmpty()) {
        const bool isDoubled = isQuoted && text.startsWith(u"\"\"");
        const QChar c = text.front();
        text = text.sliced(1 + isDoubled);
        if (c == u'"' && !isDoubled) {
            if ((isQuoted = !isQuoted))
                arguments += QString();
        } else if (isQuoted) {
            arguments.last() += c;
        } else if (c == u')') {
            break;
        }
    }
    return arguments;
}

// Fills in the action of one command.
class TCommandReader
{
public:
    TCommandReader(const TUPBasicAction &entry, const TMacros &macros, const QStringList &arguments) : m_entry(entry), m_macros(macros), m_arguments(arguments) {}

    void operator()(TUPActionReReg &action) const
    {
        TUPActionCopyFile copy;
        (*this)(copy);
        action = {copy.SourceFileName, copy.DestFileName};
    }
    void operator()(TUPActionReg &action) const { ChangeablePath(action.FileName = fileName()); }
    void operator()(TUPActionExec &action) const
    {
        requireFile();
        const qsizetype state = QStringList{"normal", "min", "max", "hide"}.indexOf(raw(3).toLower());
        action = {fileName(), expanded(1), path(raw(2)), quint8(std::max<qsizetype>(state, 0))};
    }
    void operator()(TUPActionCopyFile &action) const
    {
        requireFile();
        if (raw(0).isEmpty() && raw(1).isEmpty())
            action = {localFile(), path(m_entry.PATH)};
        else
            action = {path(raw(0)), path(raw(1)), expanded(2).toInt()};
        ChangeablePath(action.DestFileName);
    }
    void operator()(TUPActionDeleteFiles &action) const
    {
        const auto flag = [&](int index) { return raw(index) == u"1" || !raw(index).compare(u"TRUE", Qt::CaseInsensitive); };
        action = {{path(raw(0).isEmpty() ? m_entry.PATH : raw(0)), flag(1), flag(2), flag(3)}};
        TSearch{action.FileNameMask};
    }
    void operator()(TUPActionDeleteRegKey &action) const
    {
        static const QMap<QString, RootKey> roots{{"HKCR", HKEY_CLASSES_ROOT}, {"HKLM", HKEY_LOCAL_MACHINE}, {"HKU", HKEY_USERS}, {"HKCC", HKEY_CURRENT_CONFIG}};
        action = {roots.value(raw(0).toUpper(), HKEY_CURRENT_USER), raw(1).mid(raw(1).startsWith(u'\\'))};
        TKey(action.Root, action.KeyName);
    }
    void operator()(TUPActionDeleteRegKeyValue &action) const
    {
        (*this)(static_cast<TUPActionDeleteRegKey &>(action));
        action.ValueName = raw(2);
    }
    template<class T>
    void operator()(TUPActionRegSet<T> &action) const
    {
        (*this)(static_cast<TUPActionDeleteRegKeyValue &>(action));
        convert(expanded(3), action.Value);
    }

private:
    static void convert(const QString &text, QString &value) { value = text; }
    static void convert(const QString &text, qint32 &value) { value = qint32(text.toLongLong()); }
    static void convert(const QString &text, QByteArray &value)
    {
        for (const QString &item : zqUtils::SplitCommaText(text))
            value += char(item.toInt());
    }

    QString raw(int index) const { return m_arguments.value(index); }
    QString expanded(int index) const { return expandMacros(raw(index), false); }
    QString path(const QString &text) const { return expandMacros(text, true); }
    QString localFile() const { return GetUnpackDir() + u'/' + m_entry.Name; }
    QString fileName() const { return !raw(0).isEmpty() ? path(raw(0)) : !m_entry.PATH.isEmpty() ? path(m_entry.PATH) : localFile(); }
    void requireFile() const
    {
        if (raw(0).isEmpty() && m_entry.URL.isEmpty())
            throw Exception(tr("Internal error #7."));
    }

    // What a variable holds is not looked at for further ones.
    QString expandMacros(const QString &text, bool isPath) const
    {
        static const QRegularExpression variable("%([^%]+)%");
        QString result;
        qsizetype done = 0;
        for (const QRegularExpressionMatch &found : variable.globalMatch(text)) {
            const QString value = environmentValue(found.captured(1)).value_or(QString());
            if (isPath && value.isEmpty()) // it would mean the folder above
                throw Exception(tr("the variable %1 in '%2' is not set").arg(found.captured(), text));
            result += text.sliced(done, found.capturedStart() - done) + value;
            done = found.capturedEnd();
        }
        result += text.sliced(done);
        for (const auto &[name, value] : m_macros)
            result.replace(name, value, Qt::CaseInsensitive);
        return result;
    }

    const TUPBasicAction &m_entry;
    const TMacros &m_macros;
    const QStringList m_arguments;
};

std::optional<TActionData> GetCommand(QStringView &text, const TUPBasicAction &entry, const TMacros &macros)
{
    if (text.trimmed().isEmpty())
        return {};
    const Trace trace("Patchengine", "GetCommand");
    const qsizetype bracket = text.indexOf(u'(');
    const QString name = (bracket < 0 ? text : text.first(bracket)).trimmed().toString();
    std::optional<TActionData> action = ActionNamed(name);
    if (!action || bracket < 0)
        throw Exception(tr("'%1' in '%2' is no command of an update").arg(name, entry.Name));
    text = text.sliced(bracket + 1);
    std::visit(TCommandReader(entry, macros, takeArguments(text)), *action);
    return action;
}

} // namespace

QString GetUnpackDir()
{
    return GetUpdatesDir() + "/Patchengine";
}

TMacros MacrosOf(int targetRevision)
{
    // An update changes nothing outside our folders, so its temporary one lies in them.
    return {{"{sys}", InstallationFolder() + "/lib"},
            {"{app}", InstallationFolder()},
            {"{tmp}", GetUnpackDir() + "/.tmp"},
            {"{upd}", GetUnpackDir()},
            {"{source_rev}", QString::number(InstalledRevision())},
            {"{target_rev}", QString::number(targetRevision)},
            {"{source_db_rev}", QString::number(InstalledDBRevision())},
            {"{cur_phase}", {}}};
}

QList<TUPAction> ProcessUPActionList(const TUPBasicAction &entry, ListKind kind, int step, const TMacros &macros)
{
    const Trace trace("Patchengine", "ProcessUPActionList");
    const bool updates = kind == ListKind::Update;
    QStringView text = updates ? entry.UpdateCommands : entry.RestoreCommands;
    if (updates && text.trimmed().isEmpty() && !entry.PATH.isEmpty())
        text = u"Copy()";
    QList<TUPAction> actions;
    while (const std::optional<TActionData> data = GetCommand(text, entry, macros))
        actions.append({entry.UPDATE_MSG, step, updates, *data});
    return actions;
}

} // namespace Patchengine
