// What all tests of the room find when they begin.
#include "Allycore/Database.h"
#include "JXSECmn/Fib.h"
#include "PartnerEngines.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include <gtest/gtest.h>

namespace {

class Surroundings : public testing::Environment
{
    void SetUp() override
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        m_kept = {Allycore::OpenConnection(), JXSECmn::ToolDatabase("SEKB")}; // connecting takes longer than most tests
        PartnerEngines::offer();
    }
    void TearDown() override { m_kept.clear(); }

    QList<std::shared_ptr<platform::Database>> m_kept;
};

const auto *const surroundings = testing::AddGlobalTestEnvironment(new Surroundings);

} // namespace
