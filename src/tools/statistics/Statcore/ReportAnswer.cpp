/*
 * Checks an answer of the service against the report that was asked for, before tables are built
 * from it. The time stamp is read first, then each expected table, then the row counts; the first
 * mismatch throws with a number of its own that tells which check failed.
 */
#include "Statcore/ReportAnswer.h"
#include "platform/objects/Text.h"

namespace Statcore {

bool TReportAnswer::IsFullData(const TReportConfig &config, const TSiteSettings &site) const
{
    // Compares in the site's local time. With a TzBias of -60, data up to 23:30 UTC on March 31
    // reach 00:30 on April 1, so March is complete.
    return ServiceTime.addSecs(-60ll * site.TzBias).date() >= site.PeriodStart(config.Period, config.Date, 1);
}

TReportAnswer CheckAnswer(const Sessionxml::TAnswer &lines, const TStatReport &asked, const TSiteSettings &site)
{
    const auto &[report, config] = asked;
    const auto refuse = [](bool wrong, const QString &number) {
        if (wrong)
            throw Exception(tr("Pomvia internal error #%1.").arg(number));
    };
    TReportAnswer answer{lines};
    answer.ServiceTime = QDateTime::fromString(lines.Value("date_time_spider"), Qt::ISODate);
    // A time without a zone is meant as UTC; this relabels it without shifting the hours.
    if (answer.ServiceTime.timeSpec() == Qt::LocalTime)
        answer.ServiceTime.setTimeSpec(Qt::UTC);
    answer.ServiceTime = answer.ServiceTime.toUTC();
    refuse(!answer.ServiceTime.isValid(), "1");
    for (int table = 0; table < report.TableCount; ++table) {
        const QString text = answer.TableValue(table, "statistic_html_table_data");
        refuse(table && text.isEmpty(), "2");
        auto packet = LoadDataPacket(text);
        refuse(!packet, "3");
        answer.Tables += std::move(*packet);
    }
    if (report.ByBatch) {
        refuse(lines.Number("limit_records") < 1, "4 (" + lines.Value("limit_records") + u')');
        refuse(lines.Number("count_lines") < 1, "5 (" + lines.Value("count_lines") + u')');
    }
    const TDataPacket &first = answer.Tables.first();
    refuse(report.Tendency && std::ranges::count_if(first.Fields.mid(1), &TPacketField::IsNumber) < 3, "7");
    const qsizetype rows = first.Rows.size() - answer.HasSummary(0);
    // Indexed by TPeriod. For April 30 rows are expected, not counting the summary.
    const int steps[] = {24, 7, site.PeriodStart(config.Period, config.Date).daysInMonth(), 12};
    refuse(report.ByTime && !report.FixedTime && rows != steps[config.Period], "8");
    refuse((!report.ByTime && rows < 1) || (report.TableCount > 1 && answer.Tables.last().Rows.isEmpty()), "9");
    return answer;
}

} // namespace Statcore
