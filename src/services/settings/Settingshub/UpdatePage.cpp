// How new versions of the program and new rules for search engines come in.
#include "Coreforms/DSAMsg.h"
#include "Settingshub/Pages.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"

namespace Settingshub {

using namespace zqStSkinCtrls;

namespace {

// One setting name serves twice: as a profile value for whether to update, and as the ident of a
// message whose state tells whether to ask first.
class TUpdatePage : public TSettingsPage
{
public:
    struct Texts
    {
        QString title, keep, automatic, notify;
    };

    TUpdatePage(const char *setting, const Texts &texts) : m_setting(setting)
    {
        // False selects the automatic way and true the notification, the same sense as the message
        // state.
        const auto how = radios(m_asks, {{texts.automatic, false}, {texts.notify, true}});
        auto *keep = enables(named("cbKeepUpToDate", editor(m_on, texts.keep)), {how.begin(), how.end()});
        auto *check = named("btnCheckUpdates", button(tr("&Check for updates"), [] { core::Host()->checkForUpdates(); }));
        setLayout(column({group(texts.title, column({keep, row({space(24), how, stretch}), row({check, stretch})})), stretch}));
    }

    void Save() override
    {
        Store(m_setting, m_on);
        // If the page opened with false and the user picks true, exchange returns false, the two
        // differ and the state is written. A second Save finds both true and writes nothing.
        if (std::exchange(m_asked, m_asks) != m_asks) // else what the user has chosen in an offer meanwhile stays
            Coreforms::DSAIdentsSetState(m_setting, m_asks);
    }

private:
    // Only the pointer is kept, so the name must outlive the page, as a string literal does.
    const char *m_setting;
    // These initializers read m_setting and m_asks, so the order of declaration must stay.
    // Updating counts as on when nothing is stored.
    bool m_on = Stored(m_setting, true), m_asks = Coreforms::DSAIdentsGetState(m_setting), m_asked = m_asks;
};

} // namespace

TSettingsPage *NewSoftwarePage()
{
    return new TUpdatePage("Autoupdate", {tr("Software"), tr("&Keep my Sorvane up-to-date"),
        tr("&Automatically download updates and notify me\nwhen they are ready to be installed."),
        tr("&Notify me before downloading any updates and notify me again\nbefore installing them on my computer.")});
}

TSettingsPage *NewKnowledgeBasePage()
{
    return new TUpdatePage("Autoupdate_DB", {tr("Knowledge base"), tr("&Keep my Knowledge Base up-to-date"),
        tr("&Automatically download and install updates"), tr("&Notify me before downloading and installing any updates")});
}

} // namespace Settingshub
