/*
 * Keeps a list in memory of a project's reports, read from three archive files in the project's
 * folder, and answers lookups from it. Opening a folder and removing reports both end in a reload,
 * so the list follows what the files hold. Reading and deleting share one walk over the kinds,
 * whose fixed order is what sorts the list by type.
 */
#include "Pagegrader/Archives.h"
#include "Gradecommon/ReportArchive.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include <QLocale>

namespace Pagegrader {

using namespace Gradecommon;

QString ReportName(TReportType type)
{
    return type == rtAdvice ? tr("Optimization report") : type == rtDensity ? tr("Density report") : tr("SE View report");
}

bool SameAddress(QString a, QString b)
{
    for (QString *address : {&a, &b}) {
        if (platform::isWebUrl(*address)) // all of one site, which may have moved to another server
            *address = "web:" + platform::canonicalUrl(*address).section(u'/', 3);
        while (address->endsWith(u'/'))
            address->chop(1);
    }
    return a == b;
}

static void forEachArchive(const QString &folder, const std::function<void(TReportType, TWideRepArcManager &, const QString &file)> &use)
{
    const std::tuple<TReportType, QString, QString> kinds[] = {{rtAdvice, _STR_ANAL_REPORTSTREAM, _STR_ANAL_REPORTFILE},
                                                               {rtDensity, _STR_DENSITY_REPORTSTREAM, _STR_DENS_REPORTFILE},
                                                               {rtSEView, _STR_SEVIEW_REPORTSTREAM, _STR_SE_REPORTFILE}};
    for (const auto &[type, stream, file] : kinds) {
        TWideRepArcManager archive;
        archive.Root = folder;
        archive.RepStream = stream;
        // A kind whose archive doesn't load is passed over, and the others are still used.
        if (archive.LoadFromDocFile(file))
            use(type, archive, file);
    }
}

void TArchives::open(const QString &folder)
{
    m_folder = folder;
    reload();
}

void TArchives::reload()
{
    m_reports.clear();
    forEachArchive(m_folder, [this](TReportType type, TWideRepArcManager &archive, const QString &) {
        for (const TWideReportItem &item : archive.ReportItems) {
            m_reports.push_back({type, m_folder + item.ReportFileName, item.PageUrl,
                                 QLocale().toString(item.ReportDate, QLocale::ShortFormat) + u' ' + item.ReportTitle, item.ReportDate});
        }
    });
}

const TReport *TArchives::find(const QString &file) const
{
    // The result points into m_reports, so it holds only until the next reload.
    const auto found = std::ranges::find(m_reports, file, &TReport::File);
    return found == m_reports.end() ? nullptr : &*found;
}

void TArchives::remove(const QStringList &files)
{
    forEachArchive(m_folder, [&](TReportType, TWideRepArcManager &archive, const QString &file) {
        bool changed = false;
        // Backwards, because a deletion moves the later items down and would make a rising index
        // skip one.
        for (int index = int(archive.ReportItems.size()); index-- > 0;) {
            if (files.contains(m_folder + archive.ReportItems[size_t(index)].ReportFileName))
                changed |= archive.DeleteReport(index);
        }
        if (changed)
            archive.SaveToDocFile(file);
    });
    reload();
}

} // namespace Pagegrader
