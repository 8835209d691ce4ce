#include "JXSECmn/Tools.h"
#include "Posicore/Online.h"
#include "TeaShop.h"
#include "core/Coreinst.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/Session.h"
#include "jxFactory/Data.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <gtest/gtest.h>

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

} // namespace
