#pragma once
// The scheduled task of a query tool: one of its reports, scanned with one of its profiles, and mailed in a chosen view.
// A tool says which reports it has, reads its profiles, scans, and fills the report; the settings and their two pages are here.
#include "Coreforms/Tasksbase.h"
#include "JXSECmn/Comparison.h"

namespace jxReport {
class IjxReport;
}

namespace JXSEBaseDlg {

struct TTaskKind
{
    int Code = 0;
    QString Name{}, ReportId{}; // without an id there is nothing to mail
    const char *ProfileField = ""; // the name under which its profile is stored
    int FirstForm = 0;             // the code of the first view; the others count on
    QStringList Forms{};
    bool Best = true; // it can be compared with the best scan
    QList<int> FormCodes{}; // of the views, where they don't count on
};

class TScanTaskConfig
{
public:
    enum Compare { Previous = 0, None = -100, BestEver = -300, BestOfMonth = -301, BestOf3Months = -303, BestOf6Months = -306, BestOfYear = -312 };

    explicit TScanTaskConfig(const QList<TTaskKind> &kinds = {TTaskKind()});

    const QList<TTaskKind> &Kinds() const { return m_kinds; }
    const TTaskKind &Kind() const; // the first for an unknown code
    void SetReportCode(int code);  // another kind begins with its first view and the previous scan
    int ProfileId(int code) const { return m_profiles.value(code); }
    int ProfileId() const { return ProfileId(Kind().Code); }
    void SetProfileId(int code, int id) { m_profiles[code] = id; }

    int View() const; // from 0
    void SetView(int view) { m_form = Kind().FormCodes.value(view, Kind().FirstForm + view); }
    QString GetFormName() const { return Kind().Forms.value(View()); }

    QList<std::pair<QString, int>> Comparisons() const; // those of the kind
    int CompCode() const;
    void SetCompCode(int code) { m_compare = code; }
    QString GetCompName() const;
    JXSECmn::TComparison Comparison() const;

    void fields(auto &&field)
    {
        field("ReportCode", m_code);
        field("FormCode", m_form);
        field("CompCode", m_compare);
        for (const TTaskKind &kind : std::as_const(m_kinds))
            field(kind.ProfileField, m_profiles[kind.Code]);
    }

private:
    QList<TTaskKind> m_kinds;
    int m_code = 0, m_form = 0, m_compare = Previous;
    QMap<int, int> m_profiles;
};

struct TProfileInfo
{
    QString Name{}, Short{};
    QList<std::pair<QString, QStringList>> Sections{}; // "Keywords:" and its lines
    bool IsValid = false;
};

class TScanTask : public Extend<Coreforms::TTask<TScanTaskConfig>, core::IReportableTask, core::ITaskValidation>
{
public:
    TScanTask(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project, const QList<TTaskKind> &kinds);

    virtual QList<std::pair<QString, int>> Profiles(int code) = 0; // names and ids; none when no profile has anything to scan
    virtual TProfileInfo GetProfileDescriptions() = 0;             // of the chosen one
    virtual int ProfileMark(int /*code*/, int /*id*/) { return -1; } // for JXSECmn::ImageToLocal()
    virtual QString ProfileDatabase() const { return "SEDATA"; } // its alias

    QString GetShortDescription() override;
    bool IsValid() override { return GetProfileDescriptions().IsValid; }
    QString GetInvalidationMessage() override;
    QString getAvailReports() override { return TaskConfig().Kind().ReportId; }
    bool GetCanPublish() const override;
    bool FillReport(const Ref<IInterface> &report, int index) override;

protected:
    virtual QString AbsentDataText() const = 0;                // what to do about a profile that has nothing to scan
    virtual void DoFillReport(jxReport::IjxReport &report) = 0; // what it throws goes into the task's log
    virtual QStringList Failures() const = 0;                   // of the run: "Bing: why it wasn't scanned"
};

struct TTaskFormTexts
{
    QString Choice;  // above the reports
    QString Missing; // when the profile has nothing to scan
    QString Summary; // above a profile's details
};
// The two pages of a TScanTask: its report and profile, and how the report is mailed.
Ref<core::IPluginExtension> CreateScanTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task, const TTaskFormTexts &texts);
Ref<core::IPluginExtension> CreateScanTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task, const QString &toolName);

// Writes into a task's log its `number`th failure, from 1: the fiftieth says that there are more, and later ones are left out.
void TellTaskFailure(const Ref<IInterface> &task, int number, const QString &text, const QString &details);

} // namespace JXSEBaseDlg
