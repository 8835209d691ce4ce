#include "Announcer/FormFilling.h"
#include "platform/network/Urls.h"
#include <QRegularExpression>
#include <QUrl>

using namespace Announcetask;

namespace Announcer {

static QString hostOf(const QString &address)
{
    return platform::withoutWww(QUrl::fromUserInput(address).host()).toString();
}

TFormFiller::TFormFiller(const TProjectData &project, const QString &submissionPage, const TSubData *engine)
    : m_host(hostOf(submissionPage)), m_siteUrl(project.HomeUrl)
{
    TPageDetails home = project.Settings().Home;
    if (const TPage *listed = project.ListedHomePage()) {
        home.TakeFilled(listed->Details);
        m_siteUrl = listed->Address; // where the site has moved to
    }
    for (size_t i = 0; i < PageDetailTexts.size(); ++i)
        m_values[PageDetailNames[qsizetype(i)].toLower()] = home.*PageDetailTexts[i];
    for (const QString &name : GeneralInfoNames)
        m_values[name.toLower()] = project.Settings().Info.value(name);
    if (!engine)
        return;
    m_isWanted = engine->RegRules.section(u',', 0, 0) != u"0";
    static const QRegularExpression item("([^&=]+)=(?|'([^']*)'|([^&]*))");
    for (const QRegularExpressionMatch &found : item.globalMatch(engine->RegSkript))
        m_script[found.captured(1).trimmed().toLower()] = found.captured(2);
}

std::optional<QString> TFormFiller::operator()(const zqie::BrowserView::FormField &field) const
{
    const QString name = field.name.toLower();
    const bool isFilled = !field.value.isEmpty() && field.value != u"http://" && field.value != u"https://"; // many begin like this
    if (!m_isWanted || name.isEmpty() || isFilled || field.type == u"password" || hostOf(field.address) != m_host)
        return {};
    // The last one tells what is meant: "contact_email" is no name; of "subcategory" and "category" it is the longer one.
    std::pair<qsizetype, qsizetype> last;
    QString wanted;
    for (const QString &keyword : KeyWords) {
        const qsizetype place = name.lastIndexOf(keyword, -1, Qt::CaseInsensitive);
        if (const std::pair found(place + keyword.size(), keyword.size()); place >= 0 && found > last)
            last = found, wanted = keyword.toLower();
    }
    static const QRegularExpression otherPages("recip|recpr|backlink|facebook|twitter|linkedin|instagram|youtube|tiktok|pinterest|logo|image|photo|video|feed|rss");
    QString value = m_values.value(wanted);
    if (value.isEmpty())
        value = name.contains(u"url") && !name.contains(otherPages) ? m_siteUrl : filled(m_script.value(name));
    return value.isEmpty() ? std::nullopt : std::optional(value);
}

QString TFormFiller::filled(const QString &text) const
{
    QStringList pieces = text.split(u'"');
    for (qsizetype i = 1; i < pieces.size(); i += 2)
        pieces[i] = pieces[i].contains(u"url", Qt::CaseInsensitive) ? m_siteUrl : m_values.value(pieces[i].toLower());
    return pieces.join(QString());
}

} // namespace Announcer
