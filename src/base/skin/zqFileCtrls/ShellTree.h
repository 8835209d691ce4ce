#pragma once
// Folders, and on request files, with a check box each; changes on disk show at once.
//
//     auto tree = named("DirTree", new TShellTree);
//     tree->SetMarks({{site, true}, {site + "/private", false}});
//     tree->SelectPath(site);
//
// To ask for a single folder QFileDialog::getExistingDirectory() does.
#include <QMap>
#include <QRegularExpression>
#include <QTreeView>
#include <functional>

namespace zqFileCtrls {

// A mark counts for everything below it up to the next mark; what has none above it is unchecked. Paths have no slash at the end.
class FolderMarks : public QMap<QString, bool>
{
public:
    using QMap::QMap;
    FolderMarks(const QMap<QString, bool> &marks) : QMap(marks) {}
    bool isChecked(const QString &path) const;
    void setChecked(const QString &path, bool checked); // with everything below; keeps no mark that says nothing new
    QString commonRoot() const; // the folder that holds all that is checked, or the only one itself
};

class TShellTree : public QTreeView
{
    Q_OBJECT

public:
    explicit TShellTree(QWidget *parent = nullptr);
    ~TShellTree() override;

    void SetRootDir(const QString &folder); // its contents are shown; of a missing one those of the nearest that exists
    QString RootDir() const;
    void ShowFiles(bool show);
    void ShowHidden(bool show);
    enum FileSort { ByName, BySize, ByType, ByDate };
    void SortFiles(FileSort by, Qt::SortOrder order = Qt::AscendingOrder);
    void AllowRenaming(bool allow);         // on disk, with F2; marks go along
    void UseSystemMenu();                   // the file manager's, with renaming in place
    void SetFileMask(const QString &masks); // of the files: "*.htm;*.html"
    QString Path() const;                   // the selected one; empty: none
    bool SelectPath(const QString &path);   // expands what leads there
    const FolderMarks &Marks() const;
    void SetMarks(const FolderMarks &marks);
    void SetChecked(const QString &path, bool checked);

    std::function<bool(const QString &path, bool isFolder)> OnAdd; // false: it isn't shown. To be set before the root
    std::function<bool(const QString &path)> OnPopupMenu;          // false: no menu

Q_SIGNALS:
    void OnCheckBoxChanged(const QString &path, bool checked);

protected:
    void resizeEvent(QResizeEvent *event) override;
    void rowsInserted(const QModelIndex &parent, int first, int last) override;

private:
    void follow();
    void setShown(int kind, bool show);

    class Model;
    Model *m_model;
    QString m_followed; // kept in sight while its neighbours arrive
};

// The masks between ";" as one expression for whole file names; letter case is ignored. Without a mask every name matches.
QRegularExpression FileMasks(const QString &masks);

} // namespace zqFileCtrls
