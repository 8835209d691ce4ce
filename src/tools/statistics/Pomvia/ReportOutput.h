#pragma once
// The report on the screen as a web page, a CSV file and an Excel sheet.
#include "Statcore/StatView.h"
#include <QTemporaryDir>

namespace Pomvia {

class TReportTree;

QString TemplateFile(const QString &name);
QString LogoFile(); // the user's; empty: none is wanted

struct TReportContent
{
    const Statcore::TStatView &View;
    const Statcore::TShownReport &Shown;
    QList<TReportTree *> Tables;
    QByteArray Chart; // PNG; empty while it is hidden
};

// The files lie in a folder of their own, which goes with this object. Main thread.
class TReportFiles
{
public:
    explicit TReportFiles(const TReportContent &content);

    QString WritePage() const; // gives its file
    void WriteCsv(const QString &fileName) const;
    void WriteWorkbook(const QString &fileName) const;

private:
    QString title(const char *separator) const;
    QString period() const;
    QString summary() const;

    const TReportContent m_content;
    QTemporaryDir m_folder;
};

} // namespace Pomvia
