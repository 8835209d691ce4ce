/*
 * Makes projects from a text file that lists one site per line. ImportSites explains the format,
 * adds a TframeDelimiter to the file dialog for delimiter and folder, and passes the file's text
 * to ReadSiteList. That sorts the entries into accepted sites and refused ones with a reason,
 * without creating anything. ApplySitesOffline then stores the accepted ones, the Project Manager
 * is refreshed, and showResults reports both groups.
 */
#include "zqVaxoKrnl/projects/uSiteImport.h"
#include "Coreforms/DSAMsg.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/Csv.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/projects/uProjectsMgr.h"
#include "zqVaxoKrnl/projects/uValidateURL.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QRegularExpression>
#include <QTreeWidget>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

static QString reasonFor(TUrlCheck check)
{
    switch (check) {
    case KnownProject: return tr("This website is already in your Projects");
    case WrongScheme: return tr("Use standard HTTP and HTTPS protocols in the Web address.");
    case Loopback: return tr("Do not use IP addresses in the 127.xx.xx.xx range");
    case WrongHost: return tr("Hostname contains illegal characters like: *, !, ?, comma and others.");
    case WrongPort: return tr("Port contains illegal characters: *, &, %, etc.");
    case WrongPath: return tr("Path contains illegal characters like: *, !, ?.");
    default: return tr("URL contains illegal characters like: *, !, ?, comma and others.");
    }
}

TSiteList ReadSiteList(const QString &text, QChar delimiter)
{
    TSiteList result;
    KnownSites known = ReadKnownSites();
    static const QRegularExpression caption("^(?!localhost$)[^.:/]+$", QRegularExpression::CaseInsensitiveOption);
    for (auto [url, name, line] : zqUtils::AddressList(text, delimiter)) {
        // Taken before the check, so a site without a name is described by its address as the list
        // has it.
        const QString description = name.isEmpty() ? url : name;
        ++result.found;
        // Captions are looked for only until the first site is accepted; after that, such a word
        // goes through the normal check.
        if (result.sites.isEmpty() && caption.match(url).hasMatch()) // there may be a title, too
            result.refused.append({url, tr("This looks like a caption. If it is an address, write http:// before it.")});
        else if (const TUrlCheck check = ValidateSiteURL(url, known); isValid(check))
            result.sites.append({url, description});
        else
            result.refused.append({url.isEmpty() ? line : platform::readableUrl(url), reasonFor(check)});
    }
    return result;
}

// How the file is written and where its sites go, below the list of files.
class TframeDelimiter : public QWidget
{
public:
    TframeDelimiter();
    // The added semicolon keeps at(0) valid: an empty box gives ";", while "|" becomes "|;" and
    // gives "|". Trimming would remove a typed tab, which is why that has a check box of its own.
    QChar Delimiter() const { return m_tab->isChecked() ? u'\t' : m_delimiter->currentText().trimmed().append(u';').at(0); }
    int FolderID() const { return m_folder->currentData().toInt(); }

private:
    void fillFolders(int chosen);

    QComboBox *m_delimiter, *m_folder;
    QCheckBox *m_tab;
};

TframeDelimiter::TframeDelimiter()
    : m_delimiter(named("cbDelimiter", new QComboBox)), m_folder(named("cbFolder", new QComboBox)),
      m_tab(named("cbTab", new QCheckBox(tr("Use TAB as delimiter"))))
{
    m_delimiter->setEditable(true);
    m_delimiter->setFixedWidth(64);
    m_delimiter->addItems({",", ";"});
    m_delimiter->setCurrentText(zqUtils::CsvDelimiter());
    connect(m_tab, &QCheckBox::toggled, m_delimiter, &QWidget::setDisabled);
    // Starts with the folder chosen in the Project Manager, which is known even while that is
    // closed.
    fillFolders(CurrentFolder());
    setLayout(fill(form({
        {tr("Field &delimiter:"), row({m_delimiter, m_tab, stretch})},
        {tr("&Import to folder:"), row({grow(m_folder), button(tr("Add Folder"), [this] {
            if (const int made = AddFolder(); made > 0)
                fillFolders(made), m_folder->setFocus(); // Enter leads on
        })})},
    })));
}

void TframeDelimiter::fillFolders(int chosen)
{
    m_folder->clear();
    for (const TFolder &folder : ReadFolders())
        m_folder->addItem(zqStSkins::icon("main/folders/folder-closed"), folder.name, folder.id);
    // findData returns -1 for a folder that isn't in the list, and qMax turns this into the first
    // entry.
    m_folder->setCurrentIndex(qMax(0, m_folder->findData(chosen)));
}

