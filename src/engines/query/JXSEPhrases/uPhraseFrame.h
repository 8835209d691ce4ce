#pragma once
// The list in which a profile's keywords, pages or competitors are added, marked, checked and deleted, with its buttons.
//
//     auto list = new TPhraseFrame({.ColumName = tr("Website"), .DataType = "competitor", .PluginName = "Zarazi", …});
//     list->SetPhrases(stored);
//     …
//     for (const TPhrase &phrase : list->Phrases())
//         store(phrase); // by its State
#include "JXSEPhrases/uPhraseEdit.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace JXSEPhrases {

struct TPhraseFrameConfig
{
    QString ColumName{};
    bool ShowDescription = false;
    int MaxCheckCount = INT_MAX;
    QString DataType{};   // "keyword", "competitor" or "page": what the warning before deleting speaks of …
    QString PluginName{}; // … and for which tool and project the user can switch it off
    int ProjectId = 0;

    QString AddText{}, EditText{}, EmptyText{}; // two buttons, and the sentence whose link adds
    TPhraseEditConfig Dialog{};                 // for adding; imports show it with MultiEdit
    QString EditHeader{};
    std::function<TPhrases()> AdvancedImport{}; // from other tools
    std::function<void(TPhrases &)> OnPhrase{}; // may change and drop what is about to be added
};

class TPhraseFrame : public QWidget
{
public:
    explicit TPhraseFrame(TPhraseFrameConfig config);

    void SetPhrases(const TPhrases &phrases);
    const TPhrases &Phrases() const { return m_phrases; }
    void AddPhrases(TPhrases phrases);
    // `prepare` may fill the dialog, which has a line for each phrase then.
    void AddPhrasesByDialog(const std::function<void(TPhraseEditForm &dialog)> &prepare = {});
    void AddImport(const QIcon &picture, const QString &text, const std::function<void()> &import); // first in "Import from"

    int CheckedCount() const { return JXSEPhrases::CheckedCount(m_phrases); }
    bool HasTyped() const; // several new phrases: the dialog around asks zqdlgs::MayDrop() before it drops them
    bool CheckedOnly() const { return m_checkedOnly; } // ends by itself with the last checked one
    void SetCheckedOnly(bool only);

    std::function<void()> OnChange;
    std::function<void()> OnLimit; // more than MaxCheckCount were to be checked

private:
    using TNode = zqStSkinTree::TNode;
    using Nodes = std::vector<TNode *>;

    void buildTree();
    void buildMenus();
    void fillColors();
    TPhrase &phrase(const TNode &row) { return m_phrases[row.data]; }
    Nodes shownRows(const std::function<bool(const TPhrase &)> &fits = {});
    TNode *neighbour(const Nodes &leaving);

    void check(const Nodes &rows);
    void uncheckAll();
    void checkedByUser(TNode &row);
    void editPhrases();
    void deletePhrases();
    bool confirmDeleting(const Nodes &rows);
    void importLines(const QString &lines);
    void importFile();

    void showRows();
    void changed(bool withinLimit = true);
    void updateControls();

    const TPhraseFrameConfig m_config;
    TPhrases m_phrases;
    Nodes m_rows; // by the place in m_phrases; none for a deleted one
    bool m_checkedOnly = false;
    bool m_checksWaiting = false; // a key may change many rows, which are shown together

    zqStSkinTree::TTree *m_tree;
    QMenu *m_importMenu, *m_checkMenu, *m_colors;
    QAction *m_add, *m_edit, *m_delete, *m_checkSelected, *m_checkPictures, *m_uncheckAll;
    QPushButton *m_check;
    QLabel *m_total, *m_checked;
};

} // namespace JXSEPhrases
