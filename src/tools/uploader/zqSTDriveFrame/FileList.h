#pragma once
// The rows of a panel: which nodes are listed, in what order and colours.
#include "zqSTFilesCommon/uFilesClasses.h"
#include <QTreeView>

namespace zqSTDriveFrame {

using zqSTFilesCommon::TVNode;

// Comma text, "*.htm, *.php", also with semicolons. On the disk letter case is ignored.
class TMasks
{
public:
    TMasks(const QString &text, bool ignoreCase);
    bool Match(const QString &name) const; // all do when there is no mask

private:
    QStringList m_masks;
    bool m_ignoreCase;
};

enum TSortIndex { siName, siSize, siDate, siExtension };

struct TListing
{
    TSortIndex SortIndex = siName; // larger and newer ones come first in the ascending order
    bool Descending = false;
    std::function<bool(const TVNode &node)> Filter{};

    QList<TVNode *> ChildrenOf(const TVNode &folder) const; // "..", folders, files
};

// The colours by the names of the settings: "Normal files fnt_Color", "Folders bkg_Color", "Hidden files …", or a mask. Rules that
// meet mix.
class TRowColors
{
public:
    void SetColors(const QMap<QString, QColor> &colors) { m_colors = colors; }
    QVariant Of(const TVNode &node, int role) const; // Qt::ForegroundRole or Qt::BackgroundRole

private:
    QMap<QString, QColor> m_colors;
};

// It holds its nodes' addresses: DeleteAll() before any of them goes.
class TSTUploadListView : public QTreeView
{
public:
    explicit TSTUploadListView(const TRowColors &colors);

    void SetItems(const QList<TVNode *> &nodes);
    void DeleteAll() { SetItems({}); }
    const QList<TVNode *> &Items() const;
    void SetGreyed(bool greyed); // what a server held when it was last connected

    TVNode *GetFocused() const { return Items().value(currentIndex().row()); }
    QList<TVNode *> GetSelected() const;
    void SetSelected(int row); // alone, with the focus and in sight; the last one when there are fewer
    void Select(const std::function<bool(const TVNode &node)> &wanted);
    int RowOf(const QString &name) const;

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    class TRows;
    TRows *const m_rows;
};

} // namespace zqSTDriveFrame
