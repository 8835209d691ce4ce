/*
 * Completes the parameters and requests of three kinds of online report and reacts to the
 * service's answers. For() picks the job class by the plugin named in the report's definition.
 * InitParams() fills in what the caller left out, PrepareRequest() and AddAccount() add passwords
 * or tokens to the request alone, and HandleServerError() decides whether to send it again. The
 * Pomvia job builds on the monitoring job, so period, dates and time zone are settled before its
 * own parameters. A password entered after a refusal stays in the job for the next sending, while
 * analytics tokens go to the manager's shared list.
 */
#include "jxReportOnline/Jobs.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxReportOnline/Periods.h"
#include "jxReportOnline/Statistics.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"
#include "zqxml/XmlUtils.h"
#include <QLocale>
#include <QRegularExpression>

using core::InamedValues, core::INamedParams, zqxml::TXmlNode, zqxml::xmlEvalFirstChild;

namespace jxReportOnline {
namespace {

Ref<core::ISiteGeneric> knownProject(int id)
{
    if (const auto project = core::SiteManager()->ById(id))
        return project;
    throw Exception(tr("Site %1 not found!").arg(id));
}

// The base constructors inherited below let TPomviaReportJob pass its own command, block and
// plugin names.
class TMonitoringReportJob : public TSessionxmlReportJob
{
public:
    explicit TMonitoringReportJob(TXmlNode definition) : TSessionxmlReportJob(definition, "mntView", "monData", "Monitoring") {}

    // The order matters: setDates() reads the period back from the parameters, and the time zone
    // is taken from the start date.
    void InitParams(InamedValues &params) override
    {
        if (params.GetValue("period").toString().isEmpty())
            params.SetValue("period", defaultPeriod());
        const int project = params.GetValue("project::localid").toInt();
        // PeriodStart() counts weekdays from Monday as 1, so a W_DAY of 0 becomes 1. Without a
        // project the user's locale decides; an unknown project throws.
        const int firstWeekday = project ? knownProject(project)->Value("W_DAY").toInt() + 1 : QLocale().firstDayOfWeek();
        // One given date is enough to keep both as they are.
        if (params.GetValue("date::from").isNull() && params.GetValue("date::to").isNull())
            setDates(params, firstWeekday);
        // A missing or non-numeric value becomes 0, so the request has a number in any case.
        for (const char *name : {"ratio", "batch"})
            params.SetValue(name, params.GetValue(name).toInt());
        if (params.GetValue("xChart::visible_series").isNull())
            params.SetValue("xChart::visible_series", xmlEvalFirstChild(Definition, u"ctrls/chart/set").GetAttrValue("series"));
        // The offset is that of the start date, not of today, as it can change with daylight
        // saving time.
        params.SetValue("timezone", TimeZoneText(params.GetValue("date::from").toDateTime()));
    }

protected:
    using TSessionxmlReportJob::TSessionxmlReportJob;

private:
    // The mask in the definition tells which periods the report allows, and the shortest of them
    // wins: 6 gives week, 12 gives month, 8 gives year. Without a numeric mask it is week.
    QString defaultPeriod() const
    {
        bool isNumber = false;
        const int allowed = xmlEvalFirstChild(Definition, u"ctrls/calendar").GetAttrValue("mask").toInt(&isNumber);
        return !isNumber || allowed & 2 ? "week" : allowed & 4 ? "month" : "year";
    }

    // With "week", an origin of 1 and Monday as first day, on a Wednesday: from is Monday of last
    // week, and to is the end of this Monday, the day after the last one reported.
    static void setDates(InamedValues &params, int firstWeekday)
    {
        const QString period = params.GetValue("period").toString();
        // A negative origin would lead into the future, so it counts as 0, the current period.
        const int back = std::max(params.GetValue("period::origin").toInt(), 0);
        const auto start = [&](int later) { return PeriodStart(PeriodByName(period), firstWeekday, QDate::currentDate(), later); };
        params.SetValue("date::from", start(-back).startOfDay());
        params.SetValue("date::to", WholeSince(start(1 - back)));
    }
};

class TPomviaReportJob : public TMonitoringReportJob
{
public:
    explicit TPomviaReportJob(TXmlNode definition) : TMonitoringReportJob(definition, "pomviaView", "pomviaData", "Pomvia") {}

    void InitParams(InamedValues &params) override
    {
        TMonitoringReportJob::InitParams(params);
        // Drops one leading V of either case: "V032-1" becomes "032-1".
        const auto number = [](const QString &id) { return id.mid(id.startsWith(u'V', Qt::CaseInsensitive)); };
        const QString own = number(param("report").GetAttrValue("value"));
        params.SetValue("report::pomvia_id", own.isEmpty() ? number(params.GetValue("report::id").toString()) : own);

        const int project = params.GetValue("project::localid").toInt();
        // The rest needs a project and the databases, so it is skipped for reports that declare
        // neither parameter.
        if (!project || (!param("ref_scheme") && !param("page_trans")))
            return;
        const int chosen = params.GetValue("page_trans").toInt();
        if (param("page_trans"))
            params.SetValue("page_trans", chosen);
        const QList<TTransaction> always{{0, tr("All transactions")}, {-1, tr("Visits")}, {-2, tr("Revenue")}};
        // The fixed entries have ids of 0 and below. An id that is in neither list leaves
        // "trans::name" unset.
        for (const auto &[id, name] : always + SiteTransactions(knownProject(project)->GetServerId())) {
            if (id == chosen)
                params.SetValue("trans::name", name);
        }
        params.SetValue("ref_scheme", store().RefScheme(project));
    }

