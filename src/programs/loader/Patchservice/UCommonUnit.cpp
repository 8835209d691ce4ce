#include "Patchservice/UCommonUnit.h"
#include "zqBase/uKernelConsts.h"
#include <atomic>
#include <thread>

using namespace std::chrono_literals;

namespace Patchservice {

static std::atomic<int> OperationCounter;

EUpdateError::EUpdateError(const QString &text, int code) : Exception(text), m_code(code) {}
EUpdateError::~EUpdateError() = default;

void Trace::begin(const QString &text)
{
    m_id = ++OperationCounter;
    Service<IUDebugLog>()->Put(m_id, m_writer, "Begin", text);
}

Trace::~Trace() noexcept(false)
{
    if (std::uncaught_exceptions() == m_exceptions)
        Service<IUDebugLog>()->Put(m_id, m_writer, "End", m_end);
}

QString Trace::shown(const TFileMask &mask)
{
    return QStringList{mask.FileNameMask, shown(mask.RecurseSubDir), shown(mask.DeleteEmptyDir), shown(mask.DeleteUpperDir)}.join(u' ');
}

void WriteTrace(const QString &writer, const QString &action, const QString &text)
{
    Service<IUDebugLog>()->Put(++OperationCounter, writer, action, text);
}

void RaiseUpdateError(const QString &text, int code)
{
    WriteTrace("Common", "Exception", QString::number(code) + u' ' + text);
    throw EUpdateError(text, code);
}

void InternalError(int number)
{
    const QString text = tr("Internal error #%1.").arg(number);
    Service<IUDialog>()->ShowMsgBox(text, tr("Error"), IUDialog::Error);
    RaiseUpdateError(text, EUpdateError::Damaged);
}

QString ErrorLine(const QString &text, quint32 code)
{
    return tr("Error: '%1' (Error code: %2).").arg(text, QString::number(code, 16).toUpper());
}

QString SupportLine()
{
    const QString address = zqBase::SupportAddress();
    return address.isEmpty() ? tr("Please contact Sorvane support.") : tr("Please contact Sorvane support at %1.").arg(address);
}

void Retry(const QString &failure, const std::function<bool()> &attempt)
{
    for (int silent = 3;;) {
        int code = EIO;
        QString reason;
        try {
            if (attempt())
                return;
            code = errno;
            reason = qt_error_string(code);
        } catch (const Exception &error) {
            reason = error.text();
        }
        if (code == EINTR)
            continue;
        // Only what another program holds may come free by itself.
        if ((code == EBUSY || code == ETXTBSY || code == EAGAIN) && silent-- > 0)
            std::this_thread::sleep_for(3s);
        else if (Service<IUDialog>()->ShowMsgBox(failure + "\r\n\r\n" + ErrorLine(reason, quint32(code)), tr("Error"), IUDialog::Error | IUDialog::RetryCancel)
                 != IUDialog::Retry)
            RaiseUpdateError(reason, code);
    }
}

} // namespace Patchservice
