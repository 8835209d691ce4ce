/*
 * Tests the IdStore in memory: slots numbered by int that hold a value or a child store, the link
 * from child to parent, and deep copies. Putting something into a slot replaces what was there and
 * detaches a child.
 */
#include "print.h"
#include "zqDataStore/uIdStore.h"
#include <gmock/gmock.h>

using namespace zqDataStore;
using testing::ElementsAre;

TEST(IdStore, SlotsHoldValuesOrChildren)
{
    auto store = IdStore_Create();
    store->GetChild(-3);
    EXPECT_EQ(store->GetNextId(), 0);
    store->SetValue(10, "text");
    EXPECT_EQ(store->AddChild()->GetId(), 11);
    EXPECT_THAT(store->GetIds(), ElementsAre(-3, 10, 11));
    EXPECT_TRUE(store->IsChild(11) && store->IsValue(10) && !store->IsValue(-3) && !store->IsChild(5));
    EXPECT_EQ(VarAsIdStore(store->GetValue(-3)), store->GetChild(-3));
    EXPECT_EQ(store->GetValue(5, 7), 7);

    EXPECT_FALSE(store->IsEmpty());
    // Asking for a child where a value is drops the value. IsEmpty then holds despite three slots,
    // as none contains a value.
    auto replaced = store->GetChild(10);
    EXPECT_EQ(replaced->GetParent(), store);
    EXPECT_TRUE(store->IsEmpty());
    store->SetValue(10, 1);
    EXPECT_EQ(replaced->GetParent(), nullptr);
    // An invalid QVariant removes the slot, so Delete finds nothing.
    store->SetValue(10, {});
    EXPECT_FALSE(store->Delete(10));
}

TEST(IdStore, AChildHasOneParent)
{
    auto root = IdStore_Create(), other = IdStore_Create();
    auto child = root->GetChild(1);
    child->SetValue(1, 5);
    other->SetChild(7, child);
    EXPECT_EQ(root->GetCount(), 0);
    EXPECT_EQ(child->GetParent(), other);
    EXPECT_EQ(child->GetId(), 7);

    child->SetChild(2, other); // would lie below itself
    EXPECT_EQ(child->GetCount(), 1);
    // A child does not keep its parent alive; its link becomes null.
    other.reset();
    EXPECT_EQ(child->GetParent(), nullptr);
    EXPECT_EQ(child->GetValue(1), 5);
}

TEST(IdStore, CopiesAreDeep)
{
    auto root = IdStore_Create();
    root->GetChild(1)->GetChild(2)->SetValue(3, "deep");
    auto copy = root->Clone();
    root->GetChild(1)->GetChild(2)->SetValue(3, "changed");
    EXPECT_EQ(copy->GetChild(1)->GetChild(2)->GetValue(3), "deep");
    EXPECT_EQ(copy->GetChild(1)->GetParent(), copy);

    // The source lies inside the target and must outlive the replacement of its own parent's
    // content.
    root->Assign(root->GetChild(1)); // of its own content
    EXPECT_EQ(root->GetChild(2)->GetValue(3), "changed");
    EXPECT_EQ(root->GetChild(2)->GetParent(), root);
}