    // Runs before each sending, so a password that HandleServerError() has just obtained is
    // included in the repeated request.
    void PrepareRequest(INamedParams &request, const InamedValues &params) override
    {
        TPasswords passwords = store().LoadPasswords(request.GetValue("project::localid").toInt());
        // Entered passwords replace stored ones of the same kind, as the stored one may be what
        // the service refused.
        passwords.insert(m_entered);
        QStringList fields;
        for (const auto &[kind, password] : passwords.asKeyValueRange())
            fields += kind + u'=' + ScrambledPassword(password);
        if (const QString report = params.GetValue("report::pomvia_id").toString(); !report.isEmpty())
            fields += "report=" + report;
        request.SetValue("sessionxml://command_line", zqUtils::CommaText(fields));
    }

    // Asks the user for the password that the service wants. Other errors, unknown projects and
    // kinds, unattended tasks and a cancelled question give false, which leaves the error to the
    // caller.
    bool HandleServerError(const EXmlReportException &error, const INamedParams &request) override
    {
        constexpr int PasswordRequired = 99;
        const auto project = core::SiteManager()->ById(request.GetValue("project::localid").toInt());
        const QString kind = error.InvalidParam.toLower();
        // The kind becomes the name of a field, beside "command".
        if (error.Code != PasswordRequired || !project || !PasswordKinds.contains(kind) || request.GetValue("sessionxml://unattended").toBool())
            return false;
        std::optional<TEnteredPassword> entered;
        // The lambda writes to a local variable, which is read right after the call. The question
        // starts from what was entered for this kind before.
        platform::callMainInTurn([&] { entered = AskPassword(*project, kind, m_entered.value(kind)); });
        if (!entered)
            return false;
        // Kept even if the user doesn't want it remembered, since the next request reads it from
        // here.
        m_entered[kind] = entered->Password;
        // With an empty password this deletes the stored one.
        if (entered->Remember)
            store().SavePassword(*project, kind, entered->Password);
        return true;
    }

private:
    TXmlNode param(const char *name) const { return Definition.EvalSingleNode(zqxml::xmlfmt(u"request/param[@name=\"%s\"]", {name})); }
    // Opens the database on first use, so that a report which needs nothing from it doesn't open
    // it.
    TStatisticsStore &store() { return m_store ? *m_store : m_store.emplace(); }

    std::optional<TStatisticsStore> m_store;
    TPasswords m_entered;
};

class TAnalyticsReportJob : public TSessionxmlReportJob
{
public:
    explicit TAnalyticsReportJob(TXmlNode definition) : TSessionxmlReportJob(definition, "gaView", "gaData", "Analytics") {}

    void InitParams(InamedValues &params) override
    {
        // Unlike the monitoring job, an unknown project is no error here: "url" just stays as it
        // was.
        if (const auto project = core::SiteManager()->ById(params.GetValue("project::localid").toInt()))
            params.SetValue("url", project->GetUrl());
    }
    void AddAccount(INamedParams &request) override { request.SetValue("refresh_token", tokens()->GetCommaText()); }

    // An answer without a "tokens" element leaves the list alone; an empty element empties it.
    void CheckAnswer(const zqxml::TXmlDocument &answer) override
    {
        const TXmlNode given = Sessionxml::PackageBody(answer).FirstElement("tokens");
        if (!given)
            return;
        QStringList values;
        for (const TXmlNode token : given.Elements("token"))
            values += token.GetAttrValue("value");
        tokens()->Replace(values);
    }

private:
    static Ref<IGAnalyticsTokenList> tokens() { return core::manager<IGAnalyticsManager>("jxReportOnline")->GetTokenList(); }
};

} // namespace

// The plugin name is compared in lower case, so its spelling in the definition may vary.
std::unique_ptr<TSessionxmlReportJob> TSessionxmlReportJob::For(const QString &reportId)
{
    const TXmlNode definition = core::manager<jxReport::IreportManager>("jxReport")->GetReportNode(reportId);
    const QString plugin = definition.GetAttrValue("plugin").toLower();
    if (plugin == "monitoring")
        return std::make_unique<TMonitoringReportJob>(definition);
    if (plugin == "pomvia")
        return std::make_unique<TPomviaReportJob>(definition);
    if (plugin == "analytics")
        return std::make_unique<TAnalyticsReportJob>(definition);
    throw Exception(tr("Unknown plugin. Report id: %1").arg(reportId));
}

// The sign is written apart from the numbers: at -30 minutes the hours are 0 and would lose it.
// The result is "-00:30"; positive offsets get no sign.
QString TimeZoneText(const QDateTime &moment)
{
    const int minutes = moment.offsetFromUtc() / 60;
    return QString::asprintf("%s%02d:%02d", minutes < 0 ? "-" : "", std::abs(minutes) / 60, std::abs(minutes) % 60);
}

// Quoted items may hold commas, and a doubled quote in them stands for one; plain items are
// trimmed. "'a, b',c" gives "a, b" and "c", and "a,,b" keeps its empty middle value.
QStringList DefinitionList(const QString &text)
{
    static const QRegularExpression item(R"(\G\s*(?:'((?:[^']|'')*)'\s*|([^,]*))(?:,|$))");
    QStringList values;
    for (const auto &found : item.globalMatch(text)) {
        // After the last item the expression matches once more, empty, at the end of the text.
        // That match is no value.
        if (found.capturedStart() < text.size())
            values += found.captured(1).replace("''", "'") + found.captured(2).trimmed();
    }
    return values;
}

} // namespace jxReportOnline
