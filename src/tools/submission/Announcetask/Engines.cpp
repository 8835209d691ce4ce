/*
 * Loads the tables about search engines into memory and answers lookups by name or number. The
 * TEngineData constructor reads them one after another through readTable, which hands each row to
 * a callback; the maps it fills turn names into ids, and CategoryFor joins three such ids into a
 * key for the substitutes. TSubData's methods work on the templates and comma-separated fields of
 * one engine without further loading.
 */
#include "Announcetask/Engines.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqExport/WrappedDataKBMT.h"
#include "zqUtils/CommaText.h"

namespace Announcetask {
namespace {

struct Row
{
    const zqExport::MemoryTable &table;
    int index;

    QString text(QStringView field) const { return table.value(index, field).toString(); }
    int number(QStringView field) const { return table.value(index, field).toInt(); }
};

// False means that the table could not be loaded, whether the loader said so or threw; a table
// without rows still gives true.
bool readTable(const QString &name, const std::function<void(const Row &)> &read)
{
    zqExport::MemoryTable table;
    try {
        if (!zqExport::KBMTLoadFromFileEx(platform::programFile("DB/" + name), table))
            return false;
    } catch (const Exception &) {
        return false;
    }
    for (int i = 0; i < table.rows.size(); ++i)
        read({table, i});
    return true;
}

QStringList sortedNames(const QHash<QString, int> &ids)
{
    QStringList names = ids.keys();
    names.sort(Qt::CaseInsensitive);
    return names;
}

} // namespace

bool TSubData::Takes(const QString &detail) const
{
    // The quotes are part of the search, so "Title" is not found within a longer quoted name.
    return (RegURL + RegMask + SubmDescrScr).contains(u'"' + detail + u'"', Qt::CaseInsensitive)
        || (detail == u"Subcategory" && Takes("Category")); // which may have another name there for each subcategory
}

bool TSubData::TakesOnePageADay() const
{
    // A missing or unreadable first item becomes 0 and so counts as one page a day.
    return zqUtils::SplitCommaText(RegRules).value(0).toInt() <= 1;
}

QString TSubData::Country() const
{
    return zqUtils::SplitCommaText(QueryLanguage).value(0);
}

QString TSubData::Language() const
{
    return zqUtils::SplitCommaText(QueryLanguage).value(1);
}

TEngineData::TEngineData()
{
    const bool hasEngines = readTable("SeData.qmt", [this](const Row &row) {
        if (row.number(u"UsesInSubmiter")) {
            // Filled by position: the order must follow TSubData's fields, as a swap of two
            // strings would still compile.
            Engines += {row.text(u"SENAME"), row.text(u"MainURL"), row.text(u"RegURL"), row.text(u"RegMask"), row.text(u"SubmDescrScr"),
                        row.text(u"RegSkript"), row.text(u"RegConfirmStr"), row.text(u"DescrRegExp"), row.text(u"RegRules"),
                        row.text(u"grName").trimmed(), row.text(u"Deskription"), row.text(u"QueryLanguage"), row.number(u"Priority")};
        }
    });
    if (!hasEngines)
        throw Exception(tr("File open error") + " SeData.qmt");
    readTable("Category.qmt", [this](const Row &row) { m_categories[row.text(u"Name")] = row.number(u"ID"); });
    readTable("SubCategory.qmt", [this](const Row &row) { m_subcategories[row.number(u"CID")][row.text(u"Name")] = row.number(u"ID"); });
    readTable("Engines.qmt", [this](const Row &row) { m_engineIds[row.text(u"Name")] = row.number(u"ID"); });
    readTable("Substitute.qmt", [this](const Row &row) { m_substitutes[row.number(u"Code")] = row.text(u"Value"); });
    readTable("ManualStatus.qmt", [this](const Row &row) { Statuses += {row.number(u"ID"), row.text(u"Description"), row.number(u"Status") != 0}; });
}

const TSubData *TEngineData::Find(const QString &name) const
{
    const auto found = std::ranges::find(Engines, name, &TSubData::SENAME);
    return found == Engines.end() ? nullptr : &*found;
}

const TManualStatus *TEngineData::FindStatus(int id) const
{
    const auto found = std::ranges::find(Statuses, id, &TManualStatus::ID);
    return found == Statuses.end() ? nullptr : &*found;
}

QStringList TEngineData::Categories() const
{
    return sortedNames(m_categories);
}

QStringList TEngineData::SubCategories(const QString &category) const
{
    // -1 stands for an unknown category, so that it is not looked up as id 0.
    return sortedNames(m_subcategories.value(m_categories.value(category, -1)));
}

QString TEngineData::CategoryFor(const QString &engine, const QString &category, const QString &subcategory) const
{
    if (!m_engineIds.contains(engine) || !m_categories.contains(category))
        return category;
    const int id = m_categories[category];
    // Engine 12 with category 5 gives 12005000, and subcategory 7 makes it 12005007. Without a
    // substitute for the latter the former is tried, and after that the category's own name stays.
    // An unknown subcategory adds 0.
    const qint64 code = m_engineIds[engine] * 1'000'000LL + id * 1000;
    return m_substitutes.value(code + m_subcategories.value(id).value(subcategory), m_substitutes.value(code, category));
}

} // namespace Announcetask
