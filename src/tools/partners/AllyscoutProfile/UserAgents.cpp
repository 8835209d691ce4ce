// The user agents as which partners' pages can be loaded. They serve all projects.
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"
#include "AllyscoutProfile/AgreementManager.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace AllyscoutProfile {
namespace {

constexpr int FirstOwnId = 1000; // leaves room for more shipped ones

// Serves both adding and editing: an Id of 0 means that the agent is still to be stored. The
// editors work on the strings of m_agent, so accept() reads the typed text from there. m_agent has
// to stay declared before them, because members are initialised in the order of their declaration.
class TAgentDialog : public zqdlgs::TdlgSimple3
{
public:
    explicit TAgentDialog(const TUserAgent &agent) // with id 0 a new one
        : TdlgSimple3(agent.Id ? tr("Edit user agent") : tr("New user agent"), tr("Partners' pages are loaded under this identity."), hcUserAgents),
          m_agent(agent)
    {
        m_caption->setMaxLength(MaxName);
        m_identity->setMaxLength(MaxLine);
        m_identity->setMinimumWidth(440);
        setContent(column({field(tr("&Name"), m_caption),
            field(tr("&User-Agent line"), m_identity, tr("(e.g. DuckDuckBot/1.1; (+http://duckduckgo.com/duckduckbot.html))"))}));
        m_caption->setFocus();
    }

    int id() const { return m_agent.Id; }

    // A failed check returns without calling the base class, so the dialog stays open and nothing
    // is stored.
    void accept() override
    {
        // simplified() also turns tabs and line breaks into single spaces, so a line pasted with a
        // break in it passes the check for printable ASCII below.
        const QString caption = m_agent.PrettyName.simplified(), identity = m_agent.Name.simplified();
        if (caption.isEmpty())
            return tellWrong(m_caption, tr("Please enter a name."));
        if (identity.isEmpty() || std::ranges::any_of(identity, [](QChar c) { return c < u' ' || c > u'~'; }))
            return tellWrong(m_identity, tr("Please enter what servers are told, in plain Latin letters, digits and signs."));
        // An agent that is saved with its line unchanged finds itself here, which is why its own
        // id is let through.
        if (const int same = GetAgentIdByName(identity); same && same != m_agent.Id)
            return tellWrong(m_identity, tr("The list has this user agent already."));
        if (m_agent.Id) {
            UpdateUserAgent(m_agent.Id, identity, caption);
        } else {
            // Relies on the list being ordered by id and not empty. If the last id is 7, the new
            // one is 1000; if it is 1003, the new one is 1004.
            const int id = std::max(FirstOwnId, GetUserAgents().last().Id + 1);
            AddUserAgent(id, identity, caption);
            // id() then gives the new id to TAgentsDialog::edit(), which focuses the new row by
            // it.
            m_agent.Id = id;
        }
        TdlgSimple3::accept();
    }

private:
    TUserAgent m_agent;
    QLineEdit *const m_caption = named("edName", editor(m_agent.PrettyName)), *const m_identity = named("edIdentity", editor(m_agent.Name));
};

// Each row's data is the place of its agent in m_agents, so the rows and that list must be rebuilt
// together, as load() does.
class TAgentsDialog : public zqdlgs::TdlgSimple1
{
public:
    TAgentsDialog() : TdlgSimple1(tr("User agents"), tr("Add your own to those that come with the program."), hcUserAgents, QDialogButtonBox::Close)
    {
        m_list->setColumns({{.caption = tr("Name"), .width = 160}, {.caption = tr("User-Agent line"), .stretch = true}});
        setContent(column({grow(m_list), row({named("btnAdd", zqStSkinCtrls::button(tr("&Add..."), [this] { edit({}); })), m_edit, m_delete, stretch})}));
        resize(720, 400);
        // click() does nothing on a disabled button, so a double click can't open an agent that
        // the user didn't create.
        connect(m_list, &TTree::OnNodeDblClick, m_edit, &QPushButton::click);
        connect(m_list, &TTree::OnNodeFocus, this, [this] {
            m_edit->setEnabled(focused().UserCreated);
            m_delete->setEnabled(focused().UserCreated);
        });
        // Comes after the connections, so that the focus set while loading reaches the handler
        // that switches the buttons.
        load(0);
        m_list->setFocus();
    }

private:
    TUserAgent focused() const { return m_list->GetNodeFocused() ? m_agents.value(m_list->GetNodeFocused()->data) : TUserAgent(); }

    void load(int focusedId)
    {
        // The old rows go before m_agents is replaced, as their places hold only for the old list.
        m_list->Clear();
        m_agents = GetUserAgents();
        for (qintptr place = 0; const TUserAgent &agent : std::as_const(m_agents)) {
            TNode *row = m_list->add({agent.PrettyName, agent.Id ? agent.Name : GetDefaultUserAgent()}, place++);
            if (agent.Id == focusedId)
                m_list->SetNodeFocused(row);
        }
    }

    void edit(const TUserAgent &agent)
    {
        if (TAgentDialog dialog(agent); dialog.exec())
            load(dialog.id());
    }

    void remove()
    {
        const QString question = tr("Delete this user agent? No agreement of any project will be checked with it any more.");
        if (!zqdlgs::MayLose(this, ToolCaption, question))
            return;
        // The id is read through the focused row, so this must come before the row is removed.
        DelUserAgent(focused().Id);
        // m_agents is still the old list here, so the neighbour's place remains right: with row 1
        // of 0, 1 and 2 gone, row 2 still finds its agent at place 2.
        m_list->GetNodeFocused()->remove(); // its neighbour gets the focus, and keeps it
        load(focused().Id);
    }

    QList<TUserAgent> m_agents;
    TTree *const m_list = named("lstAgents", new TTree);
    QPushButton *const m_edit = named("btnEdit", zqStSkinCtrls::button(tr("&Edit..."), [this] { edit(focused()); }));
    QPushButton *const m_delete = named("btnDelete", zqStSkinCtrls::button(tr("&Delete"), [this] { remove(); }));
};

} // namespace

void EditUserAgents(QWidget *owner)
{
    TAgentsDialog dialog;
    // setParent() without flags would turn the dialog into a plain child widget inside the owner;
    // passing its own flags keeps it a window.
    dialog.setParent(owner, dialog.windowFlags());
    dialog.exec();
}

} // namespace AllyscoutProfile
