/*
 * Tests the HTML parser with its variants for links and XML, the link extraction built for whole
 * pages, the check for pages that a script fills, and the helpers that search and reorder nodes.
 * Most parser tests turn a tree into one line of text through outline and compare that, so a table
 * row shows page and structure side by side. Other tests read node properties, change a tree and
 * render it, or record the parser's events. Nodes are reached through the parser's Root, and the
 * tests keep the parser alive as long as they use them. One test limits the processor time for
 * very repetitive pages.
 */
#include "JXHtmlLib/JXGetRefs.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "JXHtmlLib/NodeLists.h"
#include "print.h"
#include <QStringBuilder>
#include <ctime>
#include <gtest/gtest.h>

using namespace JXHtmlLib;
using namespace Qt::StringLiterals;

// A tree in one line: name[attributes](children), texts in quotes, comments in braces.
static QString outline(const TjxWideTagNode &node)
{
    QString text;
    if (node.NodeType == ntPCData)
        return u'"' % node.Text % u'"';
    if (node.NodeType == ntComment)
        return u'{' % node.Text % u'}';
    text = node.Name.toString();
    // Types such as the document type print as name and text. The root has type ntNone and an
    // empty name, so an outline starts directly with the bracket around its children.
    if (node.NodeType != ntElement && node.NodeType != ntNone)
        return text % u'{' % node.Text % u'}';
    // A null value means an attribute without "=", an empty one means "=" with nothing after it:
    // checked prints as [checked], alt="" as [alt=].
    for (const TjxWideParam &param : node.Params)
        text += u'[' % param.Name % (param.Value.isNull() ? QString() : u'=' % param.Value) % u']';
    // The slash marks nodes flagged as closed, which tells <br> from an element that merely has no
    // children.
    if (node.Closed)
        text += u'/';
    if (!node.FirstChild())
        return text;
    QStringList children;
    for (const TjxWideTagNode *child = node.FirstChild(); child; child = child->Next())
        children += outline(*child);
    return text + u'(' + children.join(u' ') + u')';
}

template<class Parser>
static QString outlined(const QString &page)
{
    // The outline is made while the parser still exists; only the finished string leaves the
    // function.
    Parser parser;
    parser.Parse(page);
    return outline(parser.Root);
}

