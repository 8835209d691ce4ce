/*
 * Turns the data of one block into something a view can show without asking the tool again: a
 * chart, the body of a page with its pictures, or the reason why there is neither. LoadContent
 * gets the report, lets contentOf choose a renderer for it, and then reads from the report's
 * parameters how old and how complete the figures are. Exceptions become kinds of content on the
 * way. The text functions work on finished content alone: TextInPlaceOf speaks for a missing
 * report, AgeOf adds the notes to one that is there.
 */
#include "dashboard/BlockContent.h"
#include "dashboard/Catalogue.h"
#include "framework/contracts/Report.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

namespace dashboard {

using namespace jxReport;

namespace {

const QString Form = QStringLiteral("Dashboard");

// The renderer draws into a chart that belongs to no widget. The changes to title, axis and legend
// come after Render(), so they prevail over what the renderer has set.
TBlockContent chartOf(jxReportTree::IreportRendererChart &renderer, const QString &form)
{
    const auto chart = std::make_shared<XSvxPack::TXSvxChart>();
    renderer.SetChart(*chart);
    renderer.Render(form);
    PlotwiseImpl::TXChart &drawn = chart->Chart();
    drawn.axes.bottom.title.visible = drawn.subTitle.visible = false;
    drawn.axes.bottom.labelsSeparation = 24;
    drawn.legend.visible = true;
    for (int i = 0; i < drawn.SeriesCount(); ++i) {
        for (PlotwiseImpl::TXPoint &point : drawn.Series(i).points) {
            // The whole label has to match: "2025-12-20 00:00:00" becomes a short local date,
            // while "2025-12-20 13:00:00" or a plain word stays as it is.
            if (const QDate day = QDate::fromString(point.label, u"yyyy-MM-dd' 00:00:00'"); day.isValid()) // stored as a moment
                point.label = QLocale().toString(day, QLocale::ShortFormat);
        }
    }
    return {.Kind = TBlockContent::Report, .Chart = chart};
}

// Keeps only what stands inside the body, since the view puts its own page around it. The other
// files are kept under the names by which the page refers to them.
TBlockContent pageOf(IreportRendererHTML &renderer, const QString &form)
{
    static const QRegularExpression body(QStringLiteral("<body[^>]*>(.*)</body>"), QRegularExpression::DotMatchesEverythingOption);
    renderer.SetInMemory(true);
    const auto files = query<IrenderedReportData>(renderer.Render(form));
    if (!files)
        throw Exception(tr("Report was not created"));
    TBlockContent content{.Kind = TBlockContent::Report, .Html = body.match(QString::fromUtf8(files->GetData("index.htm"))).captured(1)};
    for (const QString &name : files->GetNames()) {
        if (name != u"index.htm")
            content.Pictures[name] = files->GetData(name);
    }
    return content;
}

// A form made for the dashboard wins over a general one, whatever the renderer. A report with a
// general chart and a dashboard page is therefore shown as the page; only when neither knows the
// form does the chart come first.
TBlockContent contentOf(IjxReport &report)
{
    const auto chart = report.Renderer<jxReportTree::IreportRendererChart>();
    if (chart->CanRender(Form))
        return chartOf(*chart, Form);
    const auto page = report.Renderer<IreportRendererHTML>();
    if (page->CanRender(Form))
        return pageOf(*page, Form);
    return chart->CanRender() ? chartOf(*chart, {}) : pageOf(*page, {});
}

} // namespace

TBlockContent LoadContent(TDashboardBlockData &block)
{
    // The Abort that follows a cancel is turned into content here as well, so a caller can't learn
    // of the cancel from an exception.
    try {
        const auto report = block.GetData();
        TBlockContent content = contentOf(*report);
        // A value that can't be converted becomes an invalid date, 0 or an empty text, which AgeOf
        // takes as nothing to tell.
        const auto params = report->GetData()->Params();
        content.Day = params->GetValue("period::date").toDate();
        content.CountsFrom = params->GetValue(core::CountsFrom).toDate();
        content.MissingResults = params->GetValue(core::MissingResults).toInt();
        content.CountsMoreSince = params->GetValue(core::CountsMoreSince).toDate();
        content.Remark = params->GetValue(core::Remark).toString();
        return content;
    } catch (const core::ENoData &) {
        return {.Kind = TBlockContent::NoData};
    } catch (const core::ENotConfigured &error) {
        return {.Kind = TBlockContent::NotConfigured, .Message = error.text()};
    } catch (...) {
        return {.Kind = TBlockContent::Error, .Message = platform::currentExceptionText()};
    }
}

// The file is read at the first call and kept for the life of the process. The state is the name
// of an element under its root.
QString BlockText(const char *state)
{
    static const auto answers = zqxml::TXmlDocument::CreateFromFile(TemplateFile("Answer.xml"));
    return answers.GetRootNode().FirstElement(state).GetContent();
}

QString TextInPlaceOf(const TBlockContent &content)
{
    switch (content.Kind) {
    case TBlockContent::Waiting:
        return BlockText("waiting");
    case TBlockContent::NoData:
        return content.Message.isEmpty() ? BlockText("nodata") : content.Message;
    case TBlockContent::Error:
        return BlockText("error") + u' ' + content.Message;
    default:
        return content.Message;
    }
}

// With 3 missing results and figures of an earlier day it gives "Incomplete (queries not answered
// yet: 3). As of ...".
QString AgeOf(const TBlockContent &content)
{
    QStringList notes;
    if (!content.Remark.isEmpty())
        notes += content.Remark;
    if (content.MissingResults)
        notes += tr("Incomplete (queries not answered yet: %1)").arg(content.MissingResults);
    if (content.CountsMoreSince.isValid())
        notes += tr("Some results are counted only since %1").arg(QLocale().toString(content.CountsMoreSince, QLocale::ShortFormat));
    // CountsFrom takes the place of the day, so the two never appear together. A day that is
    // today's is not mentioned.
    if (content.CountsFrom.isValid())
        notes += tr("Some figures are as of %1").arg(QLocale().toString(content.CountsFrom, QLocale::ShortFormat));
    else if (content.Day.isValid() && content.Day != QDate::currentDate())
        notes += tr("As of %1").arg(QLocale().toString(content.Day, QLocale::LongFormat));
    return notes.join(". ");
}

} // namespace dashboard
