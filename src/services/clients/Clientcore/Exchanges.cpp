/*
 * Talks to the viewer service about client accounts, customization profiles and languages, and
 * turns its answers into plain values for the caller to store. Packages of accounts go through
 * SendPackage and commands about profiles through sendBinaryCommand. Both wrap the reply in a
 * TViewerAnswer and check its status, so the code behind them reads only accepted answers.
 * RequestLanguages looks at the status itself, because a refusal is no error there. Permissions
 * name projects in the service's terms, and TProjectFinder translates them into local ids.
 */
#include "Clientcore/Exchanges.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"

namespace Clientcore {

using namespace Sessionxml;
using zqxml::TXmlDocument, zqxml::TXmlNode;

namespace {

// Being noreturn, it may stand at the end of a function that has to return a value, as in
// SendClientPackage.
[[noreturn]] void throwUnreadable()
{
    throw ESessionError(zqVaxoCtrls::ssGeneralError,
                        tr("Data synchronization error. To inform Sorvane about the problem, please contact Sorvane Support Team"));
}

// Packages of clients are answered by <fault status message>, commands by <fault><error code message>.
void check(const TXmlNode &outcome, const char *attribute)
{
    bool isNumber = false;
    const int status = outcome.GetAttrValue(attribute).toInt(&isNumber);
    // A missing attribute reads as an empty text, which is no number either. An answer without a
    // status is thus an error and doesn't pass for success.
    if (!isNumber)
        throwUnreadable();
    if (status != 0)
        throw EViewerRefused(status, outcome.GetAttrValue("message"));
}

struct TViewerAnswer
{
    explicit TViewerAnswer(const TXmlAnswer &answer)
        : document(answer.blocks.Find("data")), fault(document.GetRootNode().FirstElement("fault")), body(PackageBody(document)),
          stamp(answer.lines.Value("s_clients_crc"))
    {
        if (!document)
            throw ESessionError(zqVaxoCtrls::ssGeneralError, tr("Error on server!"));
    }
    zqxml::TXmlElements objects() const { return body.FirstElement("objects").Elements("object"); }

    // The nodes are taken from the document while the members are initialised, which happens in
    // the order of declaration. The document therefore has to stay first.
    TXmlDocument document;
    TXmlNode fault, body;
    QString stamp;
};

TViewerAnswer SendPackage(const TXmlDocument &package, const TCall &call)
{
    const TViewerAnswer answer(ExchangeData("viewer", package, UpdateParameters(package), call));
    check(answer.fault, "status");
    return answer;
}

TViewerAnswer sendBinaryCommand(const TXmlDocument &request, const TCall &call)
{
    TXmlBlocks blocks;
    blocks.Add("data", request);
    const TViewerAnswer answer(Exchange("viewer", blocks, "pr=1", call));
    check(answer.fault.FirstElement("error"), "code");
    return answer;
}

int profileIdOf(const TXmlNode &object)
{
    bool isNumber = false;
    const int id = object.GetAttrValue("id").toInt(&isNumber);
    // An id that can't be read must not become 0, which would be taken for a real profile.
    if (!isNumber || id < 0)
        throwUnreadable();
    return id;
}

QList<TRemoteProfile> profilesOf(const TViewerAnswer &answer)
{
    QList<TRemoteProfile> profiles;
    for (const TXmlNode object : answer.objects()) {
        const TXmlNode data = object.FirstElement("data");
        const QByteArray archive = QByteArray::fromBase64(data.getCDataBlock());
        // An archive without a crc is accepted as it is. One whose crc doesn't match stays in the
        // list but with empty data, so the caller still learns of the profile.
        const bool damaged = data.AttributeExists("crc") && data.GetAttrValue("crc").compare(CrcText(archive), Qt::CaseInsensitive) != 0;
        // The default profile is left out, though its id is checked like the others. The result
        // can therefore be shorter than the answer.
        if (const int id = profileIdOf(object); id != DefaultProfileId)
            profiles.append({id, object.GetAttrValue("profile"), object.GetAttrValue("ts"), object.GetAttrValue("size") == u"0", damaged ? QByteArray() : archive});
    }
    return profiles;
}

QString sendAssignment(const TBinaryUpload &upload, const TCall &call)
{
    return sendBinaryCommand(NewSetBinaryRequest(upload), call).fault.FirstElement("error").GetAttrValue("ts");
}

// It reads the projects once when it is made, so one finder serves for a whole answer and doesn't
// see projects that come later.
class TProjectFinder
{
public:
    TProjectFinder()
    {
        const auto projects = core::SiteManager()->Projects();
        // insert() overwrites, so going backwards leaves the first project in place where two
        // share an id or an address.
        for (auto project = projects.rbegin(); project != projects.rend(); ++project) { // the first one counts
            m_byServerId.insert((*project)->GetServerId(), (*project)->GetId());
            m_byName.insert((*project)->GetUrl(), (*project)->GetId());
        }
    }

