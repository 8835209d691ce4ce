#pragma once
// What all tests of a query tool find when they begin: the projects, the room's own search engines, and open databases.
#include "JXSECmn/Fib.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include <gtest/gtest.h>

template<class Engines>
class Surroundings : public testing::Environment
{
public:
    explicit Surroundings(const QString &database) : m_database(database) {}

private:
    void SetUp() override
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        Engines::offer();
        m_kept = {JXSECmn::ToolDatabase(m_database), JXSECmn::ToolDatabase("SEKB")}; // connecting takes longer than most tests
    }
    void TearDown() override { m_kept.clear(); }

    const QString m_database;
    QList<std::shared_ptr<platform::Database>> m_kept;
};
