/*
 * Edits a site's campaign budgets, campaign types and revenue rules in a dialog that
 * EditCampaigns() runs. Once shown, the dialog requests the campaigns; the user then changes
 * m_edited while m_loaded keeps the state to compare with, and OK sends both before the result
 * goes to the cache. Grid rows hold an index into m_edited.Budgets, so that list mustn't be
 * reordered while rows exist. m_waiting is set while a request runs, and decides whether reject()
 * stops the request or closes the dialog.
 */
#include "Pomvia/CampaignsForm.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Waiting.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqUtils/CommaText.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include "zqdlgs/uGroupsEditor.h"
#include <QKeyEvent>
#include <QMessageBox>
#include <QStandardItemModel>

using namespace Statcore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Pomvia {
namespace {

// Money is kept in whole hundredths, so that sums and comparisons stay exact; 12345 goes to
// CellText() as 123.45.
QString moneyText(qint64 hundredths)
{
    return CellText(double(hundredths) / 100);
}

class TCampaignsForm : public zqdlgs::TdlgSimple3
{
public:
    TCampaignsForm(TStatView &view, QWidget *window);
    void accept() override;
    void reject() override;
    void saveWidths() const;

protected:
    void showEvent(QShowEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    // The order is that of the columns in setColumns() and of the stored widths, where a column is
    // found by its place.
    enum Column { Name, Budget, CostType, Type, ColumnCount };

    QLayout *makeBudgetPage();
    QLayout *makeRulesPage();
    void wait(const QString &text);
    void load();
    void loaded(const std::optional<TCampaigns> &received);
    void saved(const TCampaignsSaved &result);
    void store();
    bool isChanged();

    void setColumns();
    QString typeName(int type) const;
    void showMonth();
    void showTotal();
    void edit(TBudget &budget, int column, const QString &text);
    // An item view commits and closes its open editor when the current cell changes, so what is
    // being typed reaches m_edited before that is read or its rows go.
    void endEditing() { m_grid->setCurrentIndex({}); }
    void copyPreviousMonth();
    void editTypes();

    TStatView &m_view;
    // m_loaded starts as the cache's copy. m_edited has no budgets until the first answer is in,
    // which the methods below take as the sign that there is nothing to change or save yet.
    TCampaigns m_loaded, m_edited;
    int m_lastTypeId = 0;
    TRequestJob m_job;
    std::optional<zqDialogUtils::TWaiting> m_waiting;

    const QStringList m_costTypes{tr("Per Month"), tr("Per Day"), tr("Per Visit")};
    TTree *m_grid;
    QComboBox *m_months;
    QToolButton *m_previous, *m_next;
    QPushButton *m_copy;
    QLabel *m_total;
    QList<QRadioButton *> m_referrer; // the last, the first
    QCheckBox *m_within30Days;
    QSpinBox *m_percent;
};

TCampaignsForm::TCampaignsForm(TStatView &view, QWidget *window)
    : TdlgSimple3(tr("Enter your budget and set calculation rules"), tr("Please enter your budget for each campaign and set global calculation rules"), 7001),
      m_view(view), m_loaded(view.Data.LoadCampaigns(view.Site().CacheId))
{
    // setParent() without flags would turn the dialog into a plain child widget of the window.
    setParent(window, windowFlags());
    setWindowTitle(tr("Please specify Campaign type, advertising budget and method of calculation"));
    QPushButton *types = named("CampaignTypesButton", zqStSkinCtrls::button(tr("Campaign &types"), [this] { editTypes(); }, "pomvia/campaign-types"));
    setContent(tabs({{tr("Budget"), makeBudgetPage()}, {tr("Calculation rules"), makeRulesPage()}}), {types});
    // An auto-default button would react to Enter while it has the focus. m_copy is made by
    // makeBudgetPage(), so this has to follow the tabs.
    for (QPushButton *each : {types, m_copy})
        each->setAutoDefault(false);
    resize(720, 540);
}

QLayout *TCampaignsForm::makeBudgetPage()
{
    m_copy = named("CopyBudgetButton", zqStSkinCtrls::button(tr("Co&py budget data from previous month"), [this] { copyPreviousMonth(); }));
    m_months = named("MonthComboBox", new QComboBox);
    m_months->setMaxVisibleItems(20);
    m_months->setMinimumContentsLength(14);
    // The index stays in range because showMonth() disables the buttons at the ends of the list.
    const auto step = [this](int by) { m_months->setCurrentIndex(m_months->currentIndex() + by); };
    m_previous = named("PrevMonthButton", toolButton("main/navigate/previos", tr("Left"), [=] { step(-1); }));
    m_next = named("NextMonthButton", toolButton("main/navigate/next", tr("Right"), [=] { step(1); }));
    auto *label = new QLabel(tr("&Month:"));
    label->setBuddy(m_months);
    // loaded() relies on this signal too: filling the list of months is what fills the grid.
    connect(m_months, &QComboBox::currentIndexChanged, this, &TCampaignsForm::showMonth);

    m_grid = named("CampDBGridEh", new TTree);
    m_grid->setRootIsDecorated(false);
    m_grid->setEditTriggers(TTree::EditKeyPressed | TTree::AnyKeyPressed);
    m_grid->Header().setSectionsMovable(false);
    // Budgets are compared as numbers, other columns as shown text. The difference is reduced to
    // its sign: 500 against 1200 gives -700, and so -1.
    m_grid->Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int column) {
        const qint64 difference = m_edited.Budgets[a.data].Hundredths - m_edited.Budgets[b.data].Hundredths;
        return column == Budget ? (difference > 0) - (difference < 0) : m_grid->Items().cell(a, column).text.localeAwareCompare(m_grid->Items().cell(b, column).text);
    };
    connect(m_grid, &TTree::clicked, this, [this](const QModelIndex &cell) {
        // The edit triggers are keys, so a click opens the editor from here; the name isn't
        // editable.
        if (cell.column() != Name)
            m_grid->edit(cell);
    });
    connect(m_grid, &TTree::OnNodeEdited, this, [this](TNode *row, int column, const QVariant &value) {
        edit(m_edited.Budgets[row->data], column, value.toString());
    });
    // m_edited is still empty here, and so are the choices of a type. loaded() calls this again
    // when the types are known.
    setColumns();
    m_total = named("lblTotal", styled("bold", new QLabel));
    QVBoxLayout *page = column({row({m_copy, stretch, label, m_previous, m_months, m_next}), grow(m_grid), m_total});
    page->setContentsMargins(16, 12, 16, 12);
    return page;
}

QLayout *TCampaignsForm::makeRulesPage()
{
    m_referrer = radioButtons({tr("brought a visitor to the website when the purchase was made"), tr("initially introduced a visitor to the website")}, 1, [](int) {});
    named("rbLastReferrer", m_referrer.first());
    const QString rule = tr("In case a visitor was brought to the website through a Campaign within the previous 30 days, assign the transaction "
                            "and resulting revenue to that Campaign.");
    m_within30Days = named("cbWithin30Days", new QCheckBox(QString(rule).replace(", ", ",\n")));
    m_percent = named("PercentSpinEdit", new QSpinBox);
    m_percent->setRange(1, 100);
    m_percent->setAccessibleName(tr("My profit averages"));
    QVBoxLayout *page = column({
        group(tr("Campaigns:"), column({tr("Visits, transactions and revenue should be assigned to the referrer that:"), m_referrer, m_within30Days,
            text(tr("Note: The above calculation model is applied to the eCommerce and Campaigns reports only"), "hint_text")})),
        group(tr("ROI"), column({row({tr("My profit averages"), m_percent, tr("% of revenue"), stretch}),
            text(tr("This data will be used to calculate ROI (Return On Investment)"), "hint_text")})),
        stretch});
    page->setContentsMargins(16, 12, 16, 12);
    return page;
}

void TCampaignsForm::setColumns()
{
    const QStringList stored = zqUtils::SplitCommaText(m_view.Data.ReadDataStore("CampaignGridName"));
    const auto width = [&](Column column, int usual) {
        // Columns that exist keep their present width. The first time the stored widths apply, but
        // not below 30: a stored 12 becomes 30, and so does text that is no number, which reads as
        // 0.
        return m_grid->Header().count() ? m_grid->columnWidth(column) : column < stored.size() ? std::max(30, stored[column].toInt()) : usual;
    };
    const auto campaign = [this](const TNode &row) { return m_edited.CampaignOf(m_edited.Budgets[row.data]); };
    QStringList types;
    for (const TCampaignType &type : std::as_const(m_edited.Types))
        types += type.Category;
    m_grid->setColumns({
        {.caption = tr("Campaign"), .width = width(Name, 250), .fill = [=](const TNode &row, TCell &cell) { cell.text = campaign(row).Name; }},
        {.caption = tr("Budget"), .width = width(Budget, 120), .align = Qt::AlignRight, .editable = true, .fill = [this](const TNode &row, TCell &cell) {
             cell.text = moneyText(m_edited.Budgets[row.data].Hundredths);
             cell.value = QString(cell.text).remove(QLocale().groupSeparator()); // typed as text, which may hold anything
         }},
        {.caption = " ", .width = width(CostType, 120), .editable = true, .choices = m_costTypes, .toolTip = tr("What the budget is spent for"),
         .fill = [=, this](const TNode &row, TCell &cell) { cell.text = m_costTypes.value(campaign(row).CostType); }},
        {.caption = tr("Campaign type"), .width = width(Type, 180), .editable = true, .choices = types,
         .fill = [=, this](const TNode &row, TCell &cell) { cell.text = typeName(campaign(row).Type); }}});
    m_grid->Sort(Name);
}

void TCampaignsForm::saveWidths() const
{
    QStringList widths;
    for (int column = 0; column < ColumnCount; ++column)
        widths += QString::number(std::max(30, m_grid->columnWidth(column)));
    m_view.Data.WriteDataStore("CampaignGridName", zqUtils::CommaText(widths));
}

QString TCampaignsForm::typeName(int type) const
{
    // The id has to be that of a type in m_edited.Types, since the match is read directly.
    return std::ranges::find(m_edited.Types, type, &TCampaignType::Id2)->Category;
}

void TCampaignsForm::showEvent(QShowEvent *event)
{
    TdlgSimple3::showEvent(event);
    // A spontaneous event comes from the window system, as after minimizing, and mustn't load
    // again. The call is queued so that the dialog can come up before the wait begins.
    if (!event->spontaneous())
        QMetaObject::invokeMethod(this, &TCampaignsForm::load, Qt::QueuedConnection);
}

// Enter ends a cell's editing, not the dialog.
void TCampaignsForm::keyPressEvent(QKeyEvent *event)
{
    // A cell's editor is a child of the grid, so both places count as being in it.
    const bool isInGrid = focusWidget() == m_grid || m_grid->isAncestorOf(focusWidget());
    if (!isInGrid || (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter))
        TdlgSimple3::keyPressEvent(event);
}

void TCampaignsForm::wait(const QString &text)
{
    // Stop is queued because reject() destroys m_waiting, whose handler would still be running. If
    // the answer gets in first, m_waiting is empty by then and the stop does nothing, instead of
    // closing the dialog.
    m_waiting.emplace(*this, text, tr("Stop"), [this] { QMetaObject::invokeMethod(this, [this] { m_waiting ? reject() : void(); }, Qt::QueuedConnection); });
}

void TCampaignsForm::reject()
{
    // Waiting with budgets at hand means a save, or the reload after a conflict: stopping it leads
    // back to the dialog. During the first load there is nothing to keep, so the dialog closes.
    const bool wasSaving = m_waiting && !m_edited.Budgets.isEmpty();
    if (!m_waiting && !zqdlgs::MayDrop(this, isChanged()))
        return;
    m_job.Stop();
    m_waiting.reset();
    if (!wasSaving) // else what was typed stays
        TdlgSimple3::reject();
}

void TCampaignsForm::load()
{
    wait(tr("Please wait while getting campaign data..."));
    // The request works on copies and doesn't get the dialog; its answer goes to loaded().
    m_job.Start<std::optional<TCampaigns>>([account = m_view.Account, known = m_loaded](std::stop_token stop) { return RequestCampaigns(account, known, stop); },
                                           [this](const auto &received) { loaded(received); });
}

void TCampaignsForm::loaded(const std::optional<TCampaigns> &received)
{
    m_waiting.reset();
    // Budgets are already there when saved() has called load() after a conflict.
    const bool isAgain = !m_edited.Budgets.isEmpty();
    if (isAgain && !received)
        return; // what was typed stays
    if (received && received->Budgets.isEmpty()) {
        QMessageBox::information(this, tr("Information"), tr("No campaign data available. Perhaps you have not set any ad campaign (see Project Manager > "
            "Pomvia Settings > Custom tracking > Ad campaigns) or your campaigns haven't yet referred any visitors (Pomvia starts campaign tracking only "
            "after the first click on your advertisement is made)."));
    }
    // m_waiting is reset by now, so reject() treats this as a plain close. On a first load
    // isChanged() is false and the user isn't asked about dropping changes.
    if (!received || received->Budgets.isEmpty())
        return reject();
    // The merge needs the old m_loaded to tell the user's changes from those received, so m_loaded
    // is replaced after it.
    m_edited = isAgain ? WithChanges(*received, m_loaded, m_edited) : *received;
    m_loaded = *received;
    // New types count on from the highest id: with 0, 3 and 7 in use the next one gets 8.
    m_lastTypeId = std::ranges::max(m_edited.Types, {}, &TCampaignType::Id2).Id2;
    // The masked bit is itself the index into the two buttons, so FirstReferrer has to be 1.
    m_referrer[m_edited.RefScheme & TCampaigns::FirstReferrer]->setChecked(true);
    m_within30Days->setChecked(m_edited.RefScheme & TCampaigns::CampaignWithin30Days);
    // A received value above 100 widens the range. Otherwise the spin box would cut 150 to 100,
    // and isChanged() would report a change that nobody made.
    m_percent->setMaximum(std::max(100, m_edited.Percent));
    m_percent->setValue(m_edited.Percent);
    setColumns();
    // Clearing the list loses its index, so the place is noted first. After a conflict the user
    // stays at that place; a first load goes to the last month.
    const int shown = m_months->currentIndex();
    m_months->clear();
    for (const QDate month : m_loaded.Months())
        m_months->addItem(QLocale().standaloneMonthName(month.month()) + ", " + QString::number(month.year()), month);
    m_months->setCurrentIndex(isAgain ? shown : m_months->count() - 1);
    m_grid->setFocus();
}

void TCampaignsForm::showMonth()
{
    // The open editor is committed while its row still exists. The month has already changed, but
    // the row's index still leads to the old month's budget.
    endEditing();
    m_grid->Clear();
    for (qintptr index = 0; index < m_edited.Budgets.size(); ++index) {
        if (MonthKeyToDate(m_edited.Budgets[index].Month) == m_months->currentData().toDate())
            m_grid->add({}, index);
    }
    // The first month has none before it to go to or copy from. In an empty list the index is -1,
    // which disables these three buttons.
    m_previous->setEnabled(m_months->currentIndex() > 0);
    m_copy->setEnabled(m_months->currentIndex() > 0);
    m_next->setEnabled(m_months->currentIndex() + 1 < m_months->count());
    showTotal();
}

void TCampaignsForm::showTotal()
{
    QStringList totals;
    for (const int type : {TCampaign::PerMonth, TCampaign::PerDay}) { // prices of a visit make no sum
        qint64 total = 0;
        // The rows in view are those of the chosen month. Budgets of 10000 and 2550 hundredths
        // make a total of 12550; a total of zero is left out of the text.
        for (const TNode *row : m_grid->Root()->children()) {
            if (const TBudget &budget = m_edited.Budgets[row->data]; m_edited.CampaignOf(budget).CostType == type)
                total += budget.Hundredths;
        }
        if (total)
            totals += moneyText(total) + u' ' + m_costTypes[type].toLower();
    }
    m_total->setText(totals.isEmpty() ? QString() : tr("Total") + ": " + totals.join(", "));
    // Cells take their text from m_edited, so a repaint is enough to show a change, also in other
    // rows.
    m_grid->repaintCells();
}

void TCampaignsForm::edit(TBudget &budget, int column, const QString &text)
{
    // Cost type and campaign type are set on the campaign, not on this month's budget.
    TCampaign &campaign = m_edited.CampaignOf(budget);
    const auto type = std::ranges::find(m_edited.Types, text, &TCampaignType::Category);
    // Text that can't be read as a budget leaves the old amount.
    if (column == Budget)
        budget.Hundredths = TypedBudget(text).value_or(budget.Hundredths);
    else if (column == CostType)
        campaign.CostType = int(m_costTypes.indexOf(text));
    else if (text != typeName(campaign.Type) && type != m_edited.Types.end()) // two types may have one name
        campaign.Type = type->Id2;
    showTotal();
}

void TCampaignsForm::copyPreviousMonth()
{
    endEditing();
    // showMonth() enables the button from the second month on, so there is a previous one.
    m_edited.CopyBudgets(m_months->itemData(m_months->currentIndex() - 1).toDate(), m_months->currentData().toDate());
    showTotal();
}

void TCampaignsForm::editTypes()
{
    endEditing();
    QStandardItemModel names(0, 1);
    for (const auto &[id, name] : std::as_const(m_edited.Types)) {
        // Id 0 is left out of the editor, where a row without an id, one that was added, reads as
        // 0 too.
        if (!id)
            continue;
        auto *item = new QStandardItem(name);
        item->setData(id);
        names.appendRow(item);
    }
    if (!zqdlgs::ExecuteGroupsEditor(this, &names, tr("Campaign types")))
        return;
    constexpr int longestName = 60;
    QList<TCampaignType> types;
    for (int row = 0; row < names.rowCount(); ++row) {
        const QModelIndex item = names.index(row, 0);
        const int id = item.data(Qt::UserRole + 1).toInt();
        // An unchanged name is kept even when it is longer than 60 characters, as cutting it would
        // count as a change. New and renamed types are cut, and a row with an empty name is
        // dropped.
        if (const QString name = item.data().toString(); !name.isEmpty())
            types.append({id ? id : ++m_lastTypeId, id && name == typeName(id) ? name : name.left(longestName)});
    }
    m_edited.SetTypes(types);
    // The grid's choices were copied from the old names and have to be built anew.
    setColumns();
}

bool TCampaignsForm::isChanged()
{
    if (m_edited.Budgets.isEmpty()) // they aren't here yet
        return false;
    endEditing();
    // The rules page is read here and not while the user changes it, so accept() has to call this
    // before it sends m_edited.
    m_edited.RefScheme = m_referrer.last()->isChecked() * TCampaigns::FirstReferrer + m_within30Days->isChecked() * TCampaigns::CampaignWithin30Days;
    m_edited.Percent = m_percent->value();
    return m_edited != m_loaded;
}

void TCampaignsForm::accept()
{
    if (m_edited.Budgets.isEmpty())
        return;
    // loaded() doesn't write to the cache, so what it received is stored here even if the user
    // changed nothing.
    if (!isChanged())
        return store();
    wait(tr("Please wait while setting campaign data..."));
    m_job.Start<TCampaignsSaved>([account = m_view.Account, loaded = m_loaded, edited = m_edited](std::stop_token stop) {
        return SendCampaigns(account, loaded, edited, stop);
    }, [this](const TCampaignsSaved &result) { saved(result); });
}

void TCampaignsForm::saved(const TCampaignsSaved &result)
{
    m_waiting.reset();
    if (result.ChangedByOther) {
        QMessageBox::information(this, tr("Information"), tr("Another user has changed the campaigns meanwhile. Your changes are kept: please check them, "
                                                             "and press OK again."));
        // loaded() lays the user's changes over the version fetched now, and the dialog stays open
        // for another OK.
        return load();
    }
    // Without a new base id nothing is stored, and the dialog stays open with its edits.
    if (!result.BaseId)
        return;
    m_edited.BaseId = result.BaseId;
    // Both copies are now alike. If store() fails, the next OK finds no change and just stores,
    // without sending again.
    m_loaded = m_edited;
    store();
}

void TCampaignsForm::store()
{
    try {
        m_view.Data.SaveCampaigns(m_view.Site().CacheId, m_edited);
        // Comes after the save, so an error there leaves the dialog open.
        TdlgSimple3::accept();
    } catch (const Exception &error) {
        PostToLog(error.text(), core::LogError, m_view.Site().ProjectId);
    }
}

} // namespace

bool EditCampaigns(TStatView &view, QWidget *window)
{
    TCampaignsForm dialog(view, window);
    const bool accepted = dialog.exec() == QDialog::Accepted;
    // The widths are kept after Cancel as well.
    dialog.saveWidths();
    return accepted;
}

} // namespace Pomvia
