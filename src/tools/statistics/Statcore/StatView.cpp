/*
 * Keeps the state behind a statistics window. SelectProject() sets the site; Open() saves the look
 * of the report that is left, reads that of the new one and copies it into Config; Load() settles
 * the transaction and takes the report from the cache, without asking the service. Config is what
 * is shown and asked for now, Settings is what is stored for each report, and SaveSettings()
 * carries the one back into the other.
 */
#include "Statcore/StatView.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"
#include "zqVaxoUtils/uStorage.h"
#include <QLocale>

namespace Statcore {
namespace {

QString startDateName(const TSiteSettings &site)
{
    return "OldStatActiveDate_" + QString::number(site.CacheId);
}

QString transactionStamp(platform::Transaction &projects, int serverId)
{
    platform::Query stamp(projects, "SELECT DATA FROM STAMPS WHERE SRV_ID_SITE = ? AND DTYPE = 3", serverId);
    // No row gives an empty stamp, which is then left out of the request.
    if (!stamp.next())
        return {};
    const QByteArray key = zqBase::ServiceKey(zqBase::UserKey);
    return QString::fromUtf8(key.isEmpty() ? stamp.bytes(0) : zqUtils::XorDecode(key, stamp.bytes(0)));
}

} // namespace

// By the clock's face, as it was stored: in the hour that autumn repeats a report would be an hour old as soon as it has come, and be asked
// for again and again.
bool TShownReport::IsStale(const QDateTime &now) const
{
    const auto shown = [](const QDateTime &moment) { return QDateTime(moment.date(), moment.time(), Qt::UTC); };
    // More than 30 minutes either way counts, so a clock that was set back doesn't keep a report
    // fresh. Full data never goes stale.
    return !IsFullData && std::abs(shown(Requested).msecsTo(shown(now))) > 30 * 60'000;
}

QString TShownReport::LinesText(qint64 batch) const
{
    // Batches count from 0. With 230 lines in batches of 50, batch 4 starts at 4 * 50 + 1 = 201,
    // and the minimum cuts its end from 250 to 230.
    return tr("Showing: %1-%2 of %3").arg(batch * BatchSize + 1).arg(std::min<qint64>((batch + 1) * BatchSize, LineCount)).arg(LineCount);
}

// Data must be declared before Catalogue, which is loaded through it.
TStatView::TStatView() : Catalogue(Data.LoadCatalogue())
{
    // Points into Catalogue.Reports, which therefore mustn't be reloaded or resized. A last report
    // that is missing or hidden gives way to FirstReport, so m_report is never null once
    // constructed.
    m_report = Catalogue.ById(Data.ReadDataStore("StatLastReport").toInt());
    if (!m_report || m_report->Hidden)
        m_report = Catalogue.ById(FirstReport);
    if (!m_report)
        throw Exception(tr("The catalogue of reports is incomplete."));
    Config.Period = jxReportOnline::PeriodByNumber(QStringList{"0", "1", "2", "3"}.indexOf(Data.ReadDataStore("StatLastPeriod")));
}

void TStatView::SelectProject(const Ref<core::ISiteGeneric> &project)
{
    // A whole new account, thus also a new SendPasswords flag: the first request for this site
    // sends its stored passwords, and a request still running for the old site keeps the old flag.
    Account = {{.Project = project}};
    ReadSite();
}

void TStatView::ReadSite()
{
    TSiteSettings &site = Account.Site;
    const core::ISiteGeneric &project = *site.Project;
    jxReportOnline::TStatisticsStore store;
    site.ProjectId = project.GetId();
    site.ServerId = project.GetServerId();
    site.CacheId = store.CheckProject(project);
    site.Url = project.GetUrl();
    site.Description = project.GetDescription();
    site.State = project.Value("STAT_ACTIVATED").toInt();
    site.TzBias = project.Value("TZ_BIAS").toInt();
    site.MondayWeeks = project.Value("W_DAY").toString() == u'0';
    site.Transactions = jxReportOnline::SiteTransactions(site.ServerId);

    zqVaxoUtils::TZQStorage storage;
    const int started = storage.ReadVariant(site.ProjectId, "KERNEL/Pomvia", "stat_active_date", 0).toInt();
    // Another start date means that the statistics were begun anew, and what is cached belongs to
    // the old ones. The new date is written last, so if clearing throws, the next ReadSite() tries
    // again.
    if (started != Data.ReadDataStore(startDateName(site)).toInt()) {
        Data.ClearProjectData(site.CacheId);
        Data.WriteDataStoreInt(startDateName(site), started);
    }
    storage.GetTransaction().run([&] { site.TransactionStamp = transactionStamp(storage.GetTransaction(), site.ServerId); });
    site.RefScheme = store.RefScheme(site.ProjectId);
}

void TStatView::ForgetSite()
{
    // -1 differs from the real start date, which makes ReadSite() clear the site's cached data.
    Data.WriteDataStoreInt(startDateName(Site()), -1);
    ReadSite();
}

void TStatView::Open(const TOneReport &report, const TReportConfig &config)
{
    // Must come first, while m_report and Config still belong to the report being left.
    SaveSettings();
    m_report = &report;
    m_isOpen = true;
    // Ratio and transaction carry over to a report that has no settings yet.
    if (!Data.GetReportSettings(report.Id, Settings)) {
        // Only adds to the ratio carried over. With the first carried over and 2 as default both
        // are set, and Normalise() keeps the first if the report has it.
        Settings.Rb1 |= report.DefaultRatio == 1;
        Settings.Rb2 |= report.DefaultRatio == 2;
        Settings.TableOn = report.TableOn;
        Settings.ChartOn = report.ChartOn;
        Settings.TableCoef = Settings.ChartCoef = 0.5;
        Settings.ChartType = report.GraphType;
        Settings.ChartSettings.clear();
    }
    // This also resets Config.Batch, but Config is replaced below, so the batch asked for stays.
    if (!config.Extra.isEmpty()) // it tells more about a figure of another report
        ChooseTransaction(config.Transaction);
    Settings.Normalise(report);
    Config = config;
    Config.TableOn = Settings.TableOn;
    Config.ChartOn = Settings.ChartOn;
    Config.ChartKind = TChartKind(Settings.ChartType);
    Config.Ratio1 = Settings.Rb1;
    Config.Ratio2 = Settings.Rb2;
    if (!report.Periods[Config.Period])
        Config.Period = TPeriod(report.DefaultPeriod);
}

void TStatView::SaveSettings()
{
    // Before the first Open() Settings holds mere defaults, which would overwrite what is stored
    // for the report.
    if (!m_isOpen)
        return;
    Settings.TableOn = Config.TableOn;
    Settings.ChartOn = Config.ChartOn;
    Settings.ChartType = Config.ChartKind;
    Settings.Rb1 = Config.Ratio1;
    Settings.Rb2 = Config.Ratio2;
    Data.SetReportSettings(m_report->Id, Settings);
}

void TStatView::SaveLastView()
{
    SaveSettings();
    Data.WriteDataStoreInt("StatLastReport", m_report->Id);
    Data.WriteDataStoreInt("StatLastPeriod", Config.Period);
}

void TStatView::SetFavorite(bool favorite)
{
    Data.SetFavorite(m_report->Id, favorite);
    // m_report is const, so the entry is looked up again to change it. It is always found,
    // provided that the report passed to Open() came from this catalogue.
    std::ranges::find(Catalogue.Reports, m_report->Id, &TOneReport::Id)->IsFavorite = favorite;
}

QList<TStatTran> TStatView::TransactionChoices() const
{
    // The extra choices have ids from 0 downwards and stand first, where Load() finds its
    // fallback.
    if (m_report->Transactions == 1)
        return QList<TStatTran>{{0, tr("All transactions")}} + Site().Transactions;
    if (m_report->Transactions == 2 && Config.Ratio2)
        return QList<TStatTran>{{-1, tr("Visits")}, {-2, tr("Revenue")}} + Site().Transactions;
    return m_report->Transactions ? Site().Transactions : QList<TStatTran>();
}

void TStatView::ChooseTransaction(int id)
{
    // Set for all three, so the choice survives a change of ratio. The batch number of the former
    // transaction's list no longer applies.
    Settings.NoRbTransaction = Settings.Rb1Transaction = Settings.Rb2Transaction = id;
    Config.Batch = 0;
}

void TStatView::ChooseRatio(int button)
{
    Config.Ratio1 = button == 1;
    Config.Ratio2 = button == 2;
}

void TStatView::CheckChartSettings(const QString &shared)
{
    if (Data.GetVar("ChartPrevSettings") == shared)
        return;
    Settings.ChartSettings.clear();
    Data.ClearChartSettings();
    Data.SetVar("ChartPrevSettings", shared);
}

std::optional<TShownReport> TStatView::Load()
{
    const QList<TStatTran> choices = TransactionChoices();
    const int wanted = Config.Ratio2 ? Settings.Rb2Transaction : Config.Ratio1 ? Settings.Rb1Transaction : Settings.NoRbTransaction;
    // Must be settled before Asked() copies Config. If transaction 0 is wanted but the choices
    // start with visits, it becomes -1; with no choices at all it is the id of a default entry.
    Config.Transaction = std::ranges::count(choices, wanted, &TStatTran::Id) ? wanted : choices.value(0).Id;

    const auto cached = Data.ReadReportData(Asked(), Site());
    if (!cached)
        return {};
    const Sessionxml::TAnswer &lines = cached->Answer.Lines;
    // Missing counts become 1, which gives BatchCount() (1 - 1) / 1 + 1 = 1 and no division by
    // zero.
    const auto count = [&](const char *name) { return m_report->ByBatch ? lines.Number(name).value_or(1) : 1; };
    return TShownReport{BuildReportTables(cached->Answer, Asked(), Site()), lines.Value("selector_name"), lines.Value("selector"),
        lines.Value("statistic_html_all_up"), count("count_lines"), count("limit_records"), cached->Requested,
        cached->IsFullData && !m_report->NeedBaseId}; // others may still enter a past month's budgets
}

QString TStatView::PeriodText() const
{
    if (m_report->Code == u"064a" || m_report->Code == u"237a") // all that one visitor has ever done
        return {};
    // Any day of the period will do: with Monday weeks, a Wednesday leads back to its Monday, and
    // six days on is the Sunday.
    const QDate first = Site().PeriodStart(Config.Period, Config.Date);
    switch (Config.Period) {
    case Day: return CellText(first);
    case Week: return CellText(first) + u'-' + CellText(first.addDays(6));
    case Month: return QLocale().standaloneMonthName(first.month()).toUpper() + ", " + QString::number(first.year());
    default: return QString::number(first.year());
    }
}

} // namespace Statcore
