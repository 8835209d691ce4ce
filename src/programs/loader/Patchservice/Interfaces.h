#pragma once
// Everything that an installation does to the system. A "Logged" operation first saves what it will destroy and tells the
// transaction log, which can undo it later, also in another process. Failures are an EUpdateError, after the user has declined to retry.
//
//     Service<IUFile>()->CopyFileLogged(source, target, IUFile::Always);
#include "platform/objects/ClassTable.h"
#include "platform/objects/Exception.h"
#include <optional>

namespace Patchservice {

class EUpdateError : public Exception
{
public:
    enum { Damaged = -1, Registering = -2, NeedsRestart = -4, Program = -5 }; // else the system's error number
    EUpdateError(const QString &text, int code);
    ~EUpdateError() override;

    int Code() const { return m_code; }
    bool AsksForRestart() const { return m_code == NeedsRestart || m_code == EBUSY || m_code == ETXTBSY; }
    quint32 HResult() const { return 0x80040000 | quint16(m_code + 0x200); } // as the user reads it to the support

private:
    int m_code;
};

template<class I>
inline constexpr Guid ClassOf = Guid::parse(I::classId, 38);

template<class I>
Ref<I> Service()
{
    return query<I>(platform::createObject(ClassOf<I>));
}

// The user's is our registry; each of the others is a key of that name in it.
enum RootKey : quint32 {
    HKEY_CLASSES_ROOT = 0x80000000,
    HKEY_CURRENT_USER,
    HKEY_LOCAL_MACHINE,
    HKEY_USERS,
    HKEY_CURRENT_CONFIG = 0x80000005,
};

class IUDebugLog : public virtual IInterface
{
public:
    static constexpr Iid<IUDebugLog> iid{"{79E22902-11BD-4331-BE7C-FAAAC0B17FBB}"};
    static constexpr char classId[] = "{AC238EAC-9EBA-434D-878C-07E3E9E11F92}";
    virtual void Put(int id, const QString &name, const QString &action, const QString &text) = 0;
};

class IUDialog : public virtual IInterface
{
public:
    static constexpr Iid<IUDialog> iid{"{C23EF568-9F33-4288-89AE-E6BDAC28B00F}"};
    static constexpr char classId[] = "{EC61BF45-E03A-4BCB-9BC6-91EB3BE454B9}";
    enum MsgType { OkCancel = 1, AbortRetryIgnore, YesNoCancel, YesNo, RetryCancel, Error = 16, Question = 32, Warning = 48, Information = 64 };
    enum Button { Ok = 1, Cancel, Abort, Retry, Ignore, Yes, No };
    enum IcoType { ErrorIcon = 32513, QuestionIcon, WarningIcon, InformationIcon };
    virtual Button ShowMsgBox(const QString &text, const QString &caption, int msgType) = 0; // an icon plus the buttons
    // The buttons are comma text. Gives the one that was pressed; none when the box was closed.
    virtual QString ShowCustomMsgBox(const QString &text, const QString &caption, IcoType icon, const QString &buttons, const QString &defButton) = 0;
};

// Undoing has to bear being done twice, and for a change that was announced and never made.
class IUCanRollback : public virtual IInterface
{
public:
    static constexpr Iid<IUCanRollback> iid{"{EABD03BE-0922-4DE1-8EC0-2EA8145008BC}"};
    static constexpr char classId[] = "{FB76852E-E388-4F91-AFC8-638ACBE7DA12}"; // does nothing
    virtual void Rollback(int code, const Guid &dataId) = 0;
};

// A folder and a name in which * and ? stand for any letters. Links never match.
struct TFileMask
{
    QString FileNameMask;
    bool RecurseSubDir = false, DeleteEmptyDir = false, DeleteUpperDir = false;
};

class IUBackup : public virtual IUCanRollback
{
public:
    static constexpr Iid<IUBackup> iid{"{0AF1B74D-38AE-4A10-AF04-E0D79885CBA0}"};
    static constexpr char classId[] = "{7F1CDAFD-9114-4AA8-89CD-2ED2A81EEBAB}";
    virtual Guid BackupString(const QString &text) = 0;
    virtual QString RestoreString(const Guid &dataId) = 0;
    virtual Guid BackupRegKeyValue(RootKey root, const QString &key, const QString &name) = 0;
    virtual void RestoreRegKeyValue(const Guid &dataId) = 0;
    virtual Guid BackupRegKey(RootKey root, const QString &key, bool recurseSubKey) = 0;
    virtual void RestoreRegKey(const Guid &dataId) = 0;
    virtual Guid BackupFiles(const TFileMask &mask) = 0; // with the names of the folders that it would delete
    virtual void RestoreFiles(const Guid &dataId) = 0;
    virtual Guid BackupRegKeyValueLogged(RootKey root, const QString &key, const QString &name) = 0;
    virtual Guid BackupRegKeyLogged(RootKey root, const QString &key, bool recurseSubKey) = 0;
    virtual Guid BackupFilesLogged(const TFileMask &mask) = 0;
    virtual Guid BackupData(const QByteArray &data) = 0;
    virtual QByteArray RestoreData(const Guid &dataId) = 0;
};

class IUTransactionLog : public virtual IInterface
{
public:
    static constexpr Iid<IUTransactionLog> iid{"{99AF429F-732B-4745-B1C5-E7D82A250236}"};
    static constexpr char classId[] = "{5DAB1016-0C87-40C3-8CC9-97495C3373B1}";
    virtual void Put(const Guid &undoingClass, int code, const Guid &dataId) = 0; // before the change is made
    virtual void PutCheckPoint(const Guid &checkPointId) = 0;
    virtual Guid Rollback(bool onlyToCheckPoint) = 0; // the check point that it has stopped at, which stays
};

// Stacks of records that outlive the process.
class IUHistory : public virtual IInterface
{
public:
    static constexpr Iid<IUHistory> iid{"{65B0FF50-AA58-41D5-AA9B-8A5E0A16A44E}"};
    static constexpr char classId[] = "{58E54926-4AFB-4556-9384-7D2860DDE6A1}";
    struct Record
    {
        int code;
        Guid DataID;
        bool ThisIsCheckPoint;
    };
    virtual void Put(const Guid &group, int code, const Guid &dataId) = 0;
    virtual std::optional<Record> Get(const Guid &group) = 0; // the last
    virtual void DeleteLastRecord(const Guid &group) = 0;
    virtual void PutCheckPoint(const Guid &group, const Guid &checkPointId) = 0;
    virtual void ClearAll(const Guid &group) = 0;
};

// Changes nothing outside the installation and the program folder.
class IUFile : public virtual IUCanRollback
{
public:
    static constexpr Iid<IUFile> iid{"{3C4080FC-8428-480C-BBB8-1694E4B14434}"};
    static constexpr char classId[] = "{4D4E65CA-5B6E-4A2B-AA12-E02CB04552BF}";
    enum CopyMode { Always, Never, HigherVersion, Later, HigherVersionOrAsk, LaterOrAsk }; // when a file is replaced; any other: always
    virtual void DeleteFiles(const TFileMask &mask) = 0;
    virtual void CopyFile(const QString &source, const QString &destination, int copyMode) = 0;
    virtual void DeleteFilesLogged(const TFileMask &mask) = 0;
    virtual void CopyFileLogged(const QString &source, const QString &destination, int copyMode) = 0; // makes missing folders too
};

// What is to be removed when the update is over.
class IUGarbage : public virtual IInterface
{
public:
    static constexpr Iid<IUGarbage> iid{"{1B24A523-68C5-47F6-82E1-2810C99C8A81}"};
    static constexpr char classId[] = "{F74D8ED4-286D-4C39-80EF-697C9022591A}";
    virtual void PutFile(const QString &fileName) = 0;
    virtual void PutDirectory(const QString &folder) = 0;
    virtual void PutRegKey(RootKey root, const QString &key) = 0;
    virtual void PutRegKeyValue(RootKey root, const QString &key, const QString &name) = 0;
    virtual void Garbage() = 0; // reports nothing
};

// Loads a library in another process and calls its DllRegisterServer or DllUnregisterServer, if it has them.
class IUCom : public virtual IUCanRollback
{
public:
    static constexpr Iid<IUCom> iid{"{E7C61376-B42E-41F8-AF35-DA508C351CCE}"};
    static constexpr char classId[] = "{40BF2E94-BA4B-442C-A4C5-942BA37A5D42}";
    virtual void Reg(const QString &fileName) = 0;
    virtual void UnReg(const QString &fileName) = 0; // never fails
    virtual void RegLogged(const QString &fileName) = 0;
    virtual void UnRegLogged(const QString &fileName) = 0;
};

class IURegistry : public virtual IUCanRollback
{
public:
    static constexpr Iid<IURegistry> iid{"{19F4B76B-25E8-4FF4-90C7-7DC1848EFEDF}"};
    static constexpr char classId[] = "{6CD22EEA-0C31-408D-B0E6-69A98BA66F95}";
    virtual void DeleteRegKey(RootKey root, const QString &key) = 0;
    virtual void DeleteRegKeyValue(RootKey root, const QString &key, const QString &name) = 0;
    virtual void SetStringValue(RootKey root, const QString &key, const QString &name, const QString &value) = 0;
    virtual void SetDwordValue(RootKey root, const QString &key, const QString &name, qint32 value) = 0;
    virtual void SetBinaryValue(RootKey root, const QString &key, const QString &name, const QByteArray &value) = 0;
    virtual void DeleteRegKeyLogged(RootKey root, const QString &key) = 0;
    virtual void DeleteRegKeyValueLogged(RootKey root, const QString &key, const QString &name) = 0;
    virtual void SetStringValueLogged(RootKey root, const QString &key, const QString &name, const QString &value) = 0;
    virtual void SetDwordValueLogged(RootKey root, const QString &key, const QString &name, qint32 value) = 0;
    virtual void SetBinaryValueLogged(RootKey root, const QString &key, const QString &name, const QByteArray &value) = 0;
};

// Named texts, in any letter case: of this process, or permanent ones. The empty text removes one.
class IUMacro : public virtual IInterface
{
public:
    static constexpr Iid<IUMacro> iid{"{47F49A63-EA0F-42A9-B000-666E560D98C8}"};
    static constexpr char classId[] = "{38E7447B-73C9-43E4-908F-B6ACFB85AD34}";
    virtual QString GetMacro(const QString &name) = 0;
    virtual void SetMacro(const QString &name, const QString &value, bool permanent) = 0;
    virtual void DelMacro(const QString &name) = 0;
    virtual bool MacroExists(const QString &name) = 0;
};

// Tells a setup program's uninstall log, where there is one, what an update has added.
class IUInno : public virtual IInterface
{
public:
    static constexpr Iid<IUInno> iid{"{0A956135-86EF-4FF4-8733-A6ED024647F2}"};
    static constexpr char classId[] = "{50BB5737-CC3B-45F6-8B11-83CADC06D79A}";
    virtual void AddFile(const QString &fileName) = 0;
    virtual void AddCOM(const QString &fileName) = 0;
    virtual QStringList GetFileList() = 0;
    virtual QStringList GetCOMList() = 0;
    virtual void ProcessInno() = 0;
};

} // namespace Patchservice