TEST(HtmlParser, BuildsTrees)
{
    // The trees pin down how broken markup is read. A new <p> or a block ends an open paragraph,
    // and <td> ends the cell before it, but <tr> does not, so a second row without end tags lands
    // inside the last cell. An end tag also closes what is open within its element; one that
    // matches nothing disappears. A "<" before a blank or a digit stays text. In scripts, quotes
    // and comments hide tags, yet "a<b)c>d" outside quotes does yield a tag named "b)c".
    const struct { const char *what; QString page, tree; } cases[] = {
        {"nothing", u""_s, u""_s},
        {"paragraphs without end tags", u"<p>a<p>b"_s, u"(p(\"a\") p(\"b\"))"_s},
        {"a block ends a paragraph", u"<p>a<div>b</div>"_s, u"(p(\"a\") div(\"b\"))"_s},
        {"empty elements", u"<br><br/><br /><BR>"_s, u"(br/ br/ br/ BR/)"_s},
        {"attributes", u"<a href = \"x y\" title='\"q\"' alt=\"\" checked id=5>t</a>"_s,
         u"(a[href=x y][title=\"q\"][alt=][checked][id=5](\"t\"))"_s},
        {"attributes on lines of their own", u"<a\n\thref=\"1>2\"\r\n\tid\n=\n7\n>t</a\n>u"_s,
         u"(a[href=1>2][id=7](\"t\") \"u\")"_s},
        {"odd quotes", u"<a \"b\" c=d\"e>"_s, u"(a[b][c=de])"_s},
        {"link without quotes", u"<a href=/x/>t</a>"_s, u"(a[href=/x/](\"t\"))"_s},
        {"folders without quotes", u"<base href=/><link rel=canonical href=http://a.test/b/>"_s, u"(base[href=/]/ link[rel=canonical][href=http://a.test/b/]/)"_s},
        {"address without quotes", u"<img src=a.gif/>"_s, u"(img[src=a.gif]/)"_s},
        {"strings and comments of a script", u"<script>a='</p>'; // it's <b>\nb=\"\\\"<i>\" /* <u> */</script>c"_s,
         u"(script(\"a='</p>'; // it's <b>\nb=\"\\\"<i>\" /* <u> */\") \"c\")"_s},
        {"tag in a script", u"<script>if(a<b)c>d</script>e"_s, u"(script(\"if(a\" b)c(\"d\")) \"e\")"_s},
        {"quotes in what looks like a tag in a script", u"<script>if(a<b&&c>d)x='<script>'</script>e"_s,
         u"(script(\"if(a\" b&&c(\"d)x='<script>'\")) \"e\")"_s},
        {"a script within a script", u"<script>x=/'/;y='<script>'</script>e"_s, u"(script(\"x=/'/;y='\" script(\"'\")) \"e\")"_s},
        {"end tag in a script, of what is around it", u"<p><script>f(`</p>`)</script>e</p>f"_s, u"(p(script(\"f(`\" \"`)\") \"e\") \"f\")"_s},
        {"open string in a script", u"<script>/'/</script >e"_s, u"(script(\"/'/\") \"e\")"_s},
        {"style sheet", u"<style>a>b{} /* <p> */</style>e"_s, u"(style(\"a>b{} /* <p> */\") \"e\")"_s},
        {"pictures and texts in a style sheet", u"<p><style>a{b:url(\"data:,<svg><p/></svg>\");c:'</p>'}</style>e"_s, u"(p(style(\"a{b:url(\"data:,<svg><p/></svg>\");c:'</p>'}\") \"e\"))"_s},
        {"open comment in a style sheet", u"<style>/* <p> </style>e"_s, u"(style(\"/* <p> \") \"e\")"_s},
        {"comments", u"<!-- a > b --><!----><!--><!x y><?php z?>"_s, u"({a > b} {} {} {x y} {?php z?})"_s},
        {"document type", u"<!DOCTYPE html PUBLIC \"-//W3C//DTD\"><p>"_s, u"(!DOCTYPE{html PUBLIC \"-//W3C//DTD\"} p)"_s},
        {"document type with a subset", u"<!doctype x [<!ENTITY a \"b\">]>c"_s, u"(!doctype{x [<!ENTITY a \"b\">]} \"c\")"_s},
        {"signs in text", u"a < b > c <3 <"_s, u"(\"a < b > c <3 <\")"_s},
        {"end tag of nothing", u"a</b>c"_s, u"(\"a\" \"c\")"_s},
        {"end tag closes what is open in it", u"<div><b><i>x</div>y"_s, u"(div(b(i(\"x\"))) \"y\")"_s},
        {"unfinished tag", u"a<b c"_s, u"(\"a\" \"b c\")"_s},
        {"arrow in a comment", u"<!-- >> <a href=x>c</a> -->d"_s, u"({>> <a href=x>c</a>} \"d\")"_s},
        {"comment with a slip at its end", u"<!-- a --!>b<!--!> c -->d"_s, u"({a} \"b\" {!> c} \"d\")"_s},
        {"unfinished comment", u"a<!-- c"_s, u"(\"a\" \"-- c\")"_s},
        {"tag in a tag", u"<p <b>x</p>"_s, u"(p[<b](\"x\"))"_s},
        {"table without end tags", u"<table><tr><td>1<td>2<tr><td>3</table>4"_s,
         u"(table(tr(td(\"1\") td(\"2\" tr(td(\"3\"))))) \"4\")"_s},
    };
    for (const auto &c : cases)
        EXPECT_EQ(outlined<TjxWideHTMLParser>(c.page), c.tree) << c.what;
}

TEST(HtmlParser, DialectsForLinksAndXml)
{
    // One page for the links variant, which differs from the plain parser: a script's content
    // stays a single text, so "a<b" starts no tag there and the lone quote does no harm.
    const QString page = u"<?x y?><!DOCTYPE z><a href=http://a.test/>t</a><br/><script>if(a<b)'</script>u"_s;
    EXPECT_EQ(outlined<TjxWideHTMLParserForLinks>(page),
              u"(!?x{y?} !DOCTYPE{z} a[href=http://a.test/](\"t\") br/ script(\"if(a<b)'\") \"u\")"_s);
    // Style and textarea contents are kept as text up to their own end tag, and a template keeps
    // no children, not even when another template is nested in it.
    EXPECT_EQ(outlined<TjxWideHTMLParserForLinks>(u"<style><a><style></style><textarea><a></p></TEXTAREA ><template><template><a></template><a></template>u"_s),
              u"(style(\"<a><style>\") textarea(\"<a></p>\") template \"u\")"_s);
    EXPECT_EQ(outlined<TjxWideHTMLParserForLinks>(u"I <3 <a href=x>cats</a>"_s), u"(\"I <3 \" a[href=x](\"cats\"))"_s);
    // In XML, br is an ordinary element with content, and a p inside a p is nested rather than
    // ending the outer one. The line break after the root element gives no node.
    EXPECT_EQ(outlined<TjxWideXMLParser>(u"<?xml version=\"1.0\"?><r><br><p>1<p>5\" > 4</p></p></br><![CDATA[<x>]]><e/></r>\n"_s),
              u"(xml{} r(br(p(\"1\" p(\"5\" > 4\"))) CDATA{<x>} e/))"_s);
}

