// The terms of one agreement.
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/PartnerValidateURL.h"
#include "AllyscoutProfile/AgreementManager.h"
#include "JXSECmn/Engines.h"
#include "platform/network/Urls.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace AllyscoutProfile {
namespace {

TTree *checkList(const char *name)
{
    auto list = named(name, new TTree);
    list->setColumns({{.stretch = true}});
    list->setHeaderHidden(true);
    list->setChecks(true);
    list->setFixedHeight(4 * 24 + 4);
    return list;
}

// The data of a row is the id it was added with, so this serves the user agents and the engines
// alike.
QList<int> checkedIds(const TTree &list)
{
    QList<int> ids;
    for (const TNode *row : list.Root()->children()) {
        if (row->check() == Qt::Checked)
            ids += int(row->data);
    }
    return ids;
}

// Puts a layout into one widget, so that a whole set of fields can be enabled or disabled at once.
QWidget *holder(QLayout *layout)
{
    return panel(fill(layout));
}

QLineEdit *line(const char *name, QString &value, int length, const QString &placeholder = {})
{
    QLineEdit *edit = named(name, editor(value, placeholder));
    edit->setMaxLength(length);
    return edit;
}

// How a text is checked, and the one field for its exact form or its keywords.
class TTextTerm : public QWidget
{
public:
    // Keeps references to the caller's mode and texts, so the agreement has to outlive the widget.
    // The field edits m_text, a copy of the text that fits the mode at the start; take() writes it
    // back.
    TTextTerm(const QByteArray &name, TTextCheck &mode, QString &exact, QString &keywords) : m_mode(mode), m_exact(exact), m_keywords(keywords)
    {
        QComboBox *how = named(("cb" + name).constData(), choice(mode, {{tr("Not checked"), tcOff}, {tr("Is exactly"), tcExact}, {tr("Has the words"), tcKeywords}}));
        m_text = mode == tcKeywords ? keywords : exact;
        m_edit = line(("ed" + name).constData(), m_text, MaxLine);
        m_edit->setEnabled(mode != tcOff);
        // Compares the position in the box with tcOff, so "Not checked" must keep the place that
        // equals that constant.
        connect(how, &QComboBox::currentIndexChanged, m_edit, [this](int index) { m_edit->setEnabled(index != tcOff); });
        setLayout(fill(row({how, grow(m_edit)})));
        setFocusProxy(how);
    }

    // Must succeed before the agreement is saved, since the edited text reaches it only here.
    // isEnabled also reports a disabled parent, so an empty text passes when the secondary checks
    // are off. If the user changes from an exact "Shop" to keywords and types "buy shoes", the
    // keywords become "buy shoes" and the exact text stays "Shop".
    [[nodiscard]] bool take()
    {
        if (m_edit->isEnabled() && m_text.trimmed().isEmpty()) {
            tellWrong(m_edit, tr("Please enter what it has to say."));
            return false;
        }
        (m_mode == tcKeywords ? m_keywords : m_exact) = m_text.trimmed();
        return true;
    }

private:
    const TTextCheck &m_mode;
    QString &m_exact, &m_keywords, m_text;
    QLineEdit *m_edit;
};

// Edits a copy of the agreement: the controls write to m_edited, mostly through m_terms, and the
// caller's object isn't touched. accept() checks the input, gathers the checked rows and saves;
// id() then tells EditAgreement what was saved.
class TAgreementEditor : public zqdlgs::TdlgSimple3
{
public:
    TAgreementEditor(int projectId, const TjxPartnerAgreement &agreement)
        : TdlgSimple3(agreement.Id ? tr("Edit agreement") : tr("New agreement"), tr("With %1").arg(agreement.PartnerDomain), hcAgreement),
          m_projectId(projectId), m_edited(agreement)
    {
        setObjectName("AgreementEditor");
        QComboBox *kind = named("cbKind", choice(m_terms.Kind, {{tr("Reciprocal: we link to each other"), akReciprocal},
            {tr("Inbound: the partner links to me"), akInbound}, {tr("Outbound: I link to the partner"), akOutbound},
            {tr("No partnership: links without a promise"), akNoPartnership}}));
        QLayout *links = column({form({{tr("Partnership t&ype:"), kind}}), m_partnerLink = partnerLink(), m_myLink = myLink(), stretch});
        setContent(scrolling(row({grow(links), grow(m_checks = holder(column({cloaking(), secondary(), stretch})))}), {16, 16, 16, 16})); // in a low window
        resize(920, 700);
        connect(kind, &QComboBox::currentIndexChanged, this, &TAgreementEditor::followKind);
        // Brings the enabled state in line with the initial kind. It needs the groups built above,
        // and the choice of the focus below needs its result.
        followKind();
        // A disabled field can't take the focus, so the kind gets it when there is no link of the
        // partner to describe.
        m_partnerFrom->isEnabled() ? m_partnerFrom->setFocus() : kind->setFocus();
    }

