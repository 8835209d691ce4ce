#pragma once
// What the scripts of reports and templates can reach.
#include "core/NamedValues.h"
#include "jxReport/Model.h"
#include "jxReport/Translation.h"
#include "platform/script/Script.h"
#include <QLocale>
#include <functional>

namespace jxReport {

struct ScriptSurroundings
{
    QLocale locale;
    Ref<IreportTranslation> translation; // may be none
    bool ratio = false; // its numbers have two decimals unless said otherwise
    // These belong to a report; a template has none.
    Ref<core::InamedValues> options = {};
    QString transformation = {};
    std::function<Ref<IreportTree>(const QString &refId)> table = {};
    std::function<bool(const QString &refId)> tableExists = {};
};

// ":…" becomes its code; other text is only trimmed. ":@…" sets `raw`.
bool TakeScript(QString &text, bool *raw = nullptr);

// Has `utils`, _() and format(), in a report also `options`, option() and `dataProcessor`. Ten seconds are enough for any script.
class ReportScript : public platform::Script
{
public:
    explicit ReportScript(const ScriptSurroundings &surroundings);
    // The code's value as text. Messages show `name` in its place.
    QString Run(const QString &code, const QString &name = {});

private:
    QString runCompiled(const QString &code);
    QHash<QString, QString> m_functions; // by what their code has around its texts
};

} // namespace jxReport
