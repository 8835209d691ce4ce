/*
 * Shows audited pages in two kinds of tree, one for results and one for the rows of a scan. A node
 * carries the index of its row in m_rows, and the fill functions of the columns work out the cells
 * from that row. TResultTree is loaded as a whole: Fill() clears it, switches columns and sorting
 * to the wanted Shape, takes the rows and adds their nodes. TScanTree grows as Take() merges rows
 * by page ID, and it hides rows without errors until ShowAll(true). Since nodes index into m_rows,
 * the two have to be cleared together.
 */
#include "radovoz/window/uTrees.h"
#include "Crawlcommon/ScannerConsts.h"
#include "radovoz/AuditUtils.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/Pictures.h"
#include <QClipboard>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QMenu>

namespace radovoz {

using namespace zqStSkinTree;

namespace {

const char *pictureName(TPageImage image)
{
    switch (image) {
    case piPage: case piSecurePage: return "main/mimetypes/file2";
    case piText: case piSecureText: return "radovoz/kinds/text";
    case piImage: case piSecureImage: return "radovoz/kinds/image";
    case piRedirect: case piSecureRedirect: return "radovoz/kinds/redirect";
    case piAnchor: case piSecureAnchor: return "radovoz/kinds/anchor";
    case piBroken: case piSecureBroken: return "radovoz/kinds/broken";
    case piVideo: case piSecureVideo: return "radovoz/kinds/video";
    case piAudio: case piSecureAudio: return "radovoz/kinds/audio";
    case piApplication: case piSecureApplication: return "radovoz/kinds/application";
    case piStyle: case piSecureStyle: return "radovoz/kinds/style";
    case piXml: case piSecureXml: return "radovoz/kinds/xml";
    case piFtp: return "radovoz/kinds/ftp";
    case piMail: return "radovoz/kinds/mail";
    case piChecking: return "radovoz/kinds/checking";
    case piWarning: return "notify/small/icon-warning";
    case piError: return "notify/small/icon-error";
    case piUnknown: case piSecureUnknown: break;
    }
    return "radovoz/kinds/unknown";
}

QIcon picture(TPageImage image)
{
    // Icons are made on first use and then shared by both trees. The enumerator itself is the
    // index, so piSecureXml has to stay the highest one.
    static std::array<QIcon, piSecureXml + 1> pictures;
    if (pictures[image].isNull())
        pictures[image] = zqStSkins::icon(pictureName(image));
    return pictures[image];
}

// Sets pictures and a tool tip but no value to sort by; compareLeft() orders pages by the same
// problem kinds instead.
void showStatus(const TPageRow &row, TCell &cell)
{
    const TProblemKinds kinds = GetPageProblemKinds(row.page);
    if (kinds.errors)
        cell.pictures += picture(piError);
    if (kinds.warnings)
        cell.pictures += picture(piWarning);
    cell.toolTip = GetPageProblemHints(row.page).join(u'\n');
}

// Equal counts are told apart by the other one.
void showCount(TCell &cell, int count, int other)
{
    cell.text = count ? QLocale().toString(count) : QStringLiteral(" ");
    // Packs both numbers into one sort key, with count above the lower 24 bits: 3 errors and 5
    // warnings give 3 * 16777216 + 5 = 50331653, which ranks above 2 errors and 900 warnings.
    // other has to stay below 16777216, or it would spill into count.
    cell.value = qint64(count) << 24 | other;
}

void showSize(const TPageRow &row, TCell &cell)
{
    if (row.page.SizeN > 0)
        cell.value = row.page.SizeN;
}

} // namespace

QString WindowKey()
{
    return zqBase::RegSorvaneRoot() + "\\Radovoz\\UI";
}

QString DateText(const TPage &page)
{
    // Converted to UTC first, so that the fixed GMT ending is true. With the year in front,
    // sorting these texts also sorts the dates.
    return page.LastModified.isValid() ? page.LastModified.toUTC().toString(u"yyyy-MM-dd HH:mm:ss 'GMT'") : QString();
}

QString MetaText(const TPage &page, QStringView name)
{
    return NormalizeText(Crawlcommon::CommaTextValue(page.Meta, name));
}

QList<TPageRow> RowsOf(const IRadovozStorage &storage, const QList<int> &pages)
{
    QList<TPageRow> rows;
    rows.reserve(pages.size() + 1); // with the row for all
    // Held for the whole loop, because Find() hands out pointers into the store. An ID that is not
    // found is left out, so the result can be shorter than pages.
    const auto lock = storage.Store().Lock();
    for (const int id : pages) {
        if (const TPage *page = storage.Store().Find(id))
            rows += {*page};
    }
    return rows;
}

TResultTree::TResultTree(TSite &site) : m_site(site), m_copy(new QAction(tr("Copy to clipboard"), this))
{
    setSelectionMode(ExtendedSelection);
    setRootIsDecorated(false);
    m_copy->setShortcut(QKeySequence::Copy);
    m_copy->setShortcutContext(Qt::WidgetShortcut);
    addAction(m_copy);
    connect(m_copy, &QAction::triggered, this, [this] { isLeftList() ? copyAddresses() : copyRows(); });
    connect(this, &TTree::OnCellCheck, this, [this](TNode *node, int, bool checked) { mark(checkedWith(node), checked); });
}

// Column 0 is the URL in every shape, and compareLeft() and copyRows() count on that. Status,
// Slow, Sizes and Totals also need a second column, as takeShape() sorts them by column 1.
std::vector<TColumn> TResultTree::columnsOf(Shape shape)
{
    const auto with = [this](TColumn column, std::function<void(const TPageRow &, TCell &)> show) {
        column.fill = [this, show = std::move(show)](const TNode &node, TCell &cell) { show(rowOf(node), cell); };
        return column;
    };
    const auto number = [&](const QString &caption, int width, const auto &show) {
        return with({.caption = caption, .width = width, .align = Qt::AlignRight, .descendingFirst = true}, show);
    };
    const auto text = [&](const QString &caption, int width, QString (*of)(const TPage &)) {
        return with({.caption = caption, .width = width}, [of](const TPageRow &row, TCell &cell) { cell.text = of(row.page); });
    };
    const TColumn url = with({.caption = tr("URL"), .width = 260, .stretch = shape != Links}, [this](const TPageRow &row, TCell &cell) {
        // A negative ID marks the row for all that Fill() adds. It shows the caption and gets no
        // check mark, as there is no single page to rescan.
        if (row.page.ID < 0) {
            cell = {.text = m_caption, .style = "bold"};
            return;
        }
        cell.text = m_site.URLPresentation(row.page.URL);
        cell.pictures = {picture(GetPageImageIndex(row.page))};
        cell.check = m_site.IsMarkedForRescan(row.page.ID) ? Qt::Checked : Qt::Unchecked;
    });
    const TColumn size = number(tr("Size in bytes"), 110, showSize);
    switch (shape) {
    case Status: return {url, number(tr("Status"), 76, showStatus)};
    case Slow: return {url, number(tr("Size in bytes"), 110, [](const TPageRow &row, TCell &cell) { cell.value = row.page.DownLoadSize; })};
    case Active: return {url};
    case Sizes: return {url, size};
    case Totals:
        return {url, number(tr("Errors"), 80, [](const TPageRow &row, TCell &cell) { showCount(cell, row.errors, row.warnings); }),
                number(tr("Warnings"), 90, [](const TPageRow &row, TCell &cell) { showCount(cell, row.warnings, row.errors); })};
    case Messages:
        return {url, with({.caption = tr("Errors and Warnings"), .width = 220, .stretch = true}, [](const TPageRow &row, TCell &cell) {
                    cell = {.text = row.message, .pictures = {picture(row.errors ? piError : piWarning)}};
                    if (row.errors)
                        cell.toolTip = "<p>" + row.page.CondPhrase.toHtmlEscaped();
                })};
    case Links:
    case FileLinks: break;
    }
    std::vector<TColumn> columns{url, text(tr("Status"), 150, [](const TPage &page) { return page.CondPhrase.trimmed(); })};
    if (shape == Links) {
        columns.push_back(text(tr("Description"), 140, [](const TPage &page) { return MetaText(page, u"Description"); }));
        columns.push_back(text(tr("Title"), 140, [](const TPage &page) { return NormalizeText(page.Title); }));
        columns.push_back(text(tr("Keywords"), 110, [](const TPage &page) { return MetaText(page, u"Keywords"); }));
    }
    columns.push_back(text(tr("Last Modified"), 180, DateText));
    columns.push_back(text(tr("Type"), 110, [](const TPage &page) { return page.ContentTypeS; }));
    columns.push_back(size);
    return columns;
}

void TResultTree::takeShape(Shape shape)
{
    // Refilling with the same shape leaves the columns and their sorting as the user has set them.
    if (std::exchange(m_shape, shape) == shape)
        return;
    Items().OnNodeCompare = nullptr;
    if (isLeftList())
        Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int column) { return compareLeft(rowOf(a).page, rowOf(b).page, column); };
    Header().setSettingsPath({}); // what the user did to the former columns is stored
    setColumns(columnsOf(shape));
    // The two link shapes have separate keys because their columns differ: FileLinks lacks
    // description, title and keywords. The other shapes get no settings path and start from a
    // fixed order.
    if (shape == Links || shape == FileLinks)
        Header().setSettingsPath(WindowKey(), shape == Links ? "CPLV" : "CPLV_FILES");
    else if (shape == Active || shape == Messages)
        Sort(0);
    else
        Sort(1, stDesc);
}

