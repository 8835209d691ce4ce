#pragma once
// A list of keywords with their figures: suggestions, the basket, or an analysis of it. A page of hints may stand in its place.
#include "Termhunter/Cells.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqTreeTable/uTreeTable.h"
#include <QStackedWidget>

namespace Termhunter {

class TKeywordList : public QStackedWidget
{
public:
    enum TRows { Suggestions, Basket, Analysis };
    // `layout`: where the user's columns are kept, if they are.
    TKeywordList(TRows rows, const char *treeName, const QString &layout, const Termcore::TRun &run, zqHtmlPreview::HtmlView::LinkHandler follow);
    ~TKeywordList() override;

    zqStSkinTree::TTree &Tree() const { return *m_tree; }
    void Show(const std::shared_ptr<const Termcore::TViewData> &view, const THighlight &highlight); // selection and sorting stay
    void Repaint();
    void HideRows(const QList<int> &keywords);
    QList<int> SelectedKeywords() const; // as they stand
    bool HasSelection() const { return currentWidget() == m_tree && m_tree->selectionModel()->hasSelection(); }

    // A file of the tool's templates, or none for the list again. The replacements are plain text.
    void ShowHintPanel(const QString &file, const QMap<QString, QString> &replacements = {});

    std::function<void(const QList<int> &keywords, bool checked)> OnCheck;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void fill(const std::shared_ptr<const Termcore::TViewData> &view, const THighlight &highlight);
    void makeTable(const QList<Termcore::TMeasure> &measures, const QStringList &captions);
    void addRow(int keyword, const QList<Termcore::TMeasure> &measures, QSet<int> &positions);
    std::optional<TCellId> idOf(const zqStSkinTree::TNode *node) const;

    const TRows m_rows;
    const QString m_layout;
    zqStSkinTree::TTree *const m_tree;
    zqHtmlPreview::HtmlView *const m_hint;
    TCells m_cells;
    Ref<zqTreeTable::ITreeTable> m_table;
    QStringList m_captions; // of that table
};

QString PositionsText(const std::array<bool, Termcore::SlotCount> &chosen); // "1-3, 5"; empty for all

} // namespace Termhunter