    int find(const TXmlNode &permission) const // -1: there is none
    {
        const int serverId = permission.GetAttrValue("id").toInt();
        // Projects that the service doesn't know all share the key 0, which is never looked up. A
        // permission with the id 0, or one that is no number, is found by its address instead.
        return serverId > 0 ? m_byServerId.value(serverId, -1) : m_byName.value(permission.GetAttrValue("site"), -1);
    }

private:
    QHash<int, int> m_byServerId;
    QHash<QString, int> m_byName;
};

TClientViewer ClientFromXml(const TXmlNode &element, const TProjectFinder &projects)
{
    TClientViewer client{.serverId = element.GetAttrValue("id"), .name = element.GetAttrValue("companyName"), .login = element.GetAttrValue("login"),
                         .password = element.GetAttrValue("password"), .notes = element.GetAttrValue("notes"),
                         .state = element.GetAttrValue("state"), .stamp = element.GetAttrValue("timestamp")};
    for (const TXmlNode permission : element.FirstElement("permitions").Elements()) {
        if (permission.GetAttrValue("id").isEmpty())
            continue;
        const int project = projects.find(permission);
        if (project < 0) {
            // The rest of the account is still taken. Without its stamp it will be fetched again,
            // and by then the project may exist here.
            client.stamp.clear(); // the project may yet come
            continue;
        }
        TSitesClient &site = client.sites[project];
        const QString state = permission.GetAttrValue("state"), service = permission.GetAttrValue("service");
        // "empty" leaves the site in the client's list but without any service. A service that
        // isn't among the known ones is ignored, yet its site is listed too.
        if (state == u"empty")
            site = {};
        else if (Services.contains(service))
            site.SetAccess(service, {state, permission.GetAttrValue("permition")});
    }
    return client;
}

} // namespace

EViewerRefused::EViewerRefused(int status, const QString &message)
    : Exception(message.isEmpty() ? tr("The Datacenter has refused the request (status %1).").arg(status) : message), m_status(status)
{
}

EViewerRefused::~EViewerRefused() = default;

// Sends the id and stamp of each known account and sorts the answer into changed and gone ones.
// Accounts that the answer doesn't mention, or names without a state, appear in neither list and
// so have to be left alone.
TClientList RequestClientList(const QList<TClientViewer> &known, const TCall &call)
{
    const TXmlDocument request = NewClientPackage();
    PackageHeader(request).SetAttrValue("command", "sync");
    for (const TClientViewer &client : known) {
        TXmlNode element = PackageBody(request).FirstElement("clients").AppendElement("client");
        element.SetAttrValue("id", client.serverId);
        element.SetAttrValue("timestamp", client.stamp);
    }
    const TViewerAnswer answer = SendPackage(request, call);
    const TProjectFinder projects;
    TClientList list;
    QSet<QString> named;
    for (const TXmlNode element : answer.body.FirstElement("clients").Elements()) {
        if (!element.AttributeExists("state"))
            continue;
        const QString id = element.GetAttrValue("id");
        // An id that comes twice could be both changed and gone, so the whole answer is rejected
        // before the caller can store half of it.
        if (id.isEmpty() || named.contains(id))
            throwUnreadable();
        named += id;
        // The last account with a state wins, even if it is a gone one. The stamp of the whole
        // list is another value and comes from the answer's lines.
        list.lastStamp = element.GetAttrValue("timestamp");
        if (element.GetAttrValue("state") == u"blank")
            list.gone += id;
        else
            list.changed += ClientFromXml(element, projects);
    }
    list.stamp = answer.stamp;
    return list;
}

TReceipt SendClientPackage(const TClientChange &change, const TCall &call)
{
    const TViewerAnswer answer = SendPackage(change.package, call);
    for (const TXmlNode element : answer.body.FirstElement("clients").Elements("client")) {
        const QString id = element.GetAttrValue("id");
        // A new account has no id to compare with, so the first one in the answer is taken as the
        // one just made. For others the answer has to name the same account.
        if (!id.isEmpty() && (change.state == TEditState::New || id == change.client.serverId))
            return {id, element.GetAttrValue("timestamp")};
    }
    throwUnreadable();
}

QList<TRemoteProfile> RequestProfileList(const TCall &call)
{
    return profilesOf(sendBinaryCommand(NewGetBinaryRequest("0", "queued"), call));
}

QList<TRemoteProfile> RequestProfileData(const QStringList &ids, const TCall &call)
{
    const QList<TRemoteProfile> profiles = profilesOf(sendBinaryCommand(NewGetBinaryRequest("0", "data", ids), call));
    // Fewer profiles than were asked for is an error, as the caller couldn't tell which is
    // missing. The status 0 shows that the refusal was found here and didn't come from the
    // service.
    if (profiles.size() < ids.size())
        throw EViewerRefused(0, tr("Synchronizing with server failed!"));
    return profiles;
}

// Takes two commands: the first asks which profiles are routed, the second which viewers they go
// to. Without any routed profile the second is spared. The result maps a viewer to its profile,
// and the last one counts if a viewer is named twice.
QHash<QString, int> RequestProfileRoutes(const TCall &call)
{
    QStringList ids;
    for (const TRemoteProfile &profile : profilesOf(sendBinaryCommand(NewGetBinaryRequest("0", "routed"), call)))
        ids += QString::number(profile.id);
    QHash<QString, int> routes;
    if (!ids.isEmpty()) {
        const TViewerAnswer answer = sendBinaryCommand(NewGetBinaryRequest("0", "route", ids), call);
        for (const TXmlNode object : answer.objects())
            routes.insert(object.GetAttrValue("viewer"), profileIdOf(object));
    }
    return routes;
}

TRemoteProfile SendProfile(const QString &outerName, const QByteArray &archive, const TCall &call)
{
    const auto stored = profilesOf(sendBinaryCommand(NewSetBinaryRequest({.name = "branding", .profile = outerName, .overwrite = true, .data = archive}), call));
    // The caller needs the id and stamp that the service gave the profile, so an answer without an
    // object is useless even if its status was 0.
    if (stored.isEmpty())
        throwUnreadable();
    return stored.first();
}

QString SetProfileClients(const QString &outerName, const QStringList &clients, const TCall &call)
{
    return sendAssignment({.name = "branding", .profile = outerName, .overwrite = true, .clients = clients}, call);
}

QString WithdrawProfile(const QString &outerName, const TCall &call)
{
    return sendAssignment({.name = "branding", .profile = outerName, .revalent = -1, .overwrite = true}, call);
}

TLanguages RequestLanguages(const TCall &call)
{
    // This doesn't go through sendBinaryCommand, whose check would throw. An error code gives an
    // empty list here, while an answer without a document still throws.
    const TViewerAnswer answer(ExchangeData("viewer", NewRequest("getLanguageList"), "pr=1", call));
    TLanguages languages;
    if (answer.fault.FirstElement("error").GetAttrValue("code") == u"0") { // else the stored ones serve
        for (const TXmlNode language : answer.body.Elements("lang"))
            languages.append({language.GetAttrValue("id"), language.GetAttrValue("name")});
    }
    return languages;
}

} // namespace Clientcore