int TResultTree::compareLeft(const TPage &a, const TPage &b, int column) const
{
    // The tree reverses results for a descending sort, so the sign is reversed here as well. If a
    // is the row for all, the difference is 0 - 1 = -1; descending makes it 1, the tree turns that
    // back, and a comes first both times.
    if (a.ID < 0 || b.ID < 0) // the row for all stays first
        return ((b.ID < 0) - (a.ID < 0)) * (Items().sortOf(column) == stDesc ? -1 : 1);
    if (column == 0)
        return a.URL.compare(b.URL);
    const auto order = m_shape == Slow ? a.DownLoadSize <=> b.DownLoadSize : GetPageProblemKinds(a) <=> GetPageProblemKinds(b);
    return (order > 0) - (order < 0);
}

void TResultTree::Fill(Shape shape, QList<TPageRow> rows, const QString &caption)
{
    // The old nodes index the old m_rows, so they have to go before the rows are replaced.
    Clear();
    takeShape(shape);
    m_rows = std::move(rows);
    m_caption = caption;
    // An empty result gets no row for all, even with a caption. The row is appended at the end; in
    // the left list compareLeft() moves it to the top.
    if (!m_rows.isEmpty() && !caption.isEmpty())
        m_rows += TPageRow();
    std::vector<qsizetype> order(size_t(m_rows.size()));
    std::iota(order.begin(), order.end(), 0);
    // Sorts the indexes, not the rows: for the URLs b, a, c the order becomes 1, 0, 2, and each
    // node still gets the right place in m_rows.
    if (isLeftList() || shape == Totals) // among equals
        std::sort(order.begin(), order.end(), [&rows = std::as_const(m_rows)](qsizetype a, qsizetype b) { return rows[a].page.URL < rows[b].page.URL; });
    for (const qsizetype place : order)
        add({}, place);
    Items().index(Root()); // sorts them now
}

