/*
 * Builds the settings pages and runs the options dialog over those the caller chose. The pages
 * edit the configuration's values in place, so Tfrm_Config loads the stored values before the
 * dialog and again after it. OK closes the dialog once the pages have saved; Apply saves and
 * leaves it open.
 */
#include "zqStUploadCfg/Pages.h"
#include "core/StoredSettings.h"
#include "zqdlgs/Dialogs.h"

namespace zqStUploadCfg {
namespace {

class TConfigDialog : public zqdlgs::TdlgSimple1
{
public:
    TConfigDialog(QWidget *owner, TMainUploaderCfg &config, const QList<TzqBaseConfig *> &pages)
        : TdlgSimple1(tr("Options"), tr("Configure your FTP settings and customize the look of Uploader"), 8000,
                      QDialogButtonBox::Ok | QDialogButtonBox::Cancel | QDialogButtonBox::Apply),
          frame(new zqStBaseConfig::Tfrm_zqBaseConfig(pages))
    {
        setParent(owner, windowFlags());
        setWindowTitle(tr("Uploader :: Options"));
        setContent(zqStSkinCtrls::column({zqStSkinCtrls::grow(frame)}));
        // A page opened alone must contain a line edit, since the result of the search is used
        // untested.
        if (pages.size() == 1)
            frame->findChild<QLineEdit *>()->setFocus();
        button(QDialogButtonBox::Ok)->setToolTip(tr("Save settings"));
        QPushButton *apply = button(QDialogButtonBox::Apply);
        apply->setText(tr("&Apply"));
        frame->OnChange = [apply, &config] { apply->setEnabled(config.Modified()); };
        // Called once by hand to set Apply's first state.
        frame->OnChange();
        connect(apply, &QPushButton::clicked, this, [this] {
            frame->SaveParams();
            frame->OnChange();
        });
        resize(760, 600);
    }
    void accept() override
    {
        // A page that refuses to save keeps the dialog open.
        if (frame->SaveParams())
            TdlgSimple1::accept();
    }

    zqStBaseConfig::Tfrm_zqBaseConfig *const frame;
};

} // namespace

// The layout page must be made before the filter, shortcut and hotlist pages, whose constructors
// read LayoutPage. Members are built in the order of their declaration, so that order must fit
// too.
TMainUploaderCfg::TMainUploaderCfg()
    : FTPPage(FTPSettingsPage(*this)), LayoutPage(LayoutSettingsPage(*this)), FiltersPage(FiltersSettingsPage(*this)),
      ShortcutPage(ShortcutSettingsPage(*this)), QuickDirPage(QuickDirSettingsPage(*this))
{
}

QString TMainUploaderCfg::TakeScanDir()
{
    const QString name = QStringLiteral("ScanDir"), folder = core::ReadGroup(Params().Project, Params().Group).value(name).toString();
    // The folder is blanked once read, so a second call gives an empty string.
    if (!folder.isEmpty())
        core::WriteGroups(Params().Project, {{Params().Group, {{name, QString()}}}});
    return folder;
}

bool Tfrm_Config(QWidget *owner, TMainUploaderCfg &config, const QList<TzqBaseConfig *> &pages, const TzqBaseConfig *first)
{
    config.LoadParams(config.Params());
    TConfigDialog dialog(owner, config, pages);
    if (first)
        dialog.frame->open(first->Caption);
    const bool accepted = dialog.exec() == QDialog::Accepted;
    // After Cancel this replaces the edits left in the values with what is stored.
    config.LoadParams(config.Params());
    return accepted;
}

} // namespace zqStUploadCfg
