// The stand-in's reports: `mntView`, `pomviaView` and `gaView`, and `viewer` as far as it takes published ones.
#pragma once
#include "OnlineService.h"
#include <QRegularExpression>
#include <QXmlStreamReader>
#include <memory>

struct OnlineReports
{
    using Params = QMap<QString, QString>; // of a request; "command" is its command
    QList<std::pair<QString, int>> keywords;                      // with their visits, the most first
    QMap<QString, std::function<QByteArray(const Params &)>> data; // further reports by their `report`: gives <data>…</data>
    QMap<QString, QString> passwords;                             // that the statistics ask for, by kind
    QString code = "access-code", token = "token-1";              // of the web-analytics account
    QStringList clients;                                          // the ids of those who get what is published
    QList<Params> asked;
    QList<QByteArray> published;

    static QByteArray package(const QByteArray &body) { return "<data><fault><error code='0'/></fault><body>" + body + "</body></data>"; }
    static QByteArray fault(int code, const QString &message, const QString &param = {})
    {
        return QString("<data><fault><error code='%1' message=\"%2\" invalid_param='%3'/></fault></data>").arg(code).arg(message.toHtmlEscaped(), param).toUtf8();
    }

    Params read(const QByteArray &request)
    {
        Params params;
        for (QXmlStreamReader xml(request); !xml.atEnd(); xml.readNext()) {
            const QString name = xml.isStartElement() ? xml.attributes().value("name").toString() : QString();
            if (!name.isEmpty())
                params.insert(xml.name() == u"command" ? "command" : name, xml.name() == u"command" ? name : xml.attributes().value("value").toString());
        }
        asked += params;
        return params;
    }

    QByteArray report(const Params &params) const
    {
        const QString id = params["report"];
        if (data.contains(id))
            return package("<report>" + data[id](params) + "</report>");
        auto rows = keywords;
        if (id == "V032") {
            rows = rows.mid(params["batch"].toInt() * 500, 500);
        } else if (id == "GA032") {
            rows = rows.mid(0, params["max_keywords"].toInt() ? params["max_keywords"].toInt() : -1);
        } else if (id.endsWith("032b")) {
            const QStringList wanted = params["keywords"].split(QRegularExpression(R"((?<!\\);)")).replaceInStrings("\\;", ";");
            rows.removeIf([&](const auto &row) { return !wanted.contains(row.first, Qt::CaseInsensitive); });
        } else {
            return fault(4, "There is no report " + id);
        }
        QString table;
        for (const auto &[keyword, visits] : std::as_const(rows))
            table += "<row col_1=\"" + keyword.toHtmlEscaped() + "\" col_2='" + QString::number(visits) + "'/>";
        if (!rows.isEmpty() || id.endsWith(u'b'))
            table = "<table ref_id='R_" + id + "_main'>" + table + "</table>";
        return package("<report><data>" + table.toUtf8() + "</data></report>");
    }
};

inline std::shared_ptr<OnlineReports> addReportCommands(OnlineService &service)
{
    const auto reports = std::make_shared<OnlineReports>();
    service.on("mntView", [reports](const OnlineRequest &request, OnlineReply &reply) {
        reply.addXml("monData", reports->report(reports->read(request.block("monData"))));
    });
    service.on("pomviaView", [reports](const OnlineRequest &request, OnlineReply &reply) {
        const auto params = reports->read(request.block("pomviaData"));
        for (const auto &[kind, password] : reports->passwords.asKeyValueRange()) {
            if (onlineXor(OnlineService::userKey, QByteArray::fromHex(request[kind].toLatin1())) != password.toUtf8())
                return reply.addXml("pomviaData", OnlineReports::fault(99, "The site's " + kind + " password is required.", kind));
        }
        reply.addXml("pomviaData", reports->report(params));
    });
    service.on("gaView", [reports](const OnlineRequest &request, OnlineReply &reply) {
        const auto params = reports->read(request.block("gaData"));
        if (params["command"] == "getTokens")
            return reply.addXml("gaData", params["code"] == reports->code
                ? OnlineReports::package("<tokens><token value='" + reports->token.toUtf8() + "'/></tokens>")
                : OnlineReports::fault(2, "The access code is not valid."));
        const bool linked = params["refresh_token"].split(u',').contains(reports->token);
        reply.addXml("gaData", linked ? reports->report(params) : OnlineReports::fault(1, "No account is linked."));
    });
    service.on("viewer", [reports](const OnlineRequest &request, OnlineReply &reply) {
        if (!request.block("data").contains("<command name=\"getOffline\""))
            return reply.fail(99, "Unknown viewer command");
        reports->published += request.block("data");
        QString clients;
        for (const QString &id : std::as_const(reports->clients))
            clients += "<client id='" + id + "'/>";
        reply.addXml("data", OnlineReports::package("<clients>" + clients.toUtf8() + "</clients>"));
    });
    return reports;
}
