/*
 * Lists scan errors in a table, with the full text of the selected one below. Both public
 * functions build a TShowErrors with their own leading columns, add() a row for each error and
 * then run() the modal window. One reads failed tasks from the progress of jobs, the other reads
 * pages from an id store. The long texts stay in m_details, and each row's node carries the index
 * of its own.
 */
#include "JXSEDialogs/ShowErrors.h"
#include "JXSEJobCmn/Job.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStore.h"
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
    // The columns say what has failed; code and error follow them.
    TShowErrors(const QString &advice, std::vector<zqStSkinTree::TColumn> columns, const QString &source);
    void add(QVariantList what, int code, const QString &message, const QString &detail);
    void run();

private:
    TTree *const m_tree = named("Errors", new TTree);
    QStringList m_details;
};

TShowErrors::TShowErrors(const QString &advice, std::vector<zqStSkinTree::TColumn> columns, const QString &source)
    : TdlgSimple1(tr("Errors during scanning"), advice, 0, QDialogButtonBox::Close)
{
    const auto tool = core::PluginManager() ? core::PluginManager()->ByName(source) : nullptr;
    setWindowTitle(tool ? tool->Info().shortCaption : source);
    columns.push_back({.caption = tr("Code"), .width = 70, .align = Qt::AlignRight});
    columns.push_back({.caption = tr("Error"), .stretch = true});
    m_tree->setColumns(columns);
    m_tree->setEmptyText(tr("There are no errors at present."));
    auto detail = named("Detail", new QPlainTextEdit);
    detail->setReadOnly(true);
    connect(m_tree, &TTree::OnNodeFocus, detail, [this, detail](TNode *node) {
        // node->data is the row's index in m_details, set in add(). Without a focused node the
        // pane is emptied.
        detail->setPlainText(node ? m_details[node->data] : QString());
    });
    const auto sheets = split(Qt::Vertical, {group(tr("Errors"), m_tree), group(tr("Details"), detail)});
    sheets->setStretchFactor(0, 2);
    sheets->setStretchFactor(1, 1);
    setContent(column({grow(sheets)}));
    resize(860, 560);
}

void TShowErrors::add(QVariantList what, int code, const QString &message, const QString &detail)
{
    // A task answered with 200 can still have an error; its code cell stays empty, while 404 or 0
    // is shown.
    const bool isAnswered = code >= 200 && code < 300; // then the code says nothing
    what += {isAnswered ? QString() : QString::number(code), message};
    // The size is taken before the detail is appended, so it is the index the detail gets; rows
    // and details have to be added together.
    m_tree->add(what, m_details.size());
    m_details += message + "\n\n" + detail;
}

void TShowErrors::run()
{
    // Focusing the first row fills the detail pane through OnNodeFocus. Without rows there is
    // nothing to focus, and the tree shows its empty text.
    if (!m_tree->Root()->children().empty())
        m_tree->SetNodeFocused(m_tree->Root()->children().front());
    exec();
}

} // namespace

void SEShowErrorsDetail(const QList<Ref<IJXSEJob>> &jobs, const QString &source)
{
    TShowErrors window(tr("These phrases were not scanned to the end. Scan them again to complete the report."),
                       {{.caption = tr("Search engine"), .width = 180}, {.caption = tr("Phrase"), .width = 200}}, source);
    for (const auto &job : jobs) {
        // A null job yields an empty record and so no rows.
        const TSEWorkProgressRecord progress = job ? job->ReadProgress() : TSEWorkProgressRecord();
        for (const TSEWorkProgressDetailRecord &task : progress.Details) {
            // An unfinished task without a message is left out, and so is a finished one that
            // still has a message.
            if (task.State != tsDone && !task.ErrorMessage.isEmpty()) { // also those whose repetition was stopped
                const QString phrase = progress.Phrases.value(task.PhraseIndex); // or, for links, a site
                // xn-- marks a host name in Punycode, which is shown in its readable form; other
                // phrases stay as they are.
                window.add({progress.SeNames.value(task.SeIndex), phrase.contains(u"xn--") ? platform::readableUrl(phrase) : phrase}, task.ErrorCode,
                           task.ErrorMessage, task.ErrorDetail);
            }
        }
    }
    window.run();
}

void ShowErrorsDetail3(const Ref<zqDataStore::IIdStore> &errors, const QString &source)
{
    TShowErrors window(tr("These pages couldn't be read. Unless they have gone, their links are not known."), {{.caption = tr("Page"), .width = 380}}, source);
    for (const int id : errors->GetIds()) {
        const auto page = errors->GetChild(id);
        // A code that can't be read as a number becomes 0 and is shown as 0.
        window.add({platform::readableUrl(page->GetValue(0).toString())}, page->GetValue(1).toInt(), page->GetValue(2).toString(), page->GetValue(3).toString());
    }
    window.run();
}

} // namespace JXSEDialogs
