/*
 * Sends one XML document back and forth between program and online service until the service
 * reports completion. RunTrafficEstimator() posts it, reads the action in the answer and has a
 * helper load a page, get a picture solved or collect figures. The first two write their outcome
 * into the same document, which the next round returns to the service. Figures gather in the
 * caller's table, so they outlast a stop or an exception.
 */
#include "Termcore/Estimator.h"
#include "Sessionxml/Commands.h"
#include "Termcore/ServicePages.h"
#include "platform/objects/Text.h"

using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace Termcore {
namespace {

constexpr int mostIdleRounds = 20; // a service that asks for nothing and never completes

// Reuses an element that is there: the document travels from round to round, and a second one of
// the same name would stay hidden behind the first, which FirstElement() finds.
void set(TXmlNode parent, const char *name, const QString &text)
{
    const TXmlNode present = parent.FirstElement(name);
    TXmlNode(present ? present : parent.AppendElement(name)).SetText(text);
}

TXmlDocument BuildEstimatorRequest(const TEstimatorQuestion &question)
{
    QStringList phrases = question.Phrases;
    phrases.sort(Qt::CaseInsensitive);
    const TXmlDocument document = TXmlDocument::CreateFromDoc("<data><CRC/></data>");
    const TXmlNode root = document.GetRootNode();
    set(root, "stage", "start");
    set(root, "phrases", phrases.join(u','));
    set(root, "countries", question.Market.Countries);
    set(root, "languages", question.Market.Languages);
    set(root, "currency", question.Market.Currency);
    set(root, "match", QString::number(question.Market.Match));
    return document;
}

// Without an address nothing is loaded, but the code and content of an empty page are still
// written, so the next round carries an answer. Base64 lets page bytes that XML text can't hold
// get through.
void EstimatorHttpRequest(TXmlNode root, const TEstimatorQuestion &question, std::stop_token stop)
{
    const TXmlNode request = root.FirstElement("request");
    QList<QByteArray> headers;
    if (const TXmlNode type = request.FirstElement("content_type"))
        headers += "Content-Type: " + type.GetContent().toUtf8();
    for (const TXmlNode &header : request.FirstElement("headers").Elements())
        headers += header.GetName().toUtf8() + ": " + header.GetContent().toUtf8();
    const QString url = request.FirstElement("url").GetContent().trimmed();
    const TServicePage page = url.isEmpty() ? TServicePage()
                                            : LoadPageForService(url, headers, request.FirstElement("body").GetContent().toUtf8(), question.Cookies, stop);
    set(root, "code", QString::number(page.Code));
    set(root, "content", QString::fromLatin1(page.Content.toBase64()));
}

QString EstimatorCaptcha(TXmlNode root, const TEstimatorQuestion &question) // gives what was typed
{
    TXmlNode picture = root.FirstElement("captcha_image");
    if (!picture)
        return {};
    const QString typed = question.SolveCaptcha(QByteArray::fromBase64(picture.GetContent().toLatin1()));
    set(root, "captcha_text", typed);
    // Taken out once solved, so that the picture isn't sent back with the typed text.
    picture.Free();
    return typed;
}

void EstimatorResult(TXmlNode root, TEstimates &estimates)
{
    for (const TXmlNode &result : root.Elements("result")) {
        QHash<TMeasure, QString> figures;
        for (const auto &[measure, name] : EstimatorFigures) {
            if (const QString text = result.FirstElement(name).GetContent().trimmed(); !text.isEmpty())
                figures[measure] = text;
        }
        // Replaces whatever the phrase had before. A result without figures still makes an entry,
        // which RunTrafficEstimator() counts as progress.
        estimates[result.FirstElement("text").GetContent().trimmed().toCaseFolded()] = figures;
    }
}

} // namespace

void RunTrafficEstimator(const TEstimatorQuestion &question, TEstimates &estimates, std::stop_token stop)
{
    TXmlDocument document = BuildEstimatorRequest(question);
    QString typed;
    for (int idleRounds = 0; !stop.stop_requested();) {
        Sessionxml::TXmlBlocks blocks;
        blocks.Add("treData", document);
        try {
            document = Sessionxml::Exchange("traffic_estimator", blocks, {}, {.stop = stop}).blocks.Find("treData");
        } catch (const Sessionxml::ESessionError &) {
            // A session error after a stop counts as its consequence: the loop ends quietly and
            // the caller keeps the figures gathered so far.
            if (stop.stop_requested())
                break;
            throw;
        }
        const TXmlNode root = document ? document.GetRootNode() : TXmlNode();
        const QString action = root.FirstElement("action").GetContent(), stage = root.FirstElement("stage").GetContent();
        // Counted before the action is looked at: after 20 idle answers in a row the 21st throws,
        // whatever it asks for.
        if (stage.isEmpty() || ++idleRounds > mostIdleRounds)
            throw Exception(tr("The answer of the traffic estimator makes no sense."));
        const qsizetype known = estimates.size();
        // Must be read before EstimatorCaptcha() runs, since that removes the picture.
        const bool hasPicture = bool(root.FirstElement("captcha_image"));
        if (action == "http_request")
            EstimatorHttpRequest(root, question, stop);
        else if (action == "recognize_captcha")
            typed = EstimatorCaptcha(root, question);
        else if (action == "result")
            EstimatorResult(root, estimates);
        if (stage == "complete" && estimates.isEmpty() && !typed.isEmpty())
            throw Exception(tr("The traffic estimator gave no figures. Perhaps the characters of the picture were mistyped: please press Analyze again."));
        if (stage == "complete")
            break;
        // Results that bring no new phrase leave the size as it was and count as idle, so a
        // service repeating itself can't keep the loop going.
        if (action == "http_request" || (action == "recognize_captcha" && hasPicture) || estimates.size() > known)
            idleRounds = 0;
    }
}

} // namespace Termcore
