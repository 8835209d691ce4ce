/*
 * Builds the rules for one search engine out of three table files. Each table passes through
 * forEachRow, which sorts its rows and turns a failed read or an empty table into one error for
 * the log. The constructor of TdmSeData settles the engine first, since the choice of rules
 * compares each row with its name.
 */
#include "Gradecore/SeData.h"
#include "Gradecore/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QRegularExpression>
#include <numeric>

using namespace Qt::StringLiterals;

namespace Gradecore {

namespace {

// Refers to the table without owning it, so a Row is good only while forEachRow runs; callbacks
// copy out what they keep.
struct Row
{
    const zqExport::MemoryTable &table;
    int row;

    QString text(QStringView field) const { return table.value(row, field).toString(); }
    int number(QStringView field) const { return table.value(row, field).toInt(); }
};

// Goes through the rows in the order of a field. Rows of the rule base are never missing, so an empty table is a damaged one.
void forEachRow(const QString &name, QStringView order, const std::function<void(const Row &)> &use)
{
    zqExport::MemoryTable table;
    bool isRead = false;
    // An exception from the loader leaves isRead false, so it ends in the same message as an empty
    // table.
    try {
        isRead = zqExport::KBMTLoadFromFileEx(platform::programFile(u"DB/"_s + name), table);
    } catch (const Exception &) {
    }
    if (!isRead || table.rows.isEmpty())
        throw EMessageForLog(tr("Could not open the search engine database. Please close Sorvane, open Vaultry (its backup tool) "
                                "and run the \"Check and optimize\" operation. If the error persists, try to "
                                "restore your data files from backup."));
    std::vector<int> rows(size_t(table.rows.size()));
    std::iota(rows.begin(), rows.end(), 0);
    // Stable, so rows with equal numbers keep the table's order; a field that is no number sorts
    // as 0.
    std::ranges::stable_sort(rows, {}, [&](int row) { return table.value(row, order).toInt(); });
    for (const int row : rows)
        use({table, row});
}

} // namespace

QString TSearchEngine::RobotName() const
{
    // "Mozilla/5.0 (compatible; Googlebot/2.1; …)", or the name itself.
    static const QRegularExpression name(uR"(^(?:.*compatible;\s*)?([\w-]+))"_s);
    // An agent without "compatible;" gives its leading word, "Somebot" for "Somebot/1.0"; with no
    // match the result is empty.
    return name.match(Bot).captured(1);
}

QList<TSearchEngine> LoadEngineList()
{
    QList<TSearchEngine> engines;
    forEachRow(u"OptimizeBase8.qmt"_s, u"ORDER", [&](const Row &row) {
        engines.append({row.text(u"SENAME"), row.text(u"MAINURL").remove(u"http://"_s), row.number(u"SECODE"), row.text(u"SEBOT"),
                        row.number(u"DENS_BM"), row.number(u"SE_BM"), row.table.value(row.row, u"DENS_MIN").toDouble()});
    });
    return engines;
}

TdmSeData::TdmSeData(const QString &engineName)
{
    const QList<TSearchEngine> engines = LoadEngineList();
    const auto named = std::ranges::find(engines, engineName, &TSearchEngine::Name);
    // first() has an engine to return, as an empty table has thrown already.
    Engine = named == engines.end() ? engines.first() : *named;

    forEachRow(u"SeParams7.qmt"_s, u"Sort_ID", [&](const Row &row) {
        // indexOf gives -1 for other texts, which become 0, Measured; "subtitle" is found at 1 and
        // becomes 2, Subtitle.
        const auto type = QStringList{u"title"_s, u"subtitle"_s, u"par_title"_s}.indexOf(row.text(u"ParType")) + 1;
        Parameters.append({row.text(u"ParId"), row.text(u"Parent"), row.text(u"ParName"), TParameter::Type(type)});
    });
    HideParameters(u"__"_s);

    // A rule for "*" holds for each engine that has none of its own.
    forEachRow(u"ParDescr8.qmt"_s, u"MinValue", [&](const Row &row) {
        // The order of the rows doesn't matter here: the engine's own row overwrites a "*" rule
        // read earlier, and a "*" row met later is skipped.
        const QString id = row.text(u"ParId"), engine = row.text(u"SeName");
        if (engine != Engine.Name && (engine != u"*" || Rules.contains(id)))
            return;
        // The table files "too high" under MessageID and "within" under MessageIDmax, crosswise to the texts.
        TRule &rule = Rules[id] = {};
        if (row.table.value(row.row, u"Controled").toBool())
            rule = {row.number(u"MinValue"), row.number(u"MaxValue"), {row.text(u"MessageIDmin"), row.text(u"MessageTextmin")},
                    {row.text(u"MessageIDmax"), row.text(u"MessageText")}, {row.text(u"MessageID"), row.text(u"MessageTextmax")}, true};
    });
    // Rules that aren't controlled go only now, because until here their entries kept "*" rows
    // from filling in for the engine's own.
    Rules.removeIf([](const auto &rule) { return !rule.value().Controled; });
}

void TdmSeData::HideParameters(const QString &beginning)
{
    Parameters.removeIf([&](const TParameter &parameter) { return parameter.ParId.startsWith(beginning); });
}

} // namespace Gradecore
