#pragma once
// What the dashboard shows: projects, reports with their options, and when their data is retrieved. A profile is one XML document;
// copies of these classes share it. Main thread.
#include "Timetabstub/Scheduler.h"
#include "platform/database/Database.h"
#include "zqxml/Xml.h"

namespace dashboard {

constexpr int MostProjects = 10, MostBlocks = 150;

struct TNamed
{
    QString Id, Name;
};

// A report with the groups in which it stands, the tool's first.
struct TReportPlace
{
    QList<TNamed> Groups;
    TNamed Report;
};

class TReportProfile
{
public:
    TReportProfile(const zqxml::TXmlDocument &document, zqxml::TXmlNode node) : m_document(document), m_node(node) {}
    bool operator==(const TReportProfile &) const = default;

    Ref<core::InamedValues> GetParams() const;                  // with a GUID, from the first call on
    Ref<core::InamedValues> GetBlockParams(int project) const; // the options for one project
    TReportPlace Place() const;
    QString CustomName() const;
    QString Title() const; // "Ranking: Site Rankings - Germany"

private:
    friend class TDashboardProfile;
    zqxml::TXmlDocument m_document;
    zqxml::TXmlNode m_node;
};

class TDashboardProfile
{
public:
    TDashboardProfile();                               // an empty one
    explicit TDashboardProfile(const QByteArray &xml); // without the projects that are gone
    QByteArray Xml() const { return m_document.SaveToDoc(); }
    TDashboardProfile Clone() const { return TDashboardProfile(Xml()); }
    TDashboardProfile CloneAsNew() const; // one that has neither the jobs nor the refreshes of this one

    Ref<core::InamedValues> GetParams() const;
    int Id() const; // 0 until it is stored
    QString Name() const;
    bool IsPeriodic() const;

    QList<int> SiteIds() const; // in the order of the projects' tree
    QList<Ref<core::ISiteGeneric>> Sites() const;
    void AddSite(int project);
    void RemoveSite(int project); // with its options

    QList<TReportProfile> Reports() const;
    TReportProfile AddReport(const TReportPlace &place);
    void RemoveReport(const TReportProfile &report); // and the groups that it leaves empty

    Timetabstub::Schedule GetSchedule() const;
    void SetSchedule(const Timetabstub::Schedule &schedule);
    QList<int> TaskIds() const; // its jobs in the scheduler
    void AddTask(int job);
    void RemoveTask(int job);
    bool TasksChanged() const; // the jobs have to be made anew
    void SetTasksChanged(bool changed);

private:
    zqxml::TXmlNode part(const char *name) const; // made when missing

    zqxml::TXmlDocument m_document;
};

class TDataBase
{
public:
    struct TDashProfName
    {
        int Id;
        QString Name;
    };
    QList<TDashProfName> GetProfileList();
    bool ProfileNameExists(const QString &name);
    std::optional<TDashboardProfile> LoadProfile(int id);
    void InsertProfile(const QString &name, TDashboardProfile &profile); // which gets its id and name
    void SaveProfile(TDashboardProfile &profile, const QString &newName = {});
    void DeleteProfile(int id);

private:
    platform::Database m_database = platform::openDatabase("xmldata");
};

} // namespace dashboard
