#pragma once
// The rows of a TTree. See TreeCtrl.h.
#include <QAbstractItemModel>
#include <QIcon>
#include <QSet>
#include <QVarLengthArray>
#include <functional>
#include <optional>
#include <span>

namespace zqStSkins {
class TSlices;
}

namespace zqStSkinTree {

class TBaseVirtualTree;
class TNode;

// Beside a number: "4 (▲3)".
struct TChange
{
    enum Kind { None, Up, Down, Added, Removed } kind = None;
    qint64 by = 0;
};

// At the end of a cell, for what can be done with the row: "Configure".
struct TEndText
{
    QString text = {}, link = {}, style = {}; // as in TCell
};

// What a cell shows.
struct TCell
{
    QString text = {};             // without it the value, as the user writes numbers and dates
    QVariant value = {};           // what is sorted by, summed and edited; without it the text
    QList<QIcon> pictures = {};    // before the text
    QString style = {};            // of the skin's style sheet: "bold", "gray_text", "red"
    QString link = {};             // makes the text one: see TTree::OnNodeActiveExecute
    TChange change = {};
    QDate day = {};                // of an earlier number, whose text ends with it: "2,000 (9 Mar 2026)"
    double bar = 0;                // before a number: its share of the column's largest
    QString below = {};            // explains the text, in lines of its own: see TTree::setRowAutoHeight()
    QString toolTip = {};          // one that is cut shows its whole text anyway
    TEndText end = {};
    std::optional<Qt::CheckState> check = {}; // a mark of its own, whose state the tool keeps: see TTree::OnCellCheck
    Qt::Alignment align = {};      // without it the column's
    bool translate = false;        // the text is one of ours, which exports translate
    // Drawn in place of pictures and text, which are then for exports. An active one acts as a link to its event, or its UID.
    std::shared_ptr<const zqStSkins::TSlices> slices = {};

    operator QVariant() const { return QVariant::fromValue(*this); }
};

struct TColumn
{
    QString caption = {};
    int width = 140;               // at least that of the caption
    Qt::Alignment align = Qt::AlignLeft;
    bool stretch = false;          // shares the room that the others leave
    bool visible = true;           // the user can change it in the header's menu
    bool sum = false;              // rows with children show the sum of these
    bool editable = false;         // see TTree::OnNodeEdited
    QStringList choices = {};      // to edit it by choosing
    QString toolTip = {};
    // Fills the cells from the tool's own data; only visible ones are asked for, and all of the column when it is sorted.
    std::function<void(const TNode &row, TCell &cell)> fill = {};
    QString id = {};               // names it in the stored layout; the caption does without
    QString shortens = {};         // the part of the caption that a narrow header may cut
    bool sortable = true;          // by a click
    bool descendingFirst = false;  // at the first click
    bool translate = false;        // exports translate the caption
    std::function<void(TCell &cell)> fillHeader = {}; // its text or its slices are drawn in place of the caption
};

// A row. It lives until it, a row above it or all are removed; sorting and filtering leave it alone.
class TNode
{
public:
    qintptr data = 0; // the tool's own: an index, an id, a pointer

    // Values by column: text, number, date, or a TCell. They may be left out when the columns fill their cells. Where rows are
    // sorted or filtered, new ones are on the screen with the next event or question for their index.
    TNode *add(const QVariantList &values = {}, qintptr data = 0);
    void addRows(int count); // with the data 0 … count - 1
    void remove();
    void clear(); // removes its children

    void setValue(int column, const QVariant &value);
    QVariant value(int column) const { return m_values.value(column); }
    void update(); // shows what has changed in the tool's data

    TNode *parent() const; // none for a top row
    int level() const;     // 0 for a top row
    std::span<TNode *const> children() const { return m_children; } // all, those filtered out last
    std::span<TNode *const> shown() const;                          // in the order on the screen

    void setCheck(Qt::CheckState state); // with all below it; see TTree::setChecks
    Qt::CheckState check() const { return m_check; }
    void setOpen(bool open); // shows its children; they are hidden at first
    bool hasGroups() const { return m_hasGroups; } // among its children
    bool isOpen() const { return m_open; }
    void setCanFocus(bool can) { m_canFocus = can; }
    void setUnread(); // can be opened, and then TBaseVirtualTree::OnNodeRead adds its children

