#pragma once
// The editor of robots.txt as a part of the page editor's window. With another project: Init() when it is on the screen, else
// clear Initialized; when it comes to the screen: RefreshShellTree() if it is Initialized, else Init().
#include "core/Plugins.h"
#include "zqRobots/RobotsText.h"
#include <QWidget>
#include <optional>

class QCheckBox;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;
class QStackedWidget;
class QTabBar;

namespace zqDialogUtils {
class Splash;
}
namespace zqFileCtrls {
class TShellTree;
}
namespace zqStSkinTree {
class TTree;
}

namespace zqRobots {

class TFrameRobots : public QWidget
{
public:
    explicit TFrameRobots(QWidget *parent);
    ~TFrameRobots() override;

    // The window's.
    Ref<core::IPluginHelper> PluginHelper; // the source of log messages
    int SiteId = 0;
    QString SiteUrl; // ends with a slash
    QString SiteFolder; // of the site's pages: taken while no other is chosen
    bool Initialized = false; // for this project
    bool Modified = false;    // since it was saved

    void Init();
    void RefreshShellTree();
    bool Dirty() const;
    bool actSaveRobotsTxtExecute(); // false: the user keeps the file as another program has written it, or it can't be written
    bool Leave(); // offers to save what has changed; false: it was wanted, and couldn't be done
    void Finit(); // keeps the panes' sizes

private:
    QWidget *buildSpiders();
    QWidget *buildFolders();
    QWidget *buildText();

    int spider() const; // the focused one; -1: none
    void fillSpiders();
    void rebuild();
    void markSpider();
    void checkTree();
    void checkChanged(const QString &path, bool checked);
    void modified();
    void update();

    void chooseRoot();
    void offerImport();
    void offerImportFromWeb();
    void chooseSpiders();
    void addSitemaps();
    void followSite();
    QString declined() const;
    bool isDeclined() const;
    bool isOthers() const; // the file in the folder
    bool isBehind() const;
    void import(const QString &text);
    bool mayReplaceRules();
    void importFile();
    void importFromWeb();
    QString servedAt() const;
    void imported(const QString &text, const QString &failure, bool cancelled);

    std::optional<TRoboDat> m_data; // once there is a project
    RobotsTxt m_robots;
    std::unique_ptr<zqDialogUtils::Splash> m_download; // while one runs
    int m_downloads = 0;

    zqStSkinTree::TTree *m_spiders;
    QLineEdit *m_root;
    QLabel *m_place;
    QStackedWidget *m_pages;
    QTabBar *m_mode;
    QCheckBox *m_wholeSite, *m_showFiles;
    zqFileCtrls::TShellTree *m_tree;
    QPlainTextEdit *m_text;
    QPushButton *m_import, *m_upload, *m_save;
};

} // namespace zqRobots
