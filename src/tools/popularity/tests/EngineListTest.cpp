// The profile editor's list of engines and sources of back-links.
#include "LinkSources.h"
#include "Refcore/DezariScanTypesUnit.h"
#include "Refprofile/uSEFrame.h"
#include "modal.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <gmock/gmock.h>

using namespace Refcore;
using namespace zqScanUtils;
using Refprofile::TSEFrame;

namespace {

const Refprofile::TSEFrameOptions withSources{7, "https://shop.test/", "links", true};

// Reads the top rows in their present order, so the tests can check sorting too.
QStringList names(const TSEFrame &frame)
{
    auto &tree = control<zqStSkinTree::TTree>(frame, "SelectTree");
    QStringList shown;
    for (int row = 0; row < tree.model()->rowCount(); ++row)
        shown += tree.model()->index(row, 0).data().toString();
    return shown;
}

QList<int> checked(const QStringList &profile)
{
    return JXSECmn::StringToIdsArray(GetProfileParam(profile, "SEsChecked"));
}

// The provider exists as long as a LinkSources object does; the first frame is made before it and
// therefore offers no Majestic.
TEST(LinkEngineList, OffersSourcesOnlyWithAProviderAndLast)
{
    QStringList profile{"SEsChecked=-11107,-11054,-1604"};
    TSEFrame plain(withSources);
    plain.Load(profile);
    EXPECT_EQ(names(plain).filter("Majestic").size(), 0);
    // Only one of the profile's three ids is on offer without a provider, and only that one
    // counts.
    EXPECT_EQ(plain.CheckedCount(), 1);

    const LinkSources sources;
    TSEFrame frame(withSources);
    frame.Load(profile);
    frame.resize(640, 380);
    shoot(frame, "link-engines");
    // Sorting moves neither the first three engines nor the sources at the end, whichever the
    // direction.
    for (const auto order : {zqStSkinTree::stASC, zqStSkinTree::stDesc}) {
        control<zqStSkinTree::TTree>(frame, "SelectTree").Sort(0, order);
        EXPECT_EQ(names(frame).first(3), QStringList({"Google (mentions)", "Bing (mentions)", "Yahoo! (mentions)"}));
        EXPECT_EQ(names(frame).last(3).filter("Majestic").size(), 2);
    }

    TSEFrame without({});
    without.Load(profile);
    EXPECT_EQ(without.Save(profile), TSEFrame::Saved);
    EXPECT_THAT(checked(profile), testing::UnorderedElementsAre(-11107, -11054, -1604)) << "what isn't offered stays";
}

// Accounts typed in the frame are held back until Save, which tries them and returns how that
// went.
TEST(LinkEngineList, KeepsAndTriesAccounts)
{
    LinkSources sources;
    sources.logins[upWebmasterTools] = "ann@shop.test";
    QStringList profile{"SEsChecked=-11054,-11059"};
    TSEFrame frame(withSources);
    frame.Load(profile);
    EXPECT_EQ(frame.UnconfiguredCount(), 2);
    for (const auto &[source, field] : {std::pair(seIndexHistoric, "edKey"), {seWebmasterTools, "edPassword"}}) {
        inDialog(SourceName(source), [field = field](QDialog &dialog) {
            // The blanks around the word must be gone when it arrives at the provider below.
            QTest::keyClicks(&control(dialog, field), " secret ");
            press(dialog, QDialogButtonBox::Ok);
        });
        frame.Configure(source);
    }
    EXPECT_EQ(frame.UnconfiguredCount(), 0);
    // Configure alone has passed nothing on to the provider yet.
    EXPECT_TRUE(sources.secrets.isEmpty());

    // One answer for each account: the first is accepted, and the refusal of the second makes the
    // whole Save fail.
    sources.results = {urDone, urRefused};
    EXPECT_EQ(frame.Save(profile), TSEFrame::Failed);
    EXPECT_EQ(sources.secrets.values(), QStringList({"secret", "secret"}));

    // Giving up the verification has a result of its own, so that it differs from a refusal;
    // accepting it below lets Save succeed.
    sources.results = {urVerifyAccount};
    answer("Verify account", QDialogButtonBox::Cancel);
    EXPECT_EQ(frame.Save(profile), TSEFrame::VerificationCancelled);

    sources.results = {urVerifyAccount};
    inDialog("Verify account", [](QDialog &dialog) { dialog.accept(); });
    EXPECT_EQ(frame.Save(profile), TSEFrame::Saved);
}

} // namespace
