#pragma once
#include <QString>
#include <exception>

namespace platform {

// A failure, with the sentence that will be shown or logged. Thrown where it is known, caught once: at the window, the job
// or the thread.
class Exception : public std::exception
{
public:
    explicit Exception(const QString &text, int helpContext = 0);
    ~Exception() override;

    const QString &text() const { return m_text; }
    int helpContext() const { return m_helpContext; }
    const char *what() const noexcept override { return m_utf8.constData(); }

private:
    QString m_text;
    QByteArray m_utf8;
    int m_helpContext;
};

// Ends an action without a message, as when the user cancelled.
class Abort : public Exception
{
public:
    Abort();
    ~Abort() override;
};

// The sentence of any exception, for a catch (...) that shows or logs it.
QString currentExceptionText();

} // namespace platform

using platform::Abort;
using platform::Exception;
