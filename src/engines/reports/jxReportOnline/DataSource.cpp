/*
 * Fills a report's data from an online service or from an earlier answer kept in the storage.
 * FillUntil picks the job for the report::id, lets it complete the parameters, and gives both to a
 * Run. The Run derives its question, request and storage key from them when it is constructed,
 * then tries the storage and, failing that, sends the request, again and again while the job can
 * deal with the server's error. Either way the answer ends in copyAnswerData. Through GetJob a
 * running fill can be stopped from outside.
 */
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "core/NamedParams.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/XmlStorage.h"
#include "jxReportOnline/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "zqxml/XmlUtils.h"
#include <QScopeGuard>

using core::InamedValues, core::TNamedParams, jxFactory::IjxData, zqxml::TXmlDocument, zqxml::TXmlNode;

namespace jxReportOnline {
namespace {

// Clones the element, so that it stays in its own document.
TXmlDocument documentOf(TXmlNode element)
{
    TXmlDocument document = TXmlDocument::Create();
    document.SetRootNode(element.Clone());
    return document;
}

// The question, as far as the report's parameters may know it.
QVariantMap questionOf(const TSessionxmlReportJob &job, const InamedValues &params)
{
    const int project = params.GetValue("project::localid").toInt();
    QVariantMap values{{"report_id", job.Definition.GetAttrValue("id")}, {"project::localid", project}, {"report::plugin", job.PluginName}};
    if (const auto site = core::SiteManager()->ById(project)) {
        values["id_site"] = site->GetServerId();
        values["site::url"] = site->GetUrl();
    }
    if (const QDate first = params.GetValue("date::from").toDate(); first.isValid()) {
        values["date"] = first.toString(Qt::ISODate);
        values["date_from"] = first.toString(Qt::ISODate) + " 00:00:00";
    }
    // date::to is the day after the period, so 1 April becomes 31 March 23:59:59.
    if (const QDate after = params.GetValue("date::to").toDate(); after.isValid())
        values["date_to"] = after.addDays(-1).toString(Qt::ISODate) + " 23:59:59";
    // Comes after the site's own values, so a site::url among the parameters replaces the one set
    // above. What isn't set is left out of the question.
    for (const char *name : {"period", "timezone", "ratio", "ref_scheme", "page_trans", "batch", "keywords", "site::url", "url", "max_keywords"}) {
        if (const QVariant value = params.GetValue(name); !value.isNull())
            values[name] = value.toString();
    }
    return values;
}

// One report: from the cache, or from the service.
class Run
{
public:
    // Members are initialised in the order of their declaration, and m_question needs m_params, as
    // m_request needs m_question. The code and the account go into the request alone, so
    // copyAnswerData doesn't write them to the report's parameters.
    Run(TSessionxmlReportJob &job, const Ref<IjxData> &data)
        : m_job(job), m_data(data), m_params(data->Params()), m_question(questionOf(job, *m_params)),
          m_request(std::make_shared<TNamedParams>(m_question))
    {
        m_request->SetValue("code", m_params->GetValue("code").toString());
        job.AddAccount(*m_request);
        // The hash is taken when the code and account are in the request, but before goodAnswer
        // adds its own settings.
        m_key = {{"project::localid", m_question["project::localid"]}, {"report::plugin", job.PluginName},
                 {"sessionxml://request_hash", Sessionxml::RequestHash(job.Definition, *m_request)}};
        // Only a period that is over can be kept, as its end must not lie in the future. Otherwise
        // m_cache stays empty, and then nothing is looked up or stored.
        const QDateTime end = m_params->GetValue("date::to").toDateTime();
        if (end.isValid() && end <= QDateTime::currentDateTime() && !flag("ignore_cache"))
            m_cache = core::manager<xmlStorage::IXmlStorage>("xmlStorage");
    }

    std::optional<xmlStorage::TStoredBlock> kept() const { return m_cache ? m_cache->Load(m_key) : std::nullopt; }

    bool LoadFromCache()
    {
        try {
            const auto block = kept();
            if (block)
                copyAnswerData(TXmlDocument::CreateFromDoc(block->Data).GetRootNode(), block->Created);
            return block.has_value();
        } catch (const Exception &) {
            return false; // the service has it
        }
    }

    void RunRequest(std::stop_token stop)
    {
        const TXmlDocument answer = goodAnswer(stop);
        const TXmlNode data = zqxml::xmlEvalFirstChild(answer.GetRootNode(), u"body/report/data");
        // Must come before the checks below: for such a request an answer without data is no
        // error. Nothing is filled in or stored then.
        if (flag("no_data"))
            return;
        if (!data)
            throw Exception(tr("The Datacenter's answer holds no report."));
        // Throws before anything is stored, so an empty answer isn't kept and the next attempt
        // asks the service again.
        if (!data.FirstElement("table") && !data.FirstElement("rows"))
            throw core::ENoData(tr("No data available for this period.\r\nTry selecting a different date range or refresh this report later."));
        copyAnswerData(data, QDateTime::currentDateTime());
        if (m_cache)
            platform::attempt([&] { m_cache->Store(m_key, documentOf(data).SaveToDoc()); }); // the report is here all the same
    }

private:
    bool flag(const char *name) const { return m_job.Definition.FirstElement("request").GetAttrValue(name) == "1"; }

