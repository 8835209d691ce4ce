/*
 * Turns the XML catalogue of online reports into the structures that the statistics work with. The
 * XML comes from an archive in the program's folder; from it the groups and reports marked for
 * this plugin are taken, in the order of the document. For each report the controls element
 * settles periods, ratio buttons and campaign needs, and the view element settles rows, tables and
 * charts. Several lists of words here follow the order of an enumeration, so the two must change
 * together.
 */
#include "Statcore/Catalogue.h"
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "jxReportOnline/Online.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqUtils/CommaText.h"
#include "zqxml/Xml.h"

using jxReportOnline::DefinitionList, zqxml::TXmlNode;

namespace Statcore {
namespace {

int categoryOf(const QString &group) // "traffic::05"
{
    // The part after the colons counts: "traffic::05" gives 5, and a group without them 0.
    return group.section("::", 1).toInt();
}

// The users' favourites, settings and cached reports are kept under it, so it follows from the code alone: "064a" is 6401.
int idOf(const QString &code)
{
    // Each number has a hundred ids of its own: "064" is 6400, "064a" 6401 and "064b" 6402. Only
    // the fourth character is looked at.
    return code == u"003" ? FirstReport : code.left(3).toInt() * 100 + (code.size() > 3 ? code[3].unicode() - u'a' + 1 : 0);
}

void readControls(TOneReport &report, TXmlNode controls)
{
    const TXmlNode calendar = controls.FirstElement("calendar"), ratio = controls.FirstElement("ratio");
    // One bit per period, Day being the lowest: a mask of 12 is 4 + 8 and allows Month and Year.
    for (const TPeriod period : {Day, Week, Month, Year})
        report.Periods[period] = calendar.GetAttrValue("mask").toInt() & 1 << period;
    report.DefaultPeriod = jxReportOnline::PeriodByName(calendar.GetAttrValue("default"));
    if (const TXmlNode transactions = controls.FirstElement("transactions"))
        report.Transactions = transactions.AttributeExists("mask") ? 2 : 1;
    report.Budget = report.NeedBaseId = bool(controls.FirstElement("campaigns"));
    if (!ratio)
        return;
    // Two fixed places, so that a lone second button keeps its position: its name comes out after
    // an empty one, as in ",Share".
    QStringList names{QString(), QString()};
    const QStringList captions = DefinitionList(ratio.GetAttrValue("text"));
    // Buttons are bits, and the first one listed is the default. For the values 2 and 1 with the
    // captions A and B, RatioButtons becomes 3, DefaultRatio 2 and RatioNames "B,A".
    for (int i = 0; const QString &value : DefinitionList(ratio.GetAttrValue("mask"))) {
        const int button = value == u'1' ? 1 : 2;
        report.RatioButtons |= button;
        report.DefaultRatio = report.DefaultRatio ? report.DefaultRatio : button;
        names[button - 1] = captions.value(i++);
    }
    report.RatioNames = names.join(u',');
}

void readView(TOneReport &report, TXmlNode view)
{
    const auto flag = [&](const char *name) { return view.GetAttrValue(name) == u'1'; };
    const QString rows = view.GetAttrValue("rows");
    // In the order of TPeriod, to which the table builder casts the index: "hours" stands for the
    // steps of a Day, "months" for those of a Year. Other words give -1, and FixedTime stays
    // false.
    const qsizetype fixed = QStringList{"hours", "weekdays", "days", "months"}.indexOf(rows);
    report.ByBatch = rows == u"batches";
    report.FixedTime = fixed >= 0;
    report.FixedTimeKind = int(std::max<qsizetype>(fixed, 0));
    report.ByTime = report.FixedTime || rows == u"time";
    report.Tendency = flag("tendency");
    report.HasLegend = view.AttributeExists("legend");
    report.TableCount = report.HasLegend || view.AttributeExists("second") ? 2 : 1;
    // A legend is the second table and keeps its order, as does a first table of steps.
    report.CanSort = {rows != u"steps", !report.HasLegend};
    // Joined to one text again, which addColumns() splits to give each report link its tip.
    report.LinkTemplates = zqUtils::CommaText(DefinitionList(view.GetAttrValue("tips")));
    report.RefScheme = flag("attribution");

    // Must keep the order of TChartKind, which serves as an index into it and which GraphType
    // takes from it.
    const QStringList kinds{"trends", "pie", "bar", "summary-pie", "summary-bar"}, charts = DefinitionList(view.GetAttrValue("charts"));
    const auto offers = [&](TChartKind kind) { return charts.contains(kinds[kind]); };
    report.Graph = !charts.isEmpty();
    report.ChartOn = report.Graph && !flag("chart_off");
    // The chart listed first is the one shown at the start.
    report.GraphType = report.Graph ? int(kinds.indexOf(charts.first())) : Trends;
    report.GraphLineBar = offers(Trends);
    report.GraphByOneSeries = offers(PeriodPie) || offers(PeriodBar);
    report.GraphSummary = offers(SummaryPie) || offers(SummaryBar);
    report.RotatedAxisText = flag("rotated");
    report.WhatVisible = view.GetAttrValue("series");
    report.Figures = view.GetAttrValue("figures");
    report.OneSeriesNo = view.GetAttrValue("bar_series").toInt();
    report.TimeZonePicture = flag("time_zones");
}

} // namespace

QByteArray ShippedCatalogue()
{
    const QString file = platform::programFile("Templates/jxReport.dat");
    const auto archive = core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchive(file, jxFactory::ReadOnly);
    if (const auto online = archive->FindObject("online"))
        return online->GetData();
    // The caller gets either the catalogue or this exception, not an empty one.
    throw Exception(tr("%1 has no catalogue of online reports.").arg(file));
}

TCatalogue ReadCatalogue(const QByteArray &xml)
{
    const auto document = zqxml::TXmlDocument::CreateFromDoc(xml);
    TCatalogue catalogue;
    for (const TXmlNode group : document.GetRootNode().FirstElement("groups").Elements("group")) {
        // The comparison is case-sensitive: groups carry the name in lower case, reports with a
        // capital.
        if (group.GetAttrValue("group") == u"pomvia") {
            catalogue.Categories.push_back({categoryOf(group.GetAttrValue("id")), group.GetAttrValue("name"), group.GetAttrValue("description"),
                                            group.GetAttrValue("sortOrder").toInt(), group.GetAttrValue("ecommerce") == u'1'});
        }
    }
    for (const TXmlNode element : document.GetRootNode().FirstElement("reports").Elements("report")) {
        // A report that lacks a view can't be laid out here and is skipped, even if it is marked
        // for this plugin.
        if (element.GetAttrValue("plugin") != u"Pomvia" || !element.FirstElement("view"))
            continue;
        TOneReport &report = catalogue.Reports.emplace_back();
        // The id has one character before the code, which idOf() must not see.
        report.Code = element.GetAttrValue("id").mid(1);
        report.Id = idOf(report.Code);
        report.Category = categoryOf(element.GetAttrValue("group"));
        report.Name = element.GetAttrValue("name");
        report.Hint = element.GetAttrValue("description");
        // Counted after the report was added, so the first has 1.
        report.SortOrder = int(catalogue.Reports.size());
        report.Hidden = element.GetAttrValue("not_visible") == u'1';
        readControls(report, element.FirstElement("ctrls"));
        readView(report, element.FirstElement("view"));
    }
    return catalogue;
}

} // namespace Statcore
