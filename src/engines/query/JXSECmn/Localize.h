#pragma once
// Reports in the language that a project's client reads.
//
//     const TLocalize language = LocalizeInit(project);
//     title = LocalizeW(language, "Created on:");
//     day = language.Locale.toString(date, QLocale::ShortFormat);
#include "platform/objects/Interface.h"
#include <QLocale>

namespace jxReport {
class IreportTranslation;
}

namespace JXSECmn {

struct TLocalize
{
    Ref<jxReport::IreportTranslation> Translator; // none while reports aren't translated
    QLocale Locale;
};

bool ReportsLocalization();            // does the user want translated reports?
TLocalize LocalizeInit(int projectId); // the host's id
QString LocalizeW(const TLocalize &language, const QString &text);

} // namespace JXSECmn
