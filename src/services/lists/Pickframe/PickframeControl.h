/*
 * Declares the widget that shows the checkable rows and keeps the favourites. It holds the items,
 * bare pointers to the tree's nodes, and a copy of each node's check in its item. Options are
 * plain stored values that the methods read when they need them, and the caller's functions are
 * reached through raise().
 */
#pragma once
#include "Pickframe/Pickframe.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <array>
#include <set>

class QAbstractButton;
class QLabel;
class QLineEdit;
class QMenu;

namespace Pickframe {

// A named selection.
struct TFavorite
{
    QString name{};
    QStringList ids{};
};

class TPickframeControl : public IPickframe
{
public:
    TPickframeControl();

    QVariant GetValue(const QString &name) const override;
    // Just stores the value: an option that buildWindow() or buildRows() reads doesn't change what
    // they have already built, while fill() and compare() read theirs anew at each call.
    void SetValue(const QString &name, const QVariant &value) override { m_options[name] = value; }
    void SetMethod(const QString &name, const TFrameMethod &method) override;
    IFrameItem *NewItem() override;
    void Initialize() override;
    void Refresh() override { m_tree->Items().update(); }
    QStringList GetChecked() const override;
    void SetChecked(const QStringList &ids) override;
    bool GetShowOnlyChecked() const override { return m_onlyChecked; }
    void SetShowOnlyChecked(bool only) override;
    QStringList GetFavorites() const override;
    void SetFavorites(const QStringList &lines) override;

    void ShowFavorite(const TFavorite &favorite);
    // The checked rows; and ids that have no row here stay, since tools with other rows share favourites.
    QStringList WithChecked(const QStringList &ids) const;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    // Indexes m_methods and the alternatives of TFrameMethod alike, so the two orders have to
    // match.
    enum Event { OnChange, ItemCompare, GroupCompare, ChangeGroup, ActionClick, FavAction, ItemQuery };
    enum SelectMode { Off, On, OnlyAll, OnlyOne };

    template<Event event, class... Args>
    void raise(Args &&...args) const
    {
        // A slot that nobody has set holds an empty function of the first alternative. For
        // OnChange get_if finds it and the second test prevents the call; for the other events
        // get_if gives null.
        if (const auto method = std::get_if<event>(&m_methods[event]); method && *method)
            (*method)(std::forward<Args>(args)...);
    }
    template<class T>
    T option(const QString &name) const { return GetValue("option://" + name).value<T>(); }
    QStringList list(const QString &name) const; // of a comma text

    void buildWindow();
    void buildRows();
    zqStSkinTree::TNode *addRow(const IFrameItem &item, QMap<QString, zqStSkinTree::TNode *> &groups);
    void fill(const zqStSkinTree::TNode &row, int column, zqStSkinTree::TCell &cell) const;
    int compare(const zqStSkinTree::TNode &a, const zqStSkinTree::TNode &b, int column) const;

    void checkedByUser(zqStSkinTree::TNode &row);
    void checkAll(Qt::CheckState state);
    void checkWhere(const std::function<bool(const IFrameItem &item)> &checked);
    void queryItems();
    void changed();
    void filter();
    bool isFound(const IFrameItem &item) const; // by the text in the filter

    QMenu *newMenu(void (TPickframeControl::*fill)(QMenu &menu));
    void fillCheckMenu(QMenu &menu);
    void fillValueMenu(QMenu &menu, const QString &caption, int column);
    void fillFavoritesMenu(QMenu &menu);
    void fillEmbeddedMenu(QMenu &menu);
    void fillGroupMenu(QMenu &menu);
    void fillContextMenu(QMenu &menu);
    TFavorite &embedded();
    void organizeFavorites();
    void groupBy(int index);

    QVariantMap m_options;
    std::array<TFrameMethod, 7> m_methods;
    std::vector<std::shared_ptr<IFrameItem>> m_items; // shared with the list that organises favourites
    // The nodes belong to the tree, and the pointers are replaced whenever buildRows() clears it.
    std::vector<zqStSkinTree::TNode *> m_rows;        // of the items; none before Initialize()
    std::vector<TFavorite> m_favorites;
    QString m_favorite; // the one that is organised here

    zqStSkinTree::TTree *m_tree;
    QLineEdit *m_filter;
    QLabel *m_total, *m_checked;
    QAbstractButton *m_groupBy = nullptr;
    bool m_onlyChecked = false;
    std::optional<std::set<const zqStSkinTree::TNode *>> m_opened; // the groups that were, while a filter opens all
};

} // namespace Pickframe
