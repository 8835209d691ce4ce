#include "core/Coreinst.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "framework/contracts/Report.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include <QWidget>
#include <gtest/gtest.h>

using namespace jxReport;

namespace {

struct Report : Object<IjxReport>
{
    Ref<jxFactory::IjxData> GetData() override { return {}; }
    Ref<IInterface> GetRenderer(const Guid &) override { return {}; }
    void Print() override { done << "print"; }
    void Preview() override { done << "preview"; }
    void Export() override { done << "export"; }
    void Mail(const Letter &letter) override { done << (letter.format == IreportRendererMHT::iid ? "mail" : "?"); }
    QStringList done;
};

struct Message : Object<IjxReportMessage>
{
    void Add(const Ref<IjxReport> &) override {}
    void Send(const IjxReport::Letter &) override { ++sent; }
    int sent = 0;
};

} // namespace

TEST(ReportCommands, ReachTheReport)
{
    QWidget tool;
    const auto report = std::make_shared<Report>();
    const auto message = std::make_shared<Message>();
    Ref<IInterface> given = query<IInterface>(report);
    auto *reports = new zqVaxoCtrls::TjxReportMgr(&tool, [&] { return given; });
    core::Core()->Register("jxEMail", std::make_shared<Object<IInterface>>());
    for (const int command : {1, 2, 3, 4, 5})
        reports->SetEnabled(zqVaxoCtrls::ReportAction(command), true);
    core::Core()->Register("jxEMail", {});
    const auto choose = [&](int command) { platform::sendMessage(platform::handleOf(&tool), 3038, command); };
    for (const int command : {1, 2, 3, 4, 5})
        choose(command);
    EXPECT_EQ(report->done, QStringList({"print", "preview", "export", "mail"}));
    given = query<IInterface>(message);
    choose(1);
    choose(4);
    EXPECT_EQ(message->sent, 1);
    given.reset();
    EXPECT_THROW(choose(1), Abort) << "ends without a word";
}
