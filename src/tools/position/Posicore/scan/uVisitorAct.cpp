/*
 * Offers the user to connect a source of visitor data, by a message with links and by a dialog.
 * VisitorInfo writes the message if an offer is due; a click on a link comes back through the
 * channel's subscription to follow(), which opens the dialog, stores a refusal or tries the offer
 * again. What has been offered and declined is one stored hex text: a flag that holds for all
 * projects, and a time for each project. It is read through offerState() and written through
 * noteOffer().
 */
#include "Posicore/scan/uVisitorAct.h"
#include "Posicore/scan/Online.h"
#include "core/Coreinst.h"
#include "core/Log.h"
#include "framework/contracts/Host.h"
#include "jxReportOnline/Keywords.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/OnlineService.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include <QPointer>
#include <QUrlQuery>

using namespace zqStSkinCtrls;

namespace Posicore {
namespace {

// These numbers are part of the stored state; with others, earlier answers would no longer be
// found.
enum TStateField { NoMoreOffers = 1, OfferTimes = 2 };
constexpr int FollowLink = 10;

Ref<zqDataStore::IIdStore> offerState()
{
    const auto state = zqDataStore::IdStore_Create();
    // If the text can't be read, a fresh store is returned instead of the one that the attempt may
    // have partly filled. It says that nothing was offered or declined.
    return zqDataStore::IdStore_FromHex(state, zqVaxoUtils::TZQStorage().ReadVariant("visitor", "dlg").toString()) ? state : zqDataStore::IdStore_Create();
}

void noteOffer(int project, bool noMore)
{
    // The whole state is read, changed and written back, so the times of other projects survive.
    // The flag is replaced, not merged: false takes back an earlier refusal.
    const auto state = offerState();
    state->SetValue(NoMoreOffers, noMore);
    state->GetChild(OfferTimes)->SetValue(project, QDateTime::currentDateTime());
    zqVaxoUtils::TZQStorage().WriteVariant("visitor", "dlg", zqDataStore::IdStore_ToHex(state));
}

void noteAnswer(int project, bool noMore)
{
    // Stored before it is announced, so that a listener who asks VisitorInfoVisible() already gets
    // the new answer.
    noteOffer(project, noMore);
    core::EventManager()->Channel("notify.services")->Post({}, VisitorOfferAnswered, project);
}

// The check box starts from the stored flag, and closing the window writes it back. Unticking it
// therefore allows offers again, though the project shown here now counts as offered.
class TfrmVisitor : public zqdlgs::TdlgSimple1
{
public:
    explicit TfrmVisitor(int project)
        : TdlgSimple1(tr("Visitor traffic data Integration"), tr("Select the source of visitor traffic data that you want to use"), 0, QDialogButtonBox::Close),
          m_project(project)
    {
        setWindowTitle("Sorvane");
        setContent(column({
            source("Sorvane Pomvia", named("btn0", setUpButton("plugin/Pomvia/default", core::Service::Pomvia)), "pomvia-info",
                tr("A proprietary solution for visitor traffic analysis developed by Sorvane. Used by ecommerce site owners, SEO Agencies and large "
                   "enterprises. With Pomvia, you are not limited by the number of visits or page views, like with Google analytics. <br/><br/>Note: "
                   "Sorvane guarantees non-disclosure and integrity of your visitor traffic data. <br/><br/>Cost: from $9.95 per month")),
            source("Google Analytics", named("btn1", setUpButton("plugin/Analytics/default", core::Service::Analytics)), "analytics-info",
                tr("A free visitor traffic analysis service for individuals and mid-size businesses. Good for personal websites, photo galleries and "
                   "other non-commercial sites where data privacy and data loss are not critical. With Google Analytics, you are limited in the "
                   "maximum number of visits per day and page views. <br/><br/>Cost: Free"))}),
            {named("chNoShow", editor(m_noMore, tr("&Do not offer this feature again")))});
        setMinimumWidth(600);
    }

    // QDialog leads accepting, rejecting and closing the window here, so the answer is stored
    // whichever way it ends.
    void done(int result) override
    {
        noteAnswer(m_project, m_noMore);
        TdlgSimple1::done(result);
    }

private:
    QPushButton *setUpButton(const QString &picture, core::Service service) const
    {
        const auto setUp = [service, project = m_project] { core::Host()->setUp(service, project); };
        QPushButton *made = zqStSkinCtrls::button(tr("Set up..."), setUp, picture);
        made->setIconSize({32, 32});
        made->setMinimumHeight(56);
        // Push buttons in a QDialog are auto-default otherwise, and Enter could start a setup.
        made->setAutoDefault(false);
        return made;
    }

