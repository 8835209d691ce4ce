#pragma once
// Logs in the folder Debug, for those who look into a user's trouble. What can't be written is dropped. Any thread.
#include <QStringList>

namespace JXSECmn {

// Always written, with time and thread; at 32 MB the log becomes NAME.old.
void dbg(const QString &text, const QString &log = QStringLiteral("zarazi.dbg.log"));

// NAME.log, only while the program runs with -debug.
class TDebug
{
public:
    explicit TDebug(const QString &name);
    void Debug(const QString &text, const QStringList &details = {}) const;

private:
    const QString m_log; // empty: switched off
};

} // namespace JXSECmn
