/*
 * Tests the XML, HTML and XSLT wrappers, mostly by parsing a short text, changing it through node
 * handles and comparing the text that is saved. Nodes are handles into a document, so several
 * tests check what becomes of them when they are freed, moved or outlive their document. Others
 * fix what the parser refuses, how XPath results convert, and how HTML differs from XML in reading
 * and writing. Files are written to temporary folders that vanish with the test.
 */
#include "platform/system/Files.h"
#include "print.h"
#include "zqxml/NameSpaces.h"
#include "zqxml/XmlUtils.h"
#include <QFile>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqxml;

namespace {

TXmlDocument parsed(const QByteArray &text)
{
    return TXmlDocument::CreateFromDoc(text);
}

// Returns the text so that a caller can keep it for comparison. The file is closed on return,
// before anybody reads it.
QByteArray written(const QString &fileName, const QByteArray &text)
{
    QFile file(fileName);
    EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(text) == text.size());
    return text;
}

TEST(Xml, IsReadChangedAndWritten)
{
    TXmlDocument document = parsed("<site>\n <page id='1'>Home</page>\n <!-- c --><page id='2'/></site>");
    TXmlNode root = document.GetRootNode();
    QStringList ids;
    for (TXmlNode page : root.Elements("page")) {
        ids << page.GetAttrValue("id");
        // Frees the element the loop stands on: the iteration must have its next element without
        // asking the freed one.
        if (ids.size() == 1)
            page.Free();
    }
    EXPECT_EQ(ids, QStringList({"1", "2"}));
    TXmlNode page = root.AppendElement("page");
    page.SetAttrValue("id", QStringLiteral("<\"&\u00e9"));
    // SetText takes the text literally, so "&lt;" is saved as "&amp;lt;". The control character
    // can't stand in XML and is dropped.
    page.SetText("AT&T &lt;\x01");
    EXPECT_EQ(document.SaveToDoc(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                                    "<site><!-- c --><page id=\"2\"/><page id=\"&lt;&quot;&amp;\xc3\xa9\">AT&amp;T &amp;lt;</page></site>\n");
    // A node that isn't found is a null handle, and calls on it give null handles again, so chains
    // need no checks between.
    EXPECT_FALSE(root.FirstElement("missing").GetChildren().GetNext().GetParent());
    EXPECT_FALSE(root.GetParent());
    EXPECT_THROW(root.AppendElement("no name"), Exception);
}

TEST(Xml, ContentTakesReferencesAndKeepsAmpersands)
{
    TXmlDocument document = parsed("<a/>");
    TXmlNode a = document.GetRootNode();
    // Unlike SetText, SetContent resolves references: "&#x41;" becomes A. What is no reference
    // known to XML, such as "&copy;" or a lone ampersand, stays as text.
    a.SetContent("R&D &amp; &#x41;&lt;&copy; &");
    EXPECT_EQ(a.GetContent(), "R&D & A<&copy; &");
    EXPECT_EQ(parsed(document.SaveToDoc()).GetRootNode().GetContent(), a.GetContent());
}

TEST(Xml, AnElementHasOneCDataBlock)
{
    TXmlDocument document = parsed("<a><![CDATA[1]]><b/><![CDATA[2]]></a>");
    TXmlNode a = document.GetRootNode();
    // Replaces both old blocks by one at the end. "]]>" would close the block early, so it is
    // split over two sections, which getCDataBlock joins again.
    a.setCDataBlock("x]]>y");
    // The XML declaration and its line break take 39 characters; mid(39) skips them here and
    // below.
    EXPECT_EQ(document.SaveToDoc().mid(39), "<a><b/><![CDATA[x]]]]><![CDATA[>y]]></a>\n");
    EXPECT_EQ(parsed(document.SaveToDoc()).GetRootNode().getCDataBlock(), "x]]>y");
}

TEST(Xml, RefusesWhatIsNoDocument)
{
    // A null array and an empty one give different messages. The last entry is well formed, so it
    // is the depth of 300 that is refused, not an absent end tag.
    const struct { const char *what; QByteArray text; const char *message; } cases[] = {
        {"no text", {}, "can't create memory parser context (null)"},
        {"an empty text", "", "can't create memory parser context (bad BSTR)"},
        {"an open element", "<a><b></b>", "document not well formed"},
        {"a broken gzip stream", "\x1f\x8b\x08xxxxxxxx", "document not well formed"},
        {"endless depth", QByteArray("<a>").repeated(100000), "document not well formed"},
        {"closed depth", QByteArray("<a>").repeated(300) + QByteArray("</a>").repeated(300), "document not well formed"},
    };
    for (const auto &c : cases) {
        try {
            TXmlDocument::CreateFromDoc(c.text);
            // Reached only if nothing was thrown.
            ADD_FAILURE() << c.what;
        } catch (const Exception &error) {
            EXPECT_EQ(error.text(), c.message) << c.what;
        }
    }
}

TEST(Xml, EntitiesStayWithinTheDocument)
{
    QTemporaryDir folder;
    const QByteArray secret = written(folder.filePath("file"), "secret");
    const QByteArray url = folder.filePath("file").toUtf8();
    // Three ways to name an outside file: a general entity, a parameter entity and an XInclude.
    // Refusing the text is as good as leaving the content out, hence the empty catch below.
    const QByteArray texts[] = {
        "<!DOCTYPE a [<!ENTITY x SYSTEM 'file://" + url + "'>]><a>&x;</a>",
        "<!DOCTYPE a [<!ENTITY % x SYSTEM 'file://" + url + "'> %x;]><a/>",
        "<a xmlns:i='http://www.w3.org/2001/XInclude'><i:include parse='text' href='" + url + "'/></a>",
    };
    for (const QByteArray &text : texts) {
        try {
            EXPECT_FALSE(TXmlDocument::CreateFromDoc(text).SaveToDoc().contains(secret)) << text.toStdString();
        } catch (const Exception &) {
        }
    }
    // Entities and default attributes declared inside the document still work: "in" from the
    // entity and "d" from the default.
    const TXmlDocument own = parsed("<!DOCTYPE a [<!ENTITY x 'in'><!ATTLIST a b CDATA 'd'>]><a>&x;</a>");
    EXPECT_EQ(own.GetRootNode().GetContent() + own.GetRootNode().GetAttrValue("b"), "ind");

    // Every level repeats the one below ten times, so e8 stands for 100 million copies of e0. It
    // is tried in content and in an attribute, which both have to throw.
    QByteArray bomb = "<!DOCTYPE a [<!ENTITY e0 'aaaaaaaaaaaaaaaaaaaa'>";
    for (int i = 1; i < 9; ++i)
        bomb += "<!ENTITY e" + QByteArray::number(i) + " '" + QByteArray("&e" + QByteArray::number(i - 1) + ";").repeated(10) + "'>";
    EXPECT_THROW(TXmlDocument::CreateFromDoc(bomb + "]><a>&e8;</a>"), Exception);
    EXPECT_THROW(TXmlDocument::CreateFromDoc(bomb + "]><a b='&e8;'/>"), Exception);
}

TEST(Xml, LocalFilesAreIncludedWhenAsked)
{
    QTemporaryDir folder;
    written(folder.filePath("part.xml"), "<part/>");
    // The href is relative and is found beside main.xml, not in the working directory.
    written(folder.filePath("main.xml"), "<a xmlns:i='http://www.w3.org/2001/XInclude'><i:include href='part.xml'/></a>");
    EXPECT_FALSE(TXmlDocument::CreateFromFile(folder.filePath("main.xml")).GetRootNode().FirstElement("part"));
    EXPECT_TRUE(TXmlDocument::CreateFromFile(folder.filePath("main.xml"), TXmlDocument::LocalIncludes).GetRootNode().FirstElement("part"));
    EXPECT_THROW(TXmlDocument::CreateFromFile(folder.filePath("none.xml")), Exception);
}

TEST(Xml, PackedFilesAreReadBack)
{
    QTemporaryDir folder;
    TXmlDocument document = parsed("<a/>");
    const QString longText(12'000'000, u'x');
    document.GetRootNode().SetAttrValue("long", longText);
    document.SaveToFile(folder.filePath("a"), 9);
    EXPECT_TRUE(platform::readFile(folder.filePath("a")).startsWith("\x1f\x8b\x08"));
    EXPECT_LT(platform::readFile(folder.filePath("a")).size(), 100'000);
    // Compared inside EXPECT_TRUE because EXPECT_EQ would print twelve million characters on
    // failure.
    EXPECT_TRUE(TXmlDocument::CreateFromFile(folder.filePath("a")).GetRootNode().GetAttrValue("long") == longText);
    EXPECT_THROW(document.SaveToFile(folder.filePath("no/such/folder")), Exception);

    // "<a/>" stored in a gzip member with an extra field, a file name and a comment, without the check at its end
    const QByteArray named = QByteArray::fromHex("1f8b081c000000000003" "0200" "7878" "6e00" "6300" "010400fbff" "3c612f3e");
    // The flags byte 1c is 4 + 8 + 16: extra field, name and comment, all of which must be
    // skipped. The data is one stored block whose length, 4, is followed by its complement.
    EXPECT_TRUE(TXmlDocument::CreateFromDoc(named).GetRootNode().IsElement("a"));
}

TEST(Xml, NodesMoveBetweenDocuments)
{
    TXmlDocument target = parsed("<target/>");
    // Belongs to no document until it is inserted below.
    TXmlNode kept = TXmlNode::Create("free");
    {
        TXmlDocument source = parsed("<s xmlns:n='urn:n'><n:row n:id='1' id='2'>t</n:row><row id='3'/><n:copied/><free a='4'/></s>");
        TXmlNode root = source.GetRootNode();
        // Only the first child moves, not its siblings. Clone leaves the original behind, so
        // n:copied is what the source still holds at the end.
        target.GetRootNode().AppendChild(root.GetChildren());
        target.GetRootNode().AppendChild(root.FirstElement("row"));
        target.GetRootNode().AppendChild(root.FirstElement("copied").Clone());
        kept.AppendChild(root.FirstElement("free"));
        EXPECT_EQ(source.SaveToDoc().mid(39), "<s xmlns:n=\"urn:n\"><n:copied/></s>\n");
    }
    // The source is gone by now. The moved nodes must carry their own declaration of "n", since
    // the one they used stood on its root.
    target.GetRootNode().GetChildren().InsertPrevSibling(kept);
    EXPECT_EQ(target.SaveToDoc().mid(39), "<target><free><free a=\"4\"/></free><n:row xmlns:n=\"urn:n\" n:id=\"1\" id=\"2\">t</n:row>"
                                          "<row id=\"3\"/><n:copied xmlns:n=\"urn:n\"/></target>\n");
    // The new root is taken out of the old tree, and the rest of that tree is no longer saved.
    target.SetRootNode(target.GetRootNode().GetLast().GetPrevious());
    EXPECT_EQ(target.SaveToDoc().mid(39), "<row id=\"3\"/>\n");

    TXmlDocument spaces = parsed("<a><b xmlns:n='urn:n'><n:c n:d='1'/></b></a>");
    TXmlNode b = spaces.GetRootNode().GetChildren();
    spaces.GetRootNode().AppendChild(b.GetChildren());
    // The declaration of "n" goes with b, so n:c must have received its own when it was moved.
    b.Free();
    EXPECT_EQ(spaces.SaveToDoc().mid(39), "<a><n:c xmlns:n=\"urn:n\" n:d=\"1\"/></a>\n");
}

TEST(Xml, AnswersXPath)
{
    TXmlDocument document = parsed("<r xmlns:n='urn:n'><a id=\"it's\"/><a id='5'><b>1</b><b>2</b></a><n:c/></r>");
    TXmlNode root = document.GetRootNode();
    EXPECT_EQ(root.EvalExpression("a/b").GetAsNodeSet().size(), 2);
    // 1 + 2 + 0.9 is 3.9, and the integer is cut, not rounded.
    EXPECT_EQ(root.EvalExpression("sum(a/b) + 0.9").GetAsInteger(), 3);
    EXPECT_EQ(root.EvalExpression("string(a/b)").GetAsString(), "1");
    EXPECT_TRUE(root.EvalExpression("a/b = 2").GetAsBoolean());
    // A node set isn't turned into a string silently: that takes string(). An expression that
    // can't be evaluated gives a null result instead of throwing.
    EXPECT_THROW(root.EvalExpression("a/b").GetAsString(), std::exception);
    EXPECT_FALSE(root.EvalExpression("a["));
    EXPECT_FALSE(root.EvalSingleNode("missing"));
    // Prefixes of the expression come from the list, not from the document; what matches is the
    // URI.
    EXPECT_TRUE(root.EvalSingleNode("y:c", "x=urn:x,y=urn:n"));
    EXPECT_FALSE(root.EvalExpression("y:c", "y="));
    EXPECT_TRUE(root.EvalExpression("namespace::*").GetAsNodeSet().isEmpty());
    EXPECT_EQ(root.EvalSingleNode("a/@id").GetContent(), "it's");
    EXPECT_EQ(root.EvalSingleNode(xmlfmt(u"a[@id=\"%s\"]", {"it's"})), root.GetChildren());
    // xmlfmt sets the quotes itself to suit the value: "5" comes out in single ones, while "it's"
    // above needs double ones. A value with both kinds must still arrive unchanged, and an absent
    // argument throws.
    EXPECT_EQ(xmlfmt(u"%s[@a=\"%s\"]/b[%d]%%", {"x", "5", 7}), "x[@a='5']/b[7]%");
    EXPECT_EQ(root.EvalExpression(xmlfmt(u"string(\"%s\")", {"'\"] | //*['"})).GetAsString(), "'\"] | //*['");
    EXPECT_THROW(xmlfmt(u"%s", {}), Exception);

    EXPECT_EQ(xmlEvalFirstChild(root, u"a"), root.GetChildren());
    // Just a plain child name is accepted; anything with a slash gives a null node, even where
    // XPath would find one.
    for (const auto *path : {u"a//b", u"/a", u"a/", u"a/b"})
        EXPECT_FALSE(xmlEvalFirstChild(root, path));
}

TEST(Html, IsReadLeniently)
{
    const struct { const char *what; QByteArray html, encoding; int options; const char *expected; } cases[] = {
        {"elements are implied", "<p>a<p>b", "", -1, "<html><body><p>a</p><p>b</p></body></html>"},
        {"or not", "<p>a</p>", "", THtmlDocument::NoImpliedElements, "<p>a</p>"},
        {"blanks stay", "<p><b>a</b> <i>b</i></p>", "", THtmlDocument::NoImpliedElements, "<p><b>a</b> <i>b</i></p>"},
        {"the encoding given counts", "<p>\xe9", "windows-1251", -1, "<html><body><p>\xd0\xb9</p></body></html>"},
        {"an unknown encoding doesn't", "<p>a", "nonsense", -1, "<html><body><p>a</p></body></html>"},
    };
    for (const auto &c : cases) {
        const QByteArray html = THtmlDocument::CreateFromMemory(c.html, c.encoding, c.options).SaveToDoc();
        // Starts behind the document type; 7 is the length of the text searched for.
        EXPECT_EQ(html.mid(html.indexOf(".dtd\">\n") + 7).trimmed(), c.expected) << c.what;
    }
    EXPECT_FALSE(THtmlDocument::CreateFromMemory("").GetRootNode().GetChildren());
    const THtmlDocument styled = THtmlDocument::CreateFromMemory("<style></style>", {}, THtmlDocument::NoImpliedElements);
    // "</" would end the style element in a browser, so it is written as "<\/", which script and
    // style text can bear.
    styled.GetRootNode().SetText("a{}</style><script>b()</script>");
    EXPECT_THAT(styled.SaveToDoc().toStdString(), testing::HasSubstr("<style>a{}<\\/style><script>b()<\\/script></style>"));
    // Nesting that the XML parser refuses must be survived here, with the text at the bottom still
    // found.
    const THtmlDocument deep = THtmlDocument::CreateFromMemory(QByteArray("<div>").repeated(100000) + "<p id=x>deep</p>");
    EXPECT_EQ(deep.GetRootNode().GetContent(), "deep");
}

TEST(Html, IsWrittenForBrowsers)
{
    // The page declares windows-1251 and holds two Cyrillic letters in it. Saved, both the
    // declaration and the bytes must be UTF-8. Empty elements keep their end tags, except those
    // like br that have none.
    const QByteArray page = "<html><head><meta http-equiv='Content-Type' content='text/html; charset=windows-1251'><script src=a></script></head>"
                            "<body><td></td><br>\xcf\xc0</body></html>";
    const std::string html = THtmlDocument::CreateFromMemory(page).SaveToDoc().toStdString();
    EXPECT_THAT(html, testing::StartsWith("<!DOCTYPE"));
    EXPECT_THAT(html, testing::HasSubstr("charset=UTF-8\"><script src=\"a\"></script>"));
    EXPECT_THAT(html, testing::HasSubstr("<td></td><br>\xd0\x9f\xd0\x90"));
}

TEST(Html, FilesHoldEntities)
{
    QTemporaryDir folder;
    THtmlDocument::CreateFromMemory("<meta charset=utf-8><p>\xd0\xb9\xc3\xa9").SaveToFile(folder.filePath("a.html"));
    // Files get entities where SaveToDoc writes UTF-8: by name if there is one, otherwise by
    // number, as U+0439 is 1081.
    EXPECT_THAT(platform::readFile(folder.filePath("a.html")).toStdString(), testing::HasSubstr("<p>&#1081;&eacute;</p>"));
    EXPECT_EQ(THtmlDocument::CreateFromFile(folder.filePath("a.html")).GetRootNode().GetContent().trimmed(), QStringLiteral("\u0439\u00e9"));
}

TEST(Xslt, TransformsWithParameters)
{
    QTemporaryDir folder;
    written(folder.filePath("secret.xml"), "<s>secret</s>");
    const TXsltStylesheet stylesheet = TXsltStylesheet::CreateFromDoc(parsed(
        "<x:stylesheet version='1.0' xmlns:x='http://www.w3.org/1999/XSL/Transform'><x:output method='text'/><x:param name='p'/>"
        "<x:template match='/'><x:value-of select='concat($p, //b)'/><x:copy-of select=\"document('" + folder.filePath("secret.xml").toUtf8() + "')\"/></x:template>"
        "</x:stylesheet>"));
    const TXmlDocument source = parsed("<a><b>\xc3\xa9</b></a>");
    // A parameter's value is an XPath expression, so a string needs quotes of its own. The result
    // has nothing from secret.xml although the template copies it: document() yields nothing here.
    EXPECT_EQ(stylesheet.SaveToDoc(stylesheet.ApplyStylesheet(source, {"p", "'x'"})), "x\xc3\xa9");
    EXPECT_THROW(TXsltStylesheet::CreateFromDoc(parsed("<x:stylesheet xmlns:x='http://www.w3.org/1999/XSL/Transform'><x:template/>"
                                                       "</x:stylesheet>")), Exception);
}

TEST(Xml, AttributesTellTheirDeclaredType)
{
    const TXmlDocument document = parsed("<!DOCTYPE r [<!ATTLIST r key ID #REQUIRED kind (a|b) 'a' note CDATA #IMPLIED>]>"
                                         "<r key='k' note='n' free='f'/>");
    const TXmlNode root = document.GetRootNode();
    // An attribute that doesn't exist gives a null handle, whose type is None just as for one
    // without a declaration.
    const auto type = [&](const char *name) { return root.GetAttribute(name).GetAttributeType(); };
    EXPECT_EQ(type("key"), TXmlAttribute::Id);
    EXPECT_EQ(type("kind"), TXmlAttribute::Enumeration);
    EXPECT_EQ(type("note"), TXmlAttribute::CData);
    EXPECT_EQ(type("free"), TXmlAttribute::None);
    EXPECT_EQ(type("missing"), TXmlAttribute::None);
    EXPECT_EQ(root.GetAttribute("note").GetPrevious(), root.GetAttribute("key"));
    EXPECT_FALSE(root.GetAttributes().GetPrevious());
}

TEST(Xml, ANameSpaceGetsAnotherPrefix)
{
    const TXmlDocument document = parsed("<r xmlns:a='urn:a' xmlns:b='urn:b'><b:x/></r>");
    const TXmlNode root = document.GetRootNode();
    // The root declares two name spaces but is in neither, so it has none of its own.
    EXPECT_FALSE(GetNameSpace(root));
    EXPECT_EQ(GetNameSpace(root.FirstElement()).GetHRef(), "urn:b");
    // The second declaration is renamed. The child refers to that declaration, so it is saved as
    // c:x without being touched.
    GetNameSpaceDef(root).GetNext().SetPrefix("c");
    EXPECT_TRUE(document.SaveToDoc().contains("xmlns:c=\"urn:b\"><c:x/>"));
}

} // namespace
