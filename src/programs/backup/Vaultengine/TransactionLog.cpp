/*
 * Keeps a journal of a run in an XML file, so that the run can be finished or undone after an
 * interruption. BeginStep opens a step with a rollback and a commit list, AddAction fills them in
 * memory, and Save puts the document on disk. Start then chooses one of the lists, and the caller
 * walks it with NextStep and, within each step, NextAction. Asking for the next entry removes the
 * one before it, which must be done by then. When no step is left, the file is deleted.
 */
#include "Vaultengine/TransactionLog.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QThread>

using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace Vaultengine {

static TXmlNode listOf(TXmlNode step, TdbmTransactionLog::List list)
{
    return step.FirstElement(list == TdbmTransactionLog::Commit ? "COMMIT" : "ROLLBACK");
}

// Other attributes of the action don't matter, and an empty set matches any action.
static bool has(TXmlNode action, const Attributes &attributes)
{
    return std::all_of(attributes.keyValueBegin(), attributes.keyValueEnd(),
                       [&](const auto &wanted) { return action.GetAttrValue(wanted.first) == wanted.second; });
}

// For an action the counting node is the step, not the list, so both lists of a step share one run
// of numbers.
static TXmlNode appendNumbered(TXmlNode parent, const QString &name, int number, TXmlNode counting)
{
    TXmlNode element = parent.AppendElement(name);
    element.SetAttrValue("log_timestamp", QDateTime::currentDateTime().toString(u"yyyy-MM-dd \thh:mm:ss"));
    element.SetAttrValue("log_identity", QString::number(number));
    counting.SetAttrValue("log_lastchild_id", QString::number(number));
    return element;
}

TdbmTransactionLog::TdbmTransactionLog(const QString &fileName) : m_fileName(QFileInfo(fileName).absoluteFilePath())
{
    // A file that can't be parsed leaves m_root unset and so gets the same message as one with
    // another root.
    try {
        m_document = QFile::exists(m_fileName) ? TXmlDocument::CreateFromFile(m_fileName) : TXmlDocument::CreateFromDoc("<LOG/>");
        m_root = m_document.GetRootNode();
    } catch (const Exception &) {
    }
    if (!m_root.IsElement("LOG"))
        throw Exception(tr("Transaction log file \"%1\" is corrupt.").arg(m_fileName) + u'\n'
                        + tr("You can move it away and start again. If a backup was being restored, restore it once more."));
}

TXmlNode TdbmTransactionLog::BeginStep(int actions, const QString &objectId)
{
    // One letter for each bit that is set: 5 gives BO.
    QString letters;
    for (int bit = 0; bit < 5; ++bit)
        if (actions & 1 << bit)
            letters += QLatin1Char("BROUG"[bit]);
    m_step = appendNumbered(m_root, "STEP", ++m_steps, m_root);
    m_step.SetAttrValue("log_type", letters);
    m_step.SetAttrValue("log_object_id", objectId);
    m_step.AppendElement("ROLLBACK");
    m_step.AppendElement("COMMIT");
    m_actions = 0;
    return m_step;
}

void TdbmTransactionLog::AddAction(List list, const QString &name, const Attributes &attributes)
{
    if (!m_step)
        throw Exception(tr("The Vaultry transaction has no step for the action %1.").arg(name));
    TXmlNode action = appendNumbered(listOf(m_step, list), name, ++m_actions, m_step);
    for (const auto [attribute, value] : attributes.asKeyValueRange())
        action.SetAttrValue(attribute, value);
}

void TdbmTransactionLog::RemoveActions(List list, const QString &name, const Attributes &attributes)
{
    for (TXmlNode action : listOf(m_step, list).Elements(name))
        if (has(action, attributes))
            action.Free();
}

bool TdbmTransactionLog::HasAction(List list, const QString &name, const Attributes &attributes) const
{
    for (const TXmlNode step : m_root.Elements())
        for (const TXmlNode action : listOf(step, list).Elements(name))
            if (has(action, attributes))
                return true;
    return false;
}

void TdbmTransactionLog::write()
{
    if (m_root.FirstElement()) {
        platform::writeFile(m_fileName, m_document.SaveToDoc());
    } else {
        m_root.FreeAttribute("log_committing");
        QFile file(m_fileName);
        if (!file.exists())
            return;
        if (!file.remove())
            throw Exception(tr("Error deleting the file \"%1\". %2").arg(m_fileName, file.errorString()));
    }
    platform::syncToDisk(QFileInfo(m_fileName).path());
}

void TdbmTransactionLog::Save()
{
    // Five attempts with half a second between them: a lasting failure is reported after about two
    // seconds of waiting.
    for (int attempt = 1;; ++attempt) {
        try {
            return write();
        } catch (const Exception &error) {
            if (attempt == 5)
                throw Exception(tr("Cannot create the Vaultry transaction log:\r\n%1").arg(error.text()));
        }
        QThread::msleep(500);
    }
}

bool TdbmTransactionLog::IsCommitting() const
{
    return m_root.AttributeExists("log_committing");
}

int TdbmTransactionLog::Start(List list)
{
    m_direction = list;
    m_step = m_action = TXmlNode();
    if (list == Commit && !IsCommitting()) {
        // The mark must be on disk before the first commit action is done, or a later start
        // couldn't tell that the run is past rolling back. If saving fails, the guard takes the
        // mark away again and the log still counts as one to roll back.
        m_root.SetAttrValue("log_committing", "-1");
        auto unmark = qScopeGuard([&] { m_root.FreeAttribute("log_committing"); });
        Save();
        unmark.dismiss();
    }
    int count = 0;
    for (const TXmlNode step : m_root.Elements())
        for ([[maybe_unused]] const TXmlNode action : listOf(step, list).Elements())
            ++count;
    return count;
}

TXmlNode TdbmTransactionLog::advance(TXmlNode current, TXmlNode parent)
{
    if (current) {
        const bool wasAction = parent != m_root;
        current.Free();
        try {
            // A freed step isn't written at once; the next action's write or the final Save covers
            // it.
            if (wasAction)
                write();
        } catch (const Exception &) {
            // The disk may be full, and only going on makes room. At worst an action is done twice.
        }
    }
    // Commit takes the first entry left, rollback the last: actions 1, 2, 3 are undone as 3, 2, 1.
    return m_direction == Commit ? parent.GetChildren() : parent.GetLast();
}

TXmlNode TdbmTransactionLog::NextStep()
{
    // The old action belongs to the step that is about to be freed, so NextAction must not find it
    // and free it again.
    m_action = TXmlNode();
    m_step = advance(m_step, m_root);
    if (!m_step)
        Save();
    return m_step;
}

TXmlNode TdbmTransactionLog::NextAction()
{
    return m_action = advance(m_action, listOf(m_step, m_direction));
}

} // namespace Vaultengine
