// The stand-in's keywords: `searchq8`, `searchq_rescan` and the dialogue `traffic_estimator`.
#pragma once
#include "OnlineService.h"
#include <QXmlStreamReader>
#include <memory>

struct OnlineKeywordBase
{
    struct Phrase
    {
        QString text;
        QString searches, pages; // as they are sent
    };
    QList<Phrase> phrases; // the most searched first
    int limit = 100;
    bool locked = false, rebuilding = false;

    // The estimator first asks for this page, and for the text of this picture, if there are such.
    QString pageUrl, pageHeader;
    QByteArray captcha;
    QString captchaText = "w7kp";
    using Document = QMap<QString, QString>; // the texts of the root's children
    QList<Document> dialogue;

    static QString element(const QString &name, const QString &text) { return '<' + name + '>' + text.toHtmlEscaped() + "</" + name + '>'; }

    QByteArray estimate(const QByteArray &request)
    {
        Document got;
        QXmlStreamReader xml(request);
        for (xml.readNextStartElement(); xml.readNextStartElement();) {
            const QString name = xml.name().toString();
            got[name] = xml.readElementText(QXmlStreamReader::SkipChildElements);
        }
        dialogue += got;

        QString answer;
        for (const char *kept : {"phrases", "countries", "languages", "currency", "match"})
            answer += element(kept, got[kept]);
        if (got["stage"] == "start" && !pageUrl.isEmpty()) {
            answer += "<stage>page</stage><action>http_request</action><request>" + element("url", pageUrl) + "<body>q=1</body><headers>"
                + element("X-Ticket", pageHeader) + "</headers></request>";
        } else if (got["stage"] != "captcha" && !captcha.isEmpty()) {
            answer += "<stage>captcha</stage><action>recognize_captcha</action>" + element("captcha_image", QString::fromLatin1(captcha.toBase64()));
        } else {
            answer += "<stage>complete</stage><action>result</action>";
            const QStringList asked = captcha.isEmpty() || got["captcha_text"] == captchaText ? got["phrases"].split(u',') : QStringList();
            for (const Phrase &phrase : std::as_const(phrases)) {
                if (!asked.contains(phrase.text, Qt::CaseInsensitive))
                    continue;
                const qint64 searches = phrase.searches.toLongLong() / (got["countries"].isEmpty() ? 1 : 10);
                answer += "<result>" + element("text", phrase.text) + element("average_targeted_monthly_searches", QString::number(searches))
                    + "<cpc>0.85</cpc>" + element("estimated_daily_clicks", QString::number(searches / 1000.0))
                    + element("estimated_daily_cost", QString::number(searches * 0.00085)) + "<competition>0.4</competition></result>";
            }
        }
        return "<data><CRC/>" + answer.toUtf8() + "</data>";
    }
};

inline std::shared_ptr<OnlineKeywordBase> addKeywordCommands(OnlineService &service)
{
    const auto base = std::make_shared<OnlineKeywordBase>();
    const auto list = [base](bool exactly) {
        return [base, exactly](const OnlineRequest &request, OnlineReply &reply) {
            if (base->locked)
                return reply.add("TickerLocked", 1);
            const QStringList asked = request["Request"].split(u',', Qt::SkipEmptyParts);
            int count = 0;
            for (const auto &phrase : std::as_const(base->phrases)) {
                const auto holds = [&](const QString &part) { return phrase.text.contains(part.trimmed(), Qt::CaseInsensitive); };
                if (exactly ? !asked.contains(phrase.text, Qt::CaseInsensitive) : count == base->limit || std::ranges::none_of(asked, holds))
                    continue;
                const QString number = QString::number(++count);
                reply.add('P' + number, phrase.text);
                reply.add((exactly ? 'Q' : 'M') + number, phrase.searches);
                reply.add('C' + number, phrase.pages);
            }
            reply.add("RECC", count);
            reply.add("limit", base->limit);
            reply.add("FullDB", !base->rebuilding);
        };
    };
    service.on("searchq8", list(false));
    service.on("searchq_rescan", list(true), OnlineService::Anybody);
    service.on("traffic_estimator", [base](const OnlineRequest &request, OnlineReply &reply) {
        reply.addXml("treData", base->estimate(request.block("treData")));
    });
    return base;
}
