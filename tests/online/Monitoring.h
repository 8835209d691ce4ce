// The stand-in's site monitoring: `mntControl`, and made-up figures for the reports of `mntView`. A site that it hasn't heard of gets
// the basic services and a primary contact when it is first named.
#pragma once
#include "online/Reports.h"
#include <QDateTime>
#include <vector>

struct OnlineElement
{
    QString name;
    QMap<QString, QString> values{};
    std::vector<OnlineElement> children{};

    static OnlineElement read(const QByteArray &text)
    {
        QXmlStreamReader xml(text);
        return xml.readNextStartElement() ? read(xml) : OnlineElement();
    }
    static OnlineElement read(QXmlStreamReader &xml)
    {
        OnlineElement element{xml.name().toString()};
        for (const QXmlStreamAttribute &attribute : xml.attributes())
            element.values[attribute.name().toString()] = attribute.value().toString();
        while (xml.readNextStartElement())
            element.children.push_back(read(xml));
        return element;
    }
    QByteArray text() const
    {
        QByteArray xml = '<' + name.toUtf8();
        for (const auto &[key, value] : values.asKeyValueRange())
            xml += ' ' + key.toUtf8() + "=\"" + value.toHtmlEscaped().toUtf8() + '"';
        xml += '>';
        for (const OnlineElement &child : children)
            xml += child.text();
        return xml + "</" + name.toUtf8() + '>';
    }
    QString operator[](const QString &key) const { return values.value(key); }
    OnlineElement child(const QString &wanted, const QString &site = {}) const // without a name when there is none
    {
        const auto found = std::ranges::find_if(children, [&](const auto &each) { return each.name == wanted && (site.isEmpty() || each["id_site"] == site); });
        return found == children.end() ? OnlineElement() : *found;
    }
};

struct OnlineMonitoring
{
    using Params = OnlineReports::Params;
    struct Site
    {
        QMap<int, OnlineElement> services, labels; // by sv_id, and by id_cntLabel
    };
    QMap<int, Site> sites;
    QStringList openPorts{"-1", "-2", "80", "443", "25"};
    QMap<QString, QString> speeds{{"0", "184320"}, {"1", "402115"}}; // by host; "-text" is an error
    QList<int> alerted;                                              // the contacts who got a simulated failure
    QString flag = "0";                                              // of the services that are changed from now on
    std::function<void(OnlineElement &answer)> tamper;               // has the last word

    static inline const QMap<int, std::pair<QString, int>> kinds{
        {0, {"HTTP", 80}}, {1, {"Host ping", -1}}, {2, {"DNS lookup", -2}}, {3, {"Download time", 80}}, {4, {"Website content", 80}},
        {7, {"HTTPS", 443}}, {8, {"FTP", 21}}, {9, {"SMTP", 25}}, {10, {"SNPP", 444}}, {11, {"IMAP", 143}}, {12, {"SSH", 22}},
        {13, {"Telnet", 23}}, {14, {"POP3", 110}}, {15, {"Port 1", 3128}}, {16, {"Port 2", 8080}}};

    Site &site(int id)
    {
        if (!sites.contains(id)) {
            for (int type = 0; type < 4; ++type)
                setService(sites[id], {"item", {{"sv_id", QString::number(type)}, {"cs_port", "0"}}}, started());
            OnlineElement owner{"label", {{"cl_Label", "Owner"}, {"cl_Name", "Ann Miller"}, {"cl_Email", "ann@example.org"}, {"cl_EmailReplay", "alerts@example.org"}},
                                {{"service", {{"cl_Failure", "1"}, {"cl_Repeat", "0"}, {"cl_Recovery", "1"}, {"cl_Simulate", "1"}, {"cl_WeekReport", "1"}}}}};
            for (int kind = 0; kind < 5; ++kind) {
                const QByteArray body = kind == 4 ? "REPORT" : "Dear NAME,\r\nplease look after DOMAIN.";
                owner.children.push_back({"cntTemplate", {{"ct_id", QString::number(kind)}, {"ct_Subject", "News of DOMAIN"}, {"ct_Text", body.toBase64()}}});
            }
            setLabel(sites[id], owner);
        }
        return sites[id];
    }

    QString stamp() const { return onlineCrc(sums().text()); }

    OnlineElement control(const OnlineElement &request)
    {
        OnlineElement answer{"data"};
        const OnlineElement known = request.child("CRC");
        for (const OnlineElement &block : request.children) {
            if (const OnlineElement result = answerTo(block, known); !result.name.isEmpty())
                answer.children.push_back(result);
        }
        if (known["action"] != "skip")
            addChanges(answer, known);
        if (tamper)
            tamper(answer);
        return answer;
    }

