/*
 * Pins down how option values resolve through a chain of parameter sets and how the root of that
 * chain is kept in the registry. The first test builds its own parent and child, so nothing
 * outlives it. The second uses the manager's root, which other tests read too, so it has to load
 * the profile before it reads and put the root back at the end.
 */
#include "Crawlcfg/uConfObjs.h"
#include "platform/objects/Exception.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <gtest/gtest.h>

using Crawlcfg::ILinkedParams;
using Crawlcfg::TBaseLinkedParams;
using platform::Registry;

TEST(Options, AreInheritedUntilSetHere)
{
    const auto parent = std::make_shared<TBaseLinkedParams>();
    const auto child = std::make_shared<TBaseLinkedParams>(parent);
    parent->SetValue("Timeout", 60);
    parent->SetValue("Host", "a.test");
    EXPECT_EQ(child->GetValue("Timeout"), 60);
    // Names are matched with their case, and an unknown one gives an invalid value, not an
    // exception.
    EXPECT_FALSE(child->GetValue("timeout").isValid());
    const Crawlcfg::TSnapshot before = child->GetSnapshot();

    child->SetValue("Timeout", 30);
    parent->SetValue("Host", "b.test");
    EXPECT_EQ(child->GetValue("Timeout"), 30);
    EXPECT_EQ(parent->GetValue("Timeout"), 60);
    EXPECT_EQ(child->GetOwner("Host"), Ref<ILinkedParams>(parent));

    // Restoring brings back "Host" as the child saw it, but the 60 recorded for "Timeout" was
    // inherited, so the child's own 30, set later, stays in front of it.
    ILinkedParams::SetSnapshot(before);
    EXPECT_EQ(child->GetValue("Host"), "a.test");
    EXPECT_EQ(child->GetValue("Timeout"), 30) << "the old value was the parent's";

    child->Delete("Timeout");
    child->Delete("Timeout");
    // Exists asks about the child's own values only, as the parent still holds 60 here.
    EXPECT_FALSE(child->Exists("Timeout"));
}

TEST(Options, OfTheProfileComeFromTheRegistryAndGoBackThere)
{
    const QString work = zqBase::RegProfilesKey() + "\\work";
    Registry::setValue(zqBase::RegProfilesKey(), "LastProfile", "work");
    Registry::setValue(work, "Proxy_Mode", 2);
    Registry::setValue(work, "HTTP_Proxy", "http://proxy.test:8080");
    Registry::setValue(work, "SMTP_Password", "in the clear");
    const auto root = Crawlcfg::ConfigManager()->GetRoot();
    root->Load();
    EXPECT_EQ(root->GetValue("Timeout"), 60);
    // The scheme is dropped when the profile is read.
    EXPECT_EQ(root->GetValue("HTTP_Proxy"), "proxy.test:8080");
    EXPECT_EQ(root->GetValue("SMTP_Password"), "in the clear");
    EXPECT_EQ(root->GetValue("Rpt_Logo_Enabled"), false);
    EXPECT_THROW(root->SetValue("Unheard", 1), Exception);

    root->SetValue("Timeout", 5);
    root->SetValue("SMTP_Password", "secret");
    root->SetValue("Rpt_Logo", "logo.png");
    // The root loaded before this write, so Flush may write only what was changed through the
    // root, or this 7 would be lost.
    Registry::setValue(work, "RetriesCount", 7); // by another process
    const auto options = Crawlcfg::ConfigManager()->CreateLinkedParams(root);
    options->Flush();
    EXPECT_FALSE(root->GetDirty());
    EXPECT_EQ(Registry::value(work, "Timeout"), 5);
    EXPECT_EQ(Registry::value(work, "RetriesCount"), 7);
    EXPECT_FALSE(Registry::value(work, "SMTP_Password").toByteArray().contains("secret"));
    EXPECT_TRUE(Registry::valueNames(zqBase::RegProfilesKey() + "\\default").isEmpty());

    root->Load();
    EXPECT_EQ(root->GetValue("SMTP_Password"), "secret");
    EXPECT_EQ(root->GetValue("Rpt_Logo"), "logo.png");
    EXPECT_EQ(root->GetValue("RetriesCount"), 7);

    Registry::removeValue(zqBase::RegProfilesKey(), "LastProfile"); // the other tests load pages
    root->Load();
}
