#pragma once
// How every operation is traced, retried and given up.
#include "Patchservice/Interfaces.h"
#include "platform/objects/Text.h"

namespace Patchservice {

// Writes "Begin" with the arguments to the update log, and "End" with the result unless the operation throws.
class Trace
{
public:
    template<class... Arguments>
    Trace(const char *writer, const char *operation, const Arguments &...arguments) : m_writer(writer), m_end(operation)
    {
        begin(QStringList{operation, shown(arguments)...}.join(u' '));
    }
    ~Trace() noexcept(false);
    Q_DISABLE_COPY_MOVE(Trace)

    template<class T>
    T Result(T value)
    {
        m_end += u' ' + shown(value);
        return value;
    }

private:
    void begin(const QString &text);
    static QString shown(const QString &text) { return text.left(1000); } // a list of files is saved anew for each of them
    static QString shown(const Guid &id) { return id.toString(); }
    static QString shown(const TFileMask &mask);
    static QString shown(bool flag) { return flag ? "-1" : "0"; }
    static QString shown(std::convertible_to<qint64> auto number) { return QString::number(qint64(number)); }

    const char *m_writer;
    QString m_end;
    int m_id = 0, m_exceptions = std::uncaught_exceptions();
};

void WriteTrace(const QString &writer, const QString &action, const QString &text);
[[noreturn]] void RaiseUpdateError(const QString &text, int code);
[[noreturn]] void InternalError(int number);

QString ErrorLine(const QString &text, quint32 code); // "Error: '…' (Error code: 1C)."
QString SupportLine();

// Tries until `attempt` gives true or the user gives up. It fails by false with errno set, or by an Exception.
void Retry(const QString &failure, const std::function<bool()> &attempt);

// Registers the class that serves the interface.
template<class I, class Class>
platform::ClassEntry Serves()
{
    return {I::classId, [] { return std::make_shared<Class>(); }};
}

} // namespace Patchservice
