/*
 * Registers the FTP connection values with the configuration and builds the page that edits them.
 * The host box also takes a whole address, which spreadAddress splits over the user, password,
 * host, port and folder boxes. That happens when editing of the box ends and again in SaveParams,
 * where a fault refuses the save. The boxes work on the FTP settings inside config.Values, so the
 * page keeps no copy of its own.
 */
#include "zqStUploadCfg/Pages.h"
#include "zqctrls/uSTComboEdits.h"
#include <QAction>
#include <QRegularExpression>
#include <QUrl>

using namespace zqStSkinCtrls;
using zqVaxoUtils::FtpGroup;

namespace zqStUploadCfg {
namespace {

// A "%" that begins no escape is meant as it stands.
QString unescaped(const QString &part)
{
    // One stray sign leaves the whole part undecoded: "a%40b" becomes "a@b", but "50%off" stays,
    // since "of" is no pair of hex digits.
    static const QRegularExpression stray("%(?![[:xdigit:]]{2})");
    return part.contains(stray) ? part : QUrl::fromPercentEncoding(part.toUtf8());
}

class TUplFTPCfg : public TzqBaseConfig
{
public:
    explicit TUplFTPCfg(TMainUploaderCfg &config) : TzqBaseConfig(config, tr("FTP settings")), m_ftp(config.Values.FTP)
    {
        m_ftp.fields([&](const char *name, auto &variable) { config.AddVars(QString::fromLatin1(name), variable, FtpGroup); });
        config.AddVars("Pass", m_ftp.Pass, FtpGroup);
        // The first function turns the plain password into its stored form, the second turns the
        // stored form back. They must stay a matching pair, or a saved password would not be read
        // again.
        config.SetCoding(
            "Pass", [](const QVariant &plain) { return zqVaxoUtils::StoredValuesOf({.Pass = plain.toString()}).value("Pass"); },
            [](const QVariant &stored) { return QVariant(zqVaxoUtils::FtpOptionsOf({{"Pass", stored}}).Pass); });
        config.AddVars("Host_TimeOut", m_ftp.TimeOut, FtpGroup);
        config.AddVars("SendCommand", m_ftp.SendCommand);
        config.AddVars("SendCommandTime", m_ftp.SendCommandTime);
        config.AddVars("SendFullList", m_ftp.SendFullList);
    }

    QLayout *CreateFrame() override
    {
        if (const QString &address = Owner.Params().Address; m_ftp.Host_Name.isEmpty())
            m_ftp.Host_Name = QUrl(address).host().isEmpty() ? address : QUrl(address).host();
        m_host = named("edHost", editor(m_ftp.Host_Name));
        m_user = named("edUser", editor(m_ftp.User_Name));
        m_password = named("edPass", editor(m_ftp.Pass));
        m_folder = named("edStartDir", editor(m_ftp.FTPStartDir));
        m_port = named("edPort", editor(m_ftp.Host_Port));
        m_port->setMaximumWidth(96);
        QObject::connect(m_host, &QLineEdit::editingFinished, m_port, [this] {
            if (m_host->isActiveWindow()) // else the rest of it may yet come
                spreadAddress();
        });
        m_password->setEchoMode(QLineEdit::Password);
        zqctrls::editButton(m_password, "ftp/show-password", tr("Show the password"), [box = m_password] {
            box->setEchoMode(box->echoMode() == QLineEdit::Normal ? QLineEdit::Password : QLineEdit::Normal);
        }, Qt::ALT | Qt::Key_S)->setCheckable(true);

        const auto timeOut = editor(m_ftp.TimeOut, 1, 9999);
        const auto interval = named("edSendCommandTime", editor(m_ftp.SendCommandTime, 10, 99));
        const auto seconds = new QLabel(tr("s"));
        const auto keepAlive = enables(editor(m_ftp.SendCommand, tr("Send command (\"NOOP\") to keep connection alive every")), {interval, seconds});
        return column({
            form({
                {tr("Host name:"), m_host},
                {tr("User name:"), m_user},
                {tr("Password:"), m_password},
                {tr("After connection go to folder:"), m_folder},
                {tr("Port:"), m_port},
                {tr("Timeout:"), row({timeOut, QString(tr("s")), stretch})},
            }),
            space(4),
            named("cbPassive", editor(m_ftp.PassiveMode, tr("Use Passive FTP (for firewall and DSL modem compatibility)"))),
            row({keepAlive, interval, seconds, stretch}),
            editor(m_ftp.SendFullList, tr("Send command (\"LIST -a\") for possibility to see hidden files")),
            row({space(24), grow(text(tr("Warning: with some servers, this may cause returning an empty file list.") + "<br>"
                                          + tr("If you are getting unexpected results, try unchecking this option."), "hint_text"))}),
            stretch,
        });
    }

    bool SaveParams() override
    {
        // The editingFinished handler drops the fault text, so this second pass is what reports
        // it. Once an address is spread, the host box holds just the host and the pass changes
        // nothing more.
        const QString fault = spreadAddress();
        // Queued, so that the message comes after this call has returned its refusal to the
        // caller.
        if (!fault.isEmpty())
            QMetaObject::invokeMethod(m_host, [box = m_host, fault] { tellWrong(box, fault); }, Qt::QueuedConnection);
        return fault.isEmpty();
    }

private:
    // A whole address in the host's box goes into the other boxes, so that no password stays readable there. Gives what is wrong with it.
    QString spreadAddress()
    {
        static const QRegularExpression form(R"(^(?:(\w+)://)?(?:([^:/]*)(?::(.*))?@)?(\[.*\]|[^:/@]+)(?::(\d*))?(/.*)?$)");
        m_host->setText(m_host->text().trimmed());
        const QRegularExpressionMatch address = form.match(m_host->text());
        if (QStringList{"sftp", "ftps", "ftpes"}.contains(address.captured(1), Qt::CaseInsensitive))
            return tr("Uploader speaks plain FTP only.");
        // An "@" that ends no user part, as in "host/a@b", is refused before a box has been
        // changed.
        if (m_host->text().contains(u'@') && !address.hasCaptured(2))
            return tr("Enter only the server's name here, such as ftp.example.com.");
        // The boxes stand in the order of groups 2 to 6. A part that is missing leaves its box as
        // it was, so an address without a port keeps the port. Decoding comes after the split, so
        // an escaped "@" or "/" can't be taken for a separator.
        for (int part = 2; QLineEdit *box : {m_user, m_password, m_host, m_port, m_folder}) {
            if (const QString written = address.captured(part++); !written.isEmpty())
                box->setText(unescaped(written));
        }
        return {};
    }

    zqSTFilesCommon::TFTPSettings &m_ftp;
    // Null until CreateFrame has run, which SaveParams and spreadAddress therefore need first.
    QLineEdit *m_host = nullptr, *m_user = nullptr, *m_password = nullptr, *m_folder = nullptr, *m_port = nullptr;
};

} // namespace

TPage FTPSettingsPage(TMainUploaderCfg &config)
{
    return std::make_unique<TUplFTPCfg>(config);
}

} // namespace zqStUploadCfg
