/*
 * Checks how typed values and nested tables are kept in XML, written out and read back. Objects
 * come from one shared factory, and most results are compared as the XML text they produce, so a
 * change in element names, attribute order or number format shows up here. Bags of named values
 * are tested first, then the tree of tables and rows built on the same notation. Some tests also
 * hold on to a row or table after its data object is gone or reloaded.
 */
#include "core/Coreinst.h"
#include "jxFactory/Data.h"
#include "print.h"
#include <QBuffer>
#include <QDateTime>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace jxFactory;
using zqxml::TXmlDocument;

extern "C" Ref<IInterface> CreateManager();

namespace {

// Made on the first call and kept for all tests of the process, so no test may depend on a fresh
// one.
Ref<IjxDataFactory> factory()
{
    static const auto factory = query<IjxDataFactory>(CreateManager());
    return factory;
}

QByteArray xml(const Ref<IInterface> &object) // without declaration
{
    TXmlDocument document = TXmlDocument::Create();
    // A clone goes into the new document, so the object under test keeps its own node.
    document.SetRootNode(query<IXmlObject>(object)->GetNode().Clone());
    // The declaration with its line end takes 39 bytes and is cut off by length. If it were ever
    // written differently, each comparison would be off by the difference.
    return document.SaveToDoc().mid(39).trimmed();
}

TEST(NamedValues, KeepTheirTypes)
{
    const QDate day(2007, 11, 23);
    // The last column is what comes back, which may differ from what went in: an int returns as a
    // 64-bit integer, a date as the start of that day, and null as an empty text. Doubles keep 15
    // significant digits, so 0.1f + 0.2 is stored as 0.300000001490116. True is written as -1.
    const struct { QVariant value; const char *type, *text; QVariant read; } cases[] = {
        {-5, "n", "-5", -5LL},
        {12.5, "f", "12.5", 12.5},
        {0.1f + 0.2, "f", "0.300000001490116", 0.300000001490116},
        {true, "b", "-1", true},
        {false, "b", "0", false},
        {QDateTime(day, QTime(14, 5, 9)), "d", "2007-11-23 14:05:09 ", QDateTime(day, QTime(14, 5, 9))},
        {day, "d", "2007-11-23 00:00:00", day.startOfDay()},
        {QStringLiteral("\u0416"), "c", "\xd0\x96", QStringLiteral("\u0416")},
        {QVariant::fromValue(nullptr), "c", "", ""},
    };
    const auto bag = factory()->NewNamedValues();
    for (const auto &c : cases) {
        // The name is the same each time, so the new value replaces the former one and the XML
        // never holds more than one object.
        bag->SetValue("a", c.value);
        EXPECT_EQ(xml(bag), QByteArray("<data><object ref_id=\"a\" value=\"") + c.text + "\" t=\"" + c.type + "\"/></data>");
        EXPECT_EQ(bag->GetItem(0), c.read) << c.text;
    }
}

TEST(NamedValues, ReadWhatOthersWrote)
{
    // Element names match in any case and foreign elements are skipped, which leaves five values.
    // Of the flags, "yes" counts as false and "TRUE" as true. A date may lack leading zeros, an
    // unreadable one becomes 30 December 1899, and an unknown type is read as text.
    const TXmlDocument document = TXmlDocument::CreateFromDoc(
        "<x><object ref_id='a' t='b' value='yes'/><other/><Object ref_id='b' t='b' value='TRUE'/><object ref_id='c' t='d' value='2007-1-2'/>"
        "<object ref_id='d' t='d' value='soon'/><object ref_id='e' t='?' value='5'/></x>");
    const auto bag = factory()->NewNamedValues(document.GetRootNode());
    EXPECT_EQ(bag->GetCount(), 5);
    EXPECT_EQ(bag->GetItem(0), false);
    EXPECT_EQ(bag->GetItem(1), true);
    EXPECT_EQ(bag->GetItem(2), QDate(2007, 1, 2).startOfDay());
    EXPECT_EQ(bag->GetItem(3), QDate(1899, 12, 30).startOfDay());
    EXPECT_EQ(bag->GetItem(4), "5");
    // Past the end a name is just empty, while asking for the value throws.
    EXPECT_EQ(bag->GetName(5), "");
    EXPECT_THROW(bag->GetItem(5), Exception);
    // Value names, unlike element names, are case-sensitive: there is an "a" but no "A".
    EXPECT_EQ(bag->GetValue("A"), QVariant::fromValue(nullptr));
}

TEST(NamedValues, AreCopied)
{
    const auto from = factory()->NewNamedValues(), to = factory()->NewNamedValues();
    from->SetValue("b", 2);
    from->SetValue("c", 3);
    // Values of the target with other names survive and equal names are overwritten, so b turns
    // from 0 into 2. It stood first here but comes after a in the result.
    to->SetValue("b", 0);
    to->SetValue("a", 1);
    EXPECT_TRUE(to->CopyFrom(from));
    EXPECT_TRUE(to->CopyFrom(to));
    // The factory holds no values, which is reported by false and not by an exception.
    EXPECT_FALSE(to->CopyFrom(factory()));
    QString values;
    for (int i = 0; i < to->GetCount(); ++i)
        values += to->GetName(i) + to->GetItem(i).toString();
    EXPECT_EQ(values, "a1b2c3");
}

TEST(Data, IsATreeOfRows)
{
    const auto data = factory()->NewData();
    // There is no node until something is stored, and FindTable doesn't create one. Table does.
    EXPECT_FALSE(query<IXmlObject>(data)->GetNode());
    EXPECT_FALSE(data->FindTable("t"));
    data->Params()->SetValue("p", 1);
    const auto table = data->Table("t");
    // A new table already counts one value, its ref_id.
    EXPECT_EQ(table->GetCount(), 1);
    const auto row = table->AddRow();
    row->SetValue("a", "x");
    row->AddRow()->SetValue("b", true);
    row->AddRow();
    table->AddRow();
    // Values of a table become plain attributes without a type, whereas those of a row become
    // object elements.
    table->SetValue("caption", QDate(2007, 11, 23));
    EXPECT_EQ(xml(data), "<data><params><object ref_id=\"p\" value=\"1\" t=\"n\"/></params>"
                         "<rows ref_id=\"t\" caption=\"2007-11-23 00:00:00\"><row><object ref_id=\"a\" value=\"x\" t=\"c\"/>"
                         "<rows><row><object ref_id=\"b\" value=\"-1\" t=\"b\"/></row><row/></rows></row><row/></rows></data>");
    EXPECT_TRUE(table->FirstRow()->NextRow());
    EXPECT_FALSE(table->FirstRow()->NextRow()->NextRow());
    EXPECT_TRUE(row->FirstRow()->NextRow());
    EXPECT_FALSE(row->NextRow()->FirstRow());
    EXPECT_FALSE(data->FirstTable()->NextTable());
    // Copying a row into a table throws, unlike the bag, which answers false.
    EXPECT_THROW(table->CopyFrom(row), Exception);
}

TEST(Data, RowsKeepTheirDocument)
{
    // The data object and both parents are temporaries, gone by the next line. The row alone has
    // to keep the document alive.
    const auto row = factory()->NewData()->Table("t")->AddRow()->AddRow();
    row->SetValue("a", 1);
    EXPECT_EQ(row->GetValue("a"), 1);
}

TEST(Data, TakesSimpleTablesAndMerges)
{
    // Simple tables are turned into rows elements and their attributes into text values. The note
    // and the table without a ref_id are dropped, and t is placed after u, which already had the
    // right form.
    const TXmlDocument document = TXmlDocument::CreateFromDoc(
        "<x><Table ref_id='t'><row a='1' b='y'/><note/></Table><table><row a='2'/></table><rows ref_id='u'/></x>");
    const auto data = factory()->NewData(document.GetRootNode());
    EXPECT_EQ(xml(data), "<x><rows ref_id=\"u\"/><rows ref_id=\"t\"><row><object ref_id=\"a\" value=\"1\" t=\"c\"/>"
                         "<object ref_id=\"b\" value=\"y\" t=\"c\"/></row></rows></x>");
    // The conversion works on a copy, so the caller's document still has its tables.
    EXPECT_TRUE(document.GetRootNode().FirstElement("table"));

    const auto target = factory()->NewData();
    // This row must survive the merge, since the incoming u is empty.
    target->Table("u")->AddRow();
    query<IjxDataMerge>(target)->MergeFrom(data);
    EXPECT_TRUE(target->FindTable("u")->FirstRow());
    EXPECT_EQ(target->FindTable("t")->FirstRow()->GetValue("b"), "y");
}

TEST(Data, IsStoredAndReadBack)
{
    QTemporaryDir folder;
    const auto data = factory()->NewData(), copy = factory()->NewData();
    data->Table("t")->AddRow()->SetValue("a", 1);
    query<IjxPersistObject>(data)->SaveToFile(folder.filePath("x"));
    query<IjxPersistObject>(copy)->LoadFromFile(folder.filePath("x"));
    EXPECT_EQ(xml(copy), xml(data));

    QByteArray bytes = "before<data><rows ref_id='u'/></data>";
    QBuffer stream(&bytes);
    stream.open(QIODevice::ReadWrite);
    // Reading starts at the current position, past the six letters of "before".
    stream.seek(6);
    const auto former = copy->Table("t");
    query<IjxPersistObject>(copy)->LoadFromStream(stream);
    // Loading puts a new document in place; the table fetched earlier still reads the old one.
    EXPECT_EQ(former->FirstRow()->GetValue("a"), 1);
    EXPECT_TRUE(copy->FindTable("u"));
    // One byte further the opening bracket is missing. The load throws and leaves the former
    // content untouched.
    stream.seek(7);
    EXPECT_THROW(query<IjxPersistObject>(copy)->LoadFromStream(stream), Exception);
    EXPECT_TRUE(copy->FindTable("u"));
}

} // namespace
