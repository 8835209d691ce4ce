/*
 * Tests the path of a report from its definition to its output: parameters are taken from the
 * list, the transform turns raw tables into new ones, and a renderer reads these through the
 * processor. The templates for HTML pages and their translations are tested on their own. The
 * tests write the definitions they need first and then create the report, as the processor is made
 * from them.
 */
#include "definitions.h"
#include "jxRenderer/jxRenderer.h"
#include "jxReport/Templates.h"
#include "platform/system/Files.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;
using testing::HasSubstr;
using testing::Not;

namespace {

// A renderer for "list" elements that collects what the base class finds for it in a string, so
// the tests can compare it.
class Renderer : public jxRenderer::TrendererToFile<IreportRendererFileExt>
{
public:
    explicit Renderer(const Ref<IreportDataProcessor> &processor) : TrendererToFile("list", processor) {}
    QString GetExtension() const override { return ".txt"; }
    QString text;

private:
    Ref<IrenderedReport> DoRender(zqxml::TXmlNode definition) override
    {
        // The order is title, a sign each for x and y, the rows, then the image. "a'b'+-a=1oK"
        // thus means that x is visible, y is hidden and there is one row.
        text = GetAttr(definition, "title", true) + (IsVisible("x") ? '+' : '-') + (IsVisible("y") ? '+' : '-');
        // An element that does not name its rows has no tree and is still rendered.
        if (const auto tree = QueryTree(definition))
            text += listed(tree);
        text += QString::fromLatin1(FindReportImage("LOGO"));
        return std::make_shared<jxRenderer::TjxRenderedFiles>();
    }
};

} // namespace

TEST(Report, TakesItsParametersFromTheListAndTheTool)
{
    // The report is stored as "B1" but asked for as "b1", since ids are compared without regard to
    // case.
    writeDefinitions({{"r", "<transform/>"}}, "<report id='B1' name='Listed' description='D' plugin='P'><override>"
                                              "<param name='ratio' value='1'/></override><transform id='r'/></report><report id='bare'/>");
    const auto report = newReport("b1");
    const auto params = report->GetData()->Params();
    // Both values are set before the processor is made. The name from the list only fills a gap,
    // so "Mine" stays, while the override element replaces the ratio.
    params->SetValue("report::fullname", "Mine");
    params->SetValue("ratio", "0");
    ASSERT_TRUE(processor(report));
    EXPECT_EQ(params->GetValue("report::fullname"), "Mine");
    EXPECT_EQ(params->GetValue("report::description"), "D");
    EXPECT_EQ(params->GetValue("ratio"), "1");
    EXPECT_EQ(processor(report)->GetOptions()->GetValue("profile"), "branding");
    EXPECT_FALSE(processor(newReport("")));

    const auto manager = core::manager<IreportManager>("jxReport");
    EXPECT_EQ(manager->GetReportNode("B1").GetAttrValue("name"), "Listed");
    EXPECT_EQ(manager->GetReportNode("").GetName(), "viewer");
    const struct { const char *id, *message; } failures[] = {
        {"nobody", "Unknown report id \"nobody\""}, {"bare", "Transform section is missing for report id \"bare\""}};
    for (const auto &c : failures) {
        try {
            processor(newReport(c.id));
            FAIL() << c.id;
        } catch (const Exception &error) {
            EXPECT_EQ(error.text(), c.message);
        }
    }
    // The id belongs to an interface that is neither a renderer of this report nor a data source,
    // so both calls must refuse it.
    EXPECT_THROW(report->GetRenderer(IreportRendererFile::iid), Exception);
    EXPECT_THROW(manager->CreateDataSource(IreportRendererFile::iid), Exception);
}

TEST(Report, TransformsNewDataAnew)
{
    // The transform copies every row of d, with all its objects, into t.
    writeDefinitions({{"r", "<transform><rows ref_id='t'><row transform:FROM='d' transform:OBJECTS='*'/></rows></transform>"}});
    const auto report = newReport("r");
    report->GetData()->Table("d")->AddRow()->SetValue("a", 1);
    EXPECT_EQ(listed(processor(report)->GetTable("t")), "a=1");
    const QString fileName = platform::programFolder() + "/data.xml";
    const auto file = query<jxFactory::IjxPersistObject>(report);
    file->SaveToFile(fileName);
    report->GetData()->Table("d")->AddRow()->SetValue("a", 2);
    // The transform has already run, so the row added since then does not appear.
    EXPECT_EQ(listed(processor(report)->GetTable("t")), "a=1") << "made once";
    const auto former = processor(report);
    // Loading replaces the data by the saved state and drops the processor. The next one
    // transforms again, giving a=1 from the file and the new a=3, while a=2 is gone.
    file->LoadFromFile(fileName);
    EXPECT_EQ(listed(former->GetTable("d")), "a=1") << "a renderer that is still held";
    report->GetData()->Table("d")->AddRow()->SetValue("a", 3);
    EXPECT_EQ(listed(processor(report)->GetTable("t")), "a=1|a=3");
}

