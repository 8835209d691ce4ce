#pragma once
// A project's FTP access, which the audit and the uploader share.
#include <QVariantMap>

namespace platform {
class FtpClient;
}

namespace zqVaxoUtils {

inline const QString FtpGroup = QStringLiteral("FTP"); // of the project's stored values

struct TFtpOptions
{
    QString Host_Name{}, Host_Port = QStringLiteral("ftp"), User_Name = QStringLiteral("anonymous");
    QString Pass{}; // no field: it is stored apart, protected, and never copied
    QString FTPStartDir = QStringLiteral("/");
    bool PassiveMode = true;

    void fields(auto &&field)
    {
        field("Host_Name", Host_Name);
        field("Host_Port", Host_Port);
        field("User_Name", User_Name);
        field("FTPStartDir", FTPStartDir);
        field("PassiveMode", PassiveMode);
    }
    bool operator==(const TFtpOptions &) const = default;
};

// The options from and to the values of the group as they are stored.
TFtpOptions FtpOptionsOf(const QVariantMap &stored);
QVariantMap StoredValuesOf(const TFtpOptions &options);

QString WithoutFtpScheme(const QString &host);
void ApplyFtpOptions(platform::FtpClient &client, const TFtpOptions &options);

} // namespace zqVaxoUtils
