// How new rules for search engines come in.
#include "Coreforms/DSAMsg.h"
#include "Settingshub/Pages.h"
#include "framework/contracts/HostMessages.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqVaxoUtils/uzqTools.h"

namespace Settingshub {

using namespace zqStSkinCtrls;

namespace {

constexpr char Setting[] = "Autoupdate_DB";

class TKnowledgeBasePage : public TSettingsPage
{
public:
    TKnowledgeBasePage()
    {
        setProperty("helpContext", 25020);
        const auto how = radios(m_asks, {{tr("&Automatically download and install updates"), false},
                                         {tr("&Notify me before downloading and installing any updates"), true}});
        auto *keep = enables(named("cbKeepKB", editor(m_on, tr("&Keep my Knowledge Base up-to-date"))), {how.begin(), how.end()});
        auto *check = named("btnCheckUpdates", button(tr("&Check for updates"), [] {
            platform::sendMessage(zqVaxoUtils::MainFormHandle(), zqVaxoKrnl::WM_UPDATECHECK, 1);
        }));
        setLayout(column({group(tr("Knowledge base"), column({keep, row({space(24), how, stretch}), row({check, stretch})})), stretch}));
    }

    void Save() override
    {
        Store(Setting, m_on);
        if (std::exchange(m_asked, m_asks) != m_asks) // else what the user has chosen in an offer meanwhile stays
            Coreforms::DSAIdentsSetState(Setting, m_asks);
    }

private:
    bool m_on = Stored(Setting, true), m_asks = Coreforms::DSAIdentsGetState(Setting), m_asked = m_asks;
};

} // namespace

TSettingsPage *NewKnowledgeBasePage()
{
    return new TKnowledgeBasePage;
}

} // namespace Settingshub
