#pragma once
#include <QByteArray>
#include <QString>
#include <QStringList>
#include <QVariant>
#include <optional>

namespace platform {

// The user's settings: typed values under keys, in one file of the program folder, shared by all our processes and threads.
// Paths are written with backslashes ("Software\Sorvane\Core"); names ignore letter case and keep their spelling. A write is
// there for every reader when it returns, and two writers at once lose nothing. Reading costs some microseconds.
// A value has the type it was written with: text, a number, bool, bytes, a date or time, a list of texts.
class Registry
{
public:
    static bool exists(const QString &key);
    // The name "" is the key's default value. With `missing` given the result has its type: numbers and bools are converted, any
    // other value of the wrong type counts as missing.
    static QVariant value(const QString &key, const QString &name, const QVariant &missing = {});
    static void setValue(const QString &key, const QString &name, const QVariant &value);
    static void removeValue(const QString &key, const QString &name);
    static void removeKey(const QString &key); // with all below it
    static QStringList valueNames(const QString &key);
    static QStringList subkeys(const QString &key);

    // Several writes at once: all or none, and nobody else writes in between. Also for "read, then write", and much faster
    // than many single writes. It belongs to its thread and may be nested.
    class Transaction
    {
    public:
        Transaction();
        ~Transaction(); // without commit() nothing was written
        void commit();
        Transaction(const Transaction &) = delete;
        Transaction &operator=(const Transaction &) = delete;
    };
};

// Secrets of this user (passwords, log-ins): unreadable for others and outside this machine's account.
QByteArray protect(const QByteArray &secret);
std::optional<QByteArray> unprotect(const QByteArray &stored); // none when it is damaged or somebody else's

} // namespace platform
