// The menus that check many rows at once, and the dialog that organises favourites.
#include "Crawlcommon/ScannerConsts.h"
#include "Pickframe/PickframeControl.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QInputDialog>
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;

namespace Pickframe {

namespace {

// QMenu takes a single & as the mark of a shortcut letter; doubled, "R&D" shows as it is written.
QString menuText(QString text)
{
    return text.replace(u'&', u"&&"_s);
}

// Edits a copy of the favourites: each list item holds a name and, under Qt::UserRole, its ids.
// Choosing an item loads its ids into m_rows as check marks, and takeChecked() puts changed marks
// back into the item. The caller takes favorites() when the dialog is accepted, while Report
// passes on renames and deletions as they happen.
class TfmOrganizeFavorites : public zqdlgs::TdlgSimple3
{
public:
    TfmOrganizeFavorites(TPickframeControl *rows, const std::vector<TFavorite> &favorites, const QString &noun, int helpContext)
        : TdlgSimple3(tr("Organize search engine categories"), tr("Add, delete, rename favorites categories"), helpContext),
          m_rows(rows), m_list(named("FavoriteTree", new QListWidget)), m_info(named("lbSelectedInfo", new QLabel)),
          m_onlyChecked(named("cbShowOnlyChecked", new QCheckBox(tr("Show checked only")))), m_noun(noun)
    {
        setWindowTitle(tr("Favorites Manager"));
        m_info->setTextFormat(Qt::PlainText);
        m_info->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // a name may be longer than the window
        m_rename = named("btnRenameFavorite", zqStSkinCtrls::button(tr("Rename"), [this] { rename(); }, u"main/edit/edit2"_s));
        m_delete = named("btnDeleteFavorite", zqStSkinCtrls::button(tr("Delete"), [this] { remove(); }, u"main/edit/delete"_s));
        auto add = named("btnAddFavorite", zqStSkinCtrls::button(tr("Add"), [this] { this->add(); }, u"main/add3"_s));
        auto list = group(tr("Favorites list"), {grow(m_list), row({add, m_rename, m_delete})});
        setContent(column({m_info, grow(row({grow(m_rows), list}))}), {m_onlyChecked});
        setMinimumSize(720, 500);

        connect(m_onlyChecked, &QCheckBox::toggled, this, [this](bool only) { m_rows->SetShowOnlyChecked(only); });
        m_rows->SetMethod(u"events://onchange"_s, [this] { takeChecked(); });
        for (const TFavorite &favorite : favorites)
            append(favorite);
        // Chosen before the signal is connected, so the call below shows the first favourite just
        // once. Without favourites there is no current item, and showFavorite() disables the rows.
        m_list->setCurrentRow(0);
        connect(m_list, &QListWidget::currentItemChanged, this, &TfmOrganizeFavorites::showFavorite);
        showFavorite();
    }

    std::vector<TFavorite> favorites() const
    {
        std::vector<TFavorite> favorites;
        for (int i = 0; i < m_list->count(); ++i)
            favorites.push_back({m_list->item(i)->text(), ids(*m_list->item(i))});
        return favorites;
    }
    QString current() const { return m_list->currentItem() ? m_list->currentItem()->text() : QString(); }

    std::function<void(const TFavoriteAction &)> Report;

private:
    static QStringList ids(const QListWidgetItem &favorite) { return favorite.data(Qt::UserRole).toStringList(); }

    QListWidgetItem *append(const TFavorite &favorite)
    {
        auto item = new QListWidgetItem(favorite.name, m_list);
        item->setData(Qt::UserRole, favorite.ids);
        return item;
    }

    void showFavorite()
    {
        QListWidgetItem *const favorite = m_list->currentItem();
        for (QWidget *widget : std::initializer_list<QWidget *>{m_rows, m_rename, m_delete})
            widget->setEnabled(favorite);
        m_rows->ShowFavorite(favorite ? TFavorite{favorite->text(), ids(*favorite)} : TFavorite());
    }

