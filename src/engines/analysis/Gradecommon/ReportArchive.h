#pragma once
// The list of the HTML reports that a kind of analysis has written, kept beside them.
#include "Gradecommon/Documents.h"
#include <QDateTime>
#include <vector>

namespace Gradecommon {

inline const QString _STR_ANAL_REPORTFILE = QStringLiteral("AnaliseReports.rpa");
inline const QString _STR_ANAL_REPORTSTREAM = QStringLiteral("AnaliseReports");
inline const QString _STR_DENS_REPORTFILE = QStringLiteral("DensityReports.rpa");
inline const QString _STR_DENSITY_REPORTSTREAM = QStringLiteral("DensityReports");
inline const QString _STR_SE_REPORTFILE = QStringLiteral("SEViewReports.rpa");
inline const QString _STR_SEVIEW_REPORTSTREAM = QStringLiteral("SEViewReports");
inline const QString _STR_RANK_REPORTSTREAM = QStringLiteral("RankingReports");

struct TWideReportItem;

// Oldest first. Pointers and references into it hold until the next Add().
struct TWideReportItems : std::vector<TWideReportItem>
{
    TWideReportItem &Add(); // with the next RepIndex
    int GetMaxRepIndex() const;
    TWideReportItem *FindReport(const QString &fileName); // letter case ignored
    TWideReportItem *FindReportEx(const QString &text);   // whose file name occurs in the text
};

struct TWideReportItem
{
    int RepIndex = 0;
    QString ReportFileName; // below the manager's Root
    QString ReportTitle;
    QDateTime ReportDate;
    QString ProfileName, ProfileDescription, PageUrl, KeyWords;
    TWideReportItems SubReportItems;

    void fields(auto &&field)
    {
        field("RepIndex", RepIndex);
        field("ReportFileName", ReportFileName);
        field("ReportTitle", ReportTitle);
        field("ReportDate", ReportDate);
        field("ProfileName", ProfileName);
        field("ProfileDescription", ProfileDescription);
        field("PageUrl", PageUrl);
        field("KeyWords", KeyWords);
    }
};

class TWideRepArcManager : public TWideDocStre
{
public:
    QString RepFileMask; // what report file names begin with
    TWideReportItems ReportItems;

    QString GetNextRepFileName() const;
    bool DeleteReport(int index); // with its file. False: no such report
    bool DeleteSubReport(int index, int subReport);
    bool ViewReport(int index) const; // false: no such report or file
    void SaveRepAs(const QString &target, int index) const; // replaces the target
    QStringList GetProfList() const; // the profiles' descriptions, sorted

protected:
    QVariantMap published() const override;
    void publish(const QVariantMap &values) override;

private:
    QString existingFile(const TWideReportItems &items, int index) const; // empty: none
    bool remove(TWideReportItems &items, int index) const;
};

// Loads the archive of a folder, or prepares a new one there. Throws when it can't be read: a new one would replace it.
void SetArcMProp(TWideRepArcManager &archive, const QString &stream, const QString &root, const QString &fileName);

} // namespace Gradecommon
