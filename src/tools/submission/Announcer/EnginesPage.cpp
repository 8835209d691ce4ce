/*
 * Shows the engines chosen for the project in a tree, with the rules of the selected ones beside
 * it, and offers a dialog to choose others. Rebuild fills the tree, and each new selection makes
 * fillRules load the controls, whose signals end in edited(). For a single engine a change is
 * stored at once; for several it waits until applyToAll. Data is written before the session is
 * told of the change, so that whoever reacts to the message finds the new values.
 */
#include "Announcer/AutoPages.h"
#include "Pickframe/Pickframe.h"
#include "core/Coreinst.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqUtils/CRC32.h"
#include "zqdlgs/Dialogs.h"
#include <QMenu>
#include <QScopedValueRollback>
#include <QStackedWidget>

using namespace zqStSkinCtrls;

namespace Announcer {
namespace {

// The id of an engine in the list: the CRC-32 of its name, as a signed decimal number. The sum
// starts with all bits set and is inverted at the end, as is usual for CRC-32; a result of
// 0xFFFFFFFF would read "-1". Items and check marks compute it separately, so it must depend on
// nothing but the name.
QString identityOf(const QString &engine)
{
    quint32 crc = ~0u;
    zqUtils::CalcCRC32(engine.toUtf8(), crc);
    return QString::number(qint32(~crc));
}

class TfrmSubmitSelectSE : public zqdlgs::TdlgSimple3
{
public:
    TfrmSubmitSelectSE(const TEngineData &knowledge, const QStringList &chosen, const QStringList &favorites)
        : TdlgSimple3(tr("Select search engines"), tr("Set up the list of search engines you are going to submit to"), 6006)
    {
        setWindowTitle(tr("Search Engines List"));
        const QVariantMap options{{"show.favorites", true}, {"select.mode", 1}, {"init.sort", 1},
            {"column.names", "\"Search engine\",Country,Language,Limitations"}, {"columns.width", "140,110,90,380"},
            {"favorite.columns", "Country,Language"}, {"favorite.Language", "English,German"}, {"favorite.Country", "International"},
            {"fav.other_name.Language", tr("Other languages")}, {"fav.other_name.Country", tr("Other countries")}};
        for (const auto &[name, value] : options.asKeyValueRange())
            Frame->SetValue("option://" + name, value);
        const auto add = [this](const QString &name, const QString &country, const QString &language, const QString &limitations) {
            // The frame answers with ids only; this is the way back to the names for Chosen().
            m_names[identityOf(name)] = name;
            *Frame->NewItem() = {identityOf(name), name, {{"column1_data", country}, {"column2_data", language}, {"column3_data", limitations}}};
        };
        // Starts with all chosen engines and loses those that the loop offers. What remains is
        // listed too, with a note in place of its limitations. If it weren't, pressing OK would
        // silently drop these engines from the project, as the new list consists of the items
        // checked.
        QStringList missing = chosen, checked;
        for (const TSubData &engine : knowledge.Engines) {
            if (!engine.CanBeChosen())
                continue;
            add(engine.SENAME, engine.Country(), engine.Language(), engine.Deskription);
            missing.removeAll(engine.SENAME);
        }
        for (const QString &name : std::as_const(missing))
            add(name, {}, {}, tr("Takes no automatic submissions at present"));
        std::ranges::transform(chosen, std::back_inserter(checked), identityOf);
        Frame->SetFavorites(favorites);
        Frame->Initialize();
        Frame->SetChecked(checked);

        auto checkedOnly = named("cbShowCheckedOnly", new QCheckBox(tr("Show checked &only")));
        checkedOnly->setEnabled(!checked.isEmpty());
        connect(checkedOnly, &QCheckBox::toggled, Frame, &Pickframe::IPickframe::SetShowOnlyChecked);
        setContent(column({grow(Frame)}), {checkedOnly});
        // Off again until something changes. The handler is set only after the check marks, so
        // that filling the list doesn't count as a change.
        button(QDialogButtonBox::Ok)->setEnabled(false);
        Frame->SetMethod("events://onchange", std::function<void()>([=, this] {
            button(QDialogButtonBox::Ok)->setEnabled(true);
            checkedOnly->setEnabled(!Frame->GetChecked().isEmpty());
            // The frame may have changed its filter by itself, so the box follows it.
            checkedOnly->setChecked(Frame->GetShowOnlyChecked());
        }));
        resize(972, 460);
    }