TEST(HtmlParser, NodesTellWhereTheyStand)
{
    TjxWideHTMLParser parser;
    parser.Parse(u"<html><body>x<map><area href=a></map><script><b>y</b></script><noframes><a>z</a></noframes></body></html>"_s);
    const TjxWideTagNode *area = parser.Root.Find(u"AREA");
    EXPECT_TRUE(area->InMap && !area->InScript);
    EXPECT_TRUE(parser.Root.Find(u"b")->InScript);
    EXPECT_TRUE(parser.Root.Find(u"a")->InNoframes);
    // The pedigree lists the names from the root down, and the level counts them: html, body, map
    // and area make 4.
    EXPECT_EQ(area->GetPedigree(), u"/html/body/map/area"_s);
    EXPECT_EQ(area->GetLevel(), 4);
    // Counted from 0, and pointing at the name and not at the bracket: <html>, <body>, x and <map>
    // take 6+6+1+5 = 18 characters, so "<" is at 18 and "area" at 19.
    EXPECT_EQ(area->Position, 19);
    EXPECT_EQ(area->TagText, u"area href=a"_s);
    EXPECT_EQ(parser.Root.GetTagsByType(u"*", {ntPCData}).size(), 3u);
    // An empty tag name matches any tag, and attribute names and values are compared without
    // regard to case.
    EXPECT_EQ(parser.Root.GetTagsByParam(u"", u"HREF", u"A").size(), 1u);
}

TEST(HtmlParser, TextAndMarkup)
{
    TjxWideHTMLParser parser;
    parser.Parse(u"<div>a</div><div>b<br>c<!-- x --><b>d</b></div>"_s);
    // Neighbouring blocks are set apart by a space and <br> becomes a line break, while comments
    // and inline tags add nothing.
    EXPECT_EQ(parser.Root.GetPCData(), u"a b\r\ncd"_s);
    // Counts the letters a, b, c and d but not the separators that GetPCData puts between them.
    EXPECT_EQ(parser.Root.GetPCDataLength(), 4);
    parser.Parse(u"<h1><font size=7>S</font>hip<wbr>ping</h1>"_s);
    // Neither <font> nor <wbr> may split a word.
    EXPECT_EQ(parser.Root.GetPCData(), u"Shipping"_s);

    const QString page = u"<!DOCTYPE html><html><body class=\"x\"><!-- c--><img alt='\"'><p>a\n <i>b</i></p></body></html>"_s;
    parser.Parse(page);
    // Rendering must give the page back unchanged, including the single quotes around a value that
    // contains a double quote.
    EXPECT_EQ(parser.Root.Render(), page);
}

TEST(HtmlParser, TreesCanBeChanged)
{
    TjxWideHTMLParser parser;
    parser.Parse(u"<p><b id=1>x</b>y</p>"_s);
    TjxWideTagNode *bold = parser.Root.Find(u"b");
    TjxWideTagNode *style = parser.CreateNode(ntElement, u"style"_s);
    style->AddChild(parser.CreateNode(ntPCData, u"PCDATA"_s, u"z"_s));
    // InsertChild puts the new node in front of the given one.
    bold->GetParent()->InsertChild(bold, style);
    parser.SetParam(bold, u"id"_s, u"2"_s);
    // SetParam replaces the value of an existing attribute and appends one that is missing.
    parser.SetParam(bold, u"class"_s, u"c"_s);
    bold->Next()->Detach();
    EXPECT_EQ(parser.Root.Render(), u"<p><style>z</style><b id=\"2\" class=\"c\">x</b></p>"_s);
}

