#pragma once
// What the scripts of reports and templates can reach.
#include "core/NamedValues.h"
#include "jxReport/Model.h"
#include "jxReport/Translation.h"
#include "platform/Script.h"
#include <QLocale>
#include <functional>

namespace jxReport {

struct ScriptSurroundings
{
    QLocale locale;
    Ref<IreportTranslation> translation; // may be none
    bool ratio = false; // its numbers have two decimals unless said otherwise
    // Of a report; a template has none.
    Ref<core::InamedValues> options = {};
    QString transformation = {};
    std::function<Ref<IreportTree>(const QString &refId)> table = {};
    std::function<bool(const QString &refId)> tableExists = {};
};

// Gives the engine `utils`, _() and format(), in a report also `options`, option() and `dataProcessor`.
constexpr std::chrono::seconds ScriptLimit{10};
void AddScriptObjects(platform::Script &script, const ScriptSurroundings &surroundings);

// ":…" becomes its code; other text is only trimmed. ":@…" sets `raw`.
bool TakeScript(QString &text, bool *raw = nullptr);
// The code's value as text. Messages show `name`.
QString RunScript(platform::Script &script, const QString &code, const QString &name);

} // namespace jxReport
