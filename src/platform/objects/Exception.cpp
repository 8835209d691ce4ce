/*
 * Keeps each failure's text twice, since what() must return a pointer that lives as long as the
 * exception.
 */
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace platform {

Exception::Exception(const QString &text, int helpContext) : m_text(text), m_utf8(text.toUtf8()), m_helpContext(helpContext) {}
Exception::~Exception() = default;

Abort::Abort() : Exception(tr("Operation aborted")) {}
Abort::~Abort() = default;

// Call it only while an exception is being handled: the bare throw would otherwise end the
// program.
QString currentExceptionText()
{
    try {
        throw;
    } catch (const Exception &error) {
        return error.text();
    } catch (const std::exception &error) {
        return QString::fromLocal8Bit(error.what());
    } catch (...) {
        return tr("Unknown error");
    }
}

} // namespace platform
