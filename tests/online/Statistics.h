// The stand-in's visitor statistics: `get_stat`, `get_campaign`, `set_campaign`, and the dashboard's reports. It makes up the figures
// for the columns that data/reports/online.xml lists; the same question always gets the same ones.
#pragma once
#include "online/Reports.h"
#include <QDateTime>
#include <QUrl>

// Answers questions about a site's visitors with made-up tables, and keeps a small store of
// campaigns that can be read and changed. addStatisticsCommands() fills `views` from the
// catalogue; a question goes by its report's view to table(), which makes the rows, and then
// through addTable() to a client or into the XML of dashboardData(). Figures are worked out from
// the question, the column and the row, so none are stored. The commands first pass
// asksForPassword(), which holds them back while a password is missing. Changes to campaigns must
// name the current `baseId`.
struct OnlineStatistics
{
    using Attributes = QMap<QString, QString>;
    // The kind decides how a cell is made and which field type it gets. An empty kind is a whole
    // number, or the row's name in the first column. One that begins with a digit is the code of
    // another report, to which each row links.
    struct Column
    {
        QString caption, kind;
        bool isFigure() const { return kind.isEmpty() || kind == "real" || kind == "signed"; }
    };
    struct Table
    {
        QList<Column> columns;
        QList<QStringList> rows;
        QStringList bold;
    };
    struct Campaign
    {
        QString name;
        int type, costType;
    };
    struct Budget
    {
        int campaign;
        QString month, amount;
    };

    QMap<QString, Attributes> views;   // by the report's code
    int lines = 230, batchSize = 50;   // of reports in batches
    QMap<QString, QString> passwords;  // that it asks for, by kind
    QSet<QString> given;               // the kinds that it has got
    QMap<QString, QString> further;    // lines that each report gets, also in place of its own
    QMap<QString, QStringList> names{  // of the rows, by the first column's caption
        {"Browser", {"Chrome", "Safari", "Firefox", "Edge", "Opera", "Samsung Internet"}},
        {"Search engine", {"Google", "Bing", "DuckDuckGo", "Yahoo", "Yandex"}},
        {"Search phrase", {"green tea", "oolong", "tea & cake", "tea shop", "緑茶", "teapot"}},
        {"Country", {"United States", "Germany", "United Kingdom", "Japan", "France", "India", "Canada"}},
        {"Campaign", {"Spring sale", "Newsletter", "Banner on tea.example"}}};
    // `baseId` is the version of the campaign data: it goes up with each accepted change.
    int baseId = 1, percent = 20;
    QMap<int, QString> types{{1, "Search ads"}, {2, "Mail"}};
    QMap<int, Campaign> campaigns{{11, {"Spring sale", 1, 0}}, {12, {"Newsletter", 2, 2}}, {13, {"Banner on tea.example", 0, 1}}};
    QMap<int, Budget> budgets{{21, {11, "2026-9", "1200.5"}}, {22, {12, "2026-9", "0.35"}}, {23, {11, "2026-10", "0"}},
                              {24, {12, "2026-10", "0.4"}}, {25, {13, "2026-10", "15"}}};

    // Fields are "name:type".
    static QString packet(const QStringList &fields, const QList<QStringList> &rows)
    {
        QString xml = R"(<?xml version="1.0" standalone="yes"?><DATAPACKET Version="2.0"><METADATA><FIELDS>)";
        for (const QString &field : fields)
            xml += QString(R"(<FIELD attrname="%1" fieldtype="%2"/>)").arg(field.section(u':', 0, 0), field.section(u':', 1));
        xml += "</FIELDS></METADATA><ROWDATA>";
        for (const QStringList &row : rows) {
            xml += "<ROW";
            // Cells find their field by position, so a row may not be longer than `fields`.
            for (int i = 0; i < row.size(); ++i)
                xml += u' ' + fields[i].section(u':', 0, 0) + "=\"" + row[i].toHtmlEscaped() + u'"';
            xml += "/>";
        }
        return xml + "</ROWDATA></DATAPACKET>";
    }

