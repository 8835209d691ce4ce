#pragma once
// Reports whose data come from the online service: those of data/reports/online.xml. Any thread; a call waits, serving messages.
//
//     const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceOnline>();
//     report->GetData()->Params()->SetValue("project::localid", project);
//     source->FillUntil(report->GetData(), stop);
//
// Parameters that are read: "report::id", "project::localid", "period" (day, week, month, year) with "period::origin" (how many
// back), or "date::from" and "date::to" (a moment of the day after the last), and "sessionxml://unattended" for a scheduled task,
// which fails where a user would be asked for a password. Finished periods are asked for once.
//
// Filling throws core::ENoData (the service has nothing for the period), EXmlReportException (it has refused the report),
// zqVaxoCtrls::ESessionError (the request has failed; that is in the log already), or Abort when it was stopped.
#include "core/Dashboard.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include <QDateTime>
#include <stop_token>

namespace jxReportOnline {

// All texts are the service's, and plain.
class EXmlReportException : public Exception
{
public:
    explicit EXmlReportException(zqxml::TXmlNode fault)
        : Exception(fault.GetAttrValue("message")), Code(number(fault, "code")), IdSite(number(fault, "id_site")),
          Details(fault.GetAttrValue("details")), BriefDetails(fault.GetAttrValue("brief_details")),
          InvalidParam(fault.GetAttrValue("invalid_param"))
    {
    }

    int Code, IdSite; // -1: not told
    QString Details, BriefDetails, InvalidParam;

private:
    static int number(zqxml::TXmlNode fault, const char *name)
    {
        bool isNumber = false;
        const int value = fault.GetAttrValue(name).toInt(&isNumber);
        return isNumber ? value : -1;
    }
};

class IreportJob : public virtual IInterface
{
public:
    static constexpr Iid<IreportJob> iid{"{622C2FD6-B26E-4CD2-852E-24E08B8778A7}"};
    virtual void Abort() = 0; // any thread
};

class IreportDataSourceOnline : public virtual jxReport::IreportDataSource
{
public:
    static constexpr Iid<IreportDataSourceOnline> iid{"{622C2FD5-B26E-4CD2-852E-24E08B8778A7}"};
    virtual void FillUntil(const Ref<jxFactory::IjxData> &data, std::stop_token stop) = 0;
    virtual void InitParams(core::InamedValues &params) = 0; // completes them as Fill() does: period, dates, time zone
    virtual QDateTime CachedDate(const Ref<jxFactory::IjxData> &data) = 0; // for completed parameters; invalid: nothing is kept
    virtual Ref<IreportJob> GetJob() = 0;                                  // none but during Fill()
};

// What lets the service read the user's web-analytics account.
class IGAnalyticsTokenList : public virtual IInterface
{
public:
    static constexpr Iid<IGAnalyticsTokenList> iid{"{87266409-CF42-4080-AE3A-B32A441FE10C}"};
    virtual void Add(const QString &token) = 0;
    virtual void Save() = 0;
    virtual void Clear() = 0;                            // until Save()
    virtual void Replace(const QStringList &tokens) = 0; // at once for all threads, and saves
    virtual QString GetCommaText() const = 0;
    virtual bool IsEmpty() const = 0;
};

// The manager "jxReportOnline".
class IGAnalyticsManager : public virtual IInterface
{
public:
    static constexpr Iid<IGAnalyticsManager> iid{"{3DBDBB68-012D-4015-8A19-435B102430C1}"};
    // Exchanges the user's access code for tokens, then posts 1 on "notify.services". Throws as filling a report does.
    virtual void RequestTokens(const QString &code, std::stop_token stop = {}) = 0;
    virtual Ref<IGAnalyticsTokenList> GetTokenList() = 0;
};

// The offset from UTC at that moment, as the service wants it: "05:45", "-03:30".
QString TimeZoneText(const QDateTime &moment);
// The values of a list in the definition of a report, such as "'Percentage, %','Time Value'".
QStringList DefinitionList(const QString &text);

} // namespace jxReportOnline