    int id() const { return m_edited.Id; }

    // The tests stop at the first wrong field, so the user gets one message at a time. Disabled
    // fields pass.
    void accept() override
    {
        if (!isAddress(m_partnerFrom, true) || !isAddress(m_partnerTo, false) || !isAddress(m_myFrom, true) || !isAddress(m_myTo, false)
            || !m_linkText->take() || !m_title->take())
            return;
        if (m_agents->isEnabled() && checkedIds(*m_agents).isEmpty())
            return tellWrong(m_agents, tr("Please check at least one user agent."));
        for (QString *address : {&m_terms.PartnerFrom, &m_terms.PartnerTo, &m_terms.MyFrom, &m_terms.MyTo})
            *address = address->trimmed();
        // The list starts with one default entry, and the checked agents follow: with agents 3 and
        // 5 checked it has three entries.
        m_edited.CheckData = {{}};
        for (const int agent : checkedIds(*m_agents))
            m_edited.CheckData += TjxPartnerCheckData{{agent}};
        m_edited.IndexEngines.clear();
        for (const int engine : checkedIds(*m_engines))
            m_edited.IndexEngines += TjxPartnerAgreementIndexSe{engine};
        // No control sets this flag; it follows from whether an engine is checked.
        m_terms.CheckIndex = !m_edited.IndexEngines.isEmpty();
        m_edited.Id = SaveAgreement(m_projectId, m_edited); // a failure leaves the dialog open
        TdlgSimple3::accept();
    }

private:
    QWidget *partnerLink()
    {
        Choices<TLinkType> types;
        for (int type = ltAny; type <= ltFrame; ++type)
            types += {LinkTypeToText(type), TLinkType(type)};
        m_partnerFrom = line("edPartnerFrom", m_terms.PartnerFrom, MaxAddress);
        m_partnerTo = line("edPartnerTo", m_terms.PartnerTo, MaxAddress, tr("Any page of my site"));
        return group(tr("The partner's link to me"), column({field(tr("Stands on the &page"), m_partnerFrom), field(tr("&Leads to"), m_partnerTo),
            form({{tr("Lin&k type:"), named("cbLinkType", choice(m_terms.PartnerType, types))}})}));
    }

    QWidget *myLink()
    {
        m_myFrom = line("edMyFrom", m_terms.MyFrom, MaxAddress);
        m_myTo = line("edMyTo", m_terms.MyTo, MaxAddress, tr("Any page of the partner's site"));
        QWidget *fields = holder(column({field(tr("Stands on my pa&ge"), m_myFrom), field(tr("Leads t&o"), m_myTo)}));
        m_myCheck = enables(named("cbMyCheck", editor(m_terms.MyCheck, tr("Check &my link"))), {fields});
        return group(tr("My link to the partner"), column({m_myCheck, fields}));
    }

    QWidget *cloaking()
    {
        QList<int> chosen;
        for (const TjxPartnerCheckData &seen : std::as_const(m_edited.CheckData))
            chosen += seen.Agent.Id;
        showAgents(chosen);
        QPushButton *own = named("btnAgents", zqStSkinCtrls::button(tr("&User agents..."), [this] {
            // The agents may have changed in that dialog, so the list is filled anew. The checked
            // ids are read before showAgents clears the rows; an agent that is gone loses its
            // mark, and a new one starts unchecked.
            EditUserAgents(this);
            showAgents(checkedIds(*m_agents));
        }));
        QWidget *agents = holder(row({grow(m_agents), column({own, stretch})}));
        return group(tr("The partner's link must count for search engines"), column({
            named("cbNofollow", editor(m_terms.CheckNofollow, tr("It isn't marked &nofollow, sponsored or ugc"))),
            named("cbRobots", editor(m_terms.CheckRobots, tr("&robots.txt lets spiders read the page"))),
            enables(named("cbAgents", editor(m_terms.CheckAgents, tr("These user &agents find it too:"))), {agents}), agents}));
    }

    QWidget *secondary()
    {
        showEngines();
        m_linkText = new TTextTerm("LinkText", m_terms.CheckLinkText, m_terms.LinkText, m_terms.LinkKeywords);
        m_title = new TTextTerm("Title", m_terms.CheckTitle, m_terms.TitleText, m_terms.TitleKeywords);
        QSpinBox *most = named("edMaxLinks", editor(m_terms.MaxLinks, 1));
        QWidget *fields = holder(form({{tr("Link te&xt:"), m_linkText}, {tr("Page &title:"), m_title},
            {"", row({enables(named("cbLinksCnt", editor(m_terms.CheckLinksCnt, tr("Out&bound links at most:"))), {most}), most, stretch})},
            {tr("&Indexed by:"), m_engines}}));
        return group(tr("Quality of the link and its page"),
            column({enables(named("cbSecondary", editor(m_terms.CheckSecondary, tr("Make these &secondary checks"))), {fields}), fields}));
    }