    // For rows of "time" the period picks the count, otherwise the kind of rows does. A month in
    // February 2026 gives 28 steps, while "days" gives 31 at any date.
    static int stepCount(const QString &rows, const QString &period, QDate date) // 0: they aren't steps of time
    {
        const QMap<QString, int> counts{{"hours", 24}, {"weekdays", 7}, {"days", 31}, {"months", 12},
                                        {"day", 24}, {"week", 7}, {"month", date.daysInMonth()}, {"year", 12}};
        return counts.value(rows == "time" ? period : rows);
    }

    Table table(const QString &columns, const QString &rows, int steps, int batch, const QString &question) const
    {
        Table made;
        for (const QString &column : columns.split(u'|'))
            made.columns.append({column.section(u':', 0, 0), column.section(u':', 1)});
        const QStringList known = names.value(made.columns[0].caption);
        const int first = rows == "batches" ? batch * batchSize : 0;
        // Steps of time go first, then batches: with 230 lines by 50, batch 4 starts at 200 and
        // gets 30 rows, and batch 5 gets none, as the clamp stops at 0. Otherwise each known name
        // gets a row, or there are nine.
        const int count = steps ? steps : rows == "batches" ? std::clamp(lines - first, 0, batchSize) : known.isEmpty() || rows == "groups" ? 9 : int(known.size());
        for (int n = first; n < first + count; ++n) {
            QStringList &row = made.rows.emplace_back();
            // Of nine grouped rows, 1, 4 and 7 are bold.
            if (rows == "groups" && n % 3 == 0)
                made.bold += QString::number(n + 1);
            for (const Column &column : std::as_const(made.columns)) {
                // The row's size so far is the index of the column being filled. The checksum of
                // question, column and row, cut to four hex digits, gives a noise of 0 to 99 that
                // is the same on each call.
                const int place = int(row.size()), noise = onlineCrc(question.toUtf8() + char(place) + QByteArray::number(n)).left(4).toInt(nullptr, 16) % 100;
                // Without steps the figures fall along rows and columns: with no noise, column 1
                // starts with 4500 and 3000, column 2 with 2250 and 1500. The max() keeps the
                // first column, whose place is 0, from dividing by zero.
                const double figure = steps ? (1200.0 + 8 * noise) / std::max(place, 1) : (9000.0 + noise) / (n + 2) / std::max(place, 1);
                // The first test that fits wins, so a first column of web addresses gets those and
                // not names. Past the known names the caption serves: a seventh browser is
                // "Browser 7". Row 11 of paths is "1 - 2 - 2".
                row += column.kind == "number" || (steps && !place) ? QString::number(n + 1)
                    : column.kind == "path"   ? QString("1 - %1 - %2").arg(n % 9 + 1).arg(n / 9 % 9 + 1)
                    : column.kind == "web"    ? QString("http://www.tea.example/page-%1.html").arg(n + 1)
                    : column.kind == "date"   ? "20261009"
                    : column.kind == "time"   ? QString::asprintf("00:%02d:00000", noise % 60)
                    : column.kind == "moment" ? QString::asprintf("20261009T14:%02d:00000", noise % 60)
                    : column.kind == "signed" ? QString::number(noise - 30.5)
                    : !place                  ? known.value(n, column.caption + u' ' + QString::number(n + 1))
                    : column.kind == "real"   ? QString::number(figure / 50, 'f', 2)
                                              : QString::number(int(figure));
            }
        }
        return made;
    }

