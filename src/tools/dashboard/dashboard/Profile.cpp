/*
 * Keeps a dashboard profile as an XML document and stores it in the PROFILES table. Accessors find
 * their element below the root, make it when it is missing, and wrap its options as named values
 * that write through to the document; so even a getter can add elements. A report is a handle to a
 * node of that same document, and only Clone(), which goes through the XML text, gives an
 * independent one. The profile's id and name stand both in the document and in columns of the
 * table, and the methods that store it write them together.
 */
#include "dashboard/Profile.h"
#include "core/Coreinst.h"
#include "jxFactory/Data.h"
#include <QUuid>

namespace dashboard {

using Timetabstub::TimeStamp;
using zqxml::TXmlDocument, zqxml::TXmlNode;

namespace {

TXmlNode childOf(TXmlNode parent, const char *name)
{
    const TXmlNode child = parent.FirstElement(name);
    return child ? child : parent.AppendElement(name);
}

// Compares ids as text and returns the first match, or an empty node when there is none.
TXmlNode findById(TXmlNode parent, const char *name, const QString &id)
{
    for (const TXmlNode child : parent.Elements(name)) {
        if (child.GetAttrValue("id") == id)
            return child;
    }
    return TXmlNode();
}

// Keeps ids unique among the elements of one name below a parent: asking twice for the same id
// gives the same element.
TXmlNode childById(TXmlNode parent, const char *name, const QString &id)
{
    TXmlNode child = findById(parent, name, id);
    if (!child) {
        child = parent.AppendElement(name);
        child.SetAttrValue("id", id);
    }
    return child;
}

// An id that is not there is ignored.
void removeById(TXmlNode parent, const char *name, int id)
{
    if (TXmlNode child = findById(parent, name, QString::number(id)))
        child.Free();
}

// In document order, as a list of its own, so that a caller may remove elements while it goes
// through the ids.
QList<int> idsOf(TXmlNode parent, const char *name)
{
    QList<int> ids;
    for (const TXmlNode child : parent.Elements(name))
        ids += child.GetAttrValue("id").toInt();
    return ids;
}

TNamed nameOf(TXmlNode node)
{
    return {node.GetAttrValue("id"), node.GetAttrValue("name")};
}

Ref<core::InamedValues> valuesOf(const TXmlDocument &document, TXmlNode node)
{
    // Carries a copy of the document handle, so that the document lives as long as the values
    // which refer to its node.
    struct Owner : Object<IInterface>
    {
        TXmlDocument document;
    };
    const auto owner = std::make_shared<Owner>();
    owner->document = document;
    return core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues(node, owner);
}

QString newGuid()
{
    return QUuid::createUuid().toString().toUpper();
}

} // namespace

Ref<core::InamedValues> TReportProfile::GetParams() const
{
    const auto values = valuesOf(m_document, childOf(m_node, "params"));
    // The first call writes to the document. Title() and CustomName() come through here too, so
    // they can also be the ones that give the report its GUID.
    if (values->GetValue("GUID").toString().isEmpty())
        values->SetValue("GUID", newGuid());
    return values;
}

Ref<core::InamedValues> TReportProfile::GetBlockParams(int project) const
{
    const auto values = valuesOf(m_document, childById(childOf(m_node, "blocks"), "block", QString::number(project)));
    // Both are written anew at each call, so that the block's options name the right project and
    // report even when the element has just been made.
    values->SetValue("project::localid", project);
    values->SetValue("report::id", GetParams()->GetValue("report::id"));
    return values;
}

TReportPlace TReportProfile::Place() const
{
    TReportPlace place{{}, nameOf(m_node)};
    // Climbs until the parent is no group. Each one is put in front, so a report in group B inside
    // group A gives A, B.
    for (TXmlNode group = m_node.GetParent(); group.IsElement("group"); group = group.GetParent())
        place.Groups.prepend(nameOf(group));
    return place;
}

QString TReportProfile::CustomName() const
{
    return GetParams()->GetValue("CustomName").toString();
}

QString TReportProfile::Title() const
{
    const auto params = GetParams();
    const QString tool = params->GetValue("pluginname").toString(), own = CustomName();
    // An empty tool or custom name takes its separator along.
    return (tool.isEmpty() ? tool : tool + ": ") + params->GetValue("name").toString() + (own.isEmpty() ? own : " - " + own);
}

TDashboardProfile::TDashboardProfile() : m_document(TXmlDocument::Create())
{
    m_document.SetRootNode(TXmlNode::Create("DashboardProfile"));
}

TDashboardProfile::TDashboardProfile(const QByteArray &xml) : m_document(TXmlDocument::CreateFromDoc(xml))
{
    // SiteIds() is a copy, so removing in the loop is harmless. As Clone() uses this constructor,
    // a copy also loses the projects that no longer exist.
    for (const int project : SiteIds()) {
        if (!core::SiteManager()->ById(project))
            RemoveSite(project);
    }
}

// Profile::ID and Profile::Name are still those of the source; InsertProfile() replaces them.
TDashboardProfile TDashboardProfile::CloneAsNew() const
{
    TDashboardProfile copy = Clone();
    for (const int job : copy.TaskIds())
        copy.RemoveTask(job);
    copy.SetTasksChanged(true);
    // Each report needs a new GUID, or it would share that of the report it was copied from.
    for (const TReportProfile &report : copy.Reports())
        report.GetParams()->SetValue("GUID", newGuid());
    return copy;
}

TXmlNode TDashboardProfile::part(const char *name) const
{
    return childOf(m_document.GetRootNode(), name);
}

Ref<core::InamedValues> TDashboardProfile::GetParams() const
{
    return valuesOf(m_document, part("params"));
}

int TDashboardProfile::Id() const
{
    return GetParams()->GetValue("Profile::ID").toInt();
}

QString TDashboardProfile::Name() const
{
    return GetParams()->GetValue("Profile::Name").toString();
}

bool TDashboardProfile::IsPeriodic() const
{
    return GetParams()->GetValue("IsPeriodicity").toBool();
}

QList<int> TDashboardProfile::SiteIds() const
{
    return idsOf(part("sites"), "site");
}

// Can be shorter than SiteIds(), since ids that the site manager does not know are left out.
QList<Ref<core::ISiteGeneric>> TDashboardProfile::Sites() const
{
    QList<Ref<core::ISiteGeneric>> sites;
    for (const int id : SiteIds()) {
        if (const auto site = core::SiteManager()->ById(id))
            sites += site;
    }
    return sites;
}

void TDashboardProfile::AddSite(int project)
{
    TXmlNode sites = part("sites");
    childById(sites, "site", QString::number(project));
    // Sorts by moving each known node to the end, in the order of Projects(). With 5, 9 and the
    // new 7, and projects ordered 9, 7, 5, the steps give 5, 7, 9, then 5, 9, 7 and at last 9, 7,
    // 5.
    for (const auto &site : core::SiteManager()->Projects()) {
        if (TXmlNode node = findById(sites, "site", QString::number(site->GetId())))
            sites.AppendChild(node);
    }
}

void TDashboardProfile::RemoveSite(int project)
{
    removeById(part("sites"), "site", project);
    // Looks for the blocks with FirstElement() and not childOf(), so that a removal does not add
    // an empty element to the report.
    for (const TReportProfile &report : Reports())
        removeById(report.m_node.FirstElement("blocks"), "block", project);
}

QList<TReportProfile> TDashboardProfile::Reports() const
{
    QList<TReportProfile> reports;
    // Finds reports at any depth of groups, in document order. Callers use the index in this list
    // to tell reports apart, and it is good only until one is added or removed.
    const auto found = part("reportProfiles").EvalExpression(".//reportProfile");
    for (const TXmlNode node : found.GetAsNodeSet())
        reports += TReportProfile(m_document, node);
    return reports;
}

// Groups are looked up by id and shared, and their names are refreshed. The report itself is
// appended without a lookup, so the same one can stand in a profile twice.
TReportProfile TDashboardProfile::AddReport(const TReportPlace &place)
{
    TXmlNode parent = part("reportProfiles");
    for (const TNamed &group : place.Groups) {
        parent = childById(parent, "group", group.Id);
        parent.SetAttrValue("name", group.Name);
    }
    TXmlNode node = parent.AppendElement("reportProfile");
    node.SetAttrValue("id", place.Report.Id);
    node.SetAttrValue("name", place.Report.Name);
    const TReportProfile report(m_document, node);
    const auto params = report.GetParams();
    params->SetValue("report::id", place.Report.Id);
    params->SetValue("name", place.Report.Name);
    params->SetValue("pluginname", place.Groups.value(0).Name);
    return report;
}

void TDashboardProfile::RemoveReport(const TReportProfile &report)
{
    TXmlNode node = report.m_node;
    // Climbs while the node is alone in its group, then frees the highest one reached. If a report
    // is alone in B, and B stands in A beside another group, B goes and A stays. The report passed
    // in must not be used afterwards.
    while (node.GetParent().IsElement("group") && !node.GetPrevious() && !node.GetNext())
        node = node.GetParent();
    node.Free();
}

Timetabstub::Schedule TDashboardProfile::GetSchedule() const
{
    const auto values = valuesOf(m_document, childOf(part("tasks"), "taskDef"));
    // Tells a missing value from a stored 0: only an empty text gives the default.
    const auto number = [&](const char *name, int otherwise) {
        const QString text = values->GetValue(name).toString();
        return text.isEmpty() ? otherwise : text.toInt();
    };
    return {.freqType = number("FreqType", 1),
            .freqInterval = number("FreqInterval", 1),
            .freqRelativeInterval = number("FreqRelativeInterval", 1),
            .freqRecurrenceFactor = number("FreqRecurrenceFactor", 1),
            .activeStart = TimeStamp::of(number("ActiveStartDate", 0), number("ActiveStartTime", 0)),
            .activeEnd = TimeStamp::of(number("ActiveEndDate", 0), number("ActiveEndTime", 0))};
}

void TDashboardProfile::SetSchedule(const Timetabstub::Schedule &schedule)
{
    const auto values = valuesOf(m_document, childOf(part("tasks"), "taskDef"));
    // Day and milliseconds are stored as two numbers, the same pair that GetSchedule() gives to
    // TimeStamp::of(). Names and units have to agree in both methods.
    const std::pair<const char *, int> numbers[] = {
        {"FreqType", schedule.freqType}, {"FreqInterval", schedule.freqInterval},
        {"FreqRelativeInterval", schedule.freqRelativeInterval}, {"FreqRecurrenceFactor", schedule.freqRecurrenceFactor},
        {"ActiveStartDate", schedule.activeStart.day()}, {"ActiveStartTime", schedule.activeStart.milliseconds()},
        {"ActiveEndDate", schedule.activeEnd.day()}, {"ActiveEndTime", schedule.activeEnd.milliseconds()}};
    for (const auto &[name, number] : numbers)
        values->SetValue(name, number);
}

QList<int> TDashboardProfile::TaskIds() const
{
    return idsOf(part("tasks"), "task");
}

void TDashboardProfile::AddTask(int job)
{
    childById(part("tasks"), "task", QString::number(job));
}

void TDashboardProfile::RemoveTask(int job)
{
    removeById(part("tasks"), "task", job);
}

bool TDashboardProfile::TasksChanged() const
{
    // A profile without the attribute counts as unchanged.
    return part("tasks").GetAttrValue("change") == u"1";
}

void TDashboardProfile::SetTasksChanged(bool changed)
{
    part("tasks").SetAttrValue("change", changed ? "1" : "0");
}

QList<TDataBase::TDashProfName> TDataBase::GetProfileList()
{
    platform::Transaction transaction(m_database, platform::Transaction::Read);
    QList<TDashProfName> names;
    for (platform::Query rows(transaction, "SELECT ID, NAME FROM PROFILES ORDER BY ID"); rows.next();)
        names.append({rows.integer(0), rows.text(1)});
    return names;
}

bool TDataBase::ProfileNameExists(const QString &name)
{
    platform::Transaction transaction(m_database, platform::Transaction::Read);
    return platform::Query(transaction, "SELECT ID FROM PROFILES WHERE NAME = ?", name).next();
}

// Empty when there is no such row. Projects that are gone are dropped in memory only; the row
// keeps them until the profile is saved.
std::optional<TDashboardProfile> TDataBase::LoadProfile(int id)
{
    platform::Transaction transaction(m_database, platform::Transaction::Read);
    platform::Query row(transaction, "SELECT DATA FROM PROFILES WHERE ID = ?", id);
    if (!row.next())
        return {};
    return TDashboardProfile(row.bytes(0));
}

void TDataBase::InsertProfile(const QString &name, TDashboardProfile &profile)
{
    platform::Transaction transaction(m_database);
    // Id and name go into the document first, because Xml() below has to contain them. A number
    // drawn from the generator is not given back if the insertion fails.
    profile.GetParams()->SetValue("Profile::ID", transaction.execute("SELECT GEN_ID(GEN_PROFILES_ID, 1) FROM RDB$DATABASE").integer(0));
    profile.GetParams()->SetValue("Profile::Name", name);
    transaction.execute("INSERT INTO PROFILES (ID, NAME, DATA) VALUES (?, ?, ?)", profile.Id(), name, profile.Xml());
    transaction.commit();
}

// An empty newName keeps the present name. The row is found by the id in the document, so the
// profile must have been inserted before.
void TDataBase::SaveProfile(TDashboardProfile &profile, const QString &newName)
{
    if (!newName.isEmpty())
        profile.GetParams()->SetValue("Profile::Name", newName);
    platform::execute(m_database, "UPDATE PROFILES SET DATA = :DATA, NAME = :NAME WHERE ID = :ID",
                      {{"DATA", profile.Xml()}, {"NAME", profile.Name()}, {"ID", profile.Id()}});
}

void TDataBase::DeleteProfile(int id)
{
    platform::execute(m_database, "DELETE FROM PROFILES WHERE ID = :ID", {{"ID", id}});
}

} // namespace dashboard
