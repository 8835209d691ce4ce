// The pages of the local copy, and the tracking code in them.
#include "Trackwizard/Dialogs.h"
#include "Trackwizard/Grid.h"
#include "Trackwizard/WizardPages.h"
#include "core/Coreinst.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "platform/threads/ServeWindows.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqSelector/ShellSelect.h"
#include "zqSourceEdit/PageCharset.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QDeadlineTimer>
#include <QFileDialog>
#include <QMenu>
#include <QMessageBox>

namespace Trackwizard {

using namespace zqStSkinCtrls;
using platform::Registry;

namespace {

// Choosing a home page stores it and starts a rescan, which lets the user pick folders, analyses
// their files, merges the result into the site's page list and fetches missing page IDs. The
// commands then run one TPageWork step over the selected rows and save the list. Both paths work
// inside m_wizard.Run(), and the grid shows the outcome through Reload().
class TLocalCopyPage : public TWizardPage
{
public:
    explicit TLocalCopyPage(IWizard &wizard) : TWizardPage(wizard)
    {
        // The ID is shown only for pages whose script is Inserted; in other states the cell stays
        // empty.
        m_grid->setColumns({
            m_grid->Column({.caption = tr("Page ID"), .width = 80, .align = Qt::AlignRight},
                           [](const TPage &page, TCell &cell) { cell.value = page.script == Inserted ? page.id : QVariant(); }),
            m_grid->Column({.caption = tr("Page"), .stretch = true}, [](const TPage &page, TCell &cell) {
                cell.text = page.file;
                cell.style = page.script == FramesetInserted || page.script == FramesetNoCode ? "warning_text" : "";
            }),
            m_grid->Column({.caption = tr("Status"), .width = 260}, [this](const TPage &page, TCell &cell) { std::tie(cell.text, cell.style) = status(page); }),
        });
        m_grid->setEmptyText(tr("Choose the home page of your website's local copy."));

        // A single page is asked whether the step fits it. With two or more the command is offered
        // unasked, so a step may meet pages it does not suit.
        const auto forSelected = [this](bool (*fits)(const TPage &)) {
            return [this, fits] {
                const auto pages = m_grid->SelectedPages();
                return pages.size() > 1 || (pages.size() == 1 && fits(*pages[0]));
            };
        };
        const auto any = [this] { return !m_grid->getSelected().empty(); };
        const auto one = [this] { return m_grid->getSelected().size() == 1; };
        QAction *insert = m_grid->AddCommand("acInsert", tr("Insert Tracking Code"), [this] { forEachSelectedRow(&TPageWork::InsertPageCode); },
                                             forSelected(TPageWork::CanInsert));
        QAction *remove = m_grid->AddCommand("acRemove", tr("Remove Tracking Code"), [this] { forEachSelectedRow(&TPageWork::RemovePageCode); },
                                             forSelected(TPageWork::CanRemove));
        m_grid->Menu().addSeparator();
        QAction *repair = m_grid->AddCommand("acRepair", tr("Repair/Update Tracking Code"), [this] { forEachSelectedRow(&TPageWork::RepairPageCode); }, any);
        m_grid->Menu().addSeparator();
        // Has no condition: with no page selected it shows the bare pattern.
        QAction *view = m_grid->AddCommand("acViewCode", tr("View Tracking Code"), [this] { viewCode(); });
        m_grid->AddCommand("acViewSource", tr("View HTML source"), [this] { viewSource(); }, one);
        m_grid->Menu().addSeparator();
        m_grid->AddCommand("acPreview", tr("Preview in browser"), [this] { PreviewPage(selectedFile()); }, one);
        QAction *all = m_grid->AddCommand("acSelectAll", tr("Select All"), [this] { m_grid->selectAll(), m_grid->setFocus(); },
                                          [this] { return !m_grid->Root()->children().empty(); });

        QLineEdit *home = named("edHomePage", zqDialogUtils::dialogEdit(m_homePage, tr("Choose a file"), [this](const QString &now) { return askHomePage(now); }));
        home->setReadOnly(true);
        // Queued, so that the scan with its dialogs starts from the event loop and not inside the
        // edit's own change. If storing the home page fails, there is no rescan.
        connect(home, &QLineEdit::textChanged, this, [this] {
            if (m_wizard.Run([this] { m_site.SetHomePage(m_homePage); }))
                rescan();
        }, Qt::QueuedConnection);
        QCheckBox *backups = named("cbBackup", editor(m_backups, tr("Save &backup copies of modified pages")));
        // Remembered per site as soon as it is toggled; the m_backups field reads it back when the
        // page is next created.
        connect(backups, &QCheckBox::toggled, this, [this](bool on) { platform::remember(m_site.UiKey(), "Backups", on); });
        setLayout(column({
            form({{tr("&Local home page:"), row({grow(home), m_rescan})}}),
            m_dirty,
            m_lost,
            grow(m_grid),
            row({backups, stretch, m_counts}),
            row({commandButton(all), skinned("button green", commandButton(insert)), commandButton(remove), commandButton(repair), stretch, commandButton(view)}),
        }));
        setFocusProxy(home);
    }