    TXmlDocument goodAnswer(std::stop_token stop)
    {
        m_request->SetValue("sessionxml://request_doc", QVariant::fromValue(documentOf(m_job.Definition)));
        m_request->SetValue("sessionxml://command", m_job.Command);
        m_request->SetValue("sessionxml://report_block", m_job.ReportBlock);
        m_request->SetValue("sessionxml://no_cache", true); // that one keeps whole answers, with tokens, and empty ones
        m_request->SetValue("sessionxml://unattended", m_params->GetValue("sessionxml://unattended").toBool());
        for (;;) {
            // Prepared anew in each round, since HandleServerError gets the request and may have
            // changed it. The loop has no limit of its own: it ends with an answer without a
            // fault, an exception, or the job declining to handle the error.
            m_job.PrepareRequest(*m_request, *m_params);
            const TXmlDocument answer = send(stop);
            m_job.CheckAnswer(answer);
            const TXmlNode fault = Sessionxml::PackageFault(answer);
            if (!fault)
                return answer;
            if (const EXmlReportException error(fault); !m_job.HandleServerError(error, *m_request))
                throw error;
        }
    }

    TXmlDocument send(std::stop_token stop) const
    {
        try {
            return Sessionxml::FetchReport(m_request, stop).Find(m_job.ReportBlock);
        } catch (const Sessionxml::ESessionError &error) {
            // After a stop the session's error counts as the abort itself and isn't logged.
            if (stop.stop_requested())
                throw Abort();
            Sessionxml::LogSessionError("jxReportOnline", m_question["project::localid"].toInt(), error);
            throw;
        }
    }

    void copyAnswerData(TXmlNode data, const QDateTime &created)
    {
        const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReport::IreportDataSourceXML>();
        // Fill may overwrite the parameters, so the id is put aside first and restored afterwards.
        const QVariant id = m_params->GetValue("report::id");
        source->SetXmlNode(data);
        source->Fill(m_data);
        m_params->SetValue("report::id", id); // whatever the service calls it
        m_params->SetValue("report::created_date", created);
        for (const auto &[name, value] : m_question.asKeyValueRange()) {
            // The question only fills gaps, except that its report:: values, such as
            // report::plugin, replace what the answer brought.
            if (m_params->GetValue(name).isNull() || name.startsWith("report::"))
                m_params->SetValue(name, value);
        }
    }

    TSessionxmlReportJob &m_job;
    const Ref<IjxData> m_data;
    const Ref<InamedValues> m_params;
    const QVariantMap m_question;
    const Ref<TNamedParams> m_request;
    QVariantMap m_key;
    Ref<xmlStorage::IXmlStorage> m_cache; // none while the period lasts
};

// Joins two ways to stop a fill, the caller's token and Abort on the job that GetJob returns, in
// one source that the request listens to.
struct Stopper : Object<IreportJob>
{
    void Abort() override { source.request_stop(); }
    std::stop_source source;
};

class TOnlineReportDataSource : public Object<jxReport::IreportDataSource, IreportDataSourceOnline>
{
public:
    void Fill(const Ref<IjxData> &data) override { FillUntil(data, {}); }

    void FillUntil(const Ref<IjxData> &data, std::stop_token stop) override
    {
        const auto stopper = std::make_shared<Stopper>();
        // If a stop has been requested already, the callback runs right here, so the stopper must
        // exist by now. It is also destroyed before the stopper it refers to.
        const std::stop_callback passOn(stop, [&] { stopper->Abort(); });
        m_running = stopper;
        // Clears the job on every way out, exceptions included, so GetJob doesn't return one that
        // has ended.
        const auto ended = qScopeGuard([this] { m_running.store({}); });
        const auto job = jobFor(*data->Params());
        // Has to come before Run is constructed, which reads the parameters for its question and
        // key.
        job->InitParams(*data->Params());
        if (Run run(*job, data); !run.LoadFromCache())
            run.RunRequest(stopper->source.get_token());
    }

    void InitParams(InamedValues &params) override { jobFor(params)->InitParams(params); }

    QDateTime CachedDate(const Ref<IjxData> &data) override
    {
        // Doesn't call InitParams, so the key matches that of a fill only if the parameters are
        // already as the job would set them. The date is invalid when nothing is kept, which
        // includes a period that isn't over.
        const auto block = Run(*jobFor(*data->Params()), data).kept();
        return block ? block->Created : QDateTime();
    }

    Ref<IreportJob> GetJob() override { return m_running.load(); }

private:
    static std::unique_ptr<TSessionxmlReportJob> jobFor(const InamedValues &params)
    {
        return TSessionxmlReportJob::For(params.GetValue("report::id").toString());
    }

    // Atomic, as GetJob may be called from another thread while FillUntil is at work. It is empty
    // when no fill is running.
    std::atomic<Ref<Stopper>> m_running;
};

} // namespace
} // namespace jxReportOnline

extern "C" Ref<IInterface> GetDataSourceOnline()
{
    return query<IInterface>(std::make_shared<jxReportOnline::TOnlineReportDataSource>());
}
