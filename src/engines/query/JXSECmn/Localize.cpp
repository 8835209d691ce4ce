#include "JXSECmn/Localize.h"
#include "jxReport/Templates.h"
#include "platform/system/Application.h"
#include "zqVaxoUtils/uStorage.h"

namespace JXSECmn {

bool ReportsLocalization()
{
    return zqVaxoUtils::TZQStorage().ReadVariant(u"KERNEL"_qs, u"reports.localization"_qs, false).toBool();
}

TLocalize LocalizeInit(int projectId)
{
    TLocalize language;
    if (ReportsLocalization()) {
        const auto make = platform::exported<decltype(NewGnuGettextInstance)>(u"jxReport"_qs, "NewGnuGettextInstance");
        language.Translator = make(projectId);
        language.Locale = language.Translator->GetLocale();
    }
    return language;
}

QString LocalizeW(const TLocalize &language, const QString &text)
{
    return language.Translator && !text.isEmpty() ? language.Translator->GetText(text) : text;
}

} // namespace JXSECmn
