#pragma once
// How the query tools reach their settings, the report engine and the lists of other tools.
#include "JXSECmn/ReportStore.h"

namespace jxReport {
class IjxReport;
class IjxReportMessage;
}

namespace JXSECmn {

// Values below the product's key: reg_GetInt("Zarazi\\Reports\\MySiteRate\\7", "View", 0). That one can't be written is only logged.
bool reg_GetBool(const QString &subkey, const QString &name, bool missing = false);
int reg_GetInt(const QString &subkey, const QString &name, int missing = 0);
QString reg_GetWide(const QString &subkey, const QString &name, const QString &missing = {});
void reg_SetBool(const QString &subkey, const QString &name, bool value);
void reg_SetInt(const QString &subkey, const QString &name, int value);
void reg_SetWide(const QString &subkey, const QString &name, const QString &value);
void reg_Delete(const QString &subkey, const QString &name);
// Where a table keeps its layout, as two lines: for this profile, and for the project's profiles that have none yet.
QString getUiParam(const QString &key, int project, int profile, const QString &name = {});

// Settings of a view in one line: View=2,"Filter=My own".
QString ValueFromCommaText(const QString &text, const QString &name);
void ValueToCommaText(QString &text, const QString &name, const QString &value);

// None without the library that makes them.
Ref<jxReport::IjxReport> NewJXReport(const QString &reportId);
Ref<jxReport::IjxReportMessage> NewJXReportMessage();
Ref<IInterface> NewJXReportDS(const Guid &source);
Ref<core::InamedValues> NewNamedValues();
QString GetLogoFileName(); // the user's own for reports, else the suite's

enum TPhraseType { ptKeyword = 0, ptCompetitor = 1, ptOwnPage = 10, ptLinkCompetitor = 11 };
struct TImportedPhrase
{
    QString Text, Description;
    int Mark = -1;
    bool Checked = true;
    std::optional<int> Visits;
};
// The user picks them from another tool's list; none when that was cancelled. `ownExporter` isn't offered. Main thread.
QList<TImportedPhrase> ImportPhrases(const QString &ownExporter, int projectGlobalId, int phraseType);
QList<TImportedPhrase> ImportPhrases(const ReportStore &store, int phraseType);

} // namespace JXSECmn
