#include "print.h"
#include "zqxml/XmlUtils.h"
#include <QFile>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqxml;

namespace {

TXmlDocument parsed(const char *text)
{
    return TXmlDocument::CreateFromDoc(text);
}

TEST(Xml, IsReadChangedAndWritten)
{
    TXmlDocument document = parsed("<site>\n <page id='1'>Home</page>\n <!-- c --><page id='2'/></site>");
    TXmlNode root = document.GetRootNode();
    QStringList ids;
    for (TXmlNode page : root.Elements("page")) {
        ids << page.GetAttrValue("id");
        if (ids.size() == 1)
            page.Free();
    }
    EXPECT_EQ(ids, QStringList({"1", "2"}));
    TXmlNode page = root.AppendElement("page");
    page.SetAttrValue("id", QStringLiteral("<\"&\u00e9"));
    page.SetText("AT&T &lt;");
    EXPECT_EQ(document.SaveToDoc(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                                    "<site><!-- c --><page id=\"2\"/><page id=\"&lt;&quot;&amp;\xc3\xa9\">AT&amp;T &amp;lt;</page></site>\n");
    EXPECT_FALSE(root.FirstElement("missing").GetChildren().GetNext().GetParent());
}

} // namespace