TEST(HtmlParser, TellsWhatItMeets)
{
    TjxWideHTMLParser parser;
    QStringList events;
    parser.OnStartTag = [&](TjxWideTagNode *node) { events += u'<' % node->Name; };
    parser.OnTag = [&](TjxWideTagNode *node) {
        events += u'+' % node->Name;
        // The handler calls back into the parser that is running. Both calls must be without
        // effect: no event for <other> appears, and the page is read to its end.
        parser.Parse(u"<other>"_s);
        parser.Clear();
    };
    parser.OnEndTag = [&](const QString &name) { events += u'/' % name; };
    parser.OnSyntaxWarning = [&](const QString &message) { events += message; };
    parser.Parse(u"<p>a<br>\n</B>></p>"_s);
    // OnStartTag comes when a tag opens, OnTag when its element is complete, so +p follows all
    // that happened inside the paragraph. Rows and columns count from 1: in the second line the
    // end tag's bracket is at column 4 and the stray one at column 5. The unmatched end tag is
    // still reported to OnEndTag.
    EXPECT_EQ(events.join(u' '), u"<p <br +br End tag found without matching start tag: </b> [Row:2,Col:4] /b "
                                 "Unexpected \">\" encountered [Row:2,Col:5] +p /p"_s);
}

static QString repeated(const char *text, int times)
{
    return QString::fromLatin1(text).repeated(times);
}

TEST(HtmlParser, HostilePagesTakeNoTime)
{
    // Enough repetitions for work that grows with the square of the page to break the time limit
    // below.
    const int many = 20'000;
    QString names;
    for (int i = 0; i < many; ++i)
        names += u"<x%1>"_s.arg(i);
    // The pages stress nesting depth, tags, comments and strings that never end, end tags without
    // a start, many different names, one very long attribute value and null characters. The last
    // literal keeps its embedded null because the suffix passes the length along.
    const QString pages[] = {
        repeated("<div>", many), repeated("<a href=x>", many), repeated("<a href=x><img>", many), repeated("<", many),
        repeated("<b>", many) + repeated("</i>", many), repeated("<p></p><p><b></p>", many), names + names.toUpper(),
        repeated("<a ", many), repeated("<!--", many), repeated("<!-- >", many), repeated("<a b=\"", many), repeated("</", many),
        repeated("<script>'", many), repeated("<style>/*", many), repeated("<frameset><frame src=x>", many),
        repeated("<![", many),
        repeated("<a href=", many) + repeated(">", many), u"<a title=\""_s + repeated("x ", 1'000'000) + u"\">"_s,
        QString(many, QChar(0)) + u"<p\0>"_s,
    };
    for (const QString &page : pages) {
        const std::clock_t start = std::clock(); // other programs may be busy
        TjxWideHTMLParser parser;
        parser.Parse(page);
        // Text and markup aren't compared with anything; making them puts the walks over the tree,
        // 20,000 levels deep for nested divs, into the measured time.
        const QString text = parser.Root.GetPCData(), markup = parser.Root.Render();
        const auto links = GetListReferencesObject();
        links->Init(page, u"http://a.test/"_s);
        links->GetRefs(true, true);
        // Only the start of the page goes into the message, as some pages run to millions of
        // characters.
        EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << page.left(40).toStdString();
    }
}

TEST(LinkExtraction, ListsEachKind)
{
    const auto refs = GetListReferencesObject();
    refs->Init(u"<base href='http://b.test/d/'><a href='x&amp;y' rel=nofollow>A &amp; <b>B</b></a><a href=i><img alt=pic></a>"
               "<a href=o><object></object></a><map><area href=m alt=part></map><a href=MailTo:a@b.test>mail</a><a href=n></a>"
               "<script>'<a href=s>s</a>'</script><noscript><a href=/ns>ns</a></noscript><frameset><frame src=f></frameset>"_s,
               u"http://a.test/"_s);
    const auto listed = [&](bool skipMailLinks) {
        // GetRefs may be called again after a single Init; the second call lists everything anew
        // with numbers from 1.
        const TjxWideRecordRefs found = refs->GetRefs(true, skipMailLinks);
        QStringList lines;
        // The order of the counts follows the type numbers that the lines below contain: 0 text, 1
        // image, 2 map, 3 object, 4 frame.
        for (const int count : {found.TextLinks, found.ImageLinks, found.MapLinks, found.ObjectLinks, found.FrameLinks})
            lines += QString::number(count);
        for (const auto &link : found.Links)
            lines += u"%1 %2 %3 %4 %5"_s.arg(link.Number).arg(link.RefType).arg(link.LinkText, link.LinkURL, link.Rel).trimmed();
        return lines.join(u'\n');
    };
    const QString links = u"1 4  http://b.test/d/f\n2 0 A & B http://b.test/d/x&y nofollow\n3 1 pic http://b.test/d/i\n"
                          "4 3  http://b.test/d/o\n5 2 part http://b.test/d/m\n6 0 "_s;
    // Without the mail link there are two text links and "ns" is number 6; with it there are three
    // and "ns" moves to 7. The frame comes first although it stands last in the page.
    EXPECT_EQ(listed(true), u"2\n1\n1\n1\n1\n"_s + links + u"ns http://b.test/ns"_s);
    EXPECT_EQ(listed(false), u"3\n1\n1\n1\n1\n"_s + links + u"mail mailto:a@b.test\n7 0 ns http://b.test/ns"_s);
}

