#pragma once
// The exchanges of the command `viewer`. They store nothing. Each throws EViewerRefused, an ESessionError, or another Exception
// when the answer makes no sense.
#include "Clientcore/Changes.h"
#include "Sessionxml/Commands.h"

namespace Clientcore {

using Sessionxml::TCall;

// Its text is the service's, and plain.
class EViewerRefused : public Exception
{
public:
    EViewerRefused(int status, const QString &message);
    ~EViewerRefused() override;
    bool isForUser() const { return m_status == 1; } // something to correct, such as a login that is taken

private:
    int m_status;
};

class EProfilesRefused : public EViewerRefused
{
public:
    explicit EProfilesRefused(const EViewerRefused &refusal) : EViewerRefused(refusal) {}
};

struct TClientList
{
    QList<TClientViewer> changed; // without id and profile
    QStringList gone;
    QString lastStamp, stamp; // of the last client named, and of all that the service has
};
TClientList RequestClientList(const QList<TClientViewer> &known, const TCall &call);

struct TReceipt
{
    QString id, stamp;
};
TReceipt SendClientPackage(const TClientChange &change, const TCall &call);

struct TRemoteProfile
{
    int id = 0;
    QString outerName, stamp;
    bool deleted = false;
    QByteArray archive; // empty when it is damaged, or wasn't asked for
};
QList<TRemoteProfile> RequestProfileList(const TCall &call);
QList<TRemoteProfile> RequestProfileData(const QStringList &ids, const TCall &call);
QHash<QString, int> RequestProfileRoutes(const TCall &call); // by the clients' server ids

TRemoteProfile SendProfile(const QString &outerName, const QByteArray &archive, const TCall &call);
QString SetProfileClients(const QString &outerName, const QStringList &clients, const TCall &call); // gives the stamp
QString WithdrawProfile(const QString &outerName, const TCall &call);

TLanguages RequestLanguages(const TCall &call);

} // namespace Clientcore
