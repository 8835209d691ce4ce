/*
 * Creates the plug-in's form for the host, and turns a database error on the way into a message
 * with advice and the error's own text.
 */
#include "Adcampaigns/fmAdcampaigns.h"
#include "Coreforms/Plugformbase.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    try {
        return Coreforms::CreateOnlyPluginForm<Adcampaigns::TfmAdcampaigns>(helper, context);
    } catch (const platform::DatabaseError &error) {
        const QString advice = tr("Error reading session files. Database can be locked, corrupted or missing. Try to restore your data files from backup "
                                  "using the Vaultry utility. If error persists, please contact Sorvane Support Team.");
        zqVaxoUtils::MessageToMeX(tr("PPC Campaigns"), -1, advice + u'\n' + error.text(), core::LogError);
        // The host gets an empty reference after a database error; other exceptions pass through
        // to it.
        return {};
    }
}
