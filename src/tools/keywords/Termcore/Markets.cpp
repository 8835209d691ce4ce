/*
 * Reads the shipped lists of languages, countries, currencies and bid sources, and derives from
 * the options the market to ask about. One table holds both the entries and the control rows that
 * tell which group number belongs to which list. TMarket looks up the chosen entries, turns them
 * into the form that is sent, and hashes them into the key under which the figures are kept.
 */
#include "Termcore/Markets.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/Knowledge.h"
#include "zqExport/WrappedDataKBMT.h"
#include "zqUtils/CommaText.h"

namespace Termcore {
namespace {

zqExport::MemoryTable shipped(const QString &name)
{
    zqExport::MemoryTable table;
    const QString file = platform::programFile("DB/" + name);
    if (!zqExport::KBMTLoadFromFileEx(file, table))
        throw Exception(tr("Cannot read %1.").arg(file));
    return table;
}

TEstimatorLists readLists()
{
    TEstimatorLists lists;
    const zqExport::MemoryTable table = shipped("GTEstimator.qmt");
    QHash<QString, QString> controls;
    QMap<int, QList<TEstimatorEntry>> byNumber;
    for (int row = 0; row < table.rows.size(); ++row) {
        const TEstimatorEntry entry{table.value(row, u"ID").toInt(), table.value(row, u"Order").toInt(),
                                    table.value(row, u"Description").toString(), table.value(row, u"Param").toString()};
        // Rows of group 0 are controls, kept by description. Entries are gathered by number first,
        // as a control may come after the entries it names. Orders below -1 are left out.
        if (const int group = table.value(row, u"Group").toInt(); !group)
            controls[entry.Description] = entry.Param;
        else if (entry.Order >= -1)
            byNumber[group] += entry;
    }
    // The names must stand in the order of TEstimatorGroup, because Entries() takes the group's
    // number less 1 as index. Sorting puts the default, with order -1, first, where Entry() looks
    // for it; equal orders keep the file's order.
    for (int group = 0; const char *control : {"Language_Group", "Country_Group", "Currency_Group"}) {
        lists.Groups[group] = byNumber.value(controls.value(control).toInt());
        std::ranges::stable_sort(lists.Groups[group++], {}, &TEstimatorEntry::Order);
    }
    lists.FirstChoice = {zqUtils::SplitCommaText(controls.value("Default_Languages")), zqUtils::SplitCommaText(controls.value("Default_Countries"))};

    const zqExport::MemoryTable sources = shipped("BidSources.qmt");
    for (int row = 0; row < sources.rows.size(); ++row)
        lists.BidSources += sources.value(row, u"SE_ID").toInt();
    return lists;
}

QString sentAs(const TEstimatorEntry &entry)
{
    // Param NZ with description New Zealand gives NZ=New+Zealand. An empty Param or one with an
    // asterisk in front gives an empty text, which stands for all.
    return entry.Param.isEmpty() || entry.Param.startsWith(u'*') ? QString() : entry.Param + u'=' + QString(entry.Description).replace(u' ', u'+');
}

} // namespace

const TEstimatorLists &TEstimatorLists::Get()
{
    return zqBase::Knowledge<readLists>();
}

TEstimatorEntry TEstimatorLists::Entry(TEstimatorGroup group, int id) const
{
    const QList<TEstimatorEntry> &entries = Entries(group);
    const auto found = std::ranges::find(entries, id, &TEstimatorEntry::Id);
    // With an empty list this is an entry with id 0 and empty texts.
    return found != entries.end() ? *found : entries.value(0);
}

TMarket::TMarket(TView view, const TOptions &options) : Currency("USD")
{
    // Such views keep an empty key and no country; only the currency is set.
    if (FindsKeywords(view))
        return;
    const TEstimatorLists &lists = TEstimatorLists::Get();
    const TEstimatorEntry country = lists.Entry(egCountries, view == vwPpc ? options.PpcCountry : view == vwDetails ? options.DetailsCountry : options.Country);
    Countries = sentAs(country);
    if (!Countries.isEmpty())
        CountryName = country.Description;
    if (view == vwPpc) {
        Languages = sentAs(lists.Entry(egLanguages, options.PpcLanguage));
        Currency = lists.Entry(egCurrencies, options.Currency).Param;
        Match = options.Match;
    }
    // For Germany outside vwPpc the hashed text is the number of maExact followed by
    // :DE=Germany::USD: and the last colon comes from the empty item. Any change to these parts or
    // their order would cut stored figures off from their names.
    Key = ViewName(view) + u':' + platform::md5Text(QStringList{QString::number(Match), Countries, Languages, Currency, {}}.join(u':').toUtf8());
}

} // namespace Termcore