    void takeChecked()
    {
        const int count = m_rows->GetValue(u"property://checked.count"_s).toInt();
        m_onlyChecked->setEnabled(count);
        // Follows the state of the rows; toggled is emitted only on a change, so this and the
        // handler in the constructor do not call each other endlessly.
        m_onlyChecked->setChecked(m_rows->GetShowOnlyChecked());
        // WithChecked() keeps ids that have no row here, which would otherwise be lost at the
        // first change.
        if (QListWidgetItem *favorite = m_list->currentItem())
            favorite->setData(Qt::UserRole, m_rows->WithChecked(ids(*favorite)));
        // One arg() call takes all three texts, so a "%3" within a favourite's name is not
        // replaced.
        m_info->setText(m_list->currentItem() ? tr("%1 checked in '%2' - %3.").arg(m_noun, current(), QString::number(count)) : QString());
    }

    QString askName(const QString &title, const QString &name = {})
    {
        QInputDialog dialog(this);
        dialog.setWindowTitle(title);
        dialog.setLabelText(tr("New category name:"));
        dialog.setTextValue(name);
        // A cancelled dialog and a blank name both give an empty string, which add() and rename()
        // take as nothing to do.
        return dialog.exec() ? dialog.textValue().trimmed() : QString();
    }

    // MatchFixedString compares whole names without regard to case: "google" finds "Google". Null
    // if there is none.
    QListWidgetItem *find(const QString &name) const { return m_list->findItems(name, Qt::MatchFixedString).value(0); }

    void add()
    {
        const QString name = askName(tr("Add new favorite"));
        if (name.isEmpty())
            return;
        QListWidgetItem *const same = find(name);
        m_list->setCurrentItem(same ? same : append({name}));
    }

    void rename()
    {
        QListWidgetItem *const favorite = m_list->currentItem();
        const QString old = current(), name = askName(tr("Rename favorite"), old);
        if (name.isEmpty() || name == old)
            return;
        // Changing only the case, "seo" to "SEO", finds the favourite itself and goes on to rename
        // it.
        if (QListWidgetItem *const same = find(name); same && same != favorite)
            return m_list->setCurrentItem(same);
        favorite->setText(name);
        Report({.kind = TFavoriteAction::Renamed, .name = old, .newName = name});
        // The current item stays the same, so no signal comes; the rows still need the new name.
        showFavorite();
    }

    void remove()
    {
        const QString question = tr("Do you really want to delete '%1'?").arg(current());
        if (!zqdlgs::MayLose(this, tr("Confirmation"), question))
            return;
        // Reported first, while current() still gives the name. takeItem() hands over ownership of
        // the item, so it must be deleted here.
        Report({.kind = TFavoriteAction::Deleted, .name = current()});
        delete m_list->takeItem(m_list->currentRow());
    }