int TResultTree::FocusedPage() const
{
    // A negative answer means no single page: either nothing has the focus or the row for all has
    // it.
    return GetNodeFocused() ? rowOf(*GetNodeFocused()).page.ID : -1;
}

bool TResultTree::FocusPage(int page)
{
    // Only rows shown at present are searched. If the page is not among them, the focus stays
    // where it was.
    const auto nodes = Root()->shown();
    const auto found = std::find_if(nodes.begin(), nodes.end(), [&](const TNode *node) { return rowOf(*node).page.ID == page; });
    if (found != nodes.end())
        SetNodeFocused(*found);
    return found != nodes.end();
}

void TResultTree::FocusFirst()
{
    if (!m_rows.isEmpty())
        SetNodeFocused(Root()->shown().front());
}

// The row for all is skipped, so "Check all" can pass every node. The signal comes once after the
// loop, not once per page.
void TResultTree::mark(std::span<TNode *const> nodes, bool marked)
{
    for (const TNode *node : nodes) {
        if (const int page = rowOf(*node).page.ID; page >= 0)
            marked ? m_site.MarkForRescan(page) : m_site.UnmarkForRescan(page);
    }
    Q_EMIT MarksChanged();
}

void TResultTree::copyRows() const
{
    const std::vector<TNode *> selected = getSelected();
    if (selected.empty())
        return;
    const auto line = [this](const auto &textOf) {
        QStringList cells;
        // Walks the columns in the order the user sees, turning header places into logical columns
        // and leaving out hidden ones. Captions and rows share this walk, so their order agrees.
        for (int place = 0; place < Header().count(); ++place) {
            if (const int column = Header().logicalIndex(place); !isColumnHidden(column))
                cells += textOf(column).simplified();
        }
        return QString(cells.join(u'\t').trimmed() + u'\n');
    };
    QString text = line([this](int column) { return Items().columns()[size_t(column)].caption; });
    for (const TNode *node : selected) {
        text += line([&](int column) {
            const TCell cell = Items().cell(*node, column);
            // Sizes are copied as plain numbers, not as display text. Totals is exempt because its
            // values are the packed keys from showCount(): 50331653 would be copied where the cell
            // shows 3.
            const bool isSize = m_shape != Totals && TBaseVirtualTree::isNumber(cell.value);
            return column == 0 ? rowOf(*node).page.URL : isSize ? cell.value.toString() : cell.text;
        });
    }
    QGuiApplication::clipboard()->setText(text);
}

void TResultTree::copyAddresses() const
{
    QString text;
    for (const TNode *node : getSelected()) {
        if (const TPage &page = rowOf(*node).page; page.ID >= 0)
            text += page.URL + u'\n';
    }
    // With only the row for all selected there is no address, and the clipboard keeps its content.
    if (!text.isEmpty())
        QGuiApplication::clipboard()->setText(text);
}