    void Reload() override
    {
        // The grid goes first, because the total below counts its rows.
        m_grid->Reload();
        m_dirty->setVisible(m_site.Stored("DirtyScan").toBool());
        // Without a home page there is no folder to compare with, so the check is skipped.
        m_lost->setVisible(!m_site.HomePage().isEmpty() && HasLostCode(m_site.Pages(), m_site.HomeFolder(), m_site.scripts));
        m_rescan->setEnabled(!m_site.HomePage().isEmpty());
        // Goes by the script state alone, so pages whose code is outdated count as having the
        // code, although status() shows them as outdated.
        const auto tracked = std::ranges::count_if(m_site.Pages().rows, [](const TPage &page) { return page.script == Inserted || page.script == FramesetInserted; });
        m_counts->setText(tr("Pages: %L1, with the tracking code: %L2").arg(m_grid->Root()->children().size()).arg(tracked));
    }

private:
    std::pair<QString, QString> status(const TPage &page) const
    {
        const bool hasCode = page.script == Inserted || page.script == FramesetInserted;
        // A message stored with the page takes precedence over its script state.
        if (!page.status.isEmpty())
            return {page.status.trimmed(), "red"};
        // Code older than the site's minimum is shown as outdated, while page.script itself stays
        // unchanged. With minVersion 5, an Inserted page of version 4 becomes OldFormat here; a
        // page without code keeps its own state whatever its version.
        switch (hasCode && page.codeVersion < m_site.scripts.minVersion ? OldFormat : page.script) {
        case NotApplicable:
            return {tr("N/A"), "gray_text"};
        case Inserted:
            return {tr("tracking code inserted"), "sorvane_blue"};
        case OtherSite:
        case FramesetOtherSite:
            return {tr("Tracking code for the other website"), "warning_text"};
        case OldFormat:
            return {tr("Outdated version of tracking code"), "warning_text"};
        case NoBody:
            return {tr("Body tag missing"), "red"};
        case FramesetInserted:
            return {tr("enabled (frameset)"), "green_bold"};
        case FramesetNoCode:
            return {tr("Recommended to enable!"), "warning_text"};
        case Replica:
            return {tr("replica"), "red"};
        // An ordinary page without code gets an empty status, as nothing is wrong with it.
        case NoCode:
            break;
        }
        return {};
    }

    QString askHomePage(const QString &now)
    {
        // Starts at the present home page if there is one. Cancelling gives an empty string.
        return QFileDialog::getOpenFileName(window(), tr("Home page"), now.isEmpty() ? platform::documentsStart() : now,
                                            tr("HTML pages (*.html *.htm *.?html *.?htm);;All files (*)"));
    }

