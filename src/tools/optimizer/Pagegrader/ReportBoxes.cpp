/*
 * Shows archived reports in two ways: those of one page and kind in a drop-down list, and those of
 * the whole project in a tree grouped by page. Both refill themselves in ShowNewest() and hand a
 * report to their ReportPane. When the pane reports completion, markShown() moves the list's
 * position to what is now displayed, which also covers steps through the pane's history. Deletion
 * in both goes through remove(), and a report is known throughout by its File.
 */
#include "Pagegrader/ReportBoxes.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/EncodingUtils.h"
#include "zqctrls/uSTComboEdits.h"
#include "zqdlgs/TypedText.h"
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>
#include <QShortcut>
#include <algorithm>

namespace Pagegrader {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

void TReportsView::remove(const QStringList &files, const QString &next)
{
    QStringList texts; // a page's row stands for all of its reports
    for (const TReport &report : m_archives.reports()) {
        if (files.contains(report.File))
            texts += report.Text;
    }
    if (files.isEmpty() || !zqdlgs::MayLose(this, tr("Confirmation"), tr("Do you really want to delete the selected report(s)?"), texts))
        return;
    m_archives.remove(files);
    // Must follow the removal, since it reads the archives anew. It also empties the pane's
    // history, so no step back can lead to a deleted report. If next is found, it then takes the
    // place of the newest one.
    ShowNewest();
    if (const TReport *report = m_archives.find(next))
        m_pane->startWith(report);
    Q_EMIT OnAfterDelete();
}

namespace {

// A click on a check box only changes that; anywhere else it chooses the entry, as Enter does.
class ReportList : public QListWidget
{
public:
    std::function<void()> accept;

private:
    void mouseReleaseEvent(QMouseEvent *event) override
    {
        const QListWidgetItem *item = itemAt(event->pos());
        // The base class toggles the box while it handles the release, so comparing the state
        // before and after tells whether the click hit the box.
        const Qt::CheckState before = item ? item->checkState() : Qt::Unchecked;
        QListWidget::mouseReleaseEvent(event);
        if (item && event->button() == Qt::LeftButton && item->checkState() == before)
            accept();
    }
    void keyPressEvent(QKeyEvent *event) override
    {
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
            accept();
        else
            QListWidget::keyPressEvent(event);
    }
};

} // namespace

TReportBox::TReportBox(TArchives &archives, TReportType type) : TReportsView(archives), m_type(type)
{
    auto list = named("List", new ReportList);
    m_list = list;
    m_list->setFrameShape(QFrame::NoFrame);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_delete = named("btDeleteSelected", button(tr("Delete selected"), [this] {
        m_combo->ClosePopup(false);
        remove(checkedFiles());
    }));
    QHBoxLayout *buttons = row({m_delete, stretch});
    buttons->setContentsMargins(8, 8, 8, 8);
    QWidget *popup = panel(fill(column({grow(m_list), buttons}, 0)));
    popup->setFocusProxy(m_list);
    m_combo = named("RepCombo", new zqctrls::TSTDropDownEdit(popup));
    m_combo->SetPopupSize({0, 230});
    // Ignored, so that a long report text does not force the pane to be wider.
    m_combo->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    auto label = new QLabel(tr("Reports:"));
    label->setBuddy(m_combo);
    QWidget *caption = panel(fill(row({label, grow(m_combo)})));
    m_pane = new ReportPane(caption);
    setLayout(fill(column({grow(m_pane)})));

    list->accept = [this] {
        m_combo->ClosePopup(true);
        if (const QListWidgetItem *item = m_list->currentItem()) {
            m_combo->SetText(item->text());
            m_pane->showReport(m_archives.find(item->data(Qt::UserRole).toString()));
        }
    };
    // Clearing the list sends no itemChanged, so ShowNewest() disables the button itself.
    connect(m_list, &QListWidget::itemChanged, this, [this] { m_delete->setEnabled(!checkedFiles().isEmpty()); });
    connect(m_pane, &ReportPane::OnDocComplete, this, &TReportBox::markShown);
}

QStringList TReportBox::checkedFiles() const
{
    QStringList files;
    for (int i = 0; i < m_list->count(); ++i) {
        if (m_list->item(i)->checkState() == Qt::Checked)
            files += m_list->item(i)->data(Qt::UserRole).toString();
    }
    return files;
}

void TReportBox::markShown()
{
    for (int i = 0; i < m_list->count(); ++i) {
        // After a step back in the pane, the combo would otherwise still name the report that was
        // left.
        if (m_list->item(i)->data(Qt::UserRole) == m_pane->report()) {
            m_list->setCurrentRow(i);
            m_combo->SetText(m_list->item(i)->text());
        }
    }
}

void TReportBox::SetPageFilter(const QString &page)
{
    m_page = page;
    ShowNewest();
}

void TReportBox::ShowSplash(const QString &page)
{
    // The list still holds the rows of the last filter; they stay out of reach until ShowNewest()
    // has refilled it and enables the combo again.
    m_combo->setEnabled(false);
    m_pane->showHint(page);
}

void TReportBox::ShowNewest()
{
    m_list->clear();
    const TReport *newest = nullptr;
    for (const TReport &report : m_archives.reports()) {
        if (report.Type != m_type || m_page.isEmpty() || !SameAddress(report.Page, m_page))
            continue;
        auto item = new QListWidgetItem(report.Text);
        item->setData(Qt::UserRole, report.File);
        // Gives the item its check box. Done before addItem(), so it does not set off itemChanged.
        item->setCheckState(Qt::Unchecked);
        m_list->addItem(item);
        // The last match wins, which makes it the newest as long as reports() lists the oldest
        // first.
        newest = &report;
    }
    m_delete->setEnabled(false);
    m_combo->setEnabled(newest);
    m_combo->SetText(newest ? newest->Text : tr("No reports found"));
    // Indexed by m_type, so the order must follow the values of TReportType, and a new kind needs
    // an entry here.
    static const char *const addPages[] = {"AddPage.html", "AddPageD.html", "AddPageS.html"};
    if (newest)
        m_pane->startWith(newest);
    else
        m_pane->showHint(m_page.isEmpty() ? addPages[m_type] : "default.html");
}

static QIcon hourImage(const QDateTime &date)
{
    // An invalid time has hour -1, which is raised to 0. For 15:40 the hour is 15 % 12 = 3 and the
    // short hand turns by 90 degrees; the long hand is fixed, as minutes are not shown.
    const int hour = std::max(date.time().hour(), 0) % 12;
    return zqStSkins::PictureFromSvg(QString(R"svg(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">
        <g fill="none" stroke="#000" stroke-linecap="round"><circle cx="8" cy="8" r="6.5"/><path d="M8 8V3.5"/>
        <path d="M8 8V5" transform="rotate(%1 8 8)"/></g></svg>)svg").arg(hour * 30).toUtf8());
}

TArchiveBox::TArchiveBox(TArchives &archives) : TReportsView(archives), m_tree(named("htvArc", new TTree))
{
    m_tree->setColumns({{.caption = tr("Page"), .stretch = true}});
    m_tree->setHeaderHidden(true);
    m_tree->setAccessibleName(tr("Reports History"));
    m_tree->setFrameShape(QFrame::NoFrame);
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    // Both file lists are worked out before remove() runs, since that clears the tree they are
    // read from. The lambda has to stand before the button, whose name hides the method.
    const auto removeSelected = [this] { remove(selectedFiles(), nextFile()); };
    QPushButton *remove = named("tbbDelete", button(tr("&Delete"), removeSelected, "main/delete2"));
    auto menu = new QMenu(this);
    menu->addAction(tr("&Delete"), this, removeSelected);
    m_tree->setNodePopupMenu(menu);
    new QShortcut(QKeySequence::Delete, m_tree, removeSelected, Qt::WidgetShortcut);
    m_pane = new ReportPane(styled("bold", new QLabel(tr("View Report"))));

    QSplitter *both = named("BoxSplitter", split(Qt::Horizontal, {group(tr("Page"), {grow(m_tree), row({remove, stretch})}), m_pane}));
    both->setStretchFactor(1, 1);
    both->setSizes({420, 1000});
    setLayout(fill(column({grow(both)})));

    connect(m_tree, &TTree::OnNodeSelected, this, [this, remove] { remove->setEnabled(!m_tree->getSelected().empty()); });
    // Page rows have no report of their own; just the rows below them carry an index into
    // m_reports.
    connect(m_tree, &TTree::OnNodeTimedFocus, this, [this](const TNode *row) {
        if (row && row->parent())
            m_pane->showReport(&m_reports[size_t(row->data)]);
    });
    connect(m_pane, &ReportPane::OnDocComplete, this, &TArchiveBox::markShown);
}

QStringList TArchiveBox::selectedFiles() const
{
    QStringList files;
    for (TNode *row : m_tree->getSelected()) {
        // A selected page stands for its reports; a selected report becomes a span of one, so one
        // loop serves both. If a page and its report are both selected, the file comes twice.
        for (const TNode *report : row->parent() ? std::span<TNode *const>(&row, 1) : row->children())
            files += m_reports[size_t(report->data)].File;
    }
    return files;
}

// What takes the place of the selected ones on their page: a further Delete must not meet the newest report of all.
QString TArchiveBox::nextFile() const
{
    // With rows A, B, C, D and B and C selected, A is noted first, then D replaces it and ends the
    // loop. With C and D selected, B remains. If the whole page is selected or a page row has the
    // focus, the result is empty and the newest report stays.
    const QStringList selected = selectedFiles();
    const TNode *row = m_tree->GetNodeFocused(), *page = row ? row->parent() : nullptr;
    QString next;
    bool isBehind = false;
    for (const TNode *report : page ? page->children() : std::span<TNode *const>()) {
        const QString &file = m_reports[size_t(report->data)].File;
        if (selected.contains(file)) {
            isBehind = true;
            continue;
        }
        next = file;
        if (isBehind)
            break;
    }
    return next;
}

void TArchiveBox::markShown()
{
    for (const TNode *page : m_tree->Root()->children()) {
        for (TNode *row : page->children()) {
            // Focusing the row may lead back to showReport(), which returns at once for the report
            // that is already current.
            if (m_reports[size_t(row->data)].File == m_pane->report() && row != m_tree->GetNodeFocused())
                m_tree->SetNodeFocused(row);
        }
    }
}

void TArchiveBox::ShowNewest()
{
    m_tree->Clear();
    // Own copy, renewed together with the tree, because the rows refer to it by index.
    m_reports = m_archives.reports();
    QStringList pages;
    for (const TReport &report : m_reports)
        pages += report.Page;
    // Keeps the first occurrence, so pages are ordered by their earliest report: A, B, A becomes
    // A, B and, reversed, B, A.
    pages.removeDuplicates();
    std::ranges::reverse(pages);
    QHash<QString, TNode *> groups;
    for (const QString &page : pages) {
        // Just the shown text is made readable; the key stays as stored, since reports look up
        // their group by it.
        groups[page] = m_tree->add({TCell{.text = page.contains("://") ? zqUTF::ReadableUrl(page) : page,
                                          .pictures = {zqStSkins::icon("main/mimetypes/file2")}}});
    }
    const TReport *newest = nullptr; // of the first kind that there is
    // Runs backwards, so later reports come first under their page.
    for (int i = int(m_reports.size()); i-- > 0;) {
        const TReport &report = m_reports[i];
        groups[report.Page]->add({TCell{.text = report.Text, .pictures = {hourImage(report.Date)}}}, i);
        // The lowest type wins, and among equals the one met first, which is the latest. Types 0,
        // 1, 0, 1 give index 2. Without reports it stays null and the pane shows its default page.
        if (!newest || report.Type < newest->Type)
            newest = &report;
    }
    m_tree->expandAll();
    m_pane->startWith(newest);
}

} // namespace Pagegrader

#include "moc_ReportBoxes.cpp"