static void showResults(const QString &file, const TSiteList &result)
{
    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(tr("Results of the import procedure"));
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
    buttons->button(QDialogButtonBox::Ok)->setDefault(true);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    // Both values go into one arg call, so a file name that contains %2 is left as it is.
    QList<LayoutItem> lines{text(tr("Sites import from file %1 has been completed. %2 site(s) have been found.")
                                      .arg(plain(file), QString::number(result.found)))};
    if (const qsizetype imported = result.sites.size())
        lines += text(imported == 1 ? tr("1 site was imported successfully.") : tr("%1 sites were imported successfully.").arg(imported), "green_bold");
    if (!result.refused.isEmpty()) {
        auto *list = named("grRefused", new QTreeWidget);
        list->setHeaderLabels({tr("Site URL"), tr("Reason")});
        list->setRootIsDecorated(false);
        for (const auto &refusal : result.refused)
            new QTreeWidgetItem(list, {refusal.url, refusal.reason});
        list->setColumnWidth(0, 260);
        lines += {text(tr("%1 site(s) were not imported because of the reasons listed below:").arg(result.refused.size())), grow(list)};
    }
    dialog.setLayout(dialogLayout(nullptr, column(lines, 12), {stretch, buttons}));
    // Without refusals the height follows from the text wrapped at 640 pixels; the list of
    // refusals gets a fixed, larger size to scroll in.
    dialog.resize(result.refused.isEmpty() ? QSize(640, dialog.heightForWidth(640)) : QSize(840, 420));
    dialog.exec();
}

void ImportSites()
{
    Coreforms::DSAMessage("CSVInformation", QMessageBox::Information, tr("Import sites from file"),
        tr("Please note that you can import sites only from TXT and CSV files.\n\nBegin each site address on a new line. A description may "
           "follow after a delimiter:\n\nhttp://www.example.com/%1My Superstore\nhttp://shop.example.com/\n\nNote: Site description is optional. The "
           "URL can be separated from the Description by a comma, a semicolon, a tab, or another symbol. You can specify the delimiter in "
           "the file selection window. If the description contains symbols that are equal to the delimiter, it needs to be enclosed in "
           "double quotes.").arg(zqUtils::CsvDelimiter()),
        QMessageBox::Ok, QMessageBox::Ok, QApplication::activeWindow());
    QFileDialog dialog(QApplication::activeWindow(), tr("Import sites from file"), platform::dialogStart(), tr("Text files (*.txt *.csv);;All files (*)"));
    dialog.setFileMode(QFileDialog::ExistingFile);
    dialog.setOption(QFileDialog::DontUseNativeDialog); // which has no room for more fields
    auto *options = new TframeDelimiter;
    // The cast relies on Qt's own dialog, which lays out its widgets in a grid, so the native one
    // has to be switched off before this. The options take a new last row across all columns.
    auto *grid = static_cast<QGridLayout *>(dialog.layout());
    grid->addWidget(options, grid->rowCount(), 0, 1, grid->columnCount());
    if (!dialog.exec())
        return;
    const QString file = dialog.selectedFiles().value(0);
    // The options belong to the file dialog, which lives until the end of this function, so they
    // can still be read after it was closed.
    const TSiteList result = ReadSiteList(zqUTF::TextOfFile(platform::readFile(file)), options->Delimiter());
    QStringList addresses;
    for (const TNewSite &site : result.sites)
        addresses += platform::readableUrl(site.url);
    // A long list of links looks the same, and projects are deleted one at a time.
    if (addresses.size() > 10 && !zqdlgs::MayLose(QApplication::activeWindow(), tr("Import sites from file"), tr("Make a project of each of these sites?"), addresses))
        return;
    // The busy cursor lasts as long as this if statement and is gone before a message or the
    // results appear.
    if (const BusyCursor busy; !addresses.isEmpty())
        ApplySitesOffline(result.sites, options->FolderID());
    // Goes to the target folder even when nothing was imported; 0 asks for no particular project.
    RefreshProjects(options->FolderID(), 0);
    // This is about a file without entries. One whose entries were all refused goes to
    // showResults, which gives the reasons.
    if (result.found == 0)
        QMessageBox::warning(QApplication::activeWindow(), tr("Warning"),
                             tr("The file you selected was empty or doesn't contain a site list.\nNo projects have been imported"));
    else
        showResults(file, result);
}

} // namespace zqVaxoKrnl