    ~TNode();
    TNode(const TNode &) = delete;
    TNode &operator=(const TNode &) = delete;

private:
    friend TBaseVirtualTree;
    friend class TTree;
    explicit TNode(TNode *parent) : m_parent(parent) {}
    TBaseVirtualTree &model() const;
    std::span<TNode *const> placed() const { return children().first(size_t(m_shown)); }

    TNode *m_parent;
    std::vector<TNode *> m_children; // those on the screen first
    QVariantList m_values;
    enum { Hidden = -1, New = -2, Removed = -3 };
    int m_shown = 0;
    int m_row = New;  // its place on the screen
    int m_serial = 0; // its place among equals
    Qt::CheckState m_check = Qt::Unchecked;
    bool m_open = false, m_hasGroups = false, m_unread = false, m_canFocus = true, m_passes = true;
};

enum TSortType { stNone, stASC, stDesc };

struct TSort
{
    int column = 0;
    TSortType type = stASC;
};

class TBaseVirtualTree : public QAbstractItemModel
{
    Q_OBJECT

public:
    explicit TBaseVirtualTree(QObject *parent);
    ~TBaseVirtualTree() override;

    void setColumns(std::vector<TColumn> columns);
    const std::vector<TColumn> &columns() const { return m_columns; }
    TCell cell(const TNode &row, int column) const;
    double sum(const TNode &row, int column) const; // of its visible children

    TNode *root() const { return m_root.get(); }
    TNode *node(const QModelIndex &index) const; // the root for none
    QModelIndex index(const TNode *node, int column = 0); // none for one that isn't shown

    // Rows that come later find their place by themselves.
    void Sort(std::vector<TSort> sorts);
    const std::vector<TSort> &sorts() const { return m_sorts; }
    // Shows the rows that pass, with those above them.
    void setFilter(std::function<bool(const TNode &row)> passes);
    std::function<int(const TNode &a, const TNode &b, int column)> OnNodeCompare; // for the ascending order
    TSortType sortOf(int column) const;
    std::function<void(TNode &row)> OnNodeRead;

    // Much faster than one by one.
    void Remove(std::vector<TNode *> nodes);

    void update(); // shows what has changed in the tool's data

    bool hasCheck(const QModelIndex &index) const
    {
        return m_checks && index.column() == 0 && !(m_radios && !node(index)->children().empty());
    }
    static bool isNumber(const QVariant &value);
    void setChecks(bool checks, bool asRadios = false) { m_checks = checks, m_radios = asRadios; }
    bool hasRadios() const { return m_radios; }
    void beginUpdate() { ++m_updates; }
    void endUpdate();

    using QAbstractItemModel::index;
    using QObject::parent;
    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &index) const override;
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    bool hasChildren(const QModelIndex &parent = {}) const override;
    bool canFetchMore(const QModelIndex &parent) const override;
    void fetchMore(const QModelIndex &parent) override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role = Qt::EditRole) override;
    QVariant headerData(int section, Qt::Orientation orientation, int role = Qt::DisplayRole) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;

Q_SIGNALS:
    void Checked(zqStSkinTree::TNode *node); // by the user
    void Edited(zqStSkinTree::TNode *node, int column, const QVariant &value);
    void Opened(zqStSkinTree::TNode *node); // by setOpen(), or closed

private:
    friend TNode;
    friend class TTree;
    struct Key;
    struct Placed;
    using Keys = QVarLengthArray<Key, 1>;

    QModelIndex find(const TNode *node, int column = 0) const;
    void showWaiting();
    void append(TNode &parent, const std::vector<TNode *> &nodes);
    void showNew();
    void clear(TNode &parent);
    void changed(const TNode &node);
    void checked(TNode &node, Qt::CheckState state);
    static void takeCheck(TNode &group);
    Keys keysOf(const TNode &node) const;
    bool isBefore(const Placed &a, const Placed &b) const;
    std::vector<Placed> sorted(const std::vector<TNode *> &nodes) const;
    void sort(TNode &parent);
    bool arrange(TNode &parent);
    void number(TNode &parent);
    void relayout(const std::function<void()> &change);

    std::vector<TColumn> m_columns;
    std::unique_ptr<TNode> m_root;
    std::vector<TSort> m_sorts;
    std::function<bool(const TNode &)> m_passes;
    QSet<TNode *> m_grown; // have new rows that are shown at the end of the update
    int m_updates = 0, m_serial = 0;
    bool m_waiting = false, m_checks = false, m_radios = false;
};

} // namespace zqStSkinTree
