/*
 * Asks for consent, then leaves the folder in the project's stored settings for the uploader
 * plugin and brings up that plugin's window. No file is transferred here.
 */
#include "zqSitemaps/QuickUpload.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uStorage.h"
#include <QMessageBox>

namespace zqSitemaps {

static Ref<core::IPluginHelper> uploader()
{
    const auto plugins = core::PluginManager();
    return plugins ? plugins->ByName("uploader") : nullptr;
}

bool CanUpload()
{
    return uploader() != nullptr;
}

void QuickUpload(int project, const QString &folder, QWidget *parent, const QStringList &others)
{
    QString question = tr("Are you sure you want to upload the changed files via FTP?");
    if (!others.isEmpty())
        question += "\n\n" + tr("These files aren't as this project saved them last. They may have been edited since, or belong to another project:\n\n%1").arg(others.join(u'\n'));
    // With doubtful files in the folder, pressing Enter alone must not agree to the upload.
    const auto onEnter = others.isEmpty() ? QMessageBox::Yes : QMessageBox::No;
    if (QMessageBox::question(parent, tr("Confirmation"), question, QMessageBox::Yes | QMessageBox::No, onEnter) != QMessageBox::Yes)
        return;
    // All three are needed below; if one is missing, the call ends without a message and nothing
    // is stored.
    const auto plugin = uploader();
    const auto site = core::SiteManager()->ById(project);
    const auto windows = core::PluginFormManager();
    if (!plugin || !site || !windows)
        return;
    zqVaxoUtils::TZQStorage().WriteVariant(project, "Uploader", "ScanDir", folder); // its window looks there whenever it comes forward
    // Without the lock, a window of the plugin for this project is looked for and brought forward;
    // if there is none, nothing opens.
    if (const auto lock = core::SiteManager()->Locks()->Capture(site, plugin, core::IPluginForm::iid))
        windows->OpenForm(plugin, lock);
    else if (const auto window = windows->FindByProjectAndPlugin(project, plugin))
        windows->ActivateForm(window->GetForm()->GetWindow());
}

} // namespace zqSitemaps
