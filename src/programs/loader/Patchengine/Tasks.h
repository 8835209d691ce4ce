#pragma once
// What an update is to do. It is worked out once and stored, so that a run that is resumed does exactly the same.
#include "Patchservice/Interfaces.h"
#include <variant>

namespace Patchengine {

using Patchservice::RootKey;

// Each has its command's name and its arguments, in their order, for reading and storing them and for the dumps.
struct TUPActionReReg
{
    static constexpr char command[] = "ReReg";
    QString SourceFileName, DestFileName;
    void fields(auto &&field) { field("SourceFileName", SourceFileName), field("DestFileName", DestFileName); }
};
struct TUPActionReg
{
    static constexpr char command[] = "Reg";
    QString FileName;
    void fields(auto &&field) { field("FileName", FileName); }
};
struct TUPActionUnReg : TUPActionReg
{
    static constexpr char command[] = "UnReg";
};
struct TUPActionExec
{
    static constexpr char command[] = "Exec";
    QString FileName, Params, Dir;
    quint8 State = 0; // normal, min, max, hide: here the program itself decides
    void fields(auto &&field) { field("FileName", FileName), field("Params", Params), field("Dir", Dir), field("State", State); }
};
struct TUPActionCopyFile
{
    static constexpr char command[] = "Copy";
    QString SourceFileName, DestFileName;
    qint32 CopyMode = 0;
    void fields(auto &&field) { field("SourceFileName", SourceFileName), field("DestFileName", DestFileName), field("CopyMode", CopyMode); }
};
struct TUPActionDeleteFiles : Patchservice::TFileMask
{
    static constexpr char command[] = "Delete";
    void fields(auto &&field)
    {
        field("FileNameMask", FileNameMask), field("RecurseSubDir", RecurseSubDir), field("DeleteEmptyDir", DeleteEmptyDir), field("DeleteUpperDir", DeleteUpperDir);
    }
};
struct TUPActionDeleteRegKey
{
    static constexpr char command[] = "DeleteRegKey";
    RootKey Root = Patchservice::HKEY_CURRENT_USER;
    QString KeyName;
    void fields(auto &&field) { field("RootKey", Root), field("KeyName", KeyName); }
};
struct TUPActionDeleteRegKeyValue : TUPActionDeleteRegKey
{
    static constexpr char command[] = "DeleteRegKeyValue";
    QString ValueName;
    void fields(auto &&field) { TUPActionDeleteRegKey::fields(field), field("ValueName", ValueName); }
};
template<class T>
struct TUPActionRegSet : TUPActionDeleteRegKeyValue
{
    T Value{};
    void fields(auto &&field) { TUPActionDeleteRegKeyValue::fields(field), field("Value", Value); }
};
struct TUPActionRegSetStringValue : TUPActionRegSet<QString>
{
    static constexpr char command[] = "RegSetStringValue";
};
struct TUPActionRegSetDwordValue : TUPActionRegSet<qint32>
{
    static constexpr char command[] = "RegSetDwordValue";
};
struct TUPActionRegSetBinaryValue : TUPActionRegSet<QByteArray>
{
    static constexpr char command[] = "RegSetBinaryValue";
};

// Stored by their place here, from 1.
using TActionData = std::variant<TUPActionReReg, TUPActionReg, TUPActionUnReg, TUPActionExec, TUPActionCopyFile, TUPActionDeleteFiles, TUPActionDeleteRegKey,
                                 TUPActionDeleteRegKeyValue, TUPActionRegSetStringValue, TUPActionRegSetDwordValue, TUPActionRegSetBinaryValue>;
std::optional<TActionData> ActionNamed(const QString &command);

struct TUPAction
{
    QString ProgressMsg;
    qint32 Step = 0;     // its entry's place in the list
    bool Logged = false; // so that it can be undone: all but the restore commands
    TActionData Data;
};

struct TTaskLists
{
    QStringList Unregister, Register;
    QList<TUPAction> Update, Restore; // without what registers

    void ArrToList(const QList<TUPAction> &actions);
};

QByteArray TaskListsToData(const TTaskLists &lists);
TTaskLists DataToTaskLists(const QByteArray &data);
QString TaskDump(const QList<TUPAction> &actions); // for the publisher

} // namespace Patchengine
