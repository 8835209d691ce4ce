#include "zqExport/SaveDlgEx.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uStorage.h"
#include <QCheckBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QStandardPaths>
#include <QTreeView>
#include <algorithm>

namespace zqExport {
namespace {

const QString Group = QStringLiteral("RememberLastUsedPath"), Name = QStringLiteral("LastUsedPath");

QString lastFolder(int project)
{
    zqVaxoUtils::TZQStorage storage;
    const QString folder = storage.ReadVariant(project, Group, Name, storage.ReadVariant(Group, Name)).toString();
    return QDir(folder).exists() && !folder.isEmpty() ? folder : QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
}

} // namespace

TSaveDialogEx::TSaveDialogEx(const QString &title, int project, QWidget *parent)
    : QFileDialog(parent, title, lastFolder(project)), m_project(project)
{
    setOption(DontUseNativeDialog); // the system's has no place for the check box
    setAcceptMode(AcceptSave);
    setFileMode(AnyFile);
    setLabelText(LookIn, platform::tr("Save in:"));
    setLabelText(FileType, platform::tr("Save as type:"));
    QHeaderView &columns = *findChild<QTreeView *>("treeView")->header(); // else sizes and dates are cut
    columns.setSectionResizeMode(QHeaderView::ResizeToContents);
    columns.setSectionResizeMode(0, QHeaderView::Stretch);
    m_open = new QCheckBox(platform::tr("View the report after being exported"));
    m_open->setObjectName("CheckBox");
    if (const auto grid = qobject_cast<QGridLayout *>(layout()))
        grid->addWidget(m_open, grid->rowCount(), 1);
}

int TSaveDialogEx::FilterIndex() const
{
    return int(nameFilters().indexOf(selectedNameFilter()));
}

void TSaveDialogEx::accept()
{
    const auto masksOf = [](const QString &filter) { return filter.section(u'(', -1).section(u')', 0, 0); };
    const QFileInfo chosen(FileName());
    const auto fits = [&](const QString &filter) { return QDir::match(masksOf(filter).replace("*.htm", "*.htm*"), chosen.fileName()); }; // or ".html"
    const QStringList filters = nameFilters();
    if (const auto typed = std::ranges::find_if(filters, fits); typed != filters.end() && !fits(selectedNameFilter()))
        selectNameFilter(*typed);
    if (!chosen.isDir() && !fits(selectedNameFilter())) // selectFile() would leave a field with the focus alone
        findChild<QLineEdit *>("fileNameEdit")->setText(chosen.filePath() + masksOf(selectedNameFilter()).section(u' ', 0, 0).sliced(1));
    QFileDialog::accept();
    if (result() != Accepted)
        return;
    const QString folder = QFileInfo(FileName()).absolutePath(); // a typed path may lead out of the one that is shown
    zqVaxoUtils::TZQStorage storage;
    storage.WriteVariant(Group, Name, folder);
    if (m_project)
        storage.WriteVariant(m_project, Group, Name, folder);
}

} // namespace zqExport
