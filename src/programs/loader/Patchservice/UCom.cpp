#include "Loader/Loader.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/UCommonUnit.h"
#include <QCoreApplication>
#include <QFile>
#include <QProcess>

using Patchcommon::ChangeablePath;

namespace Patchservice {
namespace {

enum Change { Registered, Unregistered };

// This process has the old libraries, and couldn't unload a new one. Throws when it can't be loaded.
bool callSucceeds(const char *name, const QString &library)
{
    QProcess child;
    child.start(QCoreApplication::applicationDirPath() + "/Sorvane", {Loader::CallSwitch, name, library});
    if (!child.waitForFinished(-1))
        throw Exception(child.errorString());
    if (child.exitStatus() == QProcess::NormalExit && child.exitCode() == Loader::CannotLoad)
        throw Exception(QString::fromLocal8Bit(child.readAllStandardError()));
    return child.exitStatus() == QProcess::NormalExit && child.exitCode() == Loader::Called;
}

class TUCom : public Object<IUCom, IUCanRollback>
{
public:
    void Reg(const QString &fileName) override
    {
        const Trace trace("UCom", "RegServer", fileName);
        const QString library = ChangeablePath(fileName);
        bool succeeded = false;
        Retry(tr("Cannot load library '%1'.").arg(library), [&] {
            succeeded = callSucceeds("DllRegisterServer", library);
            return true;
        });
        if (!succeeded)
            RaiseUpdateError(tr("Call of DllRegisterServer in '%1' library failed.").arg(library), EUpdateError::Registering);
    }
    void UnReg(const QString &fileName) override
    {
        Trace trace("UCom", "UnRegServer", fileName);
        try {
            if (const QString library = ChangeablePath(fileName); trace.Result(int(QFile::exists(library))))
                callSucceeds("DllUnregisterServer", library);
        } catch (const Exception &error) {
            WriteTrace("UCom", "Exception", error.text());
        }
    }

    void RegLogged(const QString &fileName) override
    {
        announce(Registered, fileName);
        Reg(fileName);
    }
    void UnRegLogged(const QString &fileName) override
    {
        announce(Unregistered, fileName);
        UnReg(fileName);
    }
    void Rollback(int code, const Guid &dataId) override
    {
        const Trace trace("UCom", "Rollback", code, dataId);
        if (code != Registered && code != Unregistered)
            return;
        const QString fileName = Service<IUBackup>()->RestoreString(dataId);
        if (code == Registered)
            UnReg(fileName);
        else if (QFile::exists(ChangeablePath(fileName)))
            Reg(fileName);
    }

private:
    static void announce(Change change, const QString &fileName)
    {
        Service<IUTransactionLog>()->Put(ClassOf<IUCom>, change, Service<IUBackup>()->BackupString(fileName));
    }
};

const auto entry = Serves<IUCom, TUCom>();

} // namespace
} // namespace Patchservice
