/*
 * Keeps a site's campaign types, campaigns and budgets, and works out what a user has changed in
 * them. Reading joins three packets in the order types, campaigns, budgets, since each list is
 * checked against the one before. Later the loaded and the edited state are compared row by row
 * through their ids, either to write the changes as text for the service or to replay them on
 * newer data. The nameless type 0 is appended whenever types are read or set, so campaigns without
 * a type find one too.
 */
#include "Statcore/Campaigns.h"
#include <QLocale>
#include <cmath>

namespace Statcore {
namespace {

// Null when no row has the id. The pointer lasts only until the list changes, and for a const list
// it points to const.
template<class Rows>
auto withId(Rows &rows, int id) -> decltype(rows.data())
{
    const auto found = std::ranges::find(rows, id, &Rows::value_type::Id2);
    return found == rows.end() ? nullptr : &*found;
}

// The service expects them in this order, by which a comma gets two backslashes.
QString valuesOf(const TCampaignType &type)
{
    return QString(type.Category).replace(u',', "\\,").replace(u';', "\\;").replace(u'\\', "\\\\");
}

QString valuesOf(const TCampaign &campaign)
{
    return QString("%1,%2").arg(campaign.Type).arg(campaign.CostType);
}

QString valuesOf(const TBudget &budget)
{
    // Written with a point whatever the user's language: 1050 gives "10.50".
    return QString::number(double(budget.Hundredths) / 100, 'f', 2);
}

// Whole rows are compared, so a mere change of order yields nothing. Rows that are new or differ
// come first, then the bare ids of deleted ones.
template<class Row>
QString changesOf(const QList<Row> &loaded, const QList<Row> &edited)
{
    QString text;
    for (const Row &row : edited) {
        if (!loaded.contains(row))
            text += QString::number(row.Id2) + u',' + valuesOf(row) + u';';
    }
    for (const Row &row : loaded) {
        if (!withId(edited, row.Id2))
            text += QString::number(row.Id2) + u';';
    }
    return text;
}

// Rows that only the other user has added or changed stay as they are. A row changed here but
// deleted there stays deleted, because it is in the loaded list and no longer in the current one.
template<class Row>
void addChanges(QList<Row> &current, const QList<Row> &loaded, const QList<Row> &edited)
{
    for (const Row &row : edited) {
        if (Row *now = loaded.contains(row) ? nullptr : withId(current, row.Id2))
            *now = row;
        else if (!withId(loaded, row.Id2))
            current.append(row);
    }
    current.removeIf([&](const Row &row) { return withId(loaded, row.Id2) && !withId(edited, row.Id2); });
}

} // namespace

void TCampaigns::Read(const TDataPacket &types, const TDataPacket &campaigns, const TDataPacket &budgets)
{
    Types.clear();
    Campaigns.clear();
    Budgets.clear();
    for (const QVariantList &row : types.Rows) {
        // Id 0 is kept free for the nameless type, which has to be there before the campaigns are
        // checked.
        if (const int id = types.Value(row, "Id").toInt())
            Types.append({id, types.Value(row, "adv_category").toString()});
    }
    Types.append(TCampaignType());
    for (const QVariantList &row : campaigns.Rows) {
        const auto value = [&](const char *field) { return campaigns.Value(row, field); };
        if (const int type = value("id_adv_category").toInt(); withId(Types, type))
            Campaigns.append({value("Id").toInt(), type, value("adv_campaign").toString(), value("cost_type").toInt()});
    }
    for (const QVariantList &row : budgets.Rows) {
        const auto value = [&](const char *field) { return budgets.Value(row, field); };
        // CampaignOf() relies on this check. Rounding matters: 19.99 * 100 is slightly below 1999
        // as a double and would lose a hundredth if cut.
        if (const int campaign = value("id_adv_campaign").toInt(); withId(Campaigns, campaign))
            Budgets.append({value("Id").toInt(), campaign, value("DT").toString(), qRound64(value("budget").toDouble() * 100)});
    }
}

// The budget's campaign must be in Campaigns, as there is no check for null.
TCampaign &TCampaigns::CampaignOf(const TBudget &budget)
{
    return *withId(Campaigns, budget.Campaign);
}

QList<QDate> TCampaigns::Months() const
{
    // Serves as a sorted set: several budgets of a month give one key.
    QMap<QDate, bool> months;
    for (const TBudget &budget : Budgets)
        months.insert(MonthKeyToDate(budget.Month), true);
    return months.keys();
}

void TCampaigns::CopyBudgets(QDate from, QDate to)
{
    // Collected first, so the order of the budgets doesn't matter. A campaign without an earlier
    // budget keeps its 0, and no budgets are added for months that lack them.
    QHash<int, qint64> earlier;
    for (const TBudget &budget : std::as_const(Budgets)) {
        if (MonthKeyToDate(budget.Month) == from)
            earlier.insert(budget.Campaign, budget.Hundredths);
    }
    for (TBudget &budget : Budgets) {
        if (!budget.Hundredths && MonthKeyToDate(budget.Month) == to)
            budget.Hundredths = earlier.value(budget.Campaign);
    }
}

// The given list must come without the nameless type, which is appended here.
void TCampaigns::SetTypes(const QList<TCampaignType> &named)
{
    Types = named;
    Types.append(TCampaignType());
    for (TCampaign &campaign : Campaigns) {
        if (!withId(Types, campaign.Type))
            campaign.Type = 0;
    }
}

std::optional<qint64> TypedBudget(QString text)
{
    constexpr double most = 10'000'000;
    text.removeIf([](QChar sign) { return sign.isSpace() || sign == u'-' || sign == u'\'' || sign == u'’' || sign.category() == QChar::Symbol_Currency; });
    // A cleared field means a budget of 0, not a mistake.
    if (text.isEmpty())
        return 0;
    // What makes no number in the user's language was typed with another one's signs: "10.50" in German. Qt also refuses the "1.500" of
    // Spaniards, who write four digits without a point, too.
    const bool hasComma = QLocale().decimalPoint() == u',';
    // The first language that accepts the text wins. For a German user "1.234" is 1234, while
    // "1,234.56" fails in German and is read as English, giving 123456 hundredths.
    for (const QLocale &locale : {QLocale(), QLocale(hasComma ? QLocale::German : QLocale::English), QLocale(hasComma ? QLocale::English : QLocale::German)}) {
        bool isNumber = false;
        // Qt also reads "inf" and "nan" as numbers, which are refused here. Larger amounts are cut
        // to ten million.
        if (const double amount = locale.toDouble(text, &isNumber); isNumber && std::isfinite(amount))
            return qRound64(std::min(amount, most) * 100);
    }
    return {};
}

TCampaignChanges ChangesOf(const TCampaigns &loaded, const TCampaigns &edited)
{
    return {changesOf(loaded.Types, edited.Types), changesOf(loaded.Campaigns, edited.Campaigns), changesOf(loaded.Budgets, edited.Budgets)};
}

TCampaigns WithChanges(TCampaigns current, const TCampaigns &loaded, TCampaigns edited)
{
    // Taken over both lists, so a new number clashes with neither. Together they must not be
    // empty, which the nameless type sees to.
    int lastType = std::ranges::max(edited.Types + current.Types, {}, &TCampaignType::Id2).Id2;
    for (TCampaignType &type : edited.Types) {
        if (withId(loaded.Types, type.Id2) || !withId(current.Types, type.Id2))
            continue;
        ++lastType; // both have added a type under that id
        // The campaigns follow their type. If both users have added a type 8, the one edited here
        // becomes 9, and its campaigns must not end up under the other user's 8.
        for (TCampaign &campaign : edited.Campaigns)
            campaign.Type = campaign.Type == type.Id2 ? lastType : campaign.Type;
        type.Id2 = lastType;
    }
    addChanges(current.Types, loaded.Types, edited.Types);
    addChanges(current.Campaigns, loaded.Campaigns, edited.Campaigns);
    addChanges(current.Budgets, loaded.Budgets, edited.Budgets);
    // SetTypes() appends the nameless type again and moves campaigns to it whose type is gone. It
    // gets a copy, as it assigns to the very list it would otherwise read.
    current.Types.removeIf([](const TCampaignType &type) { return !type.Id2; });
    current.SetTypes(QList(current.Types));
    current.RefScheme = edited.RefScheme;
    // The other user's percentage stays unless it was changed here. BaseId remains that of the
    // current data.
    if (edited.Percent != loaded.Percent)
        current.Percent = edited.Percent;
    return current;
}

} // namespace Statcore
