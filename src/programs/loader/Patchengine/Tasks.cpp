#include "Patchengine/Tasks.h"
#include "Patchservice/Records.h"
#include "Patchservice/UCommonUnit.h"

using namespace Patchservice;

namespace Patchengine {
namespace {

const auto everyKind = []<size_t... kind>(std::index_sequence<kind...>) {
    return std::array{TActionData(std::in_place_index<kind>)...};
}(std::make_index_sequence<std::variant_size_v<TActionData>>());

const char *commandOf(const TActionData &data)
{
    return std::visit([](const auto &action) -> const char * { return action.command; }, data);
}

void forFields(TActionData &data, auto &&field)
{
    std::visit([&](auto &action) { action.fields(field); }, data);
}

QString dumped(const QString &text)
{
    return text;
}
QString dumped(qint64 number)
{
    return QString::number(number);
}
QString dumped(const QByteArray &bytes)
{
    QString text;
    for (const quint8 byte : bytes)
        text += " 0x" + QString::number(byte, 16).toUpper();
    return text;
}

} // namespace

std::optional<TActionData> ActionNamed(const QString &command)
{
    const auto found = std::ranges::find_if(everyKind, [&](const TActionData &kind) { return !command.compare(commandOf(kind), Qt::CaseInsensitive); });
    return found == everyKind.end() ? std::nullopt : std::optional(*found);
}

void TTaskLists::ArrToList(const QList<TUPAction> &actions)
{
    const Trace trace("Patchengine", "ArrToList");
    for (const TUPAction &action : actions) {
        if (const auto reReg = std::get_if<TUPActionReReg>(&action.Data)) {
            Unregister += reReg->DestFileName;
            // The copy of a restore command, too, is made while installing, so it has to be undone.
            Update.append({action.ProgressMsg, action.Step, true, TUPActionCopyFile{reReg->SourceFileName, reReg->DestFileName}});
            Register += reReg->DestFileName;
        } else if (const auto reg = std::get_if<TUPActionReg>(&action.Data)) {
            Register += reg->FileName;
        } else if (const auto unReg = std::get_if<TUPActionUnReg>(&action.Data)) {
            Unregister += unReg->FileName;
        } else {
            (action.Logged ? Update : Restore) += action;
        }
    }
}

QByteArray TaskListsToData(const TTaskLists &lists)
{
    const Trace trace("Patchengine", "TaskListsToData");
    TWriter out;
    for (const qsizetype count : {lists.Unregister.size(), lists.Register.size(), lists.Update.size(), lists.Restore.size()})
        out << quint32(count);
    for (const QString &file : lists.Unregister + lists.Register)
        out << file;
    for (TUPAction &action : lists.Update + lists.Restore) {
        out << quint8(action.Data.index() + 1) << action.ProgressMsg << action.Step << action.Logged;
        forFields(action.Data, [&](const char *, const auto &value) { out << value; });
    }
    return out.bytes;
}

TTaskLists DataToTaskLists(const QByteArray &data)
{
    const Trace trace("Patchengine", "DataToTaskLists");
    TReader in(data);
    const auto readActions = [&](QList<TUPAction> &actions, quint32 count) {
        while (count--) {
            TUPAction &action = actions.emplace_back();
            quint8 kind;
            in >> kind >> action.ProgressMsg >> action.Step >> action.Logged;
            if (kind < 1 || kind > everyKind.size())
                RaiseUpdateError(tr("A record of the update is damaged."), EUpdateError::Damaged);
            action.Data = everyKind[kind - 1u];
            forFields(action.Data, [&](const char *, auto &value) { in >> value; });
        }
    };
    TTaskLists lists;
    quint32 toUnregister, toRegister, toUpdate, toRestore;
    in >> toUnregister >> toRegister >> toUpdate >> toRestore;
    while (toUnregister--)
        in >> lists.Unregister.emplace_back();
    while (toRegister--)
        in >> lists.Register.emplace_back();
    readActions(lists.Update, toUpdate);
    readActions(lists.Restore, toRestore);
    return lists;
}

QString TaskDump(const QList<TUPAction> &actions)
{
    const QString rule(45, u'-');
    QString text;
    for (TUPAction action : actions) {
        QString command = commandOf(action.Data);
        forFields(action.Data, [&](const char *name, const auto &value) { command += u' ' + QString(name) + u'=' + dumped(value); });
        text += QStringList{rule, "ProgressMsg=" + action.ProgressMsg, "Step=" + dumped(action.Step), "Logged=" + dumped(action.Logged), command, rule, ""}.join("\r\n");
    }
    return text;
}

} // namespace Patchengine
