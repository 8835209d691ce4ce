/*
 * Runs a save dialog built from Qt's own widgets and remembers what was chosen in it. The
 * constructor takes the start folder from storage and the state of the check box from the
 * registry. While the user types, and again in accept(), the name gets an extension that one of
 * the filters knows. accept() then sets the type by that name, refuses a locked file and leaves
 * the rest to QFileDialog; folder and check box are stored only after that has accepted.
 */
#include "zqExport/SaveDlgEx.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/gvMisc.h"
#include "zqVaxoUtils/uStorage.h"
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QMessageBox>
#include <QTreeView>
#include <algorithm>

namespace zqExport {
namespace {

const QString Group = QStringLiteral("RememberLastUsedPath"), Name = QStringLiteral("LastUsedPath"),
              OpenSetting = QStringLiteral("OpenExportedReport"); // also on the settings' page "Other"

// The project's own folder wins, then the one stored for no project. A folder that fails
// responds() is not asked for exists().
QString lastFolder(int project)
{
    zqVaxoUtils::TZQStorage storage;
    const QString folder = storage.ReadVariant(project, Group, Name, storage.ReadVariant(Group, Name)).toString();
    if (!folder.isEmpty() && platform::responds(folder) && QDir(folder).exists())
        return folder;
    return platform::documentsStart();
}

// Takes what stands in the last brackets: "Web page (*.htm *.mht)" gives "*.htm *.mht".
QString masksOf(const QString &filter)
{
    return filter.section(u'(', -1).section(u')', 0, 0);
}

} // namespace

TSaveDialogEx::TSaveDialogEx(const QString &title, int project, QWidget *parent, bool opens)
    : QFileDialog(parent, title, lastFolder(project)), m_project(project),
      m_opens(platform::Registry::value(zqBase::RegDefaultProfileKey(), OpenSetting, opens).toBool())
{
    setOption(DontUseNativeDialog); // the system's has no place for the check box
    setAcceptMode(AcceptSave);
    setFileMode(AnyFile);
    setLabelText(LookIn, platform::tr("Save in:"));
    setLabelText(FileType, platform::tr("Save as type:"));
    // These widgets are found by the object names that Qt gives them in its own dialog, so the
    // native one must be switched off first.
    QHeaderView &columns = *findChild<QTreeView *>("treeView")->header(); // else sizes and dates are cut
    columns.setSectionResizeMode(QHeaderView::ResizeToContents);
    columns.setSectionResizeMode(0, QHeaderView::Stretch);
    m_open = new QCheckBox(platform::tr("View the report after being exported"));
    m_open->setObjectName("CheckBox");
    m_open->setChecked(m_opens);
    if (const auto grid = qobject_cast<QGridLayout *>(layout()))
        grid->addWidget(m_open, grid->rowCount(), 1);
    // With another type Qt replaces all that follows the last dot: of "www.site.com_Links" only "www.site" would stay.
    connect(qApp, &QApplication::focusChanged, this, [this, types = findChild<QComboBox *>("fileTypeCombo")](QWidget *, QWidget *now) {
        if (now == types)
            completeName();
    });
}

// Counts in the order given to setNameFilters(), from 0.
int TSaveDialogEx::FilterIndex() const
{
    return int(nameFilters().indexOf(selectedNameFilter()));
}

// A filter with "*.htm" also takes "*.html", so "Links.html" needs no further extension.
bool TSaveDialogEx::fits(const QString &filter) const
{
    const QString masks = masksOf(filter);
    return QDir::match(masks.contains(u"*.htm"_qs) ? masks + u" *.html"_qs : masks, QFileInfo(FileName()).fileName());
}

void TSaveDialogEx::completeName()
{
    const QStringList filters = nameFilters();
    auto *name = findChild<QLineEdit *>("fileNameEdit"); // selectFile() would leave a field with the focus alone
    if (name->text().endsWith(u".xlsx", Qt::CaseInsensitive) && !filters.filter(u"*.xls"_qs).isEmpty())
        name->setText(name->text().chopped(1)); // our sheets are of the older kind
    // A folder's name stays, since QFileDialog enters it. An extension of any filter will do, not
    // just the selected one's: accept() then changes the type.
    if (QFileInfo(FileName()).isDir() || std::ranges::any_of(filters, std::bind_front(&TSaveDialogEx::fits, this)))
        return;
    name->setText(name->text() + masksOf(selectedNameFilter()).section(u' ', 0, 0).sliced(1));
}

void TSaveDialogEx::accept()
{
    // Enter or the Save button may come without the focus ever having reached the list of types.
    completeName();
    const QStringList filters = nameFilters();
    if (const auto typed = std::ranges::find_if(filters, std::bind_front(&TSaveDialogEx::fits, this)); typed != filters.end() && !fits(selectedNameFilter()))
        selectNameFilter(*typed);
    // Nothing is saved either way: Retry leaves the dialog open for another name, Cancel closes
    // it.
    if (zqUtils::FileLocked(FileName())) {
        const QString text = platform::tr("File \"%1\" is locked by another process.\r\n\r\nPress 'Retry' to have a possibility to save the file "
                                          "under a different name. Alternatively, you can unlock the file by closing the application which locks "
                                          "it, then press 'Retry' and try overwriting the file again.").arg(FileName());
        if (QMessageBox::warning(this, windowTitle(), text, QMessageBox::Retry | QMessageBox::Cancel) != QMessageBox::Retry)
            reject();
        return;
    }
    QFileDialog::accept();
    // QFileDialog stays open when the user declines to overwrite a file, for example.
    if (result() != Accepted)
        return;
    // Written only when changed, so the caller's default doesn't turn into the user's choice.
    if (const bool opens = m_open->isChecked(); opens != m_opens)
        platform::attempt([opens] { platform::Registry::setValue(zqBase::RegDefaultProfileKey(), OpenSetting, opens); });
    const QString folder = QFileInfo(FileName()).absolutePath(); // a typed path may lead out of the one that is shown
    zqVaxoUtils::TZQStorage storage;
    storage.WriteVariant(Group, Name, folder);
    if (m_project)
        storage.WriteVariant(m_project, Group, Name, folder);
}

} // namespace zqExport