TEST(Renderer, FindsItsDefinitionAndWhatItNames)
{
    // Without a name the first list is taken, otherwise the one with that ref_id. The source of
    // the rows is a script that yields "t1", and the image is written in hexadecimal: 6F and 4b
    // are the letters "oK".
    writeDefinitions({{"r", R"(<transform><table ref_id="report_images"><row name="logo" image="6F4b"/></table></transform>
        <render><list title=":'a' + &quot;'b'&quot;" render:from=":'t' + 1" render:depth="2"/><list ref_id="second" title="'it\'s'"/>
            <off IF=":false"/></render>)"}});
    const auto report = newReport("r");
    // The name joins the element and the part to be hidden, so only y is affected.
    report->GetData()->Params()->SetValue("list_y::hidden", true);
    const auto row = report->GetData()->Table("t1")->AddRow();
    row->SetValue("a", 1);
    Renderer renderer(processor(report));
    renderer.Render();
    EXPECT_EQ(renderer.text, "a'b'+-a=1oK");
    renderer.Render("second");
    EXPECT_EQ(renderer.text, "it's+-oK");
    EXPECT_TRUE(renderer.CanRender());
    EXPECT_FALSE(renderer.CanRender("third"));
    EXPECT_FALSE(processor(report)->CheckRender("off"));
    EXPECT_THROW(renderer.Render("third"), jxRenderer::ENoRenderInfo);
}

TEST(Templates, ScriptsFillInAttributes)
{
    // A render_ attribute holds a script whose result replaces an attribute, the text or the
    // content. The two calls for the title give "ab" and "c1".
    const QByteArray page = "<html><body><a " + MakeRenderAttr("nodetext", "<b>it's</b> \"x\"").toUtf8()
        + " render_title=\": 'a%s' .format('b') + 'c%1'.dformat(1)\" render_href=' x '>old</a>"
          "<p render_html=\": '<i onclick=1>n</i><script>x</script><iframe srcdoc=x></iframe>'\">old</p>"
          "<p render_html=\": 'by <b>A</b> &amp;amp; B'\"></p><p render_html=\": '1 < 2'\"></p></body></html>";
    const QString made = QString::fromUtf8(RenderHTMLStr(page, nullptr));
    EXPECT_THAT(made.toStdString(), HasSubstr("title=\"abc1\""));
    EXPECT_THAT(made.toStdString(), HasSubstr("href=\"x\""));
    // Text is escaped and shown as it stands, while HTML below keeps harmless markup but loses its
    // handlers, scripts and frames.
    EXPECT_THAT(made.toStdString(), HasSubstr("&lt;b&gt;it's&lt;/b&gt; \"x\"</a>"));
    EXPECT_THAT(made.toStdString(), HasSubstr("<p><i>n</i></p><p>by <b>A</b> &amp; B</p><p>1 &lt; 2</p>"));
    EXPECT_THAT(made.toStdString(), Not(HasSubstr("render_")));
    // A name that the script does not know must raise an error and not leave an empty attribute.
    EXPECT_THROW(RenderHTMLStr("<p render_a=':nowhere'>", nullptr), Exception);
}

TEST(Templates, TextsAreTranslated)
{
    // The header with the rule for plurals, an entry with two forms, and one without.
    const QByteArray texts[][2] = {{"", "Plural-Forms: nplurals=2; plural=n%10==1 ? 0 : 1;\n"},
                                   {QByteArray("link\0links", 10), QByteArray("Verweis\0Verweise", 16)},
                                   {"page", "Seite"},
                                   {"top", "<b onclick=steal()>oben</b>"}}; // of a stranger's backup
    // The file is put together by hand. The strings are collected separately, because the tables
    // before them need their lengths and positions. Explicit lengths such as 10 and 16 above are
    // needed as the forms of a plural are divided by a zero byte.
    QByteArray file, strings;
    const auto number = [&](qsizetype n) {
        const quint32 value = quint32(n);
        file.append(reinterpret_cast<const char *>(&value), 4);
    };
    // The header has seven numbers, thus 28 bytes. Four originals with 8 bytes each follow at 28,
    // their translations at 60, and the strings begin at 92. There is no hash table.
    for (const qsizetype n : {qsizetype(0x950412DE), qsizetype(0), qsizetype(4), qsizetype(28), qsizetype(60), qsizetype(0), qsizetype(0)})
        number(n);
    for (const int side : {0, 1}) {
        for (const auto &text : texts) {
            number(text[side].size());
            // Taken before the string is appended: the empty first original is at 92, and after
            // its closing zero the next one is at 93. The zero is not part of the length.
            number(92 + strings.size());
            strings += text[side] + '\0';
        }
    }
    const QString folder = platform::programFolder() + "/Locale/xx/LC_MESSAGES";
    QDir().mkpath(folder);
    platform::writeFile(folder + "/report.mo", file + strings);
    const auto translation = NewTranslation("xx");
    EXPECT_EQ(translation->GetText("link"), "Verweis");
    // The rule gives form 0 if the last digit is 1, hence for 21, and form 1 for 12.
    EXPECT_EQ(translation->GetText("link", 21), "Verweis");
    EXPECT_EQ(translation->GetText("link", 12), "Verweise");
    EXPECT_EQ(translation->GetText("page"), "Seite");
    // A translation that brings in markup which its original lacks is not used, and the original
    // is shown.
    EXPECT_EQ(translation->GetText("top"), "top");
    EXPECT_EQ(translation->GetText("other"), "other");
    // The header is stored under the empty text and must not be shown as its translation.
    EXPECT_EQ(translation->GetText(""), "");
    EXPECT_EQ(NewGnuGettextInstance(0)->GetLanguage(), "en");
    EXPECT_THAT(RenderHTMLStr("<p render_nodetext=\":_('link')\"/>", translation).toStdString(), HasSubstr("Verweis"));
}
