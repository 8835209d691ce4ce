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
    // How its readers write numbers and dates: as the user does whose computer has that language, whatever the country. Who writes English
    // abroad may do so for any country: "5 Dec 2026" is one day to all, "12/5/26" another in London than in New York.
    QLocale GetLocale() const
    {
        const QString language = GetLanguage();
        if (language == QLocale::languageToCode(QLocale().language()))
            return {};
        QLocale locale(language == u"en" ? QStringLiteral("C") : language);
        locale.setNumberOptions(QLocale::DefaultNumberOptions); // there "1234" otherwise
        return locale;
    }
    virtual QString GetText(const QString &text) = 0; // the text itself when there is no translation
    virtual QString GetText(const QString &text, int number) = 0; // in the plural form for the number
};

QString ReportLanguage(int project); // "en" when none is set
Ref<IreportTranslation> NewTranslation(const QString &language);

} // namespace jxReport
