#pragma once
#include <QString>
#include <mutex>

namespace zqBase {

// A text file with a line for each event, for tracing. Set it up before threads write to it.
class TEventLog
{
public:
    QString FileName;
    bool Enabled = false;
    QString DateTimeFormat; // Qt's; empty: short date and long time of the user's language

    void WriteEventString(const QString &text);

private:
    std::mutex m_lock;
};

} // namespace zqBase