    // Needs a selected page, as front() of an empty list is undefined. Both commands that use it
    // are enabled for exactly one row. No separator is added between folder and file.
    QString selectedFile() const { return m_site.HomeFolder() + m_grid->SelectedPages().front()->file; }

    void viewCode()
    {
        m_wizard.Run([this] {
            if (!hasTemplates())
                return;
            const auto pages = m_grid->SelectedPages();
            // Real code can be built only for one page that has an ID or the frameset code. Any
            // other selection, including several tracked pages, gets the body pattern and the note
            // below.
            const bool isTracked = pages.size() == 1 && (pages[0]->CarriesId() || pages[0]->script == FramesetInserted);
            const TTemplate &code = isTracked && pages[0]->script == FramesetInserted ? m_site.scripts.frameset : m_site.scripts.body;
            const QString text = isTracked ? BuildTrackingCode(code, m_site.Id(), pages[0]->id, pages[0]->file, m_site.ScriptLocation().url) : code.text;
            // The text holds one UTF-8 byte per character. toLatin1() turns these back into bytes
            // and fromUtf8() reads them: the two characters U+00C3 U+00A9 become a single é.
            ShowScript(tr("Tracking JavaScript"), QString::fromUtf8(text.toLatin1()),
                       isTracked ? QString() : tr("This is only the pattern. For code that counts, select one page into which it has been inserted."));
        });
    }

    void viewSource()
    {
        m_wizard.Run([this] {
            platform::requireAnswer(m_site.HomeFolder());
            const QByteArray page = platform::readFile(selectedFile());
            // The page is decoded by the charset found for its own bytes, so that its text is
            // shown as its author wrote it.
            ShowScript(selectedFile(), zqSourceEdit::PageCharset(page).decode(page));
        });
    }

    // None: the user has cancelled.
    Ref<zqSelector::IShellScanner> selectFolders()
    {
        const auto factory = core::manager<zqSelector::IShellFactory>("zqSelector");
        const auto selector = factory->CreateSelector();
        const auto stored = m_site.LoadSelection();
        // Hands the folders of the last scan to the dialog, ticked or not as they were.
        for (const auto &[path, checked] : stored.asKeyValueRange()) {
            const auto row = selector->GetSelections()->AddRow();
            row->SetValue("value", path);
            row->SetValue("checked", checked);
        }
        // Without a remembered mask the attribute is left alone, so that the dialog's own default
        // is not overwritten by an empty one.
        if (const QString mask = Registry::value(m_site.UiKey(), "FileMask").toString(); !mask.isEmpty())
            selector->GetAttrs()->SetValue("filemask", mask);
        selector->GetAttrs()->SetValue("c_attr_startdir", m_site.HomeFolder());
        const auto chosen = selector->Execute();
        // Cancelling leaves the stored folders and mask as they were.
        if (!chosen)
            return {};

        // Saved before the scan begins, so the choice is offered again even if the scan is aborted
        // or fails. A path that occurs twice is kept once, with its last tick.
        QMap<QString, bool> selection;
        for (auto row = chosen->Table("selections")->FirstRow(); row; row = row->NextRow())
            selection.insert(row->GetValue("value").toString(), row->GetValue("checked").toBool());
        m_site.SaveSelection(selection);
        const QVariant mask = chosen->Params()->GetValue("filemask");
        platform::remember(m_site.UiKey(), "FileMask", mask);
        const auto scanner = factory->CreateScanner();
        scanner->SetSelections(chosen->Table("selections"));
        scanner->GetAttrs()->SetValue("filemask", mask);
        return scanner;
    }

