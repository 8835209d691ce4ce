#pragma once
// Texts of reports in the language that a client reads, from the catalogues Locale/<language>/LC_MESSAGES/report.mo.
//
//     const auto translation = NewTranslation(ReportLanguage(project)); // a tool has the export in jxReport/Templates.h
//     translation->GetText("Created on:");
#include "platform/objects/Interface.h"
#include <QLocale>

namespace jxReport {

class IreportTranslation : public virtual IInterface
{
public:
    static constexpr Iid<IreportTranslation> iid{"{8A4F0D5C-3C1B-4D0A-9A7E-2B5D8E6F1C34}"};
    virtual QString GetLanguage() const = 0;
    // How its readers write numbers and dates: as the user does whose computer has that language, whatever the country.
    QLocale GetLocale() const
    {
        const QString language = GetLanguage();
        return language == QLocale::languageToCode(QLocale().language()) ? QLocale() : QLocale(language);
    }
    virtual QString GetText(const QString &text) = 0; // the text itself when there is no translation
    virtual QString GetText(const QString &text, int number) = 0; // in the plural form for the number
};

QString ReportLanguage(int project); // "en" when none is set
Ref<IreportTranslation> NewTranslation(const QString &language);

} // namespace jxReport