void TResultTree::contextMenuEvent(QContextMenuEvent *event)
{
    const std::vector<TNode *> selected = getSelected();
    const bool hasPage = std::any_of(selected.begin(), selected.end(), [this](const TNode *node) { return rowOf(*node).page.ID >= 0; });
    const bool hasRows = !m_rows.isEmpty(), isFull = m_site.Config().Options()->ShowFullPath;
    auto *menu = new QMenu(this);
    menu->setObjectName("PopupInPlace");
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto offer = [&](const QString &text, bool enabled, const auto &action, const QKeySequence &keys = {}) {
        menu->addAction(text, keys, this, action)->setEnabled(enabled);
    };
    offer(tr("Check selected"), hasPage, [this] { mark(getSelected(), true); });
    offer(tr("Uncheck selected"), hasPage, [this] { mark(getSelected(), false); });
    offer(tr("Check all"), hasRows, [this] { mark(Root()->children(), true); });
    offer(tr("Uncheck all"), hasRows, [this] { mark(Root()->children(), false); });
    offer(tr("Scan checked only"), !m_site.NoPagesMarked(), &TResultTree::ScanMarkedWanted);
    menu->addSeparator();
    if (!isLeftList()) {
        offer(tr("Select all"), hasRows, &TResultTree::selectAll, QKeySequence::SelectAll);
        offer(m_copy->text(), hasPage, &TResultTree::copyRows, QKeySequence::Copy);
    }
    offer(tr("Copy URL only"), hasPage, &TResultTree::copyAddresses);
    menu->addSeparator();
    // isFull is captured by value, so the entry asks for the opposite of the state its text was
    // built from.
    offer(isFull ? tr("Show relative URL to files") : tr("Show full URL to files"), true, [this, isFull] { Q_EMIT FullPathsWanted(!isFull); });
    openMenu(*menu, *event);
}

// The URL column keeps a reference to site, so site has to outlive the tree.
TScanTree::TScanTree(const TSite &site)
{
    const auto with = [this](const QString &caption, int share, std::function<void(const TScanRow &, TCell &)> show) {
        return TColumn{.caption = caption, .width = share * 10, .stretch = true,
                       .fill = [this, show = std::move(show)](const TNode &node, TCell &cell) { show(m_rows.at(node.data), cell); }};
    };
    setRootIsDecorated(false);
    setColumns({
        with(tr("URL"), 50, [&site](const TScanRow &row, TCell &cell) { cell = {.text = site.URLPresentation(row.URL), .pictures = {picture(row.Image)}}; }),
        with(tr("Status"), 20, [](const TScanRow &row, TCell &cell) { cell.text = row.CondPhrase.trimmed(); }),
        with(tr("Type"), 10, [](const TScanRow &row, TCell &cell) { cell.text = row.ContentTypeS; }),
        with(tr("Title"), 20, [](const TScanRow &row, TCell &cell) { cell.text = NormalizeText(row.Title); }),
    });
    Header().setSettingsPath(WindowKey(), "SLV");
    ShowAll(false);
}

void TScanTree::ShowAll(bool all)
{
    m_showsAll = all;
    setEmptyText(all ? QString() : tr("No errors so far."));
    // The filter reads m_rows through the node's index. Calling ShowAll(false) again installs it
    // anew, which Take() uses to have the rows judged again.
    Items().setFilter(all ? nullptr : std::function([this](const TNode &node) { return m_rows.at(node.data).IsError; }));
}

void TScanTree::Take(const QList<TScanRow> &rows)
{
    // Stays true while no known row changes between error and no error. Say page 7 came without an
    // error and is hidden: when it comes again with IsError set, its row is overwritten in place,
    // the flag drops and the filter is renewed, so that the row can appear.
    bool isFiltered = true;
    for (const TScanRow &row : rows) {
        if (const auto known = m_placeOf.constFind(row.ID); known != m_placeOf.cend()) {
            isFiltered &= m_rows[*known].IsError == row.IsError;
            m_rows[*known] = row;
        } else {
            // Noted before the append, when size() is the index the new row will get. The node is
            // added last, because its cells and the filter read m_rows.
            m_placeOf[row.ID] = m_rows.size();
            m_rows += row;
            add({}, m_rows.size() - 1);
        }
    }
    if (!isFiltered && !m_showsAll)
        ShowAll(false);
    if (!rows.isEmpty())
        repaintCells();
}

void TScanTree::Forget()
{
    // m_placeOf has to be emptied along with the rows, or Take() would write to places that no
    // longer exist.
    Clear();
    m_rows.clear();
    m_placeOf.clear();
}

} // namespace radovoz

#include "moc_uTrees.cpp"