    QByteArray report(const Params &params)
    {
        const Site &of = site(params["id_site"].toInt());
        const QString id = params["report"];
        OnlineElement table{"table", {{"ref_id", "main"}}};
        if (id == "mlast")
            table.children = statusRows(of);
        else if (id == "malert")
            table.children = eventRows(params);
        else
            table.children = periodRows(params);
        return "<data>" + table.text() + "</data>";
    }

private:
    static QDateTime started() { return QDate::currentDate().addDays(-400).startOfDay(); }
    static QString timeText(const QDateTime &moment) { return moment.toString("yyyy-MM-dd hh:mm:ss"); }
    static QDateTime timeOf(const QString &text) { return QDateTime::fromString(text, "yyyy-MM-dd hh:mm:ss"); }
    static int secondsDown(QDate day) { return day.toJulianDay() % 6 == 0 ? 150 + 60 * (day.day() % 9) : 0; } // from 3 o'clock on

    void setService(Site &of, OnlineElement item, const QDateTime &start)
    {
        const int type = item["sv_id"].toInt();
        if (item.values.take("deleted") == "1")
            return void(of.services.remove(type));
        const OnlineElement old = of.services.value(type, {"item", {{"id_cntService", QString::number(++m_lastId)}, {"cs_TimeStart", timeText(start)}}});
        item.values.insert({{"id_cntService", old["id_cntService"]}, {"cs_TimeStart", old["cs_TimeStart"]}, {"cs_flag", flag}});
        of.services[type] = item;
    }

    OnlineElement setLabel(Site &of, OnlineElement label)
    {
        if (label["id_cntLabel"].isEmpty())
            label.values["id_cntLabel"] = QString::number(++m_lastId);
        label.values.remove("modified");
        if (label["deleted"] == "1")
            of.labels.remove(label["id_cntLabel"].toInt());
        else
            of.labels[label["id_cntLabel"].toInt()] = label;
        return label;
    }

    OnlineElement whole(const QString &name, int id) const
    {
        const auto items = name == "cntService" ? sites[id].services : sites[id].labels;
        return {name, {{"id_site", QString::number(id)}, {"deleted", "0"}, {"sync", "yes"}}, {items.begin(), items.end()}};
    }

    OnlineElement sums() const
    {
        OnlineElement crc{"CRC", {}, {{"mnHosts", {{"value", "1"}}}, {"mnService", {{"value", "1"}}}}};
        for (const int id : sites.keys()) {
            crc.children.push_back({"site", {{"id_site", QString::number(id)}, {"Service_crc", onlineCrc(whole("cntService", id).text())},
                                             {"Label_crc", onlineCrc(whole("cntLabel", id).text())}}});
        }
        return crc;
    }

    OnlineElement answerTo(const OnlineElement &block, const OnlineElement &known)
    {
        const int id = block["id_site"].toInt();
        OnlineElement result{block.name, block.values};
        if (block.name == "cntService") {
            site(id);
            for (const OnlineElement &item : block.children)
                setService(site(id), item, QDateTime::currentDateTime());
            return whole(block.name, id);
        }
        if (block.name == "cntLabel") {
            site(id);
            const bool isUpToDate = known.child("site", block["id_site"])["Label_crc"] == sums().child("site", block["id_site"])["Label_crc"];
            for (const OnlineElement &label : block.children)
                result.children.push_back(setLabel(site(id), label));
            return isUpToDate && !block.children.empty() ? result : whole(block.name, id);
        }
        for (const OnlineElement &asked : block.children) {
            if (block.name == "mnSpeed")
                result.children.push_back({"host", {{"id", asked["id"]}, {"speed", speeds[asked["id"]].toUtf8().toHex()}}});
            else if (block.name == "mnFill" && openPorts.contains(asked["value"]))
                result.children.push_back(asked);
            else if (block.name == "mnAlert")
                alerted += asked["id_cntLabel"].toInt();
        }
        return block.name == "CRC" ? OnlineElement() : result;
    }

    // All that differs from what the client says it has.
    void addChanges(OnlineElement &answer, const OnlineElement &known) const
    {
        const OnlineElement crc = sums();
        if (known.child("mnService")["value"] != "1") {
            OnlineElement catalogue{"mnService"};
            for (const auto &[type, kind] : kinds.asKeyValueRange())
                catalogue.children.push_back({"item", {{"sv_id", QString::number(type)}, {"sv_DefPort", QString::number(kind.second)}}});
            answer.children.push_back(catalogue);
            answer.children.push_back({"mnHosts", {}, {{"item", {{"hs_id", "0"}}}, {"item", {{"hs_id", "1"}}}}});
        }
        for (const int id : sites.keys()) {
            const QString key = QString::number(id);
            for (const auto &[name, sum] : {std::pair("cntService", "Service_crc"), {"cntLabel", "Label_crc"}}) {
                if (known.child("site", key)[sum] != crc.child("site", key)[sum] && answer.child(name, key).name.isEmpty())
                    answer.children.push_back(whole(name, id));
            }
        }
        answer.children.push_back(crc);
    }