    // Takes the table by value, because totals and link cells are added to it before it is packed.
    static void addTable(QMap<QString, QString> &answer, const QString &suffix, Table table, bool withSummary)
    {
        // Totals must come before the link cells, while cell i still belongs to column i. Columns
        // that aren't figures get an empty cell, so the row stays as long as the others.
        if (withSummary) {
            QStringList totals{"Total"};
            for (int i = 1; i < table.columns.size(); ++i) {
                double sum = 0;
                for (const QStringList &row : std::as_const(table.rows))
                    sum += row[i].toDouble();
                totals += table.columns[i].isFigure() ? QString::number(sum, 'f', 2) : QString();
            }
            table.rows += totals;
        }
        static const QMap<QString, QString> types{{"real", "r8"}, {"signed", "r8"}, {"number", "i4"}, {"date", "date"}, {"time", "time"}, {"moment", "datetime"}};
        QStringList fields, captions;
        for (int i = 0; const auto &[caption, kind] : std::as_const(table.columns)) {
            fields += QString("col_%1:%2").arg(i).arg(i && kind.isEmpty() ? "i4" : types.value(kind, "string"));
            captions += QString(caption).replace(u',', "\\,");
            // `fields` already counts this column, so its size less one finds the cell even when
            // earlier links have moved it. If column 0 has a link, the fields run col_0, rlink_0,
            // col_1: column 1 is read from cell 2, and a link of its own goes in at 3.
            // Percent-encoding keeps "tea & cake" from ending at its ampersand.
            if (const bool isWeb = kind == "web"; isWeb || (!kind.isEmpty() && kind[0].isDigit())) {
                for (QStringList &row : table.rows) {
                    const QString text = row[fields.size() - 1];
                    row.insert(fields.size(), isWeb ? text : "report=" + kind + "&of=" + QString::fromLatin1(QUrl::toPercentEncoding(text)));
                }
                fields += QString("%1link_%2:string").arg(isWeb ? 'h' : 'r').arg(i);
                // A link has no caption, but the empty one keeps captions and fields in step.
                captions += "";
            }
            ++i;
        }
        answer["statistic_html_table_data" + suffix] = packet(fields, table.rows);
        answer["statistic_html_table_caption" + suffix] = captions.join(u',');
        answer["statistic_html_all" + suffix] = QString::number(withSummary);
        answer["bolded_lines" + suffix] = table.bold.join(u',');
    }

    // Gives the answer's lines by name. A report that can't be shown gets only a reason: 4 for
    // site 0, 0 for an unknown report, 1 for a day in the future.
    QMap<QString, QString> report(const OnlineRequest &request) const
    {
        const Attributes view = views.value(request["report"]);
        const QDate date(request["date_year"].toInt(), request["date_month"].toInt(), request["date_day"].toInt());
        const QDateTime now = QDateTime::currentDateTime();
        if (request["id_site"] == "0")
            return {{"data_empty_reason", "4"}};
        if (view.isEmpty() || date > now.date())
            return {{"data_empty_reason", view.isEmpty() ? "0" : "1"}};
        const QString period = request["period"], rows = view["rows"];
        // Date, site and batch aren't part of the question, so a row has the same figures on other
        // days and sites. Batches differ because their row numbers run on.
        const QString question = request["report"] + period + request["of"] + request["ratio"] + request["page_trans"];
        QMap<QString, QString> answer{{"date_time_spider", now.toString(Qt::ISODate)}, {"stat_all_site_data_id", "a1"}, {"stat_current_site_data_id", "s" + request["id_site"]}};
        addTable(answer, {}, table(view["columns"], rows, stepCount(rows, period, date), request["batch"].toInt(), question), view.contains("charts"));
        if (const QString second = view["second"] + view["legend"]; !second.isEmpty())
            addTable(answer, "_sub_report_1", table(second, {}, 0, 0, question), false);
        if (rows == "batches") {
            answer["count_lines"] = QString::number(lines);
            answer["limit_records"] = QString::number(batchSize);
            answer["statistic_html_all_up"] = QString("%1 lines in all").arg(lines);
        }
        // Counts the hours of today that have begun: at 14:20 this is 15.
        if (rows == "time" && period == "day" && date == now.date())
            answer["max_stat_period"] = QString::number(now.time().hour() + 1);
        if (request.fields.contains("of")) {
            answer["selector_name"] = "Only for:";
            answer["selector"] = request["of"];
        }
        return answer;
    }

