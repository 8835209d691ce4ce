/*
 * Turns a project's stored values into FTP options and back, and fills a client from them; the
 * password takes a path of its own in both directions, since fields() leaves it out.
 */
#include "zqVaxoUtils/FtpOptions.h"
#include "core/Fields.h"
#include "platform/network/Ftp.h"
#include "platform/system/Registry.h"

namespace zqVaxoUtils {

static const QString Password = QStringLiteral("Pass");

TFtpOptions FtpOptionsOf(const QVariantMap &stored)
{
    TFtpOptions options;
    core::writeFields(options, stored);
    // Bytes are protected; a text is from an earlier installation.
    const QVariant password = stored.value(Password);
    // Bytes that unprotect() can't open give an empty password, not an error.
    options.Pass = password.userType() == QMetaType::QByteArray
        ? QString::fromUtf8(platform::unprotect(password.toByteArray()).value_or(QByteArray()))
        : password.toString();
    return options;
}

QVariantMap StoredValuesOf(const TFtpOptions &options)
{
    QVariantMap stored = core::readFields(options);
    stored[Password] = platform::protect(options.Pass.toUtf8());
    return stored;
}

QString WithoutFtpScheme(const QString &host)
{
    return host.sliced(host.startsWith(u"ftp://", Qt::CaseInsensitive) ? 6 : 0);
}

void ApplyFtpOptions(platform::FtpClient &client, const TFtpOptions &options)
{
    // Trimmed first, as a leading blank would hide the scheme from the comparison.
    client.host = WithoutFtpScheme(options.Host_Name.trimmed());
    client.port = platform::ftpPort(options.Host_Port);
    client.user = options.User_Name.trimmed();
    // Not trimmed: blanks may belong to a password.
    client.password = options.Pass;
    client.passive = options.PassiveMode;
}

} // namespace zqVaxoUtils