    std::vector<OnlineElement> statusRows(const Site &of) const
    {
        std::vector<OnlineElement> rows;
        for (const auto &[type, item] : of.services.asKeyValueRange()) {
            const QString port = item["cs_port"] == "0" ? QString::number(kinds[type].second) : item["cs_port"];
            const bool isUp = openPorts.contains(port);
            rows.push_back({"row", {{"sv_id", item["sv_id"]}, {"service", kinds[type].first}, {"state", isUp ? "1" : "0"}, {"since", item["cs_TimeStart"]},
                                    {"checked", timeText(QDateTime::currentDateTime())}, {"message", isUp ? "" : "Connection refused on port " + port}}});
        }
        return rows;
    }

    static std::vector<OnlineElement> eventRows(const Params &params)
    {
        std::vector<OnlineElement> rows;
        for (QDate day = timeOf(params["date_from"]).date(); day <= timeOf(params["date_to"]).date(); day = day.addDays(1)) {
            const QDateTime failed(day, {3, 0});
            if (!secondsDown(day) || failed < started() || failed > QDateTime::currentDateTime())
                continue;
            rows.push_back({"row", {{"date", timeText(failed)}, {"service", "HTTP"}, {"state", "0"}, {"down", ""}, {"message", "503 Service Unavailable"}}});
            rows.push_back({"row", {{"date", timeText(failed.addSecs(secondsDown(day)))}, {"service", "HTTP"}, {"state", "1"},
                                    {"down", QString::number(secondsDown(day))}, {"message", "200 OK"}}});
        }
        return rows;
    }

    static std::vector<OnlineElement> periodRows(const Params &params)
    {
        const QString id = params["report"], period = params["period"];
        const int usual = QMap<QString, int>{{"mstat1", 120}, {"mstat2", 9}, {"mstat3", 35}, {"mstat4", 42}, {"mstat5", 210000}}.value(id);
        std::vector<OnlineElement> rows;
        for (QDateTime from = timeOf(params["date_from"]), to; from.isValid() && from <= timeOf(params["date_to"]); from = to) {
            to = period == "day" ? from.addSecs(3600) : period == "year" ? from.addMonths(1) : from.addDays(1);
            const QDateTime first = std::max(from, started()), last = std::min(to, QDateTime::currentDateTime());
            int down = 0;
            for (QDate day = first.date(); day <= last.date(); day = day.addDays(1))
                down += QDateTime(day, {3, 0}) >= first && QDateTime(day, {3, 0}) < last ? secondsDown(day) : 0;
            const auto measured = [&](qint64 value) { return first < last ? QString::number(value) : QString(); };
            const qint64 chance = from.toSecsSinceEpoch() / 3600 * 37 % 61;
            OnlineElement row{"row", {{"date", timeText(from)}}};
            if (params["command"] == "getMDown")
                row.values.insert({{"down", measured(down)}, {"total", measured(first.secsTo(last))}});
            else if (params["command"] == "getMWarn")
                row.values.insert("value", measured(down / 120));
            else
                row.values.insert({{"value", measured(usual * (65 + chance) / 100)}, {"avg", measured(usual * (97 + chance % 7) / 100)}});
            rows.push_back(row);
        }
        return rows;
    }

    int m_lastId = 0;
};

inline std::shared_ptr<OnlineMonitoring> addMonitoringCommands(OnlineService &service, const std::shared_ptr<OnlineReports> &reports)
{
    const auto monitoring = std::make_shared<OnlineMonitoring>();
    for (const char *id : {"mstat1", "mstat2", "mstat3", "mstat4", "mstat5", "mwarn", "mdown", "mlast", "malert", "mup"})
        reports->data[id] = [monitoring](const OnlineReports::Params &params) { return monitoring->report(params); };
    const auto addStamp = [monitoring](OnlineReply &reply) { reply.add("s_mntControl_crc", monitoring->stamp()); };
    service.onLogOn(addStamp);
    service.on("mntView", [=](const OnlineRequest &request, OnlineReply &reply) {
        reply.addXml("monData", reports->report(reports->read(request.block("monData"))));
        addStamp(reply);
    });
    service.on("mntControl", [=](const OnlineRequest &request, OnlineReply &reply) {
        reply.addXml("monData", monitoring->control(OnlineElement::read(request.block("monData"))).text());
        addStamp(reply);
    });
    return monitoring;
}
