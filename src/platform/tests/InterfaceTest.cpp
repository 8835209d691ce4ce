#include "platform/objects/Interface.h"
#include "platform/objects/Typed.h"
#include <gtest/gtest.h>

namespace {

class IPage : public virtual IInterface
{
public:
    static constexpr Iid<IPage> iid{"{31A11616-0FC2-447F-88ED-FF407A3B15C1}"};
    virtual int pages() const = 0;
};
class IPrinter : public virtual IInterface
{
public:
    static constexpr Iid<IPrinter> iid{"{449536E2-1EB5-4845-9C7B-03F4C4F3D9B0}"};
    virtual int copies() const = 0;
};
class Page : public Object<IPage>
{
public:
    int pages() const override { return 3; }
};
class Printer : public Extend<Page, IPrinter>
{
public:
    bool ready = true;
    int copies() const override { return 2; }
    Answer ask(const Guid &wanted) override { return wanted == IPrinter::iid && !ready ? Answer() : Extend::ask(wanted); }
};

} // namespace

TEST(Interface, AnswersByWhatItOffersAndItsState)
{
    auto printer = std::make_shared<Printer>();
    Ref<IPage> page = printer;
    ASSERT_TRUE(query<IPrinter>(page));
    EXPECT_EQ(query<IPrinter>(page)->copies(), 2);
    EXPECT_TRUE(sameObject(page, query<IPrinter>(page)));
    EXPECT_EQ(fromVariant<IPage>(toVariant(query<IPrinter>(page)))->pages(), 3);
    printer->ready = false;
    EXPECT_FALSE(query<IPrinter>(page));
    EXPECT_FALSE(query<IPrinter>(Ref<IPage>(std::make_shared<Page>())));
    EXPECT_FALSE(fromVariant<IPage>(QVariant()));
}

TEST(Interface, ReadsAndWritesGuids)
{
    EXPECT_EQ(IPage::iid.toString(), "{31A11616-0FC2-447F-88ED-FF407A3B15C1}");
    EXPECT_EQ(Guid::parse(u"31a11616-0fc2-447f-88ed-ff407a3b15c1"), IPage::iid);
    EXPECT_TRUE(Guid::parse(u"{31A11616-0FC2-447F-88ED-FF407A3B15C}").isNull());
    EXPECT_NE(Guid::create(), Guid::create());
}

TEST(Typed, FindsTurkishCapitalsAndAccentsThatStandApart)
{
    EXPECT_TRUE(platform::hasTyped("Otel İzmir", "izmir"));
    EXPECT_TRUE(platform::hasTyped("Işıl", "IŞIL"));
    EXPECT_TRUE(platform::hasTyped("pho\u031B\u0309", "PHỞ"));
    EXPECT_FALSE(platform::hasTyped("Ağaç", "agac"));
}