    TScan scanFolders(zqSelector::IShellScanner &scanner)
    {
        // Set by the splash's button and polled by both the search and the analysis; atomic, so
        // that these may run on another thread.
        std::atomic<bool> aborted = false;
        zqDialogUtils::Splash splash(tr("Please wait..."), tr("Abort"), [&] { aborted = true; }, window());
        // The home page is put in by hand, so it is analysed even if it lies outside the chosen
        // folders or doesn't match the mask.
        QStringList paths{m_site.HomePage()};
        TScan scan;
        const auto analyse = [&, site = m_site.Id()] {
            // A timer made without a time has already expired, so the first percentage appears at
            // once and further ones at least 200 ms apart.
            QDeadlineTimer due; // each text waits for the screen
            scan = AnalyseFiles(m_site.HomeFolder(), paths, site, m_site.scripts, [&](int percent) {
                if (due.hasExpired())
                    splash.setText(tr("Analysing %1%").arg(percent)), due.setRemainingTime(200);
                // False tells the analysis to stop.
                return !aborted;
            });
        };
        // Found files only add to paths; the analysis is handed over as the step after the search,
        // when the list is complete.
        scanner.Scan({.found = [&](const zqSelector::ShellItem &file) { paths += file.path; }, .stop = [&] { return bool(aborted); }, .after = analyse});
        return scan;
    }

    // The order matters: the checks and the folder dialog come before the page list is touched, so
    // a missing disk or a cancelled dialog changes no page.
    void rescan()
    {
        m_wizard.Run([this] {
            platform::requireAnswer(m_site.HomeFolder());
            if (!QFileInfo(m_site.HomePage()).isFile()) // on a disk that isn't there, all pages would count as deleted
                throw Exception(tr("The home page %1 is not there. Please choose it again.").arg(m_site.HomePage()));
            // Null stands both for missing templates and for a cancelled dialog. The dialog isn't
            // opened at all when there are no templates.
            const auto scanner = hasTemplates() ? selectFolders() : nullptr;
            if (!scanner)
                return;
            TPageList &pages = m_site.Pages();
            pages.MergeScan(scanFolders(*scanner), m_site.HomeFolder());
            pages.SavePages();
            // Cleared only after the merged list has been saved, so a scan that fails with an
            // exception leaves the warning in place.
            m_site.Store("DirtyScan", false);
            m_site.PrepareExternalScript();
            TPageIDStorage pool = m_site.PageIDs();
            // Only the shortfall is requested: 12 pages without an ID and 5 IDs in the pool ask
            // for 7, while 5 pages and 9 IDs give -4 and ask for nothing.
            if (const qint64 lacking = pages.CountWithoutId() - pool.Count(); lacking > 0)
                m_site.RequestPageIDs(pool, int(lacking));
        });
    }

    // Asks whether a page should take over the ID of one that has vanished. forAll stays empty
    // until the user ticks the box; from then on its answer is returned without asking.
    bool mayReuse(const TPage &page, int id, std::optional<bool> &forAll)
    {
        if (forAll)
            return *forAll;
        QMessageBox box(QMessageBox::Question, tr("Confirmation"),
            tr("Obviously this page was previously tracked using Pomvia:\r\n\r\n\tPage: %1\r\n\tPage ID: %2\r\n\r\nNow it is missing from the local copy, "
               "but it could be the same page.\r\nDo you want to re-use the existing tracking code for this page (stats for this page will be saved)?")
                .arg(page.file, QString::number(id)), QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, window());
        box.setCheckBox(new QCheckBox(tr("Apply to all")));
        const int pressed = box.exec();
        // Cancel, or closing the box, ends the whole batch by an exception and doesn't count as a
        // No. It is checked before the tick box, so a cancelled answer is not remembered for the
        // rest.
        if (pressed != QMessageBox::Yes && pressed != QMessageBox::No)
            throw Abort();
        if (box.checkBox()->isChecked())
            forAll = pressed == QMessageBox::Yes;
        return pressed == QMessageBox::Yes;
    }

