/*
 * Declares a widget whose rows stand for entries, each held once in a map from the entry to its
 * tree row. A row leads back to its entry through its data pointer, so map and tree have to change
 * together. TEntries holds the rules for entries, and TScanChoice the last scan settings. Sources
 * of entries, check marks and the preview are private, and callers see little more than the result
 * and the state of work.
 */
#pragma once
#include "Gradecommon/AnData.h"
#include "zqListMgr/Entries.h"
#include "zqListMgr/ListDialogs.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <map>
#include <span>

class QAction;
class QLabel;
class QLineEdit;
class QPushButton;

namespace zqie {
class PageViewer;
}

namespace zqListMgr {

// The list with all that fills it. ListMgr.h describes the parameters and the data.
class TCheckLstFrame : public QWidget
{
public:
    TCheckLstFrame(const Ref<core::InamedValues> &params, const Ref<jxFactory::IjxData> &data);
    ~TCheckLstFrame() override;

    Ref<jxFactory::IjxData> GetResult() const;
    void ShowChecked(); // applies c_attr_checkedonly
    bool StopWork();    // false: there was none
    // Compares counts only: removing one row and adding another leaves it false.
    bool HasGrown() const { return m_rows.size() > m_atFirst; }

private:
    using TNode = zqStSkinTree::TNode;
    using Nodes = std::vector<TNode *>;
    class Work;

    void build();
    QWidget *buildSources();
    void buildMenu();

    // Relies on std::map keeping its keys in place while others come and go. Once a key is erased,
    // its row's data must not be read.
    const QString &entry(const TNode &row) const { return *reinterpret_cast<const QString *>(row.data); }
    bool add(const QString &entry, bool checked);
    void load(jxFactory::IjxData &data, bool isMissing = false);
    void remove(const Nodes &rows);
    Nodes chosen() const;

    int checkedCount() const;
    void check(std::span<TNode *const> rows);
    void uncheck(std::span<TNode *const> rows);
    void checkedByUser(TNode &row);
    void limitChecked();
    void warn(const QString &text) const;

    void addManually();
    void addLines(const QStringList &typed, bool byHand = false);
    void importLines(const QString &text);
    void importFile();
    void importFromTools();
    void scanSite();
    void chooseFolders();
    void scanFolders(QString root, QString mask, Gradecommon::CheckedList selections);

    void changed();
    void update();
    void preview(const TNode *row);

    const Ref<core::InamedValues> m_params;
    TEntries m_entries;
    std::map<QString, TNode *> m_rows; // by entry; a row's data points to its key
    size_t m_atFirst = 0;
    TScanChoice m_scan;
    const int m_most; // rows that can be checked

    // Of local files.
    QString m_mask = QStringLiteral("*.html;*.htm;*.?html;*.?htm;*.asp?;*.php;*.jsp");
    Gradecommon::CheckedList m_selections;

    zqStSkinTree::TTree *m_tree;
    QLineEdit *m_folder = nullptr;
    QPushButton *m_rescan = nullptr;
    // Unlike m_folder and m_rescan, these start without a value, so they must be assigned before
    // anything reads them.
    QPushButton *m_delete, *m_checkAll, *m_uncheckAll, *m_open;
    QLabel *m_status;
    zqie::PageViewer *m_preview;
    QAction *m_checkSelected, *m_uncheckSelected, *m_remove, *m_copy, *m_openInBrowser, *m_deselect;
    Work *m_work = nullptr;
};

} // namespace zqListMgr
