#pragma once
// The PPC tool's window: engines and accounts on the left, the focused one's info page or console on the right.
#include "Adcampaigns/ppcData.h"
#include "Coreforms/Plugform.h"
#include <QSet>

class QGroupBox;
class QLabel;
class QMenu;
class QPlainTextEdit;
class QProgressBar;
class QSplitter;
class QStackedWidget;
class QToolButton;

namespace jxaddctl {
class TJXHTMLViewer;
}
namespace zqStSkinCtrls {
class NoticeBar;
}
namespace zqStSkinTree {
class TTree;
}

namespace Adcampaigns {

class TConsole;
class TInfoPage;

class TfmAdcampaigns : public Coreforms::TPluginForm
{
public:
    using TPluginForm::TPluginForm;
    ~TfmAdcampaigns() override;

    void StartUp() override;
    bool CloseQuery() override;
    bool SaveQuery(const std::function<bool()> &mayAsk) override;

protected:
    bool event(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void makeActions();
    QWidget *makeTreeSide();
    QWidget *makeBrowserSide();
    QWidget *makeStatusBar();
    void addCommands(QMenu &menu, bool withPages);
    void showWaiting(const QString &page, const QString &text);
    void setBrowserMaximized(bool maximized);

    TSearchEngine *engine() const; // the focused one, or that of the focused account
    TAccount *account() const { return dynamic_cast<TAccount *>(m_node); }
    TConsole *console() const { return m_browsing.contains(m_node) ? m_consoles.value(m_node) : nullptr; }

    void buildTree(TBasePPCObject *focused);
    void showNode(TBasePPCObject *node);
    void showPage();
    void showState();
    bool saveChanges();

    void browse(std::function<void(TConsole &)> start);
    TConsole *makeConsole(TBasePPCObject &node);
    void dropConsole(TBasePPCObject &node);
    void goToPage(int index);
    void logIn();
    void backToInfoPage();

    void chooseEngines();
    void createAccount();
    void editAccount();
    void deleteAccount();

    std::optional<TPPCDataManager> m_data;
    TBasePPCObject *m_node = nullptr;               // the focused one
    QSet<TBasePPCObject *> m_browsing;              // those that aren't on their info page: an account is logged in then
    QHash<TBasePPCObject *, TConsole *> m_consoles; // made at first use
    QPointer<QDialog> m_scriptError;

    QAction *acSEManager, *acCreateAccount, *acEditAccount, *acDeleteAccount, *acLoginAccount, *acLogoutAccount, *acOpenLastSession, *acBackInfoPage,
        *acRefresh, *acStop, *acMaximize;
    zqStSkinTree::TTree *m_tree = nullptr;
    QSplitter *m_treeSide = nullptr;
    int m_notesHeight = 140; // when they aren't rolled up
    QGroupBox *m_notesBox = nullptr, *m_browserBox = nullptr;
    QPlainTextEdit *m_notes = nullptr;
    QToolButton *m_rollNotes = nullptr, *m_logOut = nullptr;
    QStackedWidget *m_pages = nullptr, *m_histories = nullptr;
    jxaddctl::TJXHTMLViewer *m_general = nullptr;
    TInfoPage *m_info = nullptr;
    zqStSkinCtrls::NoticeBar *m_failure = nullptr;
    QLabel *m_status = nullptr, *m_zone = nullptr;
    QProgressBar *m_progress = nullptr;
};

} // namespace Adcampaigns
