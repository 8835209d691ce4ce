/*
 * Holds the settings of a scheduled scan and puts its report together for mailing. The
 * configuration stores plain codes for report, view and comparison; its getters check them against
 * the chosen kind and fall back to a default, so outdated codes do no harm to the descriptions.
 * FillReport() lets the tool fill the report, then adds what could not be scanned.
 */
#include "JXSEBaseDlg/ScanTask.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "jxFactory/Data.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

using namespace JXSECmn;
using jxplugincommon::TellTask;

namespace JXSEBaseDlg {

// The list must not be empty: its first kind is the initial choice, and also the answer for an
// unknown code.
TScanTaskConfig::TScanTaskConfig(const QList<TTaskKind> &kinds) : m_kinds(kinds), m_code(kinds.first().Code)
{
}

const TTaskKind &TScanTaskConfig::Kind() const
{
    const auto found = std::ranges::find(m_kinds, m_code, &TTaskKind::Code);
    return found == m_kinds.end() ? m_kinds.first() : *found;
}

void TScanTaskConfig::SetReportCode(int code)
{
    // Choosing the same report again keeps its view and comparison. The new code must be in place
    // before SetView(), which takes the form codes from Kind().
    if (std::exchange(m_code, code) == code)
        return;
    SetView(0);
    m_compare = Previous;
}

int TScanTaskConfig::View() const
{
    // With FirstForm 10 a stored 12 is view 2; with FormCodes {3, 7} a stored 7 is view 1. A code
    // that is not found gives -1 and so the first view.
    const int view = Kind().FormCodes.isEmpty() ? m_form - Kind().FirstForm : int(Kind().FormCodes.indexOf(m_form));
    return view > 0 && view < Kind().Forms.size() ? view : 0;
}

QList<std::pair<QString, int>> TScanTaskConfig::Comparisons() const
{
    QList<std::pair<QString, int>> all{{tr("None"), None}, {tr("Previous"), Previous}};
    if (Kind().Best) {
        all += {{tr("Best ever"), BestEver}, {tr("Best of this month"), BestOfMonth}, {tr("Best of last 3 months"), BestOf3Months},
            {tr("Best of last 6 months"), BestOf6Months}, {tr("Best of this year"), BestOfYear}};
    }
    return all;
}

int TScanTaskConfig::CompCode() const
{
    // A stored "best" code gives way to Previous when the kind offers no best scans. The result is
    // therefore in Comparisons() at all times, and GetCompName() can use what it finds without a
    // check.
    return std::ranges::any_of(Comparisons(), [this](const auto &each) { return each.second == m_compare; }) ? m_compare : int(Previous);
}

QString TScanTaskConfig::GetCompName() const
{
    const auto all = Comparisons();
    return std::ranges::find(all, CompCode(), &std::pair<QString, int>::second)->first;
}

TComparison TScanTaskConfig::Comparison() const
{
    const int code = CompCode();
    if (code == Previous || code == None)
        return {.Mode = code == None ? rcNone : rcPrev};
    // The codes count down from BestEver by months: BestOf3Months gives -300 + 303 = 3, and
    // BestEver gives 0. BestOfYear would give 12, but has its own mark, -1.
    return {.Mode = rcBest, .Period = code == BestOfYear ? -1 : BestEver - code};
}

TScanTask::TScanTask(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project, const QList<TTaskKind> &kinds)
    : Extend(helper, project)
{
    TaskConfig() = TScanTaskConfig(kinds);
}

QString TScanTask::GetShortDescription()
{
    const TScanTaskConfig &config = TaskConfig();
    const QString profile = GetProfileDescriptions().Name.replace(u'"', u'\''); // the list has no way to hold its own quote
    return QString(R"(report="%1";profile="%2";comparedata="%3";reportview="%4")")
        .arg(config.Kind().Name, profile, config.GetCompName(), config.GetFormName());
}

QString TScanTask::GetInvalidationMessage()
{
    return IsValid() ? QString() : AbsentDataText();
}

bool TScanTask::GetCanPublish() const
{
    return TTaskBase::GetCanPublish() && !const_cast<TScanTask *>(this)->getAvailReports().isEmpty();
}

bool TScanTask::FillReport(const Ref<IInterface> &report, int)
{
    try {
        const auto filled = query<jxReport::IjxReport>(report);
        filled->GetData()->Params()->SetValue("report::localize", ReportsLocalization());
        DoFillReport(*filled);
        QStringList reasons = Failures(); // who gets the mail has no window that tells them
        // The advice goes first, so that reasons which differ only in it become duplicates.
        for (QString &reason : reasons)
            reason = jxReport::WithoutAdvice(reason);
        reasons.removeDuplicates();
        if (!reasons.isEmpty()) {
            filled->GetData()->Params()->SetValue("report::info_name_10", "Not scanned:"); // the last line
            // Escaping comes before the line breaks are replaced, or the tags themselves would be
            // escaped.
            filled->GetData()->Params()->SetValue("report::info_value_10", reasons.join(u'\n').toHtmlEscaped().replace(u'\n', "<br>"));
        }
        return true;
    } catch (...) {
        // No exception leaves this method: its text goes to the log, and the task ends as failed.
        TellTask(self(), platform::currentExceptionText(), core::LogError);
        SetExitCode(core::Failed);
        return false;
    }
}

void TellTaskFailure(const Ref<IInterface> &task, int number, const QString &text, const QString &details)
{
    constexpr int most = 50;
    if (number < most)
        TellTask(task, text, core::LogInformation, details);
    else if (number == most)
        TellTask(task, tr("The task was performed with more than 50 errors. Please run this task again."), 4);
}

} // namespace JXSEBaseDlg
