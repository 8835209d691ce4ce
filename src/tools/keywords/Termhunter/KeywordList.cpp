/*
 * Fills a tree with one row per keyword and one column per measure, and can put a page of hints in
 * the tree's place. Show runs fill inside refill: it gives the view to m_cells, works out the
 * captions, has makeTable build a new table when they differ from the last ones, and then lets
 * addRow write the rows. A cell holds a TCellId and not a figure, so idOf can lead from any tree
 * row back to its keyword, and Repaint can show new figures without a refill. A Position of zero
 * marks the keyword's own row, a higher one a competitor's row beneath it.
 */
#include "Termhunter/KeywordList.h"
#include "JXSEBaseDlg/Tables.h"
#include "Termcore/Lists.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinTree/Refill.h"
#include <QContextMenuEvent>

namespace Termhunter {

using namespace Termcore;
using namespace zqTreeTable;
using zqStSkinCtrls::named;

constexpr int KeywordColumn = 0;

// The keyword takes column 0, so a measure's value moves up by one. The number depends on the
// measure alone, so it is the same whichever other measures are shown.
static int columnOf(TMeasure measure)
{
    return measure + 1;
}

// Decides which kind of row a figure stands in. addRow and the reading ahead in fill both go by
// it, so a new measure of competitors has to be added here.
static bool isOfCompetitor(TMeasure measure)
{
    return measure == meLinks || measure == meTrafficRank;
}

// Takes one run of chosen slots per turn. With slots 1, 2, 3 and 5, the first run has from 1 and
// to 3 and gives "1-3", the second has 5 for both and gives "5". A run of two, such as 1 and 2, is
// written "1, 2".
QString PositionsText(const std::array<bool, SlotCount> &chosen)
{
    QStringList runs;
    for (auto first = chosen.begin(); (first = std::find(first, chosen.end(), true)) != chosen.end();) {
        const auto end = std::find(first, chosen.end(), false);
        const auto from = first - chosen.begin() + 1, to = end - chosen.begin();
        // A run that covers every slot adds nothing, so all chosen gives the same empty text as
        // none chosen.
        if (end - first < SlotCount)
            runs += from == to ? QString::number(from) : QString(to - from == 1 ? "%1, %2" : "%1-%2").arg(from).arg(to);
        first = end;
    }
    return runs.join(", ");
}

TKeywordList::TKeywordList(TRows rows, const char *treeName, const QString &layout, const TRun &run, zqHtmlPreview::HtmlView::LinkHandler follow)
    : m_rows(rows), m_layout(layout), m_tree(named(treeName, new TTree)),
      m_hint(named("HTMLHintViewer", new zqHtmlPreview::HtmlView(std::move(follow)))), m_cells(run)
{
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_tree->setAccessibleName(rows == Suggestions ? tr("Suggestions") : tr("Basket"));
    for (QFrame *page : std::initializer_list<QFrame *>{m_tree, m_hint}) {
        page->setFrameShape(QFrame::NoFrame);
        addWidget(page);
    }
    // Keys reach the tree itself, while a right click reaches its viewport, so both are watched by
    // the one filter.
    m_tree->installEventFilter(this);
    m_tree->viewport()->installEventFilter(this);
}

TKeywordList::~TKeywordList()
{
    // Signals are cut first, so that no handler runs while the rows are being taken away.
    m_tree->disconnect(); // its rows go with the table
    m_table.reset();
}

// A competitor's row has no menu, and Enter follows its link.
bool TKeywordList::eventFilter(QObject *watched, QEvent *event)
{
    const bool isMenu = event->type() == QEvent::ContextMenu;
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
    if (!isMenu && key != Qt::Key_Return && key != Qt::Key_Enter)
        return false;
    // A click on the viewport means the row under the mouse. Keys, and a menu event sent to the
    // tree itself, mean the focused row.
    const auto id = idOf(isMenu && watched != m_tree ? m_tree->Items().node(m_tree->indexAt(static_cast<QContextMenuEvent *>(event)->pos()))
                                                     : m_tree->GetNodeFocused());
    // Keyword rows and places without a row go on to the usual handling.
    if (!id || !id->Position)
        return false;
    if (!isMenu)
        OpenInBrowser(m_cells.View()->Address(id->Keyword, id->Position));
    return true;
}

void TKeywordList::makeTable(const QList<TMeasure> &measures, const QStringList &captions)
{
    m_captions = captions;
    m_table.reset(); // it saves its layout
    m_table = JXSEBaseDlg::NewTable(m_layout);
    JXSEBaseDlg::AddDrawnColumn(*m_table, KeywordColumn, captions.first(), 200, m_cells.KeywordDraw(m_rows == Analysis));
    m_table->Columns().SetFill(ITreeColum::fillShare);
    m_table->SetDraw(1, KeywordColumn, m_cells.CompetitorDraw());
    // With four or more measures outside an analysis, a column gets at most 104 pixels, else 240.
    // A caption of 120 pixels asks for 136 and is cut to 104 in the first case; one of 50 asks for
    // 66 and gets the least width, 80.
    const int widest = m_rows != Analysis && measures.size() > 3 ? 104 : 240; // in half a window, the keyword needs room too
    for (qsizetype index = 0; index < measures.size(); ++index) {
        const TMeasure measure = measures[index];
        const int width = qBound(80, fontMetrics().horizontalAdvance(captions[index + 1]) + 16, widest);
        JXSEBaseDlg::AddDrawnColumn(*m_table, columnOf(measure), captions[index + 1], m_rows == Analysis && measure != meKei ? qMax(width, 130) : width,
            m_cells.FigureDraw(measure), measure == meRanking ? Qt::AlignLeft : Qt::AlignRight, isOfCompetitor(measure));
    }
    // When checkedWith finds more than one row, the tick goes to all selected keywords, otherwise
    // to the row's own. OnCheck must be set by then, as an empty std::function throws when called.
    m_table->SetOnCheck([this](ITreeItem &, bool &checked) {
        const QList<int> one{m_table->Key(0)};
        OnCheck(m_tree->checkedWith(m_tree->GetNodeFocused()).size() > 1 ? SelectedKeywords() : one, checked);
    });
    m_table->Bind(m_tree);
    // Frequency comes before visits, and the first one present decides. This runs only for a new
    // table, so a refill with the same captions doesn't touch the sorting.
    for (const TMeasure measure : {meFrequency, meVisits}) {
        if (m_rows == Suggestions && m_cells.View()->View != vwSuggestions && measures.contains(measure))
            return m_table->Sort(columnOf(measure), true);
    }
}

// `positions` gets those of its competitors.
void TKeywordList::addRow(int keyword, const QList<TMeasure> &measures, QSet<int> &positions)
{
    // Cells of measures that belong to the other kind of row are left without a value.
    const auto fill = [&](TCellId id) {
        m_table->Cell(KeywordColumn).SetValue(id);
        for (const TMeasure measure : measures) {
            if (isOfCompetitor(measure) == (id.Position > 0))
                m_table->Cell(columnOf(measure)).SetValue(id);
        }
    };
    m_table->Row(keyword);
    fill({keyword});
    if (m_rows != Analysis || m_cells.View()->View != vwDetails)
        return;
    for (const TCompetitor &competitor : m_cells.View()->Competitors(keyword)) {
        m_table->Row(keyword, competitor.Position);
        fill({keyword, competitor.Position});
        positions += competitor.Position;
    }
}

void TKeywordList::Show(const std::shared_ptr<const TViewData> &view, const THighlight &highlight)
{
    // Rows are recognised by keyword id, since the nodes don't outlast the refill. A competitor's
    // row answers with the id of its keyword.
    refill(*m_tree, [this](const TNode &row) { return idOf(&row).value_or(TCellId()).Keyword; }, [&] { fill(view, highlight); });
}

void TKeywordList::fill(const std::shared_ptr<const TViewData> &view, const THighlight &highlight)
{
    if (m_table)
        m_table->Clear();
    // Has to come before makeTable and addRow, which read the view from m_cells.
    m_cells.SetView(view, highlight);
    const QList<TMeasure> measures = m_rows == Basket ? view->BasketColumns() : view->Columns();
    QStringList captions{tr("Keywords")};
    if (m_rows == Analysis && view->View == vwDetails) {
        const QString positions = PositionsText(view->Options.Slots);
        captions = {positions.isEmpty() ? tr("~(Keyword / Competitors)~") : tr("~(Keyword / Competitors)~ # %1").arg(positions)};
    }
    for (const TMeasure measure : measures)
        captions += ColumnCaption(*view, measure);
    // The captions stand for the whole set of columns. m_captions starts empty and there is at
    // least one caption here, so the first call always makes a table.
    if (captions != m_captions)
        makeTable(measures, captions);

    QSet<int> positions;
    const bool checkedOnly = m_rows == Analysis && view->Options.CheckedOnly(view->View);
    for (const TKeyword &keyword : m_rows == Suggestions ? view->Dat.Suggestions() : view->Dat.Keywords()) {
        if (!checkedOnly || view->Dat.IsChecked(view->View, keyword.Id))
            addRow(keyword.Id, measures, positions);
    }
    // A keyword's measure is asked for once, with position 0, and a competitor's once for each
    // position met in the rows. Positions 1 and 3 thus give two names for links, but one for KEI.
    // Suggestions read nothing ahead.
    QStringList ofKeywords, ofCompetitors;
    for (const TMeasure measure : m_rows == Suggestions ? QList<TMeasure>() : measures) {
        for (const int position : isOfCompetitor(measure) ? positions : QSet{0})
            (position ? ofCompetitors : ofKeywords) += view->Name(measure, 0, position);
    }
    view->Dat.ReadAhead(ofCompetitors); // sorting needs them all at once
    m_table->Update();
    view->Dat.ReadAhead(ofKeywords); // the column that it was sorted by hasn't waited for the others
}

void TKeywordList::Repaint()
{
    m_cells.FiguresChanged();
    m_tree->repaintCells();
}

// Needs the table, so Show must have run before. Keywords without a row are passed over.
void TKeywordList::HideRows(const QList<int> &keywords)
{
    for (const int keyword : keywords) {
        if (m_table->Locate(keyword))
            m_table->SetVisible(false);
    }
    m_table->Update();
}

// Moves the table to the node's row, so a caller can't count on the row that was current before.
// Gives nothing until the first table is made.
std::optional<TCellId> TKeywordList::idOf(const TNode *node) const
{
    if (!m_table || !m_table->LocateItem(node))
        return {};
    return TCellId::Of(m_table->Cell(KeywordColumn).Value());
}

QList<int> TKeywordList::SelectedKeywords() const
{
    QList<int> keywords;
    for (const TNode *node : m_tree->getSelected()) {
        // Selected rows of competitors are left out, so a keyword isn't named again by the rows
        // beneath it.
        if (const auto id = idOf(node); id && !id->Position)
            keywords += id->Keyword;
    }
    return keywords;
}

void TKeywordList::ShowHintPanel(const QString &file, const QMap<QString, QString> &replacements)
{
    if (file.isEmpty())
        return setCurrentWidget(m_tree);
    m_hint->LoadFromFile(platform::programFile("Templates/Termhunter/" + file));
    QString html = m_hint->html();
    for (const auto [name, value] : replacements.asKeyValueRange())
        html.replace(name, value.toHtmlEscaped());
    // The page is set a second time only if a replacement has changed it.
    if (html != m_hint->html())
        m_hint->setHtml(html, QString(m_hint->folder()));
    setCurrentWidget(m_hint);
}

} // namespace Termhunter