    void showEngines() // the chosen ones first
    {
        QList<QIcon> pictures;
        const auto engines = JXSECmn::GetSEIds(tiAgreementIndex, GetIndexEngines(), pictures);
        // Two passes in the order of names: first the chosen engines, then the others. With A, B
        // and C and only B chosen, the list reads B, A, C. The count is compared with true as 1
        // and false as 0, so an engine may stand in IndexEngines at most once.
        for (const bool chosen : {true, false}) {
            for (const int place : JXSECmn::SesSortByName(engines)) {
                const JXSECmn::TJXSEDescription &engine = engines[place];
                if (std::ranges::count(m_edited.IndexEngines, engine.Id, &TjxPartnerAgreementIndexSe::EngineId) == chosen) {
                    const TCell name{.text = engine.Name, .pictures = {pictures.value(engine.ImageIndex)}};
                    m_engines->add({name}, engine.Id)->setCheck(chosen ? Qt::Checked : Qt::Unchecked);
                }
            }
        }
    }

    // Agent id 0 gets no row, so it can't be chosen here.
    void showAgents(const QList<int> &chosen)
    {
        m_agents->Clear();
        for (const TUserAgent &agent : GetUserAgents()) {
            if (agent.Id != 0)
                m_agents->add({agent.PrettyName}, agent.Id)->setCheck(chosen.contains(agent.Id) ? Qt::Checked : Qt::Unchecked);
        }
    }

    // Disabling a group also disables the fields in it, and isAddress and take() rely on that to
    // skip them. The box for my link is locked while the kind has no link from the partner.
    void followKind()
    {
        m_partnerLink->setEnabled(m_terms.HasPartnerLink());
        m_checks->setEnabled(m_terms.HasPartnerLink());
        m_myLink->setEnabled(m_terms.Kind != akInbound);
        m_myCheck->setEnabled(m_terms.HasPartnerLink());
        if (!m_terms.HasPartnerLink())
            m_myCheck->setChecked(true); // there is nothing else to check
    }

    // Spaces alone count as empty: a required field then asks for an address, an optional one
    // passes. A disabled field passes whatever it holds.
    static bool isAddress(QLineEdit *edit, bool required)
    {
        const QString address = edit->text().trimmed();
        if (!edit->isEnabled() || (address.isEmpty() && !required))
            return true;
        const QString problem = address.isEmpty() ? tr("Please enter the address of the page with the link.") : UrlProblem(address);
        if (!problem.isEmpty())
            tellWrong(edit, problem);
        return problem.isEmpty();
    }

    const int m_projectId;
    TjxPartnerAgreement m_edited;
    // A reference into m_edited, so it has to be declared after it. Saving m_edited includes what
    // the controls wrote through m_terms.
    TAgreement &m_terms = m_edited.Terms;
    TTree *const m_agents = checkList("lstAgents"), *const m_engines = checkList("lstEngines");
    QWidget *m_partnerLink, *m_myLink, *m_checks;
    QLineEdit *m_partnerFrom, *m_partnerTo, *m_myFrom, *m_myTo;
    QCheckBox *m_myCheck;
    TTextTerm *m_linkText, *m_title;
};

} // namespace

// Only a proposal: nothing is stored until the editor is accepted. Agents that the user has
// created are left out of it, so they start unchecked.
TjxPartnerAgreement NewAgreement(int projectId, const QString &domain)
{
    TjxPartnerAgreement agreement{.PartnerDomain = domain,
        .Terms = {.PartnerFrom = WithScheme(domain) + '/', .MyCheck = true, .MyFrom = platform::readableUrl(GetProjectUrl(projectId)),
            .CheckNofollow = true, .CheckRobots = true, .CheckAgents = true, .MaxLinks = 50}};
    for (const TUserAgent &agent : GetUserAgents()) {
        if (agent.Id != 0 && !agent.UserCreated)
            agreement.CheckData += {agent};
    }
    return agreement;
}

// Returns the saved id, or 0 when the dialog was cancelled, which the callers take as "nothing
// changed".
int EditAgreement(QWidget *owner, int projectId, const TjxPartnerAgreement &agreement)
{
    TAgreementEditor dialog(projectId, agreement);
    // setParent without flags would reset the window type and embed the dialog in its owner.
    dialog.setParent(owner, dialog.windowFlags());
    return dialog.exec() ? dialog.id() : 0;
}

} // namespace AllyscoutProfile
