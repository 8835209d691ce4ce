#include "JXSEDialogs/ShowErrors.h"
#include "JXSEJobCmn/Job.h"
#include "core/Coreinst.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"

using namespace JXSEJobCmn;
using namespace zqStSkinCtrls;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace JXSEDialogs {

namespace {

class TShowErrors : public zqdlgs::TdlgSimple1
{
public:
    TShowErrors(const QList<Ref<IJXSEJob>> &jobs, const QString &source);

private:
    void add(const TSEWorkProgressRecord &progress);

    TTree *const m_tree = named("Errors", new TTree);
    QStringList m_details;
};

TShowErrors::TShowErrors(const QList<Ref<IJXSEJob>> &jobs, const QString &source)
    : TdlgSimple1(tr("Errors during scanning"),
                  tr("These phrases were not scanned to the end. Scan them again to complete the report."), 0, QDialogButtonBox::Close)
{
    const auto tool = core::PluginManager() ? core::PluginManager()->ByName(source) : nullptr;
    setWindowTitle(tool ? tool->Info().shortCaption : source);
    m_tree->setColumns({{.caption = tr("Search engine"), .width = 180},
                        {.caption = tr("Phrase"), .width = 200},
                        {.caption = tr("Code"), .width = 70, .align = Qt::AlignRight},
                        {.caption = tr("Error"), .stretch = true}});
    m_tree->setEmptyText(tr("There were no errors."));
    for (const auto &job : jobs) {
        if (job)
            add(job->ReadProgress());
    }
    auto detail = named("Detail", new QPlainTextEdit);
    detail->setReadOnly(true);
    connect(m_tree, &TTree::OnNodeFocus, detail, [this, detail](TNode *node) {
        detail->setPlainText(node ? m_details[node->data] : QString());
    });
    const auto sheets = split(Qt::Vertical, {group(tr("Errors"), m_tree), group(tr("Details"), detail)});
    sheets->setStretchFactor(0, 2);
    sheets->setStretchFactor(1, 1);
    setContent(column({grow(sheets)}));
    resize(860, 560);
    if (!m_tree->Root()->children().empty())
        m_tree->SetNodeFocused(m_tree->Root()->children().front());
}

void TShowErrors::add(const TSEWorkProgressRecord &progress)
{
    for (const TSEWorkProgressDetailRecord &task : progress.Details) {
        if (task.State != tsFailed)
            continue;
        const bool isAnswered = task.ErrorCode >= 200 && task.ErrorCode < 300; // then the code says nothing
        m_tree->add({progress.SeNames.value(task.SeIndex), progress.Phrases.value(task.PhraseIndex),
                     isAnswered ? QVariant() : task.ErrorCode, task.ErrorMessage}, m_details.size());
        m_details += task.ErrorMessage + "\n\n" + task.ErrorDetail;
    }
}

} // namespace

void SEShowErrorsDetail(const QList<Ref<IJXSEJob>> &jobs, const QString &source)
{
    TShowErrors(jobs, source).exec();
}

} // namespace JXSEDialogs