    QStringList Chosen() const
    {
        QStringList names;
        for (const QString &id : Frame->GetChecked())
            names += m_names[id];
        return names;
    }

    Pickframe::IPickframe *const Frame = core::manager<Pickframe::IPickframeFactory>("Pickframe")->CreateFrame();

private:
    QHash<QString, QString> m_names;
};

class TEnginesPage : public TSessionPage
{
public:
    explicit TEnginesPage(TSession &session);

private:
    QWidget *makeRules();
    void Rebuild(int changes) override;
    QList<const TSubData *> selected() const;
    QStringList selectedHeads() const;
    void fillRules();
    void edited(const TEngineSettings &change);
    void applyToAll();

    TTree *const m_tree = named("SEListTree", new TTree);
    // Pages are switched by index, so the order in which they are added matters. In m_views 0 is
    // the hint for an empty list and 1 the tree with the rules; in m_rules 0 holds the controls
    // and 1 the note for members of a group.
    QStackedWidget *const m_views = new QStackedWidget, *const m_rules = new QStackedWidget;
    QLabel *const m_name = named("lblSEname", styled("bold", new QLabel)), *const m_limitations = text({}), *const m_guide = text({}, "hint_text");
    QCheckBox *const m_homeOnly = named("cbSubmitMainOnly", new QCheckBox(tr("Su&bmit home page only")));
    QSpinBox *const m_pages = named("seSubmitPagesPerDay", new QSpinBox);
    QLabel *const m_recommended = new QLabel;
    QCheckBox *const m_canResubmit = named("cbCanResubmit", new QCheckBox(tr("&Resubmit in")));
    QSpinBox *const m_days = named("seResubmitDays", new QSpinBox);
    QPushButton *const m_apply = named("btnSaveSErules", button(tr("&Apply changes"), [this] { applyToAll(); }));
    QWidget *m_listRules = nullptr; // those that concern a list of pages
    TEngineSettings m_ticked;       // of several engines, whose boxes begin empty: those that the user has touched
    // True while fillRules sets the controls, whose signals must not be taken for the user's
    // edits.
    bool m_filling = false;
};

// RulesChanged isn't among the changes named here. The page sends it after its own edits, and a
// rebuild would then clear the tree and lose the selection.
TEnginesPage::TEnginesPage(TSession &session) : TSessionPage(session, 6006, EnginesChanged | PagesChanged)
{
    m_tree->setColumns({{.caption = tr("Search Engines"), .width = 160}, {.caption = tr("Country"), .width = 120}, {.caption = tr("Language"), .width = 90},
                        {.caption = tr("Limitations"), .stretch = true}});
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_tree->Sort(0);
    connect(m_tree, &TTree::OnNodeSelected, this, &TEnginesPage::fillRules);
    const auto restore = [this] {
        Data().ResetEngineRules(selectedHeads());
        m_session.Tell(RulesChanged);
        // The selection hasn't changed, so nothing else would bring the default values into the
        // controls.
        fillRules();
    };
    auto menu = new QMenu(this);
    menu->addAction(tr("Restore default submission rules"), this, restore);
    m_tree->setNodePopupMenu(menu);

    // Makes a new button at each call, since both views show one and a widget can have only one
    // parent.
    const auto listButton = [this] { return button(tr("&List of engines"), [this] { ChooseEngines(m_session); }, "main/colored-buttons/configure"); };
    QSplitter *both = named("EnginesSplitter", split(Qt::Horizontal, {
        group(tr("Selected Search Engines"), {grow(m_tree), row({named("btnSpiderList", listButton()), stretch,
                                                                 named("acSetDefaultRules", button(tr("Restore &default submission rules"), restore))})}),
        group(tr("Rules for selected search engines"), {row({m_name}), grow(makeRules())})}));
    both->setSizes({620, 380});
    auto nothing = new zqHtmlPreview::HtmlView([this](const QString &) { ChooseEngines(m_session); });
    nothing->LoadFromFile(TemplateFile("3.NoSelectedSEs.html"));
    m_views->addWidget(group(tr("Selected Search Engines"), {grow(nothing), row({listButton(), stretch})}));
    m_views->addWidget(both);
    setLayout(column({m_views}));
}

QWidget *TEnginesPage::makeRules()
{
    // A spin box stops at 99 by default and would cut a larger stored value.
    m_pages->setMaximum(99999);
    m_pages->setAccessibleName(tr("Pages per day"));
    m_days->setMaximum(9999);
    m_days->setAccessibleName(tr("Days"));
    m_limitations->setTextFormat(Qt::PlainText);
    connect(m_homeOnly, &QCheckBox::toggled, m_pages, &QWidget::setDisabled);
    // Each of these handlers passes a change with one field set and the others empty, so edited()
    // can tell what was touched.
    connect(m_homeOnly, &QCheckBox::toggled, this, [this](bool on) { edited({.OnlyMain = on}); });
    connect(enables(m_canResubmit, {m_days}), &QCheckBox::toggled, this, [this](bool on) { edited({.CanResubmit = on}); });
    connect(m_pages, &QSpinBox::valueChanged, this, [this](int value) { edited({.MaxVal = value}); });
    connect(m_days, &QSpinBox::valueChanged, this, [this](int value) { edited({.ResubmitVal = value}); });
    m_listRules = panel(fill(column({m_homeOnly, row({tr("Submit max."), m_pages, m_recommended, stretch})})));
    m_rules->addWidget(scrolling(column({m_limitations, space(4), m_listRules, row({m_canResubmit, m_days, tr("days"), stretch}), row({m_apply, stretch}),
                                         space(4), m_guide, stretch})));
    m_rules->addWidget(panel(column({text(tr("Search results for this search engine are supplied by a major search results provider shown at the top of "
        "the group. \r\n\r\nSettings for this search engine are the same as for the major search engine that heads this group.")), stretch})));
    return m_rules;
}

void TEnginesPage::Rebuild(int)
{
    // The node carries the address of the engine, which selected() casts back. The engines must
    // therefore stay where they are in memory as long as the tree shows them.
    const auto add = [](TNode *parent, const TSubData &engine) {
        return parent->add({engine.SENAME, engine.Country(), engine.Language(), engine.Deskription}, qintptr(&engine));
    };
    m_tree->Clear();
    for (const TSubData *engine : m_session.ChosenEngines()) {
        TNode *head = add(m_tree->Root(), *engine);
        // A chosen engine heads a group: engines whose grName is its name go below it, except
        // manual ones. They are there to be seen; their rules are those of the head.
        for (const TSubData &member : m_session.Knowledge.Engines) {
            if (member.grName == engine->SENAME && !member.IsManual())
                add(head, member);
        }
    }
    m_tree->expandAll();
    // The bool serves as the page index: 1 if the tree has nodes, otherwise 0.
    m_views->setCurrentIndex(!m_tree->Root()->children().empty());
    if (!m_tree->Root()->shown().empty())
        m_tree->SetNodeFocused(m_tree->Root()->shown().front());

    const bool isHomeOnly = Data().Settings().OnlyMain;
    // If the project submits only its home page, a number of pages per day has no meaning, so only
    // the resubmission period remains.
    m_listRules->setVisible(!isHomeOnly);
    m_guide->setText((isHomeOnly ? tr("Above, create the submission rules for selected engines by setting the length of the resubmission period.")
                                 : tr("Above, create the submission rules for selected engines by setting the maximum number of pages to submit per day, "
                                      "and the length of the submission period."))
        + tr("\r\n\r\nYou may set different rules for different engines, or set the same rules for a group of engines by multi-selecting them with the "
             "<CTRL> / <SHIFT> key held down and then setting the rules.\r\n\r\nPlease keep in mind that by default, Sorvane uses the recommended "
             "submission rules to each engine. Even after you make changes, you can restore the default rules for any engine(s) by selecting them from "
             "the list, right-clicking them and choosing \"Restore default submission rules\"."));
    // As rich text "<CTRL>" and "<SHIFT>" would be taken for tags and disappear.
    m_guide->setTextFormat(Qt::PlainText);
    // An empty tree has no node to focus, so the controls are filled here in any case.
    fillRules();
}

QList<const TSubData *> TEnginesPage::selected() const
{
    QList<const TSubData *> engines;
    for (const TNode *node : m_tree->getSelected())
        engines += reinterpret_cast<const TSubData *>(node->data);
    return engines;
}

// Leaves out the engines that can't be chosen themselves, such as members of a group. All writing
// and resetting of rules goes by this list, so a mixed selection changes only the heads.
QStringList TEnginesPage::selectedHeads() const
{
    QStringList names;
    for (const TSubData *engine : selected()) {
        if (engine->CanBeChosen())
            names += engine->SENAME;
    }
    return names;
}

void TEnginesPage::fillRules()
{
    const QScopedValueRollback filling(m_filling, true);
    const QList<const TSubData *> engines = selected();
    const TSubData *single = engines.size() == 1 ? engines.first() : nullptr;
    m_name->setText(single ? single->SENAME + u':' : tr("You have selected %1 search engines").arg(engines.size()));
    m_rules->setEnabled(!engines.isEmpty());
    // Page 1, the note, appears only if something is selected and none of it can have rules of its
    // own.
    m_rules->setCurrentIndex(!engines.isEmpty() && selectedHeads().isEmpty());
    m_limitations->setText(single ? single->Deskription : QString());
    m_limitations->setVisible(single);
    // Several engines may have different rules, so the controls begin with neutral values instead
    // of those of one engine.
    const TRules rules = single ? Data().RulesOf(*single) : TRules{.CanResubmit = false};
    m_homeOnly->setChecked(rules.OnlyMain);
    m_canResubmit->setChecked(rules.CanResubmit);
    for (const auto &[box, value] : {std::pair{m_pages, rules.MaxVal}, {m_days, rules.ResubmitVal}}) {
        // The user can't go below 1, but a value of 0 must be shown as it is: 0 gives the minimum
        // 0, 25 gives 1. The minimum comes first, because one left at 1 by the previous selection
        // would turn 0 into 1.
        box->setMinimum(std::min(value, 1));
        box->setValue(value);
    }
    m_recommended->setText(single ? tr("pages/day, recommended") + u' ' + QString::number(DefaultRules(*single).MaxVal) : tr("pages/day"));
    // What was ticked for the last selection must not be applied to this one.
    m_ticked = {};
    m_apply->setVisible(!single);
    m_apply->setEnabled(false);
}

void TEnginesPage::edited(const TEngineSettings &change)
{
    if (m_filling)
        return;
    // The Apply button is hidden exactly when one engine is selected, so it tells which way to go.
    // isHidden() looks at the button alone, while isVisible() would also be false when the whole
    // page isn't on the screen.
    if (!m_apply->isHidden()) {
        // Asks whether the field is set, not whether it is true, so clearing a box counts as well.
        // The numbers need no record, as applyToAll reads them from the spin boxes.
        if (change.OnlyMain)
            m_ticked.OnlyMain = change.OnlyMain;
        if (change.CanResubmit)
            m_ticked.CanResubmit = change.CanResubmit;
        return m_apply->setEnabled(true);
    }
    Data().WriteEngineSetting(selectedHeads(), change);
    m_session.Tell(RulesChanged);
}

void TEnginesPage::applyToAll()
{
    // 0 means that the user has left the number alone. With 0 pages and 30 days only the period is
    // written, and each engine keeps its own number of pages.
    const auto unlessZero = [](QSpinBox *box) { return box->value() ? std::optional(box->value()) : std::nullopt; };
    Data().WriteEngineSetting(selectedHeads(), {m_ticked.OnlyMain, m_ticked.CanResubmit, unlessZero(m_pages), unlessZero(m_days)});
    m_apply->setEnabled(false);
    m_session.Tell(RulesChanged);
}

} // namespace

void ChooseEngines(TSession &session)
{
    const auto database = SubmissionDatabase();
    platform::Transaction transaction(*database, platform::Transaction::Read);
    platform::Query stored(transaction, "SELECT SEL_PARAM FROM SETTINGS");
    const QString favorites = stored.next() ? stored.text(0) : QString();
    // Without stored favorites the text is empty. SkipEmptyParts then gives an empty list and not
    // one with an empty name in it.
    TfrmSubmitSelectSE dialog(session.Knowledge, session.Data().Settings().CheckedEngine, favorites.split(u'\n', Qt::SkipEmptyParts));
    const bool isAccepted = dialog.exec();
    // Favorites are kept even if the dialog is cancelled, since they belong to the user's list and
    // not to the project's choice.
    execute(*database, "UPDATE SETTINGS SET SEL_PARAM = :LINES", {{"LINES", dialog.Frame->GetFavorites().join(u'\n')}});
    if (!isAccepted)
        return;
    // The new choice replaces the whole list, so engines that were unchecked leave it.
    session.Data().WriteSiteSetting([&](TSiteSettings &settings) { settings.CheckedEngine = dialog.Chosen(); });
    session.Tell(EnginesChanged);
}

QWidget *NewEnginesPage(TSession &session)
{
    return new TEnginesPage(session);
}

} // namespace Announcer
