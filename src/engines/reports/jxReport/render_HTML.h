#pragma once
// The web form of a report: a template in which some elements and attributes are instructions. What they say may be a script.
//
//     <h1 render_nodetext=": option('report::fullname')"></h1>       its text, also render_content; render_html: elements, without scripts
//     <p render_if=": option('site::url')">…</p>                     also CHART_EXISTS(id), DATA_EXISTS(id), DATA_NOT_EXISTS(id)
//     <p render_notif=": option('site::url')">…</p>                  the opposite
//     <p render_vorpin=": option('names')"></p>                      each time the next value of a comma text of name=value
//     <a render_href=": option('site::url')">…</a>                   any other attribute
//     <render_include_style src="default.css"></render_include_style>
//     <render_include src="report.htm"></render_include>             what another template has
//     <render_attach src="logo.png"></render_attach>                 so that <img src="logo.png"> shows it; archive="…": from there
//     <table><render_table ref_id="links"></render_table></table>    of the transformation <data ref_id="links" render:from="…"/>
//     <render_xchart ref_id="visits"></render_xchart>                and <xChart ref_id="visits" renderer="…"/>, both below <html>
//
// Templates, their style sheets and files stand below html/ in the definitions.
#include "jxRenderer/jxRenderer.h"
#include "zqExport/ExportPage.h"

namespace jxReport {

class Trenderer_HTML : public jxRenderer::TrendererToFile<IreportRendererFileExt>
{
public:
    explicit Trenderer_HTML(const Ref<IreportDataProcessor> &processor) : TrendererToFile("html", processor) {}

protected:
    void MakePage(zqxml::TXmlNode definition, zqExport::TExportPage &page);

private:
    struct Cells; // of one table: how its columns are written
    void process(zqxml::TXmlNode element);
    void processElement(zqxml::TXmlNode element, const QString &directive);
    bool holds(const QString &condition) const;
    QString nextValue(const QString &list);
    zqxml::TXmlNode findPart(const char *name, const QString &refId) const; // of the definition; none when it isn't wanted
    QByteArray source(const QString &name) const { return processor()->GetStorage()->GetDocument("html/" + name)->GetText(); }
    void attach(zqxml::TXmlNode element, bool refersToOthers);
    void attachFile(const QString &name, QByteArray data, bool refersToOthers);
    QByteArray withReferences(const QByteArray &text) const;
    void refer(zqxml::TXmlNode element) const;
    void include(zqxml::TXmlNode element);
    void includeStyle(zqxml::TXmlNode element);
    void renderChart(zqxml::TXmlNode element);

    QByteArray renderTable(const QString &refId);
    void renderHeader(zqxml::TXmlNode row, const Ref<IreportTree> &tree, const Cells &cells);
    void renderRow(zqxml::TXmlNode row, zqxml::TXmlNode source, const Cells &cells);
    void renderCell(zqxml::TXmlNode cell, zqxml::TXmlNode source);
    void renderItem(zqxml::TXmlNode target, zqxml::TXmlNode item, zqxml::TXmlNode cell);
    void renderText(zqxml::TXmlNode target, zqxml::TXmlNode item, zqxml::TXmlNode cell);
    void renderBar(zqxml::TXmlNode target, zqxml::TXmlNode item) const;
    void renderImage(zqxml::TXmlNode target, zqxml::TXmlNode item);

    // These belong to the page that is being made.
    zqxml::TXmlNode m_definition;
    zqExport::TExportPage *m_page = nullptr;
    QMap<QString, QString> m_attached; // addresses in the page, by what the template calls the files
    QHash<QString, QString> m_images;  // the same of pictures in tables
    QHash<QString, int> m_turns;       // how often render_vorpin has taken from each list
    QList<std::pair<QByteArray, QByteArray>> m_tables; // their rows, by what stands for them until the page is written
};

} // namespace jxReport