    // Both tables number the columns from 1, and must do so alike, because the first one gives the
    // titles for the attributes of the second. The first column only labels the rows and is never
    // listed, so titles start at col_2 at the earliest.
    QByteArray dashboardData(const QString &code, const OnlineReports::Params &params) const
    {
        if (params["id_site"] == "0")
            return "<data/>";
        const Attributes view = views[code];
        const QString period = params["period"];
        // In UTC each day has 24 hours, so the steps added below neither skip nor repeat one when
        // clocks change.
        const QDateTime from(QDate::fromString(params["date_from"].left(10), Qt::ISODate), QTime(0, 0), Qt::UTC);
        Table made = table(view["columns"], view["rows"], stepCount(view["rows"], period, from.date()), 0, code + period);
        QString xml = "<data><table ref_id='columns'>";
        for (int i = 1; i < made.columns.size(); ++i) {
            if (made.columns[i].isFigure())
                xml += QString("<row column='col_%1' title='%2'/>").arg(i + 1).arg(made.columns[i].caption);
        }
        xml += "</table><table ref_id='main'>";
        for (int n = 0; QStringList &row : made.rows) {
            // table() gives a step only as its number, so its moment is put in here: for a day
            // from 2026-10-09, n = 3 becomes "2026-10-09 03:00:00".
            if (view["rows"] == "time")
                row[0] = (period == "day" ? from.addSecs(3600 * n) : period == "year" ? from.addMonths(n) : from.addDays(n)).toString("yyyy-MM-dd hh:mm:ss");
            xml += "<row";
            for (int i = 0; i < row.size(); ++i)
                xml += QString(" col_%1=\"%2\"").arg(QString::number(i + 1), row[i].toHtmlEscaped());
            xml += "/>";
            ++n;
        }
        return xml.toUtf8() + "</table></data>";
    }

    // Each password comes as hex under the user key. A right one is remembered in `given`, so
    // later requests needn't send it again; a missing kind is answered with 1 if nothing came and
    // 2 if it was wrong. The reply must come in without lines, as any line counts as a question.
    bool asksForPassword(const OnlineRequest &request, OnlineReply &reply)
    {
        for (const auto &[kind, password] : passwords.asKeyValueRange()) {
            if (onlineXor(OnlineService::userKey, QByteArray::fromHex(request[kind].toLatin1())) == password.toUtf8())
                given += kind;
            if (!given.contains(kind))
                reply.add("stat_p" + kind.left(1), request[kind].isEmpty() ? 1 : 2);
        }
        return !reply.lines.isEmpty();
    }

    // "7,Mail;3;": gives the values of each line; one without any is deleted.
    static QMap<int, QStringList> changes(const QString &text)
    {
        QMap<int, QStringList> lines;
        // A separator after a backslash doesn't split. Empty pieces are skipped, so takeFirst()
        // has something to take; if an id comes twice, the last one wins.
        for (const QString &line : text.split(QRegularExpression(R"((?<!\\);)"), Qt::SkipEmptyParts)) {
            QStringList values = line.split(QRegularExpression(R"((?<!\\),)"));
            const int id = values.takeFirst().toInt();
            lines[id] = values.replaceInStrings(QRegularExpression(R"(\\\\([,;]))"), "\\1").replaceInStrings("\\\\", "\\");
        }
        return lines;
    }

