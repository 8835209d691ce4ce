#pragma once
// All that the uploader keeps for a project.
#include "zqSTFilesCommon/uFTPClasses.h"
#include "zqStBaseConfig/uBaseConfig.h"

namespace zqStUploadCfg {

using zqStBaseConfig::TzqBaseConfig;
using zqStBaseConfig::TzqMainConfig;

// Colours are stored as $00BBGGRR, or as one of these, which follow the skin.
enum TSystemColor : int { clWindow = int(0xFF000005), clWindowText = int(0xFF000008), clGrayText = int(0xFF000011) };
QColor ColorOf(int stored);

// Keys are stored as the virtual key with $2000 for Shift, $4000 for Ctrl and $8000 for Alt; 0 is none.
QKeySequence KeysOf(int stored);

struct TUploaderSettings
{
    zqSTFilesCommon::TFTPSettings FTP;
    bool ShowHidden = false;
    QString LocalStartDir;
    QVariantMap Colors; // "*.xml fnt_Color", "Folders bkg_Color"
    std::map<QString, std::array<int, 2>> Shortcuts; // by command: the primary one and the alternative

    struct TSide
    {
        QString Filter = QStringLiteral("*.*");
        bool FilterOn = false;
        QString QuickDirs; // one a line
    } Local, Remote;
    QString Hist_Filter, Hist_NewFolder;
    int Hist_Limit = 10, Hist_QuickDirLimit = 10;

    QDateTime SelectFrom = QDateTime::currentDateTime(), SelectTo = SelectFrom;
    bool SelectByDate = true, SelectByType = true, SelectThisFolder = true, SelectEmptyFolders = false;
    int SelectDateKind = 0, SelectDays = 1; // kind 1: between the two
    QString SelectFilter = QStringLiteral("*.*");
};

class TMainUploaderCfg : public TzqMainConfig
{
public:
    TMainUploaderCfg();

    TUploaderSettings Values;
    const std::unique_ptr<TzqBaseConfig> FTPPage, LayoutPage, FiltersPage, ShortcutPage, QuickDirPage;

    QString TakeScanDir(); // the folder that another tool has asked to scan, once
};

// The dialog "Options". Afterwards the settings are those that were saved.
bool Tfrm_Config(QWidget *owner, TMainUploaderCfg &config, const QList<TzqBaseConfig *> &pages, const TzqBaseConfig *first = nullptr);

} // namespace zqStUploadCfg
