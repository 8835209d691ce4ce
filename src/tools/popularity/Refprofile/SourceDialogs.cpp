#include "Refprofile/SourceDialogs.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QUrl>

using namespace zqScanUtils;
using namespace zqStSkinCtrls;

namespace Refprofile {

static QLabel *logoOf(IUrlApi &provider)
{
    const auto request = zqDataStore::IdStore_Create();
    request->SetValue(ukCommand, int(ucLogo));
    const QPixmap picture = provider.Execute(request) ? QPixmap(request->GetValue(ukLogoFile).toString()) : QPixmap();
    auto logo = named("Img", new QLabel);
    logo->setPixmap(picture);
    if (picture.isNull())
        logo->hide();
    return logo;
}

TSourceCfg::TSourceCfg(const QString &name, const TSourceSettings &settings) : TdlgSimple3(name, tr("Configure API access")), Settings(settings)
{
    setWindowTitle(name);
}

void TSourceCfg::build(IUrlApi &provider, QList<FormLine> lines, int leastKeepDays, const QString &info)
{
    Settings.KeepDays = std::clamp(Settings.KeepDays, leastKeepDays, 30);
    lines.append({tr("Keep cache for:"), row({named("edKeep", editor(Settings.KeepDays, leastKeepDays, 30)), tr("days"), stretch})});
    setContent(column({logoOf(provider), form(lines), named("pnInfo", text(info))}, 12));
    lines.first().field.widget()->setFocus();
}

void TSourceCfg::accept()
{
    Settings.Login = Settings.Login.trimmed();
    Settings.Secret = Settings.Secret.trimmed();
    TdlgSimple3::accept();
}

TMajesticCfg::TMajesticCfg(const QString &name, const TSourceSettings &settings, IUrlApi &provider, bool hideLimit) : TSourceCfg(name, settings)
{
    constexpr int mostLinks = 100'000;
    QLineEdit *token = named("edKey", editor(Settings.Secret));
    token->setEchoMode(QLineEdit::Password);
    QList<FormLine> lines{{tr("Access &Token:"), token}};
    Settings.Limit = std::clamp(Settings.Limit, 1, mostLinks);
    if (!hideLimit)
        lines.append({tr("Limit:"), row({named("edLimit", editor(Settings.Limit, 1, mostLinks)), tr("links per one query"), stretch})});
    const auto known = provider.Settings();
    build(provider, lines, 1,
        tr("Don't have an Access Token? <a href=\"%1\">Sign up and get a Token now</a><br>"
           "To learn more about Fresh and Historic indexes, look <a href=\"https://majestic.com/help/faq\">here</a><br>"
           "Please note that Majestic SEO provides Access Tokens in the paid subscriptions only. "
           "<a href=\"https://majestic.com/plans-pricing\">More info</a>")
            .arg(known ? known->GetValue(ukRegistration).toString().toHtmlEscaped() : QString()));
}

TGwtCfg::TGwtCfg(const QString &name, const TSourceSettings &settings, IUrlApi &provider) : TSourceCfg(name, settings)
{
    QLineEdit *password = named("edPassword", editor(Settings.Secret));
    password->setEchoMode(QLineEdit::Password);
    build(provider, {{tr("&Login:"), named("edEmail", editor(Settings.Login))}, {tr("&Password:"), password}}, 0,
        tr("Don't have a Google Webmaster Tools account? <a href=\"https://search.google.com/search-console\">Sign up now</a>"));
}

TfrmVerifyAccount::TfrmVerifyAccount(const QString &serviceName, const QString &projectAddress, const QString &verifyHint)
    : TdlgSimple3(tr("Integrate Google Webmaster Tools with Sorvane"), {}, 1019)
{
    setWindowTitle(tr("Verify account"));
    const auto allow = [this] {
        const QUrl service(zqVaxoUtils::GetHost());
        button(QDialogButtonBox::Ok)->setEnabled(true);
        zqHtmlPreview::OpenLink(QString("%1://%2/cgi-bin/goto.pl?verify_google_account").arg(service.scheme(), service.host()));
    };
    const QString service = verifyHint.isEmpty() ? tr("Google Webmaster Tools") : serviceName;
    setContent(column({
        text(tr("As a security precaution, Google sometimes requires their users to complete the additional step when signing into a new "
                "device or application.")),
        named("stLabel2", text(plain(tr("Sign in to the Google account where you have configured %1 for the project %2")
            .arg(service, projectAddress)))),
        row({named("btGetCode", zqStSkinCtrls::button(tr("Allow access to Google Webmaster Tools"), allow)), stretch}),
        text(tr("Note: If you have more than one Google account, please make sure you sign in to the appropriate account."), "hint_text"),
    }, 12));
    lblInfo()->hide();
    button(QDialogButtonBox::Ok)->setEnabled(false);
}

} // namespace Refprofile
