#pragma once
// A project's reports, of all three kinds.
#include <QDateTime>
#include <QStringList>
#include <vector>

namespace Pagegrader {

enum TReportType { rtAdvice, rtDensity, rtSEView };
QString ReportName(TReportType type); // "Density report"

struct TReport
{
    TReportType Type;
    QString File; // its whole path
    QString Page; // as the list of pages stores it
    QString Text; // date and title
    QDateTime Date;
    bool operator==(const TReport &) const = default; // the name of a deleted one is given again
};

class TArchives
{
public:
    void open(const QString &folder);
    void reload();
    const QString &folder() const { return m_folder; }
    const std::vector<TReport> &reports() const { return m_reports; } // by type, and of each the oldest first
    const TReport *find(const QString &file) const;
    void remove(const QStringList &files);

private:
    QString m_folder;
    std::vector<TReport> m_reports;
};

bool SameAddress(QString a, QString b); // of two pages of a project

} // namespace Pagegrader
