/*
 * Renders a profile through the jxReport engine and shows the result in an HTML view. While the
 * view is hidden, ShowProfile() only stores the profile, and showEvent() builds the page later.
 * buildPreview() turns the profile into report parameters, renders in memory, and answers the
 * page's requests from the rendered files.
 */
#include "clients/ReportPreview.h"
#include "core/Coreinst.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "zqUtils/CommaText.h"
#include "zqVaxoUtils/ReportStyles.h"
#include <QFileInfo>

namespace clients {

using namespace Clientcore;

// Drops the folder and the last suffix, so "default.css" becomes "default"; parametersOf() puts
// the suffix back.
QStringList ReportStyleNames()
{
    QStringList names;
    for (const auto &style : zqVaxoUtils::ReportStyles())
        names += QFileInfo(style.style).completeBaseName();
    return names;
}

static QVariantMap parametersOf(const TProfile &profile)
{
    QStringList services;
    for (const char *id : {"pomvia", "monitoring", "offline"})
        services += QString(id) + u'=' + profile.serviceNames.value(id);
    // The name may have come from the service: it is never a path.
    const QString style = ReportStyleNames().contains(profile.reportStyle) ? profile.reportStyle : "default";
    return {{"profile::archive", QString::fromLatin1(WriteProfileArchive(profile).toBase64())}, {"html_css", style + ".css"},
            {"report_groups", zqUtils::CommaText(services)}, {"company", profile.company}, {"email", profile.email},
            {"splash", profile.splash.fileName}, {"winlogo", profile.windowLogo.fileName}};
}

TreportPreviewHTML::TreportPreviewHTML(Template shown) : HtmlView([](const QString &) {}), m_template(shown) {}

void TreportPreviewHTML::ShowProfile(const TProfile &loaded)
{
    // A later profile replaces one that is still waiting, so only the last is rendered.
    m_waiting = loaded;
    if (isVisible())
        buildPreview();
}

void TreportPreviewHTML::showEvent(QShowEvent *event)
{
    HtmlView::showEvent(event);
    if (m_waiting)
        buildPreview();
}

void TreportPreviewHTML::buildPreview()
{
    static const QString place = "http://preview.invalid/";
    static const QString narrow = "<style>body { padding: 12px } .page { display: block; min-width: 0 } .facts td { padding-right: 6px } "
                                  ".headertitle { font-size: 20px; line-height: 28px }</style></head>";
    // Needs a waiting profile. As it is taken out first, a failed build isn't tried again at the
    // next show, only after another ShowProfile().
    const TProfile profile = *std::exchange(m_waiting, std::nullopt);
    try {
        const auto report = core::manager<jxReport::IreportManager>("jxReport")->CreateReport("preview");
        const QVariantMap parameters = parametersOf(profile);
        for (const auto &[name, value] : parameters.asKeyValueRange())
            report->GetData()->Params()->SetValue(name, value);
        const auto renderer = report->Renderer<jxReport::IreportRendererHTML>();
        renderer->SetInMemory(true);
        const auto files = query<jxReport::IrenderedReportData>(renderer->Render(m_template == Controls ? "controls" : ""));
        // Cuts `place` off the address, so that `place` followed by "logo.png" is looked up as
        // "logo.png". A name that the report lacks gives empty data.
        const auto file = [files](const QString &address) {
            return files->GetNames().contains(address.mid(place.size())) ? files->GetData(address.mid(place.size())) : QByteArray();
        };
        // `narrow` ends with the closing head tag that it replaces. It comes after the head's own
        // styles and so wins over rules of equal weight.
        setPage(QString::fromUtf8(files->GetData("index.htm")).replace("</head>", narrow), {.folder = place, .web = file});
    } catch (const Exception &error) {
        setHtml("<font color=\"#FF0000\">" + error.text().toHtmlEscaped() + "</font>");
    }
}

} // namespace clients
