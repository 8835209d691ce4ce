#include "Patchcommon/ProgressWindow.h"
#include "Patchcommon/UpdateLog.h"
#include "Patchservice/UCommonUnit.h"

using namespace Patchcommon;

namespace Patchservice {
namespace {

class TUDebugLog : public Object<IUDebugLog>
{
public:
    void Put(int id, const QString &name, const QString &action, const QString &text) override
    {
        const QString line = QStringList{QDateTime::currentDateTime().toString("yyyy.MM.dd hh:mm:ss"), QString::number(id), name, action, text}.join(u' ');
        // Retry() and the dialogs would write to the log themselves.
        for (Logged outcome; (outcome = AppendToUpdateLog(line)) != Logged::Yes;) {
            const int code = errno;
            const QString failure = outcome == Logged::CannotOpen ? tr("Cannot open or create '%1'.") : tr("Cannot write data to '%1'.");
            if (Say(QMessageBox::Critical, tr("Error"), failure.arg(UpdateLogFile()) + "\r\n\r\n" + ErrorLine(qt_error_string(code), quint32(code)),
                    QMessageBox::Retry | QMessageBox::Cancel) != QMessageBox::Retry)
                throw EUpdateError(qt_error_string(code), EUpdateError::Damaged);
        }
    }
};

const auto entry = Serves<IUDebugLog, TUDebugLog>();

} // namespace
} // namespace Patchservice
