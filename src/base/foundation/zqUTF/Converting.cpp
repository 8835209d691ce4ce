/*
 * Converts text between code pages and Unicode by handing the work to an engine looked up by name
 * in one shared registry. UTF-7 and UTF-8 go to the system's converter whatever engine is asked
 * for, and UTF-16 is turned away before the lookup. The helpers at the end go through the same
 * functions, so they follow the same rules.
 */
#include "zqUTF/Converting.h"
#include "zqUTF/WindowsUTF.h"
#include "zqUTF/utfImpl.h"

namespace zqUTF {

TConvertEngine::TConvertEngine()
{
    const TConvertProcs system{WinStringToUnicode, WinUnicodeToString, WinValidateCodePage};
    // The lambdas ask for ConvertManager() at each call, so building the registry doesn't touch it
    // yet.
    const TConvertProcs native{
        [](QByteArrayView text, quint16 codePage) { return ConvertManager().StringToUnicode(text, codePage); },
        [](QStringView text, quint16 codePage) { return ConvertManager().UnicodeToString(text, codePage); },
        [](quint16 codePage) { return ConvertManager().IsCodePageSupported(codePage); },
    };
    m_engines = {{"windows", system}, {"ie", system}, {"native", native}};
}

void TConvertEngine::RegisterEngine(const QByteArray &name, const TConvertProcs &procs)
{
    const std::unique_lock lock(m_mutex);
    // A name that is already there, even a built-in one, gets the new procedures.
    m_engines[name.toLower()] = procs;
}

void TConvertEngine::UnregisterEngine(const QByteArray &name)
{
    const std::unique_lock lock(m_mutex);
    m_engines.erase(name.toLower());
}

// Returns a copy, so the lock is free again before a conversion runs, and one under way can finish
// even if its engine is unregistered meanwhile.
std::optional<TConvertProcs> TConvertEngine::FindEngine(const QByteArray &name) const
{
    const std::shared_lock lock(m_mutex);
    const auto found = m_engines.find(name.toLower());
    return found == m_engines.end() ? std::nullopt : std::optional(found->second);
}

TConvertEngine &ConvertEngine()
{
    static TConvertEngine engines;
    return engines;
}

static bool isUtf16(quint16 codePage)
{
    return codePage == 1200 || codePage == 1201;
}

static bool isUtf7Or8(quint16 codePage)
{
    return codePage == 65000 || codePage == 65001;
}

QString StringToUnicode(QByteArrayView text, quint16 codePage, const QByteArray &engine)
{
    if (isUtf7Or8(codePage))
        return WinStringToUnicode(text, codePage);
    const auto found = isUtf16(codePage) ? std::nullopt : ConvertEngine().FindEngine(engine);
    return found ? found->StringToUnicode(text, codePage) : QString();
}

QByteArray UnicodeToString(QStringView text, quint16 codePage, const QByteArray &engine)
{
    if (isUtf7Or8(codePage))
        return WinUnicodeToString(text, codePage);
    const auto found = isUtf16(codePage) ? std::nullopt : ConvertEngine().FindEngine(engine);
    return found ? found->UnicodeToString(text, codePage) : QByteArray();
}

// True for UTF-16 too, though the two converters above give nothing for it: THtmlEncoding copies
// its bytes without an engine.
bool ValidateCodePage(quint16 codePage, const QByteArray &engine)
{
    if (isUtf16(codePage) || isUtf7Or8(codePage))
        return true;
    const auto found = ConvertEngine().FindEngine(engine);
    return found && found->ValidateCodePage(codePage);
}

QString Utf8ToUnicode(QByteArrayView text)
{
    return WinStringToUnicode(text, 65001);
}

// Goes through Unicode with the same engine both ways; UTF-16 as the target gives an empty result.
QByteArray TranslateString(QByteArrayView text, quint16 source, quint16 target, const QByteArray &engine)
{
    return UnicodeToString(StringToUnicode(text, source, engine), target, engine);
}

QByteArray StringToUtf8(QByteArrayView text, quint16 codePage, const QByteArray &engine)
{
    return StringToUnicode(text, codePage, engine).toUtf8();
}

QByteArray Utf8ToString(QByteArrayView text, quint16 codePage, const QByteArray &engine)
{
    return UnicodeToString(Utf8ToUnicode(text), codePage, engine);
}

} // namespace zqUTF
