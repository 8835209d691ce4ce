#include "Termcore/ViewData.h"
#include "JXSECmn/Values.h"
#include "JXSEJobCmn/KBWork.h"
#include "jxReportOnline/Keywords.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include "zqBase/OnlineService.h"
#include "zqDataStore/uIdStoreTools.h"
#include <QLocale>

using namespace JXSECmn;
using JXSEJobCmn::TJXSEKBWork;

namespace Termcore {
namespace {

// Ids of a profile, as the position checker's editor writes them.
namespace field {
enum { Reports = -13, Engines = -101, ByPages = -105, Pages = -106, Results = -107, Subdomains = -109, Mirrors = -110 };
enum { CountedKinds = -115, MarkedKinds = -116, SpecialResults = -117 };
} // namespace field

QString settingsName(TView view)
{
    return ViewName(view) + ":jxse";
}

int detailsEngine(const TOptions &options)
{
    return TJXSEKBWork().GetRules(options.DetailsEngine, toolRankings, qmPlain) ? options.DetailsEngine : seGoogle;
}

TVisitsSource visitsSource(TVisitsSource chosen, const TServices &services)
{
    if (services.Pomvia && chosen != vsAnalytics)
        return vsPomvia;
    return services.Analytics && chosen != vsPomvia ? vsAnalytics : vsNone;
}

std::optional<double> numberOf(const std::optional<QString> &text)
{
    bool isNumber = false;
    const double number = text ? text->toDouble(&isNumber) : 0;
    return isNumber && std::isfinite(number) && number >= 0 ? std::optional(number) : std::nullopt;
}

} // namespace

TServices TServices::Of(int project)
{
    if (!zqBase::HasOnlineService())
        return {};
    return {true, jxReportOnline::Pomvia_Active(project), jxReportOnline::GoogleAnal_Active()};
}

TQuerySettings::TQuerySettings(const TDat &dat, TView view) : m_view(view), m_root(zqDataStore::IdStore_Create())
{
    const QString stored = dat.Value(dat.ProjectId(), settingsName(view)).value_or(QString());
    if (!zqDataStore::IdStore_FromStr(m_root, QByteArray::fromBase64(stored.toLatin1())))
        m_root->Clear();
    if (Engine())
        return;
    const auto profile = Profile();
    profile->GetChild(field::Engines)->SetValue(seGoogle, true);
    profile->SetValue(field::ByPages, true);
    profile->SetValue(field::Pages, 1);
    profile->SetValue(field::MarkedKinds, -4095);
}

void TQuerySettings::Store(TDat &dat) const
{
    dat.Store({{dat.ProjectId(), settingsName(m_view), QString::fromLatin1(zqDataStore::IdStore_ToStr(m_root).toBase64())}});
}

Ref<zqDataStore::IIdStore> TQuerySettings::Profile() const
{
    return m_root->GetChild(field::Reports)->GetChild(0)->GetChild(1);
}

int TQuerySettings::Engine() const
{
    const auto engines = Profile()->GetChild(field::Engines);
    for (const auto &[id, slot] : engines->slots()) {
        if (slot.value.toBool())
            return id;
    }
    return 0;
}

bool TQuerySettings::ByPages() const
{
    return VarToBool(Profile()->GetValue(field::ByPages), true);
}

int TQuerySettings::Depth() const
{
    return ByPages() ? VarToInt(Profile()->GetValue(field::Pages), 1) : VarToInt(Profile()->GetValue(field::Results), 10);
}

bool TQuerySettings::Subdomains() const
{
    return VarToBool(Profile()->GetValue(field::Subdomains), true);
}

QStringList TQuerySettings::Mirrors() const
{
    QStringList addresses;
    const auto mirrors = Profile()->GetChild(field::Mirrors);
    for (const auto &[id, slot] : mirrors->slots())
        addresses += slot.value.toString();
    addresses.removeAll(QString());
    return addresses;
}

TKindMask TQuerySettings::CountedKinds() const
{
    return KindMask(VarToInt(Profile()->GetValue(field::CountedKinds), -1), VarToInt(Profile()->GetValue(field::SpecialResults), srOrdinaryOnly));
}

TKindMask TQuerySettings::MarkedKinds() const
{
    return KindMask(VarToInt(Profile()->GetValue(field::MarkedKinds), -1), VarToInt(Profile()->GetValue(field::SpecialResults), srOrdinaryOnly));
}

double CalcKei(qint64 searches, qint64 competingPages)
{
    return competingPages > 0 ? double(searches) * (double(searches) / double(competingPages)) / 925 : 0;
}

QString FormatSearches(qint64 searches)
{
    return searches < 10 ? QStringLiteral("< 10") : QLocale().toString(searches);
}

QString FormatKei(double kei)
{
    constexpr double least = 0.001;
    return (kei < least ? "< " : "") + QLocale().toString(std::max(kei, least), 'f', 3);
}

QString VisitsSourceName(TVisitsSource source)
{
    return source == vsPomvia ? "pomvia" : source == vsAnalytics ? "analytics" : "";
}

QString VisitsParamName(TVisitsSource source, int project)
{
    return source == vsNone ? QString() : VisitsSourceName(source) + u':' + QString::number(project);
}

int LinksEngine()
{
    bool isNumber = false;
    const int id = platform::IniFile(platform::programFile("DB/main.cfg")).value(PluginName, "m_backlink").toInt(&isNumber);
    return isNumber ? id : seLinks;
}

TViewData::TViewData(const TDat &dat, TView view)
    : Dat(dat), View(view), Options(dat.Options()), Services(TServices::Of(dat.ProjectId())), Settings(dat, view),
      OwnSite(QStringList{dat.ProjectUrl()} + Settings.Mirrors(), Settings.Subdomains()), Market(view, Options),
      Engine(view == vwDetails ? detailsEngine(Options) : Settings.Engine()), CountedKinds(Settings.CountedKinds()),
      MarkedKinds(Settings.MarkedKinds()), VisitsSource(visitsSource(Options.VisitsSource, Services)),
      m_prefix(ViewName(view) + u':' + QString::number(Engine) + u':'), m_gapsName(AddressName(0) + "none"), m_offered(findOffered())
{
    std::ranges::copy_if(m_offered, std::back_inserter(m_columns), [this](TMeasure measure) { return isChosen(measure); });

    const QString quote = Options.ExactMatch && view == vwSummary ? "\"" : "";
    m_names[meFrequency] = ViewName(view) + ":freq";
    m_names[meRanking] = m_prefix + "position";
    m_names[mePages] = m_prefix + quote + "anywhwere"; // so it is spelt in the databases
    m_names[meTitles] = m_prefix + quote + "intitles";
    if (view == vwPpc || !Market.Countries.isEmpty()) {
        for (const auto &[measure, figure] : EstimatorFigures)
            m_names[measure] = Market.Key + figure;
    }
}

QList<TMeasure> TViewData::findOffered() const
{
    QList<TMeasure> measures;
    switch (View) {
    case vwSuggestions: measures = {meVisits, meSearches, meCompetition, meKei}; break;
    case vwSpy: measures = {meFrequency, meVisits, meSearches, meCompetition, meKei}; break;
    case vwPomvia:
    case vwAnalytics: measures = {meVisits, meSearches, meCompetition, meRanking}; break;
    case vwSummary: measures = {meSearches, meKei, meVisits, meRanking, mePages, meTitles}; break;
    case vwDetails: measures = {meSearches, meLinks, meTrafficRank}; break;
    case vwPpc: measures = {meSearches, meCpc, meDailyClicks, meDailyCost, mePpcCompetition, meAdPosition}; break;
    }
    std::optional<TJXSEKBWork> engines;
    if (View == vwSummary || View == vwDetails)
        engines.emplace();
    const auto works = [&](TMeasure measure) {
        switch (measure) {
        case meFrequency:
        case meRanking:
        case mePages: return true;
        // Without rules of its own for them, an engine gives those of the plain query.
        case meTitles: return engines->GetRules(Engine, toolRankings, qmTitles) != engines->GetRules(Engine, toolRankings, qmPlain);
        case meLinks: return engines->GetRules(LinksEngine(), toolLinks, qmLinkCount).has_value();
        case meTrafficRank: return engines->GetRules(seTrafficRank, toolLinks, qmPlain).has_value();
        default: return Services.Online;
        }
    };
    measures.removeIf(std::not_fn(works));
    return measures;
}

bool TViewData::isChosen(TMeasure measure) const
{
    const bool ofStatistics = View == vwPomvia || View == vwAnalytics;
    switch (measure) {
    case meFrequency:
    case meCompetition: return true;
    case meVisits: return ofStatistics || (Options.Visits && VisitsSource != vsNone);
    case meSearches: return FindsKeywords(View) || (View == vwSummary ? Options.Searches : View == vwDetails ? Options.DetailsSearches : Options.PpcSearches);
    case meKei: return FindsKeywords(View) || (Options.Kei && Options.Searches);
    case meRanking: return ofStatistics ? Options.Source(VisitsSourceOf(-1)).Rankings : Options.Rankings;
    case mePages: return Options.Pages;
    case meTitles: return Options.Titles;
    case meLinks: return Options.Links;
    case meTrafficRank: return Options.TrafficRank;
    case meCpc: return Options.Cpc;
    case meDailyClicks: return Options.DailyClicks;
    case meDailyCost: return Options.DailyCost;
    case mePpcCompetition: return Options.PpcCompetition;
    case meAdPosition: return Options.AdPosition;
    }
    return false;
}

QList<TMeasure> TViewData::BasketColumns() const
{
    if (!Services.Online)
        return {};
    return QList{meVisits, meSearches, meCompetition, meKei}.mid(VisitsSource == vsNone);
}

std::optional<double> TViewData::Figure(TMeasure measure, int keyword, int position) const
{
    if (measure == meRanking) {
        const TScan scan = lastResults(keyword);
        return scan.Kinds.isEmpty() ? std::nullopt : std::optional<double>(scan.FirstOwnResult(CountedKinds).Position);
    }
    if (const QString name = Name(measure, keyword, position); !name.isEmpty())
        return numberOf(Dat.Value(keyword, name));
    const TKeyword *row = Dat.Find(keyword);
    if (row && measure == meSearches)
        return row->Searches;
    if (row && measure == meCompetition)
        return row->Competition;
    if (row && measure == meKei && row->Competition > 0) {
        if (const std::optional<double> searches = Figure(meSearches, keyword))
            return CalcKei(qint64(*searches), *row->Competition);
    }
    return {};
}

TScan TViewData::lastResults(int keyword) const
{
    return {.Kinds = TPositionValue::LastKinds(Dat.Value(keyword, m_names[meRanking]).value_or(QString()))};
}

TPositionValue TViewData::Position(int keyword) const
{
    const std::optional<QString> text = Dat.Value(keyword, m_names[meRanking]);
    return text ? TPositionValue::FromText(*text) : TPositionValue();
}

// It reads no address: a large basket has tens of thousands, and only a screenful is shown.
QList<TCompetitor> TViewData::Competitors(int keyword) const
{
    QList<TCompetitor> competitors;
    const TScan scan = lastResults(keyword);
    const QStringList gaps = Dat.Value(keyword, m_gapsName).value_or(QString()).split(u',', Qt::SkipEmptyParts);
    for (int slot = 1; slot <= SlotCount; ++slot) {
        const int position = Options.Slots[slot - 1] ? scan.NthResultPosition(NaturalResults, slot) : 0;
        if (position && (gaps.isEmpty() || !gaps.contains(QString::number(position))))
            competitors.append({slot, position});
    }
    return competitors;
}

QString TViewData::Address(int keyword, int position) const
{
    return Dat.Value(keyword, AddressName(position)).value_or(QString());
}

qint64 TViewData::HighestVisits(int keyword) const
{
    return qint64(numberOf(Dat.Value(Dat.ProjectId(), VisitsSourceName(VisitsSourceOf(keyword)))).value_or(0));
}

TDat::TDaysReader TViewData::Days() const
{
    const bool ofBasket = FindsKeywords(View);
    QStringList names;
    for (const TMeasure measure : ofBasket ? BasketColumns() : Columns())
        names += Name(measure);
    if (View == vwDetails) {
        names += m_names[meRanking]; // the competitors come with it
        QSet<int> positions;
        for (const TKeyword &keyword : Dat.Keywords()) {
            for (const TCompetitor &one : Competitors(keyword.Id))
                positions += one.Position;
        }
        for (const int position : std::as_const(positions)) {
            for (const TMeasure measure : Columns())
                names += Name(measure, 0, position);
        }
    }
    names.removeAll(QString());
    names.removeDuplicates();
    return Dat.DaysOf(names, !ofBasket && Options.CheckedOnly(View) ? std::optional(View) : std::nullopt);
}

QString TViewData::Name(TMeasure measure, int keyword, int position) const
{
    switch (measure) {
    case meVisits: return VisitsParamName(VisitsSourceOf(keyword), Dat.ProjectId());
    case meLinks: return AddressName(position) + ":links";
    case meTrafficRank: return AddressName(position) + ":traffrank";
    default: return m_names[measure];
    }
}

QString TViewData::AddressName(int position) const
{
    return m_prefix + "ranking:" + (position ? QString::number(position) : QString());
}

TVisitsSource TViewData::VisitsSourceOf(int keyword) const
{
    return keyword < 0 && View == vwPomvia ? vsPomvia : keyword < 0 && View == vwAnalytics ? vsAnalytics : VisitsSource;
}

} // namespace Termcore
