#include "JXSECmn/Tools.h"
#include "NewProject.h"
#include "Posicore/Online.h"
#include "Posicore/Rotaguard.h"
#include "Posicore/uVisitorAct.h"
#include "TeaShop.h"
#include "core/Coreinst.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/Session.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "online/Edition.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <QCheckBox>
#include <QLabel>
#include <QTest>

using namespace Posicore;

namespace {

struct Session : Object<zqVaxoCtrls::ISessionport>
{
    using Events = Ref<zqVaxoCtrls::ISessionportEvents>;
    void OpenSession(const QString &, const QString &, const Events &) override {}
    void CloseSession(const Events &) override {}
    void Communicate(const QString &command, const QString &data, const Events &events, bool) override
    {
        request = data;
        events->CommandComplete(command, answer);
    }
    void Abort(const Events &) override {}
    bool Logged() const override { return true; }

    QString request;
    QStringList answer;
};

struct PublishableReport : Object<jxReport::IjxReport, clients::IPublishableReport>
{
    Ref<jxFactory::IjxData> GetData() override { return data; }
    Ref<IInterface> GetRenderer(const Guid &) override { return {}; }
    void Print() override {}
    void Preview() override {}
    void Export() override {}
    void Mail(const Letter &) override {}
    QString Publish(bool) override { return published = data->Params()->GetValue("report::filterdescr").toString(); }

    const Ref<jxFactory::IjxData> data = JXSECmn::NewJXReport("RK12")->GetData();
    QString published;
};

TEST(Online, MonthlySearchesOutliveABadAnswer)
{
    const TeaShop shop;
    const auto session = std::make_shared<Session>();
    core::Core()->Register("Sessionport", query<IInterface>(session));
    session->answer = {"RECC=2", "P1=black tea", "Q1=900", "P2=coffee", "Q2=5"};
    FetchMonthlySearches(shop.store, shop.store.Select(repMySite), shop.third);
    EXPECT_EQ(session->request, "&reqcharset=utf-8&Request=green%20tea,black%20tea,white%20tea,&Exactly=1&noses=1&src=rk");
    session->answer = {"error=1"};
    EXPECT_THROW(FetchMonthlySearches(shop.store, shop.store.Select(repMySite), shop.today), Exception);
    core::Core()->Register("Sessionport", {});

    const auto metrics = shop.store.Metrics(TProjectStore::MonthlySearches);
    EXPECT_TRUE(metrics.Day == shop.third);
    EXPECT_TRUE((metrics.Values == QMap<int, qint64>{{TeaShop::Black, 900}}));
}

TEST(Online, PublishesOnlyWhatHasData)
{
    const TeaShop shop;
    EXPECT_FALSE(IsPublishable(repMySite));
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Name = "Default profile"; });
    const auto report = std::make_shared<PublishableReport>();
    const auto publish = [&] { PublicReport(report, 1, shop.store, shop.store.Select(repMySite), {}, 2); };
    EXPECT_THROW(publish(), Exception);
    EXPECT_EQ(report->published, "");
    shop.storeThreeDays();
    publish();
    EXPECT_EQ(report->published, "Profile - Default");
    EXPECT_TRUE(report->data->FindTable("comp_by_se"));
}

TEST(Online, RotationWarnsOfALowBalanceAndIsStoredByOk)
{
    const int project = newProject()->GetId();
    for (const auto button : {QDialogButtonBox::Cancel, QDialogButtonBox::Ok}) {
        inDialog("Ranking", [button](QDialog &dialog) {
            EXPECT_TRUE(control(dialog, "lbWarning").isHidden());
            control<QCheckBox>(dialog, "cbActivateSecurityIP").click();
            EXPECT_FALSE(control(dialog, "lbWarning").isHidden());
            EXPECT_EQ(control<QLabel>(dialog, "lbProduct").text(), "10 * 3 * 3 = 90 queries (units)");
            press(dialog, button);
        });
        ShowIPSecuritySettings(project, {10, 3, 3}, 89);
        EXPECT_EQ(IsRotaguardOn(project), button == QDialogButtonBox::Ok);
    }
}

TEST(Online, VisitsAreOfferedOnceAProjectUntilDeclined)
{
    const int first = newProject()->GetId(), second = newProject()->GetId();
    EXPECT_FALSE(VisitorInfoVisible(first)) << "without a service";
    const Edition edition("[Service]\nAddress=http://127.0.0.1:1");
    ZaraziChannelInit();
    const auto follow = [](const QString &link) { core::EventManager()->Channel("ui.notify.forms")->Post({}, 10, link); };
    EXPECT_TRUE(VisitorInfoVisible(first));
    follow(QString("zarazi://visit_info?site_id=%1").arg(first));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !VisitorInfoVisible(first); }));
    EXPECT_TRUE(VisitorInfoVisible(second));
    follow(QString("zarazi://visit_ignore?site_id=%1").arg(first));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !VisitorInfoVisible(second); }));

    inDialog("Sorvane", [](QDialog &dialog) {
        control<QCheckBox>(dialog, "chNoShow").click();
        press(dialog, QDialogButtonBox::Close);
    });
    VisitorForm_ShowModal(second);
    EXPECT_FALSE(VisitorInfoIgnore());
    EXPECT_FALSE(VisitorInfoVisible(first));
}

} // namespace