    static QWidget *source(const QString &name, QPushButton *setUp, const QString &page, const QString &description)
    {
        // Both buttons read "Set up...", so a screen reader needs the source's name to tell them
        // apart.
        setUp->setAccessibleName(tr("Set up %1").arg(name));
        const QString details = QString(" &nbsp;<a href='%1'>%2</a>").arg(page, tr("Details"));
        QLabel *words = text("<p>" + description + details + "</p>", "", OpenServicePage);
        words->setAlignment(Qt::AlignTop);
        return group(name, row({column({setUp, stretch}, 0), space(8), grow(words)}));
    }

    const int m_project;
    bool m_noMore = VisitorInfoIgnore();
};

void follow(const QUrl &link)
{
    const QUrlQuery query(link);
    const int project = query.queryItemValue("site_id").toInt();
    if (!project || !zqBase::HasOnlineService())
        return;
    if (link.host() == u"visit_info")
        VisitorInfo(project, query.queryItemValue("ext"));
    else if (link.host() == u"visit_ignore")
        noteAnswer(project, true);
    else if (link.host() == u"visit_dlg")
        VisitorForm_ShowModal(project);
}

} // namespace

void ZaraziChannelInit()
{
    // Never ended: the event manager goes before static objects do.
    [[maybe_unused]] static const auto links = new core::Subscription("ui.notify.forms", [](const auto &, int code, const QVariant &link) {
        // A link can open a modal window, so it is followed by a call posted to the main thread
        // and not from within the channel's delivery.
        if (code == FollowLink && link.toString().startsWith(u"zarazi://visit_"))
            platform::postMain([link] { follow(QUrl(link.toString())); });
    });
}

bool VisitorInfoIgnore()
{
    return offerState()->GetValue(NoMoreOffers).toBool();
}

bool VisitorInfoVisible(int project, bool force)
{
    // These conditions hold for a forced offer too; force passes over the stored answers only.
    // Pomvia is asked about this project, Google Analytics without one.
    if (!zqBase::HasOnlineService() || !core::SiteManager()->ById(project) || jxReportOnline::Pomvia_Active(project) || jxReportOnline::GoogleAnal_Active())
        return false;
    return force || (!VisitorInfoIgnore() && !offerState()->GetChild(OfferTimes)->IsValue(project));
}

void VisitorInfo(int project, const QString &caller)
{
    ZaraziChannelInit();
    if (!VisitorInfoVisible(project))
        return;
    // compare() returns 0 for equal texts, so "TermHunter" in any letter case gets the second
    // text, and other callers, an empty one included, get the first.
    const QString place = caller.compare(u"termhunter", Qt::CaseInsensitive) ? tr("Edit profile -> Include extra data.") : tr("Search button menu -> Options.");
    const QString offer = tr("Integrate analytics with Sorvane to view which keywords bring traffic to your website for the last 30 days."
        "<br/>Change this setting anytime under %1<br/><br/><table width=\"100%\"><tr>"
        "<td><a href=\"zarazi://visit_dlg?site_id=%2&mode=1\">Set up analytics</a></td>"
        "<td align=\"right\"><a href=\"zarazi://visit_ignore?site_id=%2\">Do not offer this again</a></td></tr></table>")
        .arg(place.toHtmlEscaped(), QString::number(project));
    zqVaxoUtils::MessageToMeX("Zarazi", project, core::withLinks(offer), core::LogInformation | core::GoesWhenClicked);
    // This false can't undo a refusal, since VisitorInfoVisible() has already turned away users
    // who want no more offers.
    noteOffer(project, false);
}

void VisitorForm_ShowModal(int project)
{
    // exec() runs its own event loop, so another link can lead here while the window is open; it
    // is then only brought forward. The pointer clears itself when form is destroyed on return.
    static QPointer<QDialog> open;
    if (open)
        return open->activateWindow();
    const auto form = VisitorForm(project);
    open = form.get();
    form->exec();
}

std::unique_ptr<QDialog> VisitorForm(int project)
{
    ZaraziChannelInit();
    return std::make_unique<TfrmVisitor>(project);
}

} // namespace Posicore
