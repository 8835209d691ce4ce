/*
 * Keeps the list of written HTML reports, each with a list of sub-reports, and works on their
 * files in the folder Root. SetArcMProp comes first: it sets the folder, then loads the list or
 * prepares an empty one. published and publish carry the list out and in as nested variant maps.
 * Viewing, saving and deleting find a file through existingFile, where a bad index, an empty name
 * and a missing file all give an empty path.
 */
#include "Gradecommon/ReportArchive.h"
#include "core/Fields.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqUtils/gvMisc.h"
#include <QDir>

using namespace Qt::StringLiterals;

namespace Gradecommon {

TWideReportItem &TWideReportItems::Add()
{
    // One above the highest, so gaps stay: after 1, 2 and 5 comes 6. The number of a deleted last
    // report is given again.
    const int index = GetMaxRepIndex() + 1;
    emplace_back().RepIndex = index;
    return back();
}

int TWideReportItems::GetMaxRepIndex() const
{
    int highest = 0;
    for (const TWideReportItem &item : *this)
        highest = std::max(highest, item.RepIndex);
    return highest;
}

TWideReportItem *TWideReportItems::FindReport(const QString &fileName)
{
    for (TWideReportItem &item : *this)
        if (item.ReportFileName.compare(fileName, Qt::CaseInsensitive) == 0)
            return &item;
    return nullptr;
}

TWideReportItem *TWideReportItems::FindReportEx(const QString &text)
{
    // An empty name has to be skipped, since every text contains it. Unlike FindReport this one
    // minds letter case.
    for (TWideReportItem &item : *this)
        if (!item.ReportFileName.isEmpty() && text.contains(item.ReportFileName))
            return &item;
    return nullptr;
}

static QVariantList toList(const TWideReportItems &items)
{
    QVariantList list;
    for (const TWideReportItem &item : items) {
        QVariantMap values = core::readFields(item);
        // fields() doesn't name the sub-reports, so they are added by hand. The recursion ends at
        // a report whose list is empty.
        values.insert(u"SubReportItems"_s, toList(item.SubReportItems));
        list.append(values);
    }
    return list;
}

static TWideReportItems fromList(const QVariantList &list)
{
    TWideReportItems items;
    for (const QVariant &entry : list) {
        const QVariantMap values = entry.toMap();
        // The reference stays good during the recursion below, which builds a list of its own.
        TWideReportItem &item = items.emplace_back();
        core::writeFields(item, values);
        item.ReportFileName = item.ReportFileName.section(u'/', -1); // the list may be of anybody's backup: no file elsewhere goes with it
        item.SubReportItems = fromList(values.value(u"SubReportItems"_s).toList());
    }
    return items;
}

QVariantMap TWideRepArcManager::published() const
{
    return {{u"RepFileMask"_s, RepFileMask}, {u"ReportItems"_s, toList(ReportItems)}};
}

void TWideRepArcManager::publish(const QVariantMap &values)
{
    RepFileMask = values.value(u"RepFileMask"_s).toString().section(u'/', -1); // as with the reports' names
    ReportItems = fromList(values.value(u"ReportItems"_s).toList());
}

QString TWideRepArcManager::GetNextRepFileName() const
{
    QString name;
    // With 4 as the highest index the first try is 5, and each file already there moves it one
    // further. Nothing is reserved: a second call gives the same name until a file or an entry has
    // taken it.
    int number = ReportItems.GetMaxRepIndex();
    do
        name = RepFileMask + QString::number(++number) + u".htm"_s;
    while (QFile::exists(Root + name)); // of a list that was lost
    return name;
}

QString TWideRepArcManager::existingFile(const TWideReportItems &items, int index) const
{
    if (index < 0 || index >= int(items.size()) || items[index].ReportFileName.isEmpty())
        return {};
    // Nothing is put between the two, so Root has to end with its separator.
    const QString file = Root + items[index].ReportFileName;
    return QFileInfo(file).isFile() ? file : QString();
}

bool TWideRepArcManager::remove(TWideReportItems &items, int index) const
{
    if (index < 0 || index >= int(items.size()))
        return false;
    // The entry goes even if its file is already gone; true only says that the index was valid.
    if (const QString file = existingFile(items, index); !file.isEmpty())
        QFile::remove(file);
    items.erase(items.begin() + index);
    return true;
}

bool TWideRepArcManager::DeleteReport(int index)
{
    return remove(ReportItems, index);
}

bool TWideRepArcManager::DeleteSubReport(int index, int subReport)
{
    // The outer index is checked here, before it is used as a subscript; remove checks the inner
    // one.
    return index >= 0 && index < int(ReportItems.size()) && remove(ReportItems[index].SubReportItems, subReport);
}

bool TWideRepArcManager::ViewReport(int index) const
{
    const QString file = existingFile(ReportItems, index);
    return !file.isEmpty() && zqFileUtils::OpenAssocBrowserNewWindow(file);
}

void TWideRepArcManager::SaveRepAs(const QString &target, int index) const
{
    const QString file = existingFile(ReportItems, index);
    if (!file.isEmpty() && !target.isEmpty())
        platform::writeFile(target, platform::readFile(file));
}

QStringList TWideRepArcManager::GetProfList() const
{
    QStringList profiles;
    for (const TWideReportItem &item : ReportItems)
        profiles += item.ProfileDescription;
    // Duplicates are compared with letter case but sorted without it, so "Shop" and "shop" both
    // stay.
    profiles.removeDuplicates();
    profiles.sort(Qt::CaseInsensitive);
    return profiles;
}

void SetArcMProp(TWideRepArcManager &archive, const QString &stream, const QString &root, const QString &fileName)
{
    archive.RepStream = stream;
    archive.Root = root;
    if (archive.LoadFromDocFile(fileName))
        return;
    // A failed load has two meanings. Only when no such file exists may the code go on with an
    // empty list.
    if (QFile::exists(root + fileName))
        throw Exception(tr("The list of reports %1 cannot be read. Move it away to begin a new one.").arg(root + fileName));
    // For the stream "DensityReports" the first report becomes "DensityReportsRep-1.htm".
    archive.RepFileMask = stream + u"Rep-"_s;
    if (!QDir().mkpath(root))
        archive.Root = zqUtils::ExePath();
}

} // namespace Gradecommon