    TPickframeControl *m_rows;
    QListWidget *m_list;
    QLabel *m_info;
    QCheckBox *m_onlyChecked;
    QPushButton *m_rename, *m_delete;
    const QString m_noun;
};

} // namespace

// ---- menus, filled when they open

QMenu *TPickframeControl::newMenu(void (TPickframeControl::*fill)(QMenu &menu))
{
    auto menu = new QMenu(this);
    connect(menu, &QMenu::aboutToShow, this, [this, menu, fill] {
        menu->clear();
        // clear() deletes the menu's own actions, but submenus are its children and would pile up
        // with each opening. Deeper submenus go with their parents.
        qDeleteAll(menu->findChildren<QMenu *>(Qt::FindDirectChildrenOnly));
        (this->*fill)(*menu);
    });
    return menu;
}

void TPickframeControl::fillCheckMenu(QMenu &menu)
{
    if (option<int>("select.mode") == On)
        menu.addAction(tr("Check All"), this, [this] { checkAll(Qt::Checked); });
    const QStringList names = list("column.names");
    for (const QString &caption : list("favorite.columns")) {
        // The position in column.names is the column's number; a caption that is not found there
        // gets no submenu.
        if (const int column = int(names.indexOf(caption)); column >= 0)
            fillValueMenu(*menu.addMenu(tr("Check by %1").arg(menuText(caption))), caption, column);
    }
}

// The values configured for the caption come first, in their order, with "-" as a separator. Other
// values that occur in the items follow in a submenu, provided that "fav.other_name." plus the
// caption gives it a name.
void TPickframeControl::fillValueMenu(QMenu &menu, const QString &caption, int column)
{
    const QString name = u"column%1_data"_s.arg(column);
    const auto add = [this, name](QMenu &to, const QString &value) {
        to.addAction(menuText(value), this, [this, name, value] {
            checkWhere([&](const IFrameItem &item) { return !item.Values.value(name).compare(value, Qt::CaseInsensitive); });
        });
    };
    QStringList others;
    for (const auto &item : m_items)
        others << item->Values.value(name);
    others.removeDuplicates();
    others.removeAll({});
    others.sort();
    for (const QString &value : list("favorite." + caption)) {
        others.removeAll(value);
        if (value == u"-")
            menu.addSeparator();
        else
            add(menu, value);
    }
    const QString otherName = option<QString>("fav.other_name." + caption);
    if (otherName.isEmpty() || others.isEmpty())
        return;
    menu.addSeparator();
    QMenu *into = menu.addMenu(menuText(otherName));
    const int limit = option<int>("row.limit");
    for (int i = 0; i < others.size(); ++i) {
        // With a limit of 25 and 60 values, the first 25 stand in this submenu, the next 25 in one
        // within it and the last 10 in one within that. Zero or less means no limit.
        if (limit > 0 && i && i % limit == 0)
            into = into->addMenu(option<QString>("more.caption"));
        add(*into, others[i]);
    }
}

void TPickframeControl::fillFavoritesMenu(QMenu &menu)
{
    for (const TFavorite &favorite : m_favorites) {
        // The action holds a copy of the favourite, so it does not depend on m_favorites staying
        // unchanged. Applied is raised before the check marks change.
        menu.addAction(menuText(favorite.name), this, [this, favorite] {
            raise<FavAction>(TFavoriteAction{.kind = TFavoriteAction::Applied, .name = favorite.name});
            SetChecked(favorite.ids);
        });
    }
    menu.addSeparator();
    menu.addAction(tr("Organize Favorites..."), this, &TPickframeControl::organizeFavorites);
}

// Adds the entry if it is missing, so even a look at it may grow m_favorites. Growing the vector
// can invalidate the reference, so fetch it anew for each use instead of keeping it.
TFavorite &TPickframeControl::embedded()
{
    const QString name = u"%EmbeddedFavorites%"_s;
    const auto found = std::ranges::find(m_favorites, name, &TFavorite::name);
    return found != m_favorites.end() ? *found : m_favorites.emplace_back(TFavorite{.name = name});
}

void TPickframeControl::fillEmbeddedMenu(QMenu &menu)
{
    const auto add = [&](const QString &text, bool enabled, auto act) { menu.addAction(text, this, act)->setEnabled(enabled); };
    const bool some = !embedded().ids.isEmpty();
    add(tr("Check favorite SEs"), some, [this] { SetChecked(embedded().ids); });
    menu.addSeparator();
    // Adds the checked rows and takes out the unchecked ones; ids without a row here stay.
    add(tr("Mark selected as favorite SEs"), !GetChecked().isEmpty(), [this] { embedded().ids = WithChecked(embedded().ids); });
    add(tr("Clear the list of favorite SEs"), some, [this] { embedded().ids.clear(); });
}

void TPickframeControl::fillContextMenu(QMenu &menu)
{
    if (option<int>("select.mode") != OnlyAll)
        fillCheckMenu(menu);
    menu.addSeparator();
    if (option<bool>("show.favorites"))
        option<int>("favorites.mode") ? fillEmbeddedMenu(menu) : fillFavoritesMenu(menu);
}

void TPickframeControl::fillGroupMenu(QMenu &menu)
{
    const QStringList choices = list("groupby.columns");
    for (int i = 0; i < choices.size(); ++i) {
        // A choice reads "key=Caption": the menu shows what follows the first equals sign, and
        // groupBy() hands on what precedes it.
        QAction *const choice = menu.addAction(menuText(choices[i].section(u'=', 1)), this, [this, i] { groupBy(i); });
        choice->setCheckable(true);
        choice->setChecked(i == option<int>("groupby.index"));
    }
}

void TPickframeControl::groupBy(int index)
{
    if (index == option<int>("groupby.index"))
        return;
    SetValue(u"option://groupby.index"_s, index);
    QList<IFrameItem *> items;
    for (const auto &item : m_items)
        items << item.get();
    // Taken before the regrouping and set again after buildRows(), so that the marks outlast it.
    // The ChangeGroup handler gets the items before the rows are built.
    const QStringList checked = GetChecked();
    raise<ChangeGroup>(list("groupby.columns")[index].section(u'=', 0, 0), items);
    buildRows();
    SetChecked(checked);
    filter(); // opens the new groups when there is one
}

// ---- favourites

QStringList TPickframeControl::GetFavorites() const
{
    QStringList lines;
    for (const TFavorite &favorite : m_favorites)
        lines << favorite.name + u'=' + Crawlcommon::CommaText(favorite.ids);
    return lines;
}

void TPickframeControl::SetFavorites(const QStringList &lines)
{
    m_favorites.clear();
    for (const QString &line : lines) {
        // "a=b=1,2" gives the name "a=b" and the ids 1 and 2. Lines without an equals sign, or
        // with no name before it, are skipped.
        if (const auto end = line.lastIndexOf(u'='); end > 0) // a name may hold an equals sign, ids don't
            m_favorites.push_back({line.left(end), Crawlcommon::SplitCommaText(QStringView(line).mid(end + 1))});
    }
}

void TPickframeControl::ShowFavorite(const TFavorite &favorite)
{
    m_favorite = favorite.name;
    SetChecked(favorite.ids);
}

QStringList TPickframeControl::WithChecked(const QStringList &ids) const
{
    // With ids 1, 2, 9, rows 1, 2, 3 and marks on 2 and 3, the result is 9, 2, 3: a row counts by
    // its mark, and an id without a row is kept.
    QStringList all = ids;
    for (const auto &item : m_items)
        all.removeAll(item->Id);
    return all + GetChecked();
}

void TPickframeControl::organizeFavorites()
{
    auto rows = new TPickframeControl;
    rows->m_options = m_options;
    for (const char *name : {"show.favorites", "filter.show", "groupby.columns", "ui"})
        rows->m_options.remove(QString("option://") + name);
    rows->m_methods = m_methods;
    // Check marks set in the dialog must not reach this list's own change handler. The dialog's
    // constructor sets another one later.
    rows->m_methods[OnChange] = {};
    rows->m_items = m_items;
    raise<FavAction>(TFavoriteAction{.kind = TFavoriteAction::Opened});
    rows->Initialize();

    const QString noun = option<QString>("fav.selectedinfo");
    TfmOrganizeFavorites dialog(rows, m_favorites, noun.isEmpty() ? tr("Search Engines") : noun,
        option<bool>("fav.showhelp") ? option<int>("fav.helpcontext") : 0);
    dialog.Report = [this](const TFavoriteAction &action) { raise<FavAction>(action); };
    // Replaces the copied click handler, so that a click in the dialog is raised with the name of
    // the favourite shown.
    rows->SetMethod(u"events://action_click"_s, [&](IFrameItem &item) {
        raise<FavAction>(TFavoriteAction{.kind = TFavoriteAction::LinkClicked, .name = dialog.current(), .item = &item});
    });
    dialog.resize(option<int>("fav.formwidth"), option<int>("fav.formheight"));
    const bool accepted = dialog.exec();
    // A cancelled dialog leaves m_favorites as it was, but its size is remembered in both cases.
    if (accepted)
        m_favorites = dialog.favorites();
    SetValue(u"option://fav.formwidth"_s, dialog.width());
    SetValue(u"option://fav.formheight"_s, dialog.height());
    queryItems(); // the rows and their check marks are this list's again
    changed();
    // Raised last, so a handler that calls GetFavorites() gets the final list.
    raise<FavAction>(TFavoriteAction{.kind = accepted ? TFavoriteAction::Accepted : TFavoriteAction::Cancelled});
}

} // namespace Pickframe
