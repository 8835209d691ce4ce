/*
 * Shows a project's agreements as a filtered list, flat or grouped by domain, with the details of
 * the focused one and a chart below. Reload loads them into m_all, and addRows turns what passes
 * the filter into tree rows. A tree row carries an index into m_rows, whose entries point into
 * m_all, so the three have to be replaced together. A new filter or grouping, an accepted edit,
 * the agreement manager and a finished review lead back to Reload.
 */
#include "Allyscout/TrackTab.h"
#include "Allycore/CheckAgreement.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/CriteriaWords.h"
#include "Allyscout/SiteList.h"
#include "Allyscout/TrackDetails.h"
#include "AllyscoutProfile/AgreementManager.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUTF/EncodingUtils.h"
#include <QMenu>
#include <QMessageBox>

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Allyscout {
namespace {

// The number of a choice is stored as ThirdFilterId, so a new order would change what stored
// settings mean. fAll and fGross bound the range for m_filter and have to stay first and last.
enum TFilter { fAll, fKept, fUnknown, fProblems, fGross };

// Relies on the order of TRating: what is below rUnknown counts as kept, what is above it as a
// violation.
bool passes(TFilter filter, TRating worst)
{
    switch (filter) {
    case fKept: return worst < rUnknown;
    case fUnknown: return worst == rUnknown;
    case fProblems: return worst > rUnknown;
    case fGross: return worst == rGrossViolation;
    default: return true;
    }
}

class TTrackTab : public TPartnerTab
{
public:
    TTrackTab()
    {
        setObjectName("TrackTab");
        setProperty("helpContext", 17040);
        makeColumns();
        // The stored grouping is applied before the signals are connected below, so building the
        // tab doesn't reach keep() and its Reload.
        m_grouping->setCurrent(GetParameter("ThirdGroupByDomain") == "1");
        m_filterBox = named("cbFilter", choice(m_filter, {{tr("All results"), fAll}, {tr("OK"), fKept}, {tr("Unknown"), fUnknown},
            {tr("Violations"), fProblems}, {tr("Gross violations"), fGross}}));
        QPushButton *manager = named("btnAgreements", button(tr("&Agreements..."), [this] { manage(); }, "main/colored-buttons/configure"));
        QWidget *list = group(tr("This report shows whether your partners keep the links that you have agreed on"),
            {row({form({{tr("&Show:"), m_filterBox}}), m_grouping, stretch, manager}), m_idle, grow(m_list), row({m_reviewSelected, stretch, m_list->Buttons()})});
        QSplitter *lower = split(Qt::Horizontal, {m_details, m_chart});
        lower->setSizes({2000, 1000});
        m_splitter = split(Qt::Vertical, {list, lower});
        m_splitter->setStretchFactor(0, 1);
        setLayout(column({grow(m_splitter)}));

        QAction *const first = m_list->Menu().actions().first();
        m_list->Menu().insertActions(first, {m_editAction, m_reviewAction});
        m_list->Menu().insertSeparator(first);
        m_list->OnOpen = [this] { edit(); };
        connect(m_editAction, &QAction::triggered, this, &TTrackTab::edit);
        connect(m_reviewAction, &QAction::triggered, m_reviewSelected, &QPushButton::click);
        connect(m_list, &TTree::OnEmptyLink, this, &TTrackTab::manage);
        connect(m_list, &TTree::OnNodeFocus, this, [this] { m_details->Show(focused().Agreement); });
        connect(m_list, &TTree::OnNodeSelected, this, &TTrackTab::enableCommands);
        connect(this, &TPartnerTab::OnChanged, this, &TTrackTab::enableCommands);
        connect(m_filterBox, &QComboBox::currentIndexChanged, this, [this] { keep("ThirdFilterId", m_filter); });
        connect(m_grouping, &ViewSwitch::changed, this, [this](int view) { keep("ThirdGroupByDomain", view); });
        // Each move restarts the timer, so the height is stored when the splitter has rested for
        // 300 ms and not at each step of a drag.
        connect(m_splitter, &QSplitter::splitterMoved, &m_moved, qOverload<>(&QTimer::start));
        m_moved.setSingleShot(true);
        m_moved.setInterval(300);
        m_moved.callOnTimeout([this] { SetParameter("ThirdDetailsHeight", QString::number(m_splitter->sizes().last())); });
    }
    // Qt deletes the list with the other child widgets in a base class destructor, when m_rows and
    // m_all are already gone. The rows have to go first, since their cells look into both.
    ~TTrackTab() override { m_list->Clear(); } // its cells are asked for until it is hidden

    // Loads before the list is touched, so an exception from Load leaves the old rows whole. The
    // focused agreement is remembered by its id, because the pointer behind focused() dies with
    // the old m_all.
    void Reload() override
    {
        TjxPartnerAgreements loaded = TjxPartnerAgreements::Load(Project().Id);
        const int focusedId = focused().Agreement ? focused().Agreement->Id : 0;
        // The swap of m_all and the new m_rows belong in this one callback: a tree row that
        // outlived the swap would lead to pointers into the old data.
        m_list->Refill([&] {
            m_all = std::move(loaded);
            addRows();
        });
        focus(focusedId);
        m_details->Show(focused().Agreement);
        m_chart->Show(m_all);

        // With 12 partners and 9 domains in m_all, 3 are idle. The link in the bar runs
        // manageIdle, the one in the empty text runs manage.
        const size_t idle = GetPartners(Project().Id).size() - m_all.Domains.size();
        m_idle->tell(Notice::Information, tr("Partners that are not tracked: %1. <a href='manage'>Set up their agreements</a>").arg(FormatCount(idle)));
        m_idle->setVisible(idle > 0 && !m_all.Domains.empty());
        m_list->setEmptyText(!m_all.Domains.empty() ? tr("No agreement has this result.")
                : idle > 0 ? tr("Please <a href='manage'>set up the agreements</a> with your partners")
                           : tr("When a site has agreed to a link, move it to \"Partner\" on one of the first two tabs."));
        SetStatusText(tr("Partner domains: %1, Agreements: %2").arg(FormatCount(m_all.Domains.size()), FormatCount(m_all.Agreements.size())),
                      tr("Last review:"), GetLastCheckAgreementDate(Project().Id));
    }

    QString StartCaption() const override { return tr("Review status"); }

    TReportSource ReportSource() override
    {
        TReportSource source{m_list, "Partner Agreements Status", "Whether the links agreed with each partner are kept. The chart leaves out unknown results.",
            m_filter == fAll ? QString() : m_filterBox->currentText()};
        if (m_chart->HasFigures()) {
            source.ReportId = "TreeAndChart";
            source.Fill = [this](jxReport::IjxReport &report) { m_chart->AddTo(report); };
        }
        return source;
    }

protected:
    // addRows has set Hidden by the filter, so the first test asks whether the list shows an
    // agreement. If the filter hides them all, the user is told and nothing is reviewed.
    void DoStart() override
    {
        if (std::ranges::count(m_all.Agreements, false, &TjxPartnerAgreement::Hidden) > 0)
            review({});
        else if (m_all.Agreements.empty())
            manage();
        else
            QMessageBox::information(this, ToolCaption, tr("Only the agreements in the list are reviewed, and it is empty. Choose \"All results\"."));
    }

    // The heights can be shared out only when the real size is known, so this is done once, by a
    // queued call after the first show.
    void showEvent(QShowEvent *event) override
    {
        if (!std::exchange(m_wasShown, true)) {
            const auto share = [this] {
                // At a height of 1000 without a stored value the lower part gets 1000 * 2 / 5 =
                // 400 and the list 600; with 250 stored they get 250 and 750.
                const int kept = GetParameter("ThirdDetailsHeight").toInt(), lower = kept > 0 ? kept : height() * 2 / 5;
                m_splitter->setSizes({height() - lower, lower});
            };
            QMetaObject::invokeMethod(this, share, Qt::QueuedConnection); // a tool's window takes its size after it is shown
        }
        TPartnerTab::showEvent(event);
    }

private:
    // What a tree row stands for. Both pointers lead into m_all and end with the next Reload;
    // without a focused row, focused() gives two nulls.
    struct TRow
    {
        const TjxPartnerDomain *Site = nullptr;
        const TjxPartnerAgreement *Agreement = nullptr; // none: the row of a domain
    };

    TRow focused() const { return m_list->GetNodeFocused() ? m_rows[m_list->GetNodeFocused()->data] : TRow(); }

    // The result is the second column because addRows passes it as the second cell of a row. The
    // columns made by ofAgreement are filled on demand from m_rows.
    void makeColumns()
    {
        // Makes a column from a function of an agreement. The row of a domain has no agreement, so
        // its cell is left as it is. cellOf is captured by value since the column outlives this
        // method.
        const auto ofAgreement = [this](TColumn column, std::function<TCell(const TjxPartnerAgreement &)> cellOf) {
            column.translate = true;
            column.fill = [this, cellOf](const TNode &row, TCell &cell) {
                if (const TjxPartnerAgreement *agreement = m_rows[row.data].Agreement)
                    cell = cellOf(*agreement);
            };
            return column;
        };
        const auto page = [](bool counts, const QString &url) { return counts ? TCell{.text = zqUTF::ReadableUrl(url), .link = WithScheme(url)} : TCell(); };
        TColumn site = m_list->DomainColumn(), notes = m_list->NotesColumn();
        site.width = 210;
        notes.stretch = false;
        m_list->SetColumns("PartnersSummaryColumns", {site,
            {.caption = tr("Result"), .descendingFirst = true, .translate = true},
            ofAgreement({.caption = tr("Finding"), .stretch = true}, [](const auto &each) { return TCell{.text = WorstFinding(each), .translate = true}; }),
            ofAgreement({.caption = tr("Partnership type"), .width = 125}, [](const auto &each) { return TCell{.text = AgreementKindToText(each.Terms.Kind), .translate = true}; }),
            ofAgreement({.caption = tr("Partner's page"), .width = 240}, [=](const auto &each) { return page(each.Terms.HasPartnerLink(), each.Terms.PartnerFrom); }),
            ofAgreement({.caption = tr("My page"), .width = 200, .visible = false}, [=](const auto &each) { return page(each.Terms.HasMyLink(), each.Terms.MyFrom); }),
            ofAgreement({.caption = tr("Reviewed"), .width = 100}, [](const auto &each) {
                return each.Default().ScanDate.isValid() ? TCell{.value = each.Default().ScanDate.date()} : TCell();
            }),
            notes});
    }

    void addRows()
    {
        // Equal keys keep the order of insertion, so the agreements of a site stay in the order of
        // m_all.
        std::multimap<int, const TjxPartnerAgreement *> bySite;
        for (TjxPartnerAgreement &agreement : m_all.Agreements) {
            agreement.Hidden = !passes(m_filter, agreement.Worst());
            if (!agreement.Hidden)
                bySite.emplace(agreement.SiteId, &agreement);
        }
        m_rows.clear();
        const auto add = [this](TNode *parent, const TjxPartnerDomain &site, const TjxPartnerAgreement *agreement, const TCell &result) {
            m_rows.push_back({&site, agreement});
            // The index of the entry just pushed: the first row gets 0, the sixth gets 5.
            return parent->add({QVariant(), result}, qintptr(m_rows.size() - 1));
        };
        for (const TjxPartnerDomain &site : m_all.Domains) {
            const auto [begin, end] = bySite.equal_range(site.SiteId);
            TNode *parent = m_list->Root();
            // Only under fAll does an empty range mean that the site has no agreements. Under a
            // narrower filter a domain without matches gets no row.
            if (begin == end && m_filter == fAll) {
                add(parent, site, nullptr, {.text = tr("No agreements"), .value = "", .style = "gray_text", .translate = true}); // below all ratings
            } else if (begin != end && m_grouping->current()) {
                // A domain shows the highest rating among its shown agreements: one that is OK and
                // one violation give a violation, but under the filter "OK" the same domain shows
                // OK.
                const auto worst = std::ranges::max_element(begin, end, {}, [](const auto &each) { return each.second->Worst(); });
                parent = add(parent, site, nullptr, ResultCell(worst->second->Worst()));
                parent->setOpen(true);
            }
            for (auto each = begin; each != end; ++each)
                add(parent, site, each->second, ResultCell(each->second->Worst()));
        }
    }

    // Leaves a selection of several rows alone. In a group it looks at the agreements and not at
    // the domain's own row; a top row without children stands for itself, as a span of one.
    void focus(int agreementId) // else the first
    {
        if (m_list->getSelected().size() > 1)
            return;
        TNode *first = nullptr;
        for (TNode *top : m_list->Root()->shown()) {
            for (TNode *row : top->children().empty() ? std::span<TNode *const>(&top, 1) : top->shown()) {
                first = first ? first : row;
                if (const TjxPartnerAgreement *agreement = m_rows[row->data].Agreement; agreement && agreement->Id == agreementId)
                    return m_list->SetNodeFocused(row);
            }
        }
        if (first && !m_list->GetNodeFocused())
            m_list->SetNodeFocused(first);
    }

    // A domain without agreements adds nothing, so a selection of such rows gives an empty list
    // and turns the review button off.
    QList<int> selectedAgreements() const // of a domain, all that are shown
    {
        QList<int> ids;
        for (TNode *selected : m_list->getSelected()) {
            for (const TNode *row : selected->children().empty() ? std::span<TNode *const>(&selected, 1) : selected->children()) {
                if (const TjxPartnerAgreement *agreement = m_rows[row->data].Agreement)
                    ids += agreement->Id;
            }
        }
        return ids;
    }

    void enableCommands()
    {
        m_reviewSelected->setEnabled(!IsBusy() && !selectedAgreements().isEmpty());
        m_reviewAction->setEnabled(m_reviewSelected->isEnabled());
    }

    void keep(const char *key, int value)
    {
        SetParameter(key, QString::number(value));
        Reload();
    }

    // The manager stores changes itself and returns nothing, so the list is reloaded in any case.
    void manage()
    {
        AllyscoutProfile::AgreementManager(this, Project().Id, focused().Site ? focused().Site->Domain : QString());
        Reload();
    }

    void manageIdle()
    {
        const auto partners = GetPartners(Project().Id);
        const auto idle = std::ranges::find(partners, false, &TjxPartnerDomain::ActivePartner);
        AllyscoutProfile::AgreementManager(this, Project().Id, idle == partners.end() ? QString() : idle->Domain);
        Reload();
    }

    // The row of a domain, or no focus, leads to the manager. EditAgreement returns 0 when the
    // dialog was cancelled, and then nothing is reloaded.
    void edit()
    {
        if (!focused().Agreement)
            manage();
        else if (AllyscoutProfile::EditAgreement(this, Project().Id, *focused().Agreement))
            Reload();
    }

    // Gets an empty list from DoStart and the selected ids from the button. Reload follows
    // whatever the finish code is, so also after a run that ended early.
    void review(const QList<int> &ids)
    {
        const auto check = NewWorker<TCheckAgreement>(m_all, true);
        check->SetAgreementId(ids);
        Run(check, [this](TFinishCode) { Reload(); });
    }

    TjxPartnerAgreements m_all;
    std::vector<TRow> m_rows;
    // A missing or unreadable setting gives 0, which is fAll; a stored 9 is cut to 4, which is
    // fGross.
    TFilter m_filter = TFilter(std::clamp<int>(GetParameter("ThirdFilterId").toInt(), fAll, fGross));
    QComboBox *m_filterBox;
    bool m_wasShown = false;
    QTimer m_moved;

    TSiteList *const m_list = named("lstAgreements", new TSiteList(*this, [this](const TNode &row) { return m_rows[row.data].Site; }));
    ViewSwitch *const m_grouping = named("swGrouping", viewSwitch({tr("Flat list"), tr("By domain")}));
    NoticeBar *const m_idle = named("nbIdle", notice(Notice::Information, {}, [this] { manageIdle(); }));
    QPushButton *const m_reviewSelected = named("btnReviewSelected", button(tr("Review sele&cted"), [this] { review(selectedAgreements()); }));
    QAction *const m_editAction = named("acEditAgreement", new QAction(tr("&Edit agreement..."), this));
    QAction *const m_reviewAction = named("acReviewSelected", new QAction(tr("Review sele&cted"), this));
    TAgreementDetails *const m_details = new TAgreementDetails;
    TAgreementsChart *const m_chart = new TAgreementsChart;
    QSplitter *m_splitter;
};

} // namespace

TPartnerTab *NewTrackTab()
{
    return new TTrackTab;
}

} // namespace Allyscout