    void getCampaigns(const OnlineRequest &request, OnlineReply &reply)
    {
        reply.add("base_id", baseId);
        reply.add("percent", percent);
        // A client with the current version gets just the two numbers. A missing base_id reads as
        // 0, which is below the first version, and so gets everything.
        if (request["base_id"].toInt() == baseId)
            return;
        const auto number = [](int value) { return QString::number(value); };
        QList<QStringList> rows;
        for (const auto &[id, name] : types.asKeyValueRange())
            rows.append({number(id), name});
        reply.add("adv_categories", packet({"Id:i4", "adv_category:string"}, std::exchange(rows, {})));
        for (const auto &[id, each] : campaigns.asKeyValueRange())
            rows.append({number(id), number(each.type), each.name, number(each.costType)});
        reply.add("adv_campaigns", packet({"Id:i4", "id_adv_category:i4", "adv_campaign:string", "cost_type:i4"}, std::exchange(rows, {})));
        for (const auto &[id, each] : budgets.asKeyValueRange())
            rows.append({number(id), number(each.campaign), each.month, each.amount});
        reply.add("campaign_data", packet({"Id:i4", "id_adv_campaign:i4", "DT:string", "budget:r8"}, rows));
    }

    // Changes are taken only from a client that knows the current version. Any other gets -1 and
    // nothing is changed, so it can't overwrite what it hasn't seen.
    void setCampaigns(const OnlineRequest &request, OnlineReply &reply)
    {
        if (request["base_id"].toInt() != baseId)
            return reply.add("base_id", -1);
        percent = request["percent"].toInt();
        const auto each = [&](const char *field, auto &&apply) {
            const auto lines = changes(request[field]);
            for (const auto &[id, values] : lines.asKeyValueRange())
                apply(id, values);
        };
        each("adv_categories", [this](int id, const QStringList &values) { values.isEmpty() ? void(types.remove(id)) : void(types[id] = values[0]); });
        // The line brings only type and cost type, so the name is carried over; missing values
        // read as 0.
        each("adv_campaigns", [this](int id, const QStringList &values) { campaigns[id] = {campaigns[id].name, values.value(0).toInt(), values.value(1).toInt()}; });
        each("campaign_data", [this](int id, const QStringList &values) { budgets[id].amount = values.value(0); });
        // Goes up last, so that the answer names the version with these changes in it.
        reply.add("base_id", ++baseId);
    }
};

// `catalogue` is the text of online.xml. With the reports' group it answers for the dashboard too.
inline std::shared_ptr<OnlineStatistics> addStatisticsCommands(OnlineService &service, const QByteArray &catalogue, OnlineReports *reports = nullptr)
{
    const auto statistics = std::make_shared<OnlineStatistics>();
    QString code;
    for (QXmlStreamReader xml(catalogue); !xml.atEnd(); xml.readNext()) {
        // Other reports clear `code`, so what they contain is passed over. The id loses its first
        // character here, and "V" goes in its place for the dashboard.
        if (xml.isStartElement() && xml.name() == u"report")
            code = xml.attributes().value("plugin") == u"Pomvia" ? xml.attributes().value("id").mid(1).toString() : QString();
        if (!xml.isStartElement() || code.isEmpty())
            continue;
        if (xml.name() == u"transform" && reports)
            reports->data["V" + code] = [statistics, code](const OnlineReports::Params &params) { return statistics->dashboardData(code, params); };
        for (const QXmlStreamAttribute &attribute : xml.name() == u"view" ? xml.attributes() : QXmlStreamAttributes())
            statistics->views[code][attribute.name().toString()] = attribute.value().toString();
    }
    // The command runs only when no password is missing; until then the reply holds just the
    // questions. std::invoke() lets `answer` be a lambda or a member function.
    const auto guarded = [&](const char *command, auto answer) {
        service.on(command, [statistics, answer](const OnlineRequest &request, OnlineReply &reply) {
            if (!statistics->asksForPassword(request, reply))
                std::invoke(answer, *statistics, request, reply);
        });
    };
    guarded("get_stat", [](const OnlineStatistics &own, const OnlineRequest &request, OnlineReply &reply) {
        auto lines = own.report(request);
        lines.insert(own.further);
        for (const auto &[name, value] : lines.asKeyValueRange())
            reply.add(name, value);
    });
    guarded("get_campaign", &OnlineStatistics::getCampaigns);
    guarded("set_campaign", &OnlineStatistics::setCampaigns);
    return statistics;
}