    // The step is one of the TPageWork methods for inserting, removing or repairing code. The ID
    // pool and the remembered answer are made anew here, so "Apply to all" holds for this batch
    // only.
    void forEachSelectedRow(void (TPageWork::*step)(TPage &))
    {
        TPageIDStorage pool = m_site.PageIDs();
        std::optional<bool> reuseAll;
        // IDs requested on the way go through the same pool that was given to the work, so the two
        // must not be separate copies.
        TPageWork work(m_site.Pages(), pool, m_site.scripts,
                       {.homeFolder = m_site.HomeFolder(), .scriptUrl = m_site.ScriptLocation().url, .backups = m_backups,
                        .requestIds = [&](int count) { m_site.RequestPageIDs(pool, count); },
                        .mayReuse = [&](const TPage &page, int id) { return mayReuse(page, id, reuseAll); }});
        // Brings the site's records in line with the files already written. codeChanged is only
        // ever raised here, so a batch that writes nothing doesn't reset it. Tidy() has to wait
        // until runBatch() is through, as that works on pointers into the page list.
        const auto keep = [&] {
            m_site.changedPages += work.written;
            m_site.codeChanged |= !work.written.isEmpty();
            m_site.Pages().Tidy();
            m_site.Pages().SavePages();
        };
        m_wizard.Run([&] {
            if (!hasTemplates())
                return;
            try {
                runBatch([&](TPage &page) { (work.*step)(page); });
            } catch (const Exception &) {
                // Pages handled before the failure have already been changed on disk, so they are
                // recorded before the exception goes on. Otherwise the saved list would contradict
                // the files.
                keep();
                throw;
            }
            keep();
            // Removing code creates no new need for the external script, and neither does a batch
            // that has written nothing.
            if (step != &TPageWork::RemovePageCode && !work.written.isEmpty())
                m_site.PrepareExternalScript();
        });
    }

    // Aborting ends the loop without an exception, so the caller goes on to save the pages done so
    // far.
    void runBatch(const std::function<void(TPage &)> &step)
    {
        bool aborted = false;
        zqDialogUtils::Splash splash(tr("Please wait..."), tr("Abort"), [&] { aborted = true; }, window());
        // Taken once before the loop, so a selection changed while windows are served doesn't
        // alter the batch.
        const auto pages = m_grid->SelectedPages();
        QDeadlineTimer due(100);
        for (size_t done = 0; done < pages.size() && !aborted;) {
            // The abort flag is looked at between pages, so a page that has been started is
            // finished.
            step(*pages[done++]);
            if (!due.hasExpired())
                continue;
            splash.setText(tr("Processed %1 of %2 pages. %3").arg(done).arg(pages.size()).arg(tr("Please wait...")));
            // Integer percent of the pages done: 25 of 80 gives 31.
            splash.setProgress(int(done * 100 / pages.size()));
            m_grid->repaintCells();
            // Lets the click on Abort arrive, as the loop otherwise keeps the window thread busy.
            // Doing this at most every 100 ms keeps quick pages from being slowed by repainting.
            platform::serveWindows();
            due.setRemainingTime(100);
        }
    }

    QString m_homePage = m_site.HomePage();
    bool m_backups = Registry::value(m_site.UiKey(), "Backups", false).toBool();
    QPushButton *m_rescan = named("acRescan", button(tr("Rescan"), [this] { rescan(); }, "main/reload"));
    QWidget *m_dirty = named("lbDirtyScan", notice(Notice::Warning, tr("Home page changed - please rescan the local copy!")));
    QWidget *m_lost = named("lbLostCode", notice(Notice::Warning, tr("Some pages have come anew without their tracking code, as in a new design. "
                                                                     "Please rescan the local copy, and insert the code again.")));
    // Pages without a file in the local copy are left out of the grid but remain in the site's
    // list, with their IDs.
    TPageGrid *m_grid = new TPageGrid(m_site, "GridPages", [](const TPage &page) { return !page.file.isEmpty(); });
    QLabel *m_counts = named("lbCounts", styled("gray_text", new QLabel));
};

} // namespace

TWizardPage *LocalCopyPage(IWizard &wizard)
{
    return new TLocalCopyPage(wizard);
}

} // namespace Trackwizard
