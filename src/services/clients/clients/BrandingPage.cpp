#include "clients/BrandingPage.h"
#include "clients/Transfer.h"

namespace clients {

using namespace zqStSkinCtrls;

TBrandingPage::TBrandingPage(int &profileId, std::function<void()> changed)
{
    Choices<int> profiles;
    const auto engine = ClientManager()->GetEngine();
    for (const TProfile &profile : engine->profiles)
        profiles.append({ProfileCaption(profile), profile.id});
    QComboBox *list = named("dbProfiles", choice(profileId, profiles));
    connect(list, &QComboBox::currentIndexChanged, this, std::move(changed));
    setLayout(column({group(tr("Customization"), form({{tr("&Profile:"), list}})), stretch}));
}

} // namespace clients
