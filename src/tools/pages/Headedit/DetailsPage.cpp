/*
 * Shows one kind of page detail, namely headings, pictures or links, as a list with editable texts
 * above a preview and keyword counts. Each row holds only an index into the details, from which
 * its cells are filled when drawn. An edited text isn't stored here: it goes out as a signal, and
 * the owner passes a new analysis to show(). Keyword counting reads the same details, so show()
 * has to come before it. Focus, protection and new data all end in showFocused(), which decides
 * whether the row can be edited.
 */
#include "Headedit/DetailsPage.h"
#include "Headedit/PagePreview.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/ServerCode.h"
#include "zqie/PageViewer.h"
#include <QApplication>
#include <QShortcut>

namespace Headedit {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

// Used both for the bold rows and for the share in the keyword table, so that the marked texts are
// the ones counted.
constexpr int FewAlts = 3;

// The kind is used as an index into the arrays below, so their entries must keep the order of the
// enum: headings, images, links.
DetailsPage::DetailsPage(Kind kind) : m_kind(kind), m_list(new TTree)
{
    const auto detail = [this](const TNode &row) -> const PageDetail & { return m_details[size_t(row.data)]; };
    static const char *const lists[] = {"dbgrHeadings", "dbgrImages", "dbgrLinks"};
    static const char *const panels[] = {"Panel72", "Panel107", "Panel88"};
    const QString titles[] = {tr("Headings"), tr("ALTs"), tr("Links")};
    const QString texts[] = {tr("Text in headings"), tr("ALT text"), tr("Link text")};
    const QString subjects[] = {tr("Tag"), tr("Image"), tr("Link URL")};
    m_list->setObjectName(lists[kind]);
    m_list->setRootIsDecorated(false);
    m_list->setFrameShape(QFrame::NoFrame);
    m_list->setColumns({
        {.caption = "*", .width = 32, .toolTip = tr("In a read-only area of the page's template"),
            .fill = [detail](const TNode &row, TCell &cell) { showLock(cell, detail(row).locked); }},
        {.caption = "#", .width = 44, .align = Qt::AlignRight,
            .fill = [](const TNode &row, TCell &cell) { cell.value = int(row.data) + 1; }},
        {.caption = subjects[kind], .width = kind == Headings ? 60 : 260,
            .fill = [this, detail](const TNode &row, TCell &cell) {
                const PageDetail &found = detail(row);
                // Cuts the query first and then takes what follows the last slash or backslash:
                // "img/a/logo.png?v=2" gives "logo.png". Cutting the query later would go wrong
                // with a slash inside it.
                const QString file = found.address.section('?', 0, 0).section('/', -1).section('\\', -1);
                cell.text = m_kind == Headings ? found.tag.toUpper() : m_kind == Images ? file : found.address;
                if (m_kind == Links)
                    cell.pictures = {
                        zqStSkins::icon(found.kind == PageDetail::TextLink ? "main/plugins/links" : "editor/picture")};
                else if (m_kind == Images)
                    cell.toolTip = plain(found.address); // of a picture within the page it is the whole picture
            }},
        {.caption = texts[kind], .stretch = true, .editable = true,
            .fill = [this, detail](const TNode &row, TCell &cell) {
                cell.text = detail(row).text;
                // A text is bold while fewer than three filled ones precede it; empty ones don't
                // count. With the texts "A", "", "B", "C", "D", the rows A, B and C are bold, and
                // D isn't, having three before it.
                const auto hasText = [](const PageDetail &other) { return !other.text.isEmpty(); };
                if (m_kind == Images && !cell.text.isEmpty()
                    && std::count_if(m_details.begin(), m_details.begin() + row.data, hasText) < FewAlts)
                    cell.style = "bold";
            }},
    });
    connect(m_list, &TTree::OnNodeFocus, this, &DetailsPage::showFocused);
    // The list is made anew then, which has to wait until its editor has closed.
    connect(m_list, &TTree::OnNodeEdited, this, [this](const TNode *row, int, const QVariant &value) {
        // The detail is copied, not referenced, because m_details may have been replaced by the
        // time the queued call runs. A text left as it was emits nothing.
        const auto tell = [this, changed = m_details[size_t(row->data)], text = value.toString()] {
            if (text != changed.text)
                Q_EMIT edited(changed, text);
        };
        QMetaObject::invokeMethod(this, tell, Qt::QueuedConnection);
    });
    // Works only while the focus is in this widget or a child of it, so other pages can have the
    // same key for themselves.
    connect(new QShortcut(QKeySequence::Undo, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut), &QShortcut::activated, this,
        &DetailsPage::undo);

    // Just one of the two lower panes is made. The other pointer stays null, and later code tests
    // m_picture to know which it has.
    if (kind == Images) {
        m_picture = named("ImagesWB", new zqie::PageViewer);
    } else {
        m_place = makePreviewPlace();
    }
    auto line = skinned("line", new QWidget);
    line->setFixedHeight(1);
    auto views = named(panels[kind], split(Qt::Vertical, {m_list, column({line, grow(m_picture ? m_picture : m_place)}, 0)}));
    views->setSizes({1000, 1000});
    m_save = mainButton(tr("Save"), [this] { Q_EMIT save(); });
    auto sheet = group(titles[kind], {grow(views), makeCounts(), row({stretch, m_save})});
    auto all = fill(column({grow(sheet)}));
    setLayout(all);
}

// Builds the tables that countKeywords() fills. Only headings get a second table for the first
// heading; for the other kinds m_first stays null and is skipped there.
QWidget *DetailsPage::makeCounts()
{
    const auto counted = [](const QString &title, KeywordTable *table, QWidget *repeats) {
        return column({row({styled("bold", new QLabel(title)), stretch, repeats}), table}, 4);
    };
    QHBoxLayout *counts;
    if (m_kind == Headings) {
        m_first = named("dbgrOptimizationHeadings1", new KeywordTable);
        m_all = named("dbgrOptimizationHeadings2", new KeywordTable(tr("Headings with keyword")));
        m_firstRepeats = repeatsWarning("lbh1Warnings");
        m_repeats = repeatsWarning("lbh2Warnings");
        counts = row({grow(counted(tr("First heading on the page"), m_first, m_firstRepeats)), space(8),
            grow(counted(tr("All headings on the page"), m_all, m_repeats))});
    } else if (m_kind == Images) {
        m_all = named("dbgrOptimizationImages", new KeywordTable(tr("Frequency in first 3 ALTs"), KeywordTable::Counts));
        m_repeats = repeatsWarning("lbiWarnings");
        counts = row({grow(counted(tr("ALT attributes optimization"), m_all, m_repeats))});
    } else {
        m_all = named("dbgrOptimizationLinks", new KeywordTable(tr("Links with keyword")));
        m_repeats = repeatsWarning("lblWarnings");
        counts = row({grow(counted(tr("Links optimization"), m_all, m_repeats))});
    }
    counts->setContentsMargins(12, 8, 12, 12);
    return panel(counts);
}

void DetailsPage::show(const PageAnalysis &page)
{
    m_details = m_kind == Headings ? page.headings : m_kind == Images ? page.images : page.links;
    // With an equal number of rows the indexes in them still fit, so a repaint shows the new
    // details and keeps the focused row. Otherwise the rows are made anew and the first one is
    // focused.
    if (m_list->Root()->children().size() == m_details.size()) {
        m_list->viewport()->update(); // the next text may be being edited already
    } else {
        m_list->Clear();
        m_list->addRows(int(m_details.size()));
        if (!m_details.empty())
            m_list->SetNodeFocused(m_list->Root()->children().front());
    }
    showFocused();
}

// Run again whenever the focus, the details or the protection change, as the edit triggers, the
// picture and the signal all depend on them.
void DetailsPage::showFocused()
{
    const TNode *row = m_list->GetNodeFocused();
    const PageDetail *detail = row ? &m_details[size_t(row->data)] : nullptr;
    // Read-only bars every row, whereas a locked detail is barred only while m_keepLocked is set.
    // With no row focused, nothing can be edited.
    const bool editable = detail && !m_readOnly && !(m_keepLocked && detail->locked);
    using View = QAbstractItemView;
    m_list->setEditTriggers(editable ? View::DoubleClicked | View::EditKeyPressed | View::SelectedClicked : View::NoEditTriggers);
    if (m_picture && detail && !detail->address.isEmpty())
        m_picture->load(m_pageUrl.resolved(QUrl(detail->address)).toString(QUrl::FullyEncoded), m_siteFolder);
    else if (m_picture)
        m_picture->tell({});
    // A hidden page stays silent, so details arriving in the background don't report a focused
    // row.
    if (detail && isVisible())
        Q_EMIT this->focused(*detail);
}

void DetailsPage::setPlace(const QUrl &page, const QString &siteFolder)
{
    m_pageUrl = page;
    m_siteFolder = siteFolder;
}

void DetailsPage::setProtected(bool readOnly, bool keepLocked)
{
    m_readOnly = readOnly;
    m_keepLocked = keepLocked;
    showFocused();
}

// Moving the focus to the list takes it from the cell's editor, which ends the edit and queues the
// call that emits edited(). Delivering the posted calls right after makes that signal arrive
// before this method returns, so the two steps can't be swapped.
void DetailsPage::takeTyped()
{
    if (m_list->isAncestorOf(QApplication::focusWidget()))
        m_list->setFocus();
    QCoreApplication::sendPostedEvents(this, QEvent::MetaCall);
}

void DetailsPage::setChanged(bool changed)
{
    m_save->setEnabled(changed);
}

void DetailsPage::countKeywords(const QStringList &keywords, const JXHtmlLib::TjxWideHTMLParser &page)
{
    // Collects the first three filled ALT texts, prepared like the keywords so that both can be
    // compared. For headings and links the list stays empty.
    QStringList firstAlts;
    for (const PageDetail &detail : m_details) {
        if (m_kind == Images && !detail.text.isEmpty() && firstAlts.size() < FewAlts)
            firstAlts += zqwtool::PrepareText(detail.text);
    }
    std::vector<KeywordTable::Row> rows;
    for (const QString &keyword : keywords) {
        const QString phrase = zqwtool::PrepareText(keyword);
        const auto count = m_kind == Headings ? zqwtool::GetAllHeadingParametersCore
                           : m_kind == Images ? zqwtool::GetALTParametersCore : zqwtool::GetLinksParametersCore;
        const zqwtool::AreaParameters found = count(page, phrase);
        // For images the parser's share is dropped and rebuilt from the first ALTs: counts of 1, 0
        // and 2 give 3. For the other kinds the loop below has nothing to add, and the share found
        // stays.
        double share = m_kind == Images ? 0 : found.share;
        for (const QString &alt : std::as_const(firstAlts))
            share += zqwtool::WordCount(phrase, alt);
        rows.push_back({keyword, double(found.occurrences), share, found.density, false, false, found.repeated});
    }
    // The result of setRows() decides whether the warning about repeats is shown.
    m_repeats->setVisible(m_all->setRows(rows));
    if (m_first) {
        JXHtmlLib::TjxWideHTMLParser first;
        // The heading's text is turned into markup and parsed again so that count() gets character
        // data like that of a page. Without headings an empty text is counted, which clears the
        // figures of the previous page.
        first.Parse(m_details.empty() ? QString() : zqUTF::MarkupOf(m_details.front().text, u' '));
        m_firstRepeats->setVisible(m_first->count(keywords, first.Root.GetPCData()));
    }
}

} // namespace Headedit

#include "moc_DetailsPage.cpp"
