#pragma once
// A list in which the user checks search engines, spiders or directories: with groups, a filter, and favourites, which are named
// selections. The frame is a widget like any other, and belongs to its parent.
//
//     const auto frame = core::manager<IPickframeFactory>("Pickframe")->CreateFrame(); // then into the dialog's layout
//     frame->SetValue("option://column.names", "Spider,\"User Agent\",Country");
//     frame->SetValue("option://favorite.columns", "Country");             // a menu "Check by Country" …
//     frame->SetValue("option://favorite.Country", "USA,-,Germany");       // … that begins with these
//     frame->SetValue("option://fav.other_name.Country", "Other countries");
//     frame->SetMethod("events://onchange", [this] { … });
//     for (const Spider &spider : spiders) {
//         IFrameItem *const item = frame->NewItem();
//         item->Id = QString::number(spider.id);
//         item->Caption = spider.name;
//         item->Values["column1_data"] = spider.agent;
//     }
//     frame->SetFavorites(lines);
//     frame->Initialize(); // options and rows stand from now on
//     frame->SetChecked(ids);
//
// Options ("option://…"), with what they are when nobody sets them:
//   select.mode        1 (0: the menu has no "Check All"; 2: there is that button in place of the menu; 3: radio buttons)
//   column.names       comma text: "column"
//   columns.width      comma text; a column without a number has its usual width, the first one the room that is left
//   imagelist          QList<QIcon>, for the rows' "image"
//   init.sort          0 (1 or 2: sorted by the first column, with the type that the compare events get)
//   ui                 where the user's columns and sorting are kept, a key below the suite's: not kept
//   groups.expanded, groups.expand_first                  false
//   filter.show, filter.text                              false, and what the empty filter says
//   groupby.columns, groupby.index    comma text "1=Group by country,…": choices for the event change_group; 0
//   favorite.columns, favorite.<column>, fav.other_name.<column>, row.limit, more.caption
//                      menus that check the rows with a value in that column; the other values stand below "other name", 30 in a
//                      menu, the next ones below "More..."
//   show.favorites     false
//   favorites.mode     0 (1: a single selection without a name, "favorite SEs")
//   fav.formwidth, fav.formheight, fav.selectedinfo, fav.showhelp, fav.helpcontext    the dialog that organises favourites
// Others have no effect: how rows and lines are drawn is the look's business.
// To read: "property://total.count", "property://checked.count".
//
// Main thread only.
#include "platform/objects/Interface.h"
#include <QMap>
#include <QWidget>
#include <functional>
#include <variant>

namespace Pickframe {

// A row. It lives as long as its frame.
struct IFrameItem
{
    QString Id{}; // what favourites and the checked rows are stored by
    QString Caption{};
    // "column1_data" … (of the second column and so on), "group", "hint", "image" (index in option://imagelist), "c_action_link"
    // (a link beside the caption, live while the row is checked), "c_action_link_err" (not empty: it is red), and the caller's own.
    QMap<QString, QString> Values{};
    bool Checked = false; // to read: IPickframe::SetChecked() sets it
};

struct TFavoriteAction
{
    // All but the last come from the dialog that organises favourites, of which the first three tell.
    enum Kind { Opened = 1, Accepted, Cancelled, Renamed, Deleted, LinkClicked, Applied } kind;
    QString name{}, newName{};
    IFrameItem *item = nullptr; // whose link was clicked
};

// One signature an event: onchange, item_compare, group_compare, change_group, action_click, fav_action, item_query.
// The compare events may change `result`, which is negated for type 2. change_group sets the rows' "group" for the chosen
// grouping, and may set options of columns. item_query asks for what depends on the favourite that is organised (or on none).
using TFrameMethod = std::variant<std::function<void()>,
    std::function<void(const IFrameItem &a, const IFrameItem &b, int column, int sortType, int &result)>,
    std::function<void(const QString &a, const QString &b, int column, int sortType, int &result)>,
    std::function<void(const QString &groupId, const QList<IFrameItem *> &items)>,
    std::function<void(IFrameItem &item)>,
    std::function<void(const TFavoriteAction &action)>,
    std::function<void(IFrameItem &item, const QString &favorite)>>;

class IPickframe : public QWidget
{
public:
    virtual QVariant GetValue(const QString &name) const = 0;
    virtual void SetValue(const QString &name, const QVariant &value) = 0;
    virtual void SetMethod(const QString &name, const TFrameMethod &method) = 0; // "events://onchange"

    virtual IFrameItem *NewItem() = 0;
    virtual void Initialize() = 0; // once
    virtual void Refresh() = 0;    // shows changes of the rows; after an event it comes by itself

    virtual QStringList GetChecked() const = 0; // ids
    virtual void SetChecked(const QStringList &ids) = 0;
    virtual bool GetShowOnlyChecked() const = 0; // ends by itself with the last checked row
    virtual void SetShowOnlyChecked(bool only) = 0;

    virtual QStringList GetFavorites() const = 0; // lines "Main=1,5,12"
    virtual void SetFavorites(const QStringList &lines) = 0;
};

class IPickframeFactory : public virtual IInterface
{
public:
    static constexpr Iid<IPickframeFactory> iid{"{84460C45-D4BF-4AB9-B013-409AD3618DE0}"};
    virtual IPickframe *CreateFrame() = 0;
};

} // namespace Pickframe
