/*
 * Fills the template ReportExport.htm with names, dates and blocks, and leaves the HTML in the
 * caller's page object along with the pictures it refers to. Most places are found by their aid
 * marks, and repeated parts are clones of a pattern that is removed afterwards. The blocks come as
 * one flat list, report after report, with one block for each project in the projects' order. The
 * document is turned into text at the very end, so any change to the tree has to come before that.
 */
#include "dashboard/Export.h"
#include "dashboard/Catalogue.h"
#include "framework/contracts/ReportHead.h"
#include "jxReport/Branding.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqExport/Logo.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QFileInfo>

namespace dashboard {

using zqExport::TExportPage;
using zqxml::THtmlDocument, zqxml::TXmlNode;
using Pictures = QMap<QString, QByteArray>;

namespace {

// Includes the parent itself, because a cloned pattern may carry the mark on its own top element.
// The result is an empty node when there is no such mark. The mark goes into the XPath as it is,
// so it must not contain an apostrophe.
TXmlNode marked(TXmlNode parent, const char *mark)
{
    return parent.EvalSingleNode(QString("descendant-or-self::*[@aid='%1']").arg(mark));
}

// The user may have left any mark out of the template.
void setText(TXmlNode parent, const char *mark, const QString &text)
{
    if (TXmlNode node = marked(parent, mark))
        node.SetText(text);
}

// Each copy goes right before the pattern, which keeps them in order: a count of 3 gives 0, 1, 2,
// pattern, and then the pattern is removed. A count of 0 just removes it. A copy is already in the
// tree when it is filled.
void repeat(TXmlNode pattern, qsizetype count, const std::function<void(TXmlNode copy, qsizetype index)> &fill)
{
    if (!pattern)
        return;
    for (qsizetype i = 0; i < count; ++i)
        fill(pattern.InsertPrevSibling(pattern.Clone()), i);
    pattern.Free();
}

// The pictures come along under names that begin with the prefix.
void addHtml(TXmlNode parent, const QString &html, const Pictures &pictures, const QString &prefix, TExportPage &page)
{
    // The div gathers html with several top elements or bare text into a single node that can be
    // cloned as a whole.
    const auto piece = THtmlDocument::CreateFromMemory(("<body><div>" + html + "</div></body>").toUtf8(), "utf-8");
    const TXmlNode holder = parent.AppendChild(piece.GetRootNode().EvalSingleNode("//body/div").Clone());
    QHash<QString, QString> addresses;
    const auto images = holder.EvalExpression(".//img");
    for (TXmlNode image : images.GetAsNodeSet()) {
        const QString source = image.GetAttrValue("src");
        // An image that isn't among the given pictures keeps its address.
        if (!pictures.contains(source))
            continue;
        // A picture that is used several times is added to the page once. The prefix keeps equal
        // file names of different blocks apart, as in block0_a.png and block1_a.png.
        if (!addresses.contains(source))
            addresses[source] = page.AddFile(prefix + QFileInfo(source).fileName(), pictures[source]);
        image.SetAttrValue("src", addresses[source]);
    }
}

void addBranding(TXmlNode root, TExportPage &page)
{
    const auto branding = jxReport::NewBranding();
    for (const auto &[mark, name] : {std::pair{"reporttoptitle", "report_header"}, {"reportbottomtitle", "report_footer"}}) {
        Pictures pictures;
        for (auto picture = branding->FindObject(name); picture; picture = picture->Next())
            pictures[picture->GetAttrValue("filename")] = picture->GetData();
        TXmlNode place = marked(root, mark);
        // Without text of its own, the header or footer takes its place out of the page.
        if (const QString html = branding->GetAttrValue(name); place && !html.isEmpty())
            addHtml(place, html, pictures, QString(name) + u'_', page);
        else if (place)
            place.Free();
    }
    TXmlNode image = marked(root, "logofile");
    if (const auto logo = branding->FindObject("replogo"); image && logo) {
        image.SetAttrValue("src", page.AddFile(QFileInfo(logo->GetAttrValue("filename")).fileName(), logo->GetData()));
        image.SetAttrValue("width", zqExport::LogoOf(logo->GetData()).Width);
    } else if (image) {
        image.Free();
    }

    if (TXmlNode style = root.EvalSingleNode(".//head/style")) {
        // Each sheet goes directly behind the template's own style, so the one added last stands
        // nearer to it. The order becomes template, GetCSSFilename, layout.css, and with equal
        // selectors layout.css wins. A file that doesn't exist is skipped.
        for (const QString &file : {TemplateFile("layout.css"), zqVaxoUtils::GetCSSFilename()}) {
            if (QFileInfo(file).isFile())
                style.InsertNextSibling(style.Clone()).SetText(QString::fromUtf8(platform::readFile(file)));
        }
    }
}

// The object element only marks the spot: it is removed, and the content is appended to its
// parent, followed by the age and the trouble if there are any. A cell without that element stays
// as it is. The index goes into the picture names, so it must differ for each block of the page.
void addBlock(TXmlNode cell, const TBlockReport &block, qsizetype index, bool isNarrow, TExportPage &page)
{
    TXmlNode object = cell.EvalSingleNode(".//*[@classid='xHtmlViewer']");
    if (!object)
        return;
    // Taken before the object is freed, as its parent can't be asked for afterwards.
    TXmlNode place = object.GetParent();
    object.Free();
    const auto say = [&](const char *kind, const QString &text) {
        const QString facts = jxReport::WithoutAdvice(text);
        TXmlNode line = place.AppendElement("p");
        line.SetAttrValue("class", kind);
        // When nothing is left of the text without its advice, the line for missing data is shown
        // instead of an empty paragraph.
        line.SetText(facts.isEmpty() ? BlockText("nodata") : facts);
    };
    const TBlockContent &content = block.Content;
    if (content.Chart) {
        PlotwiseImpl::TXGraphicExporter picture(content.Chart->Chart(), "PNG");
        if (isNarrow) // shrunk to its cell, its text would be too small to read
            picture.SetSize(348, 162);
        picture.SetScale(2); // it gets printed
        TXmlNode image = place.AppendElement("img");
        image.SetAttrValue("class", "chart");
        image.SetAttrValue("alt", block.Report.Title());
        image.SetAttrValue("src", page.AddFile(QString("chart%1.png").arg(index), picture.Bytes()));
    } else if (content.Kind == TBlockContent::Report) {
        addHtml(place, content.Html, content.Pictures, QString("block%1_").arg(index), page);
    } else {
        say("state", TextInPlaceOf(content));
    }
    if (const QString age = AgeOf(content); !age.isEmpty())
        say("state", age);
    if (const QString trouble = block.Trouble(); !trouble.isEmpty())
        say("trouble", trouble);
}

} // namespace

void Export(const QString &profileName, const QList<Ref<core::ISiteGeneric>> &projects, const QList<TBlockReport> &blocks,
    const QStringList &additions, TExportPage &page)
{
    const auto document = THtmlDocument::CreateFromFile(TemplateFile("ReportExport.htm"));
    const TXmlNode root = document.GetRootNode();
    // Read once, so the date and the time belong together even when midnight passes in between.
    const QDateTime now = QDateTime::currentDateTime();
    setText(root, "headertitle", tr("Project performance overview"));
    setText(root, "reportdescription", tr("View the summary of the most important tasks performed and the most important parameters monitored."));
    setText(root, "reportcreationdate", QLocale().toString(now.date(), QLocale::LongFormat) + u' ');
    setText(root, "reportcreationtime", u' ' + QLocale().toString(now.time(), QLocale::ShortFormat));
    setText(root, "profilename", profileName);
    repeat(marked(root, "reportsitename"), projects.size(), [&](TXmlNode line, qsizetype i) {
        setText(line, "firstreportsitename", projects[i]->GetDescription());
        setText(line, "reportsitelink", platform::readableUrl(projects[i]->GetUrl()));
        if (TXmlNode link = marked(line, "reportsitelink"))
            link.SetAttrValue("href", projects[i]->GetUrl());
    });
    repeat(marked(root, "sitename"), projects.size(), [&](TXmlNode cell, qsizetype i) {
        setText(cell, "sitenametext", projects[i]->GetDescription() + " : " + platform::readableUrl(projects[i]->GetUrl()));
    });

    TXmlNode titles = marked(root, "plugintemplate"), rows = marked(root, "reporttemplate");
    // Other marks may be missing, but not these two rows: the loop below uses their first cells
    // without testing them.
    if (!titles.FirstElement("td") || !rows.FirstElement("td"))
        throw Exception(tr("The template %1 has no place for the reports.").arg(TemplateFile("ReportExport.htm")));
    // Steps from report to report. With 3 projects and 6 blocks, first is 0 and then 3, and first
    // / 3 picks additions 0 and 1. This needs at least one project when there are blocks, and a
    // full set of blocks for every report.
    for (qsizetype first = 0; first < blocks.size(); first += projects.size()) {
        const TXmlNode title = titles.InsertPrevSibling(titles.Clone());
        const QString addition = additions.value(first / projects.size());
        title.FirstElement("td").SetAttrValue("colspan", QString::number(projects.size()));
        setText(title, "pluginname", blocks[first].Report.Title());
        setText(title, "plugintitle", addition.isEmpty() ? addition : u'(' + addition + u')');
        // Also inserted before the title pattern, and so right after the title just made. Its
        // first cell is then repeated for each project; with more than two projects the charts are
        // drawn for narrow cells.
        repeat(titles.InsertPrevSibling(rows.Clone()).FirstElement("td"), projects.size(),
               [&](TXmlNode cell, qsizetype i) { addBlock(cell, blocks[first + i], first + i, projects.size() > 2, page); });
    }
    titles.Free();
    rows.Free();
    if (TXmlNode table = root.EvalSingleNode(".//table[@class='blocks']")) // many projects scroll sideways
        table.SetAttrValue("style", QString("min-width: %1px").arg(projects.size() * 230));

    addBranding(root, page);
    page.Html = document.SaveToDoc();
}

} // namespace dashboard
