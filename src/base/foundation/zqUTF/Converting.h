#pragma once
// Text between code pages and Unicode, by a named engine: "native" (the suite's tables), "windows" or "ie" (the system).
#include <QByteArray>
#include <QString>
#include <functional>
#include <map>
#include <optional>
#include <shared_mutex>

namespace zqUTF {

struct TConvertProcs
{
    std::function<QString(QByteArrayView text, quint16 codePage)> StringToUnicode;
    std::function<QByteArray(QStringView text, quint16 codePage)> UnicodeToString;
    std::function<bool(quint16 codePage)> ValidateCodePage;
};

// The engines by name, in any letter case. Usable from every thread.
class TConvertEngine
{
public:
    TConvertEngine();
    void RegisterEngine(const QByteArray &name, const TConvertProcs &procs);
    void UnregisterEngine(const QByteArray &name);
    std::optional<TConvertProcs> FindEngine(const QByteArray &name) const;
    bool EngineExists(const QByteArray &name) const { return FindEngine(name).has_value(); }

private:
    mutable std::shared_mutex m_mutex;
    std::map<QByteArray, TConvertProcs> m_engines;
};
TConvertEngine &ConvertEngine();

// UTF-7 and UTF-8 need no engine. UTF-16 (1200, 1201) is no 8-bit text and, like an unknown engine, gives nothing.
// What an engine throws reaches the caller.
QString StringToUnicode(QByteArrayView text, quint16 codePage, const QByteArray &engine = "native");
QByteArray UnicodeToString(QStringView text, quint16 codePage, const QByteArray &engine = "native");
bool ValidateCodePage(quint16 codePage, const QByteArray &engine = "native");

QString Utf8ToUnicode(QByteArrayView text); // keeps a byte-order mark
inline QByteArray UnicodeToUtf8(QStringView text) { return text.toUtf8(); }
QByteArray TranslateString(QByteArrayView text, quint16 source, quint16 target, const QByteArray &engine = "native");
QByteArray StringToUtf8(QByteArrayView text, quint16 codePage, const QByteArray &engine = "native");
QByteArray Utf8ToString(QByteArrayView text, quint16 codePage, const QByteArray &engine = "native");

} // namespace zqUTF
