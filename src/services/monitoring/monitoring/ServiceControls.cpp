/*
 * Lets the user choose which services of a site are monitored, with ports and a content check, and
 * carries the choice to and from a list of service objects. Each check box is filed in m_boxes
 * under its service's number, the "sv_id", which ties the controls to the list. Fill() sets the
 * controls without reporting an edit, the user's changes go out through OnEdited, and WriteTo()
 * checks the input and puts it into the services. m_filling marks changes made by the code itself,
 * so that they neither count as edits nor ask about dropping the last basic service.
 */
#include "monitoring/ServiceControls.h"
#include "platform/network/Urls.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/uSkinManager.h"
#include "zqUtils/uTools.h"
#include <QPainter>
#include <QRegularExpression>
#include <QScopedValueRollback>

using namespace zqStSkinCtrls;
using Watchmgr::TClientServices, Watchmgr::TmonObject;

namespace monitoring {

static constexpr int ContentCheck = 4;
// Each number here needs a box from addBox(), as the methods below use m_boxes[type] without a
// check. The additional ones count only while "Additional Ports" is checked; 9 and 14 stand apart
// from both lists.
static const QList<int> basicTypes{0, 1, 2, 3}, additionalTypes{7, 8, 10, 11, 12, 13, 15, 16};

namespace {

// The skin draws no background behind a check box.
class TServiceBox : public QCheckBox
{
public:
    using QCheckBox::QCheckBox;

private:
    void paintEvent(QPaintEvent *event) override
    {
        // Painted before the box so that the caption lies on top, and only as wide as box and
        // caption need, not across the column.
        if (property("style") == "highlight_orange")
            QPainter(this).fillRect(0, 0, sizeHint().width(), height(), zqStSkins::SkinManager().getColor("warn-soft"));
        QCheckBox::paintEvent(event);
    }
};

// "http://tea.test/shop.html", as it is copied, is "shop.html" below that site.
QString pageBelow(const QString &siteUrl, const QString &typed)
{
    const auto plain = [](const QString &url) {
        const QString address = zqUtils::StripScheme(url);
        return address.sliced(address.startsWith(u"www.", Qt::CaseInsensitive) ? 4 : 0);
    };
    const QString page = typed.trimmed();
    for (const QString &site : {plain(siteUrl), plain(platform::readableUrl(siteUrl))}) {
        // The added slash lets a bare "tea.test" match "tea.test/" as well; what remains is empty,
        // which stands for the home page.
        if ((plain(page) + u'/').startsWith(site, Qt::CaseInsensitive))
            return plain(page).mid(site.size());
    }
    // Any other input stays as typed but for one leading slash. The address of a foreign site thus
    // remains whole, and WriteTo() can refuse it.
    return page.sliced(page.startsWith(u'/'));
}

} // namespace

TServiceControls::TServiceControls(const QString &siteUrl)
{
    const auto heading = [](const QString &title) { return styled("bold", new QLabel(title)); };
    const auto indented = [](QWidget *content) {
        content->layout()->setContentsMargins(24, 0, 0, 0);
        return content;
    };
    QLayout *basic = column({
        heading(tr("Basic (required) monitoring")),
        addBox(0, "cbHTTP", tr("HTTP (Website availability)")),
        addBox(1, "cbHostPing", tr("Host ping")),
        addBox(2, "cbDNS", tr("DNS Lookup")),
        addBox(3, "cbDownload", tr("Download time monitoring")),
        stretch,
    }, 6);

    QCheckBox *web = addBox(ContentCheck, "cbWeb", tr("Website content monitoring"));
    QWidget *content = indented(contentCheck(siteUrl));
    QLayout *advanced = column({
        heading(tr("Advanced monitoring")),
        enables(web, {content}),
        content,
        addBox(14, "cbPOP3", tr("POP3 (Incoming mail server availability)")),
        addBox(9, "cbSMTP", tr("SMTP (Outgoing mail server availability)")),
        stretch,
    }, 6);

    m_additional = named("cbAdditionalPort", styled("bold", new QCheckBox(tr("Additional Ports"))));
    connect(m_additional, &QCheckBox::toggled, this, &TServiceControls::edited);
    QWidget *ports = indented(named("pnAdditionalPorts", panel(column({
        row({grow(column({addBox(8, "cbFTP", "FTP"), addBox(10, "cbSNPP", "SNPP"), addBox(11, "cbIMAP", "IMAP")}, 6)),
             grow(column({addBox(13, "cbTelnet", "Telnet"), addBox(12, "cbSSH", "SSH"), addBox(7, "cbHTTPS", "HTTPS")}, 6))}),
        userPort(15, "cbUSERPORT1", "edUSERPORT1"),
        userPort(16, "cbUSERPORT2", "edUSERPORT2"),
    }, 6))));

    setLayout(row({basic, space(16), grow(advanced), space(16), column({enables(m_additional, {ports}), ports, stretch}, 6)}));
    layout()->setContentsMargins(10, 10, 10, 10);
}

QCheckBox *TServiceControls::addBox(int type, const char *name, const QString &caption)
{
    QCheckBox *box = m_boxes[type] = named(name, new TServiceBox(caption));
    connect(box, &QCheckBox::toggled, this, [=, this] {
        // Only unchecking the last basic service gets as far as MayDropBasicServices(). If just 2
        // was checked and is cleared, a refusal checks it again; m_filling keeps that nested
        // signal from being reported as an edit.
        if (m_filling || !basicTypes.contains(type) || HasBasicService() || MayDropBasicServices())
            return edited();
        const QScopedValueRollback quietly(m_filling, true);
        box->setChecked(true);
    });
    return box;
}

QLineEdit *TServiceControls::addEdit(const char *name)
{
    QLineEdit *edit = named(name, new QLineEdit);
    connect(edit, &QLineEdit::textChanged, this, &TServiceControls::edited);
    return edit;
}

QLayout *TServiceControls::userPort(int type, const char *box, const char *edit)
{
    QCheckBox *wanted = addBox(type, box, tr("Port number"));
    // The field admits numbers that are no ports, such as 0 or 70000; the real limits are held by
    // WriteTo().
    QLineEdit *port = m_ports[type] = numbersOnly(addEdit(edit), 0, 99999);
    port->setFixedWidth(64);
    port->setAccessibleName(tr("Port number"));
    return row({enables(wanted, {port}), port, stretch});
}

QWidget *TServiceControls::contentCheck(const QString &siteUrl)
{
    // The order is that of the lines in "cs_param", which Fill() and WriteTo() go through by
    // position. The splitting into error texts also relies on edKeyOff being last.
    m_content = {addEdit("edPage"), addEdit("edKeyOn"), addEdit("edKeyOff")};
    m_content[0]->setPlaceholderText(tr("e.g. index.html"));
    m_content[2]->setPlaceholderText(tr("e.g. Not found, database"));
    connect(m_content[0], &QLineEdit::editingFinished, this, [this, siteUrl] { m_content[0]->setText(pageBelow(siteUrl, m_content[0]->text())); });
    // Shortened before the ampersands are doubled, so the width is that of the visible text and no
    // pair is cut apart. A single one would be taken for a shortcut mark.
    const QString shown = fontMetrics().elidedText(platform::readableUrl(siteUrl), Qt::ElideMiddle, 180).replace(u'&', "&&");
    // The two are joined with nothing between, so siteUrl has to end with a slash.
    QWidget *site = named("lbProjectURL", link(shown, [this, siteUrl] { zqHtmlPreview::OpenLink(siteUrl + m_content[0]->text()); }));
    const auto caption = [this](int edit, const QString &words) {
        m_content[edit]->setAccessibleName(words);
        return text(words);
    };
    return named("pnWebSettings", panel(column({
        caption(0, tr("Page to be monitored:")), row({site, grow(m_content[0])}),
        caption(1, tr("Alert if Keyword on the page NOT found (cAsE Sensitive):")), m_content[1],
        caption(2, tr("Alert if following error text found (separated by commas):")), m_content[2],
    }, 4)));
}

void TServiceControls::edited()
{
    if (!m_filling)
        OnEdited();
}

void TServiceControls::Fill(const TClientServices &services)
{
    const QScopedValueRollback quietly(m_filling, true);
    for (const auto &[type, box] : m_boxes.asKeyValueRange()) {
        const auto service = std::ranges::find(services, QString::number(type), [](const TmonObject &each) { return each.GetValue("sv_id"); });
        // A service that isn't in the list can't be ordered here: its box is cleared and disabled.
        box->setEnabled(service != services.end());
        box->setChecked(service != services.end() && service->IsOn("active"));
        if (service == services.end())
            continue;
        if (m_ports.contains(type))
            m_ports[type]->setText(service->GetValue("cs_port"));
        if (type == ContentCheck) {
            // The text is Base64 of UTF-8 with a line each for page, wanted keyword and error
            // texts, such as "index.html", "Welcome", "Not found, database". Missing lines leave
            // their fields empty.
            const QStringList texts = QString::fromUtf8(QByteArray::fromBase64(service->GetValue("cs_param").toLatin1())).split(u'\n');
            for (int i = 0; i < m_content.size(); ++i)
                m_content[i]->setText(texts.value(i));
        }
    }
    // isEnabled() would be false for all these boxes while their panel is disabled.
    // WA_ForceDisabled is set only on a widget that was disabled itself, as is done above for a
    // missing service.
    m_additional->setEnabled(std::ranges::any_of(additionalTypes, [this](int type) { return !m_boxes[type]->testAttribute(Qt::WA_ForceDisabled); }));
    m_additional->setChecked(std::ranges::any_of(additionalTypes, [this](int type) { return m_boxes[type]->isChecked(); }));
}

// Changes the services in place, one after the other. On false some are already written, so the
// caller mustn't save the list; the user has been told which field is wrong.
bool TServiceControls::WriteTo(TClientServices &services)
{
    for (TmonObject &service : services) {
        bool isNumber = false;
        const int type = service.GetValue("sv_id").toInt(&isNumber);
        // An empty or odd "sv_id" converts to 0, which is a real service, hence the check of
        // isNumber. Services without a box are left as they are.
        if (!isNumber || !m_boxes.contains(type))
            continue;
        // A port that is still checked below a cleared "Additional Ports" is written as inactive.
        const bool active = m_boxes[type]->isChecked() && (m_additional->isChecked() || !additionalTypes.contains(type));
        service.SetValue("active", active ? "1" : "0");
        if (QLineEdit *edit = m_ports.value(type); edit && active) {
            const int port = edit->text().toInt();
            // An empty field converts to 0 and is refused too; the stored port returns to the
            // field. Ports of inactive services are neither checked nor written.
            if (port < 1 || port > 65535) {
                edit->setText(service.GetValue("cs_port"));
                tellWrong(edit, tr("Invalid port value"));
                return false;
            }
            service.SetValue("cs_port", QString::number(port));
        }
        if (type == ContentCheck) {
            if (active && platform::isWebUrl(m_content[0]->text())) { // below the project's address there is none, and each check would raise an alarm
                tellWrong(m_content[0], tr("Please enter a page of the project's own site, such as index.html"));
                return false;
            }
            static const QRegularExpression between(R"(\s*[,\n][\s,]*)"); // as pasted from a column
            QStringList texts;
            for (const QLineEdit *edit : std::as_const(m_content))
                texts += edit->text().trimmed();
            // "Not found,", a line break and "database,," become "Not found, database".
            texts.last() = texts.last().split(between, Qt::SkipEmptyParts).join(", "); // an empty one is on each page
            // A line break separates the three fields in "cs_param", so one left inside a text
            // would shift those after it. It is replaced only now because the split above needs
            // it.
            texts.replaceInStrings("\n", " ");
            service.SetValue("cs_param", texts.join(u'\n').toUtf8().toBase64());
        }
    }
    return true;
}

void TServiceControls::Highlight(const QList<int> &types)
{
    for (const auto &[type, box] : m_boxes.asKeyValueRange()) {
        // Boxes not in the list get their plain style back, so each call replaces the former
        // highlights. The description tells a screen reader what the colour shows.
        styled(types.contains(type) ? "highlight_orange" : "text", box)->update();
        box->setAccessibleDescription(types.contains(type) ? tr("The site answers on this port") : QString());
    }
}

bool TServiceControls::HasBasicService() const
{
    return std::ranges::any_of(basicTypes, [this](int type) { return m_boxes[type]->isChecked(); });
}

void TServiceControls::CheckBasicServices()
{
    // Not done under m_filling, so each box that changes is reported as an edit. No question comes
    // up, as a basic service is checked by then.
    for (const int type : basicTypes)
        m_boxes[type]->setChecked(true);
}

} // namespace monitoring