TEST(Pages, FilledByAScript)
{
    // A page counts as filled if it has a script but no real text, link, field or picture of its
    // own; a waiting message or a hidden input does not speak against it. Sending the visitor
    // elsewhere also counts, even beside a text: "location = '/de/'" does, "location == 'a'" does
    // not. Without any script the answer is false.
    const struct { const char *what, *page; bool isFilled; } cases[] = {
        {"an app", "<title>App</title><style>p { margin: 0 }</style><noscript>Turn on <a href=x>scripts</a></noscript><div id=root></div><script src=a.js></script>", true},
        {"one that shows something meanwhile", "<app-root><svg><text>*</text></svg>\nLoading&hellip;</app-root><script>go('<a>')</script>", true},
        {"one with a form that its script sends", "<title>One moment, please...</title><h1>Please wait while your request is being verified...</h1>"
                                                  "<form action=/z0><input type=hidden name=wsidchk></form><script>go()</script>", true},
        {"a way to another page", "<script>if (a) location = '/de/'; else location.href='/en/'</script><p>Welcome</p>", true},
        {"the same without a script of its own", "<body onload=\"window.location.replace('/de/')\">Welcome</body>", true},
        {"a script that asks where it is", "<script>if (location == 'a' || go(location.href)) b = 1</script><p>Welcome</p>", false},
        {"a field", "<form><input name=q></form><script src=a.js></script>", false},
        {"a text", "<div id=root>Closed today</div><script src=a.js></script>", false},
        {"a link", "<a href=/shop></a><script src=a.js></script>", false},
        {"a picture", "<img src=a.png><script src=a.js></script>", false},
        {"nothing at all", "<title>Empty</title>", false},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(IsFilledByScript(QString(c.page)), c.isFilled) << c.what;
        TjxWideHTMLParser whole;
        // The same answer is expected from a tree that the full parser built, so the result can't
        // depend on which form the caller has.
        whole.Parse(c.page);
        EXPECT_EQ(IsFilledByScript(whole.Root), c.isFilled) << c.what;
    }
}

TEST(HtmlNodes, AreFoundAndMovedByTheirPlace)
{
    TjxWideHTMLParser parser;
    parser.Parse(u"<p>c<!--B-->a</p><i id=x></i><P id=X></P>"_s);
    // The root's children are p, i and P, counted from 0. An index past the end gives null, so the
    // dereferencing relies on this page.
    TjxWideTagNode &first = *GetChild(parser.Root, 0), &last = *GetChild(parser.Root, 2);
    EXPECT_FALSE(GetChild(parser.Root, 3));
    SortChildren(first);
    // The order ignores case: by character codes "B" would come before "a". Rendering adds a blank
    // after the opening of the comment.
    EXPECT_EQ(first.Render(), "<p>a<!-- B-->c</p>");
    EXPECT_EQ(FindText(first, u"c"), 2);
    SetIndex(*first.FirstChild(), 1);
    // Moving "a" behind the comment puts two texts side by side. They stay separate nodes, which
    // the count of visited nodes confirms: the paragraph itself and three children.
    EXPECT_EQ(first.Render(), "<p><!-- B-->ac</p>");
    int visited = 0;
    ForEach(first, [&](TjxWideTagNode &) { ++visited; });
    EXPECT_EQ(visited, 4);

    TjxWideTagNodeList list = GetChildren(parser.Root);
    Sort(list);
    // Sorting by name brings i to the front of the list, but only the list changes: in the tree
    // the node still has index 1.
    EXPECT_EQ(GetIndex(*list[0]), 1);
    EXPECT_EQ(GetTagCount(list, u"p"), 2);
    // Index 1 means the second match, p and P being the same name; sorting must have left these
    // two in their order.
    EXPECT_EQ(FindTagByIndex(list, u"p", 1), &last);
    EXPECT_EQ(FindTagByParam(list, u"p", u"id", u"x"), &last);
    // Gives the node's place among those of the same name, from 0, so it is the counterpart of the
    // search by index.
    EXPECT_EQ(Occurence(list, last), 1);
}
