/*
 * Builds the report archive that a test runs against, and gives short ways to create reports and
 * compare their rows. A test first chooses its definitions, the shipped ones or its own, then
 * makes a report by id, takes its processor and prints the resulting tree as one line of text. The
 * archive has one fixed path in the program folder, so each choice replaces the one before.
 */
#pragma once
// A jxReport.dat in the test's program folder, with one report a transformation.
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "jxReport/Processor.h"
#include "platform/system/Application.h"
#include <QBuffer>
#include <QDir>
#include <QFile>

namespace testing_reports {

using Documents = QMap<QString, QString>; // by transform id

inline QString definitionsFile()
{
    return platform::programFolder() + "/Templates/jxReport.dat";
}

// Those that ship, until a test writes its own.
inline void useShippedDefinitions()
{
    static const QString kept = definitionsFile() + ".shipped";
    // Copied only while there is no such copy, so a test's own file doesn't take the place of the
    // shipped one. QFile::copy() doesn't overwrite, hence the removal below.
    if (!QFile::exists(kept))
        QFile::copy(definitionsFile(), kept);
    QFile::remove(definitionsFile());
    QFile::copy(kept, definitionsFile());
}

inline void writeDefinitions(const Documents &transformations, const QString &reports = {})
{
    // Called for the copy it keeps, which must exist before the file is removed here.
    useShippedDefinitions();
    const QString fileName = definitionsFile();
    QFile::remove(fileName);
    const auto archive = core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchive(fileName, jxFactory::ReadWrite);
    archive->BeginUpdate();
    const auto add = [&](const QString &name, const QString &text) {
        QByteArray bytes = text.toUtf8();
        QBuffer buffer(&bytes);
        buffer.open(QIODevice::ReadOnly);
        archive->AddObject(name)->LoadFromStream(buffer);
    };
    QString list;
    for (auto it = transformations.begin(); it != transformations.end(); ++it) {
        const bool plain = it.key().contains('.'); // a script, a style sheet
        // The id "sum" becomes the object "sum.rpt", wrapped in a root that declares both
        // prefixes; "sum.js" keeps its name and text. Both get an entry in the list.
        add(plain ? it.key() : it.key() + ".rpt",
            plain ? it.value() : "<report xmlns:transform='transform' xmlns:render='render'>" + it.value() + "</report>");
        list += "<report id='" + it.key() + "' name='Report " + it.key() + "'><transform id='" + it.key() + "'/></report>";
    }
    add("reports", "<viewer><reportmenu><reports>" + list + reports + "</reports></reportmenu></viewer>");
    archive->EndUpdate();
}

inline Ref<jxReport::IjxReport> newReport(const QString &id)
{
    return core::manager<jxReport::IreportManager>("jxReport")->CreateReport(id);
}

inline Ref<jxReport::IreportDataProcessor> processor(const Ref<jxReport::IjxReport> &report)
{
    return query<jxReport::IreportProcessorHolder>(report)->GetProcessor();
}

// "a=1 b=2|a=3 b=4": the cells of the rows.
inline QString listed(const Ref<jxReport::IreportTree> &tree)
{
    QStringList rows;
    for (auto row = tree->FirstRow(); row; row = row->Next()) {
        QStringList cells;
        for (auto cell = row->FirstObject(); cell; cell = cell->Next())
            cells << cell->ByName("ref_id") + '=' + cell->Value();
        rows << cells.join(' ');
    }
    return rows.join('|');
}

} // namespace testing_reports
