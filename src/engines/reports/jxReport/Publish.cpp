/*
 * Sends a report's data to the online service, where clients can read them. PublishData runs the
 * whole path: it checks the parameters, asks the user through confirmed when told to, wraps the
 * data with requestFor, hands the package to the send manager and turns the ids that come back
 * into names with receivers. The helpers share no state. With a user present a splash can stop the
 * sending, which counts as a normal end and not as a failure.
 */
#include "jxReport/Publish.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Session.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "sendmgr2/SendManager2.h"
#include "zqBase/OnlineService.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"

using namespace zqStSkinCtrls;
using zqxml::TXmlDocument, zqxml::TXmlNode;

namespace jxReport {
namespace {

// Keeps the clients that have permission for this project and plugin. Without a client manager the
// loop never starts and the list is empty, which confirmed treats as nobody having access.
QStringList permittedClients(int project, const QString &plugin)
{
    QStringList names;
    const auto manager = core::manager<clients::IClientManager>("clients");
    for (int i = 0; manager && i < manager->GetClientCount(); ++i) {
        if (const auto client = manager->GetClient(i); client && client->HasPermission(project, plugin))
            names += client->GetName();
    }
    return names;
}

// The report is out by now, so nothing fails here.
QString receivers(const QStringList &ids)
{
    // Ids that the manager doesn't know are left out of the names. Without a manager, or when it
    // throws, the bare ids are returned, so 7 and 9 become "7;9".
    try {
        if (const auto manager = core::manager<clients::IClientManager>("clients")) {
            QStringList names;
            for (const QString &id : ids) {
                if (const auto client = manager->FindClient(id))
                    names += client->GetName();
            }
            return names.join(", ");
        }
    } catch (const Exception &) {
    }
    return ids.join(u';');
}

bool confirmed(const core::InamedValues &params, int project, const QString &plugin)
{
    const auto plain = [](const char *name, const QString &words) {
        QLabel *label = named(name, text(words));
        // The option descriptions come from the report's parameters, and by default a label would
        // take text that looks like HTML as markup.
        label->setTextFormat(Qt::PlainText);
        label->setMinimumWidth(400); // or the dialog grows as if the lines were short
        return label;
    };
    const auto tool = core::PluginManager() ? core::PluginManager()->ByName(plugin) : nullptr;
    const QString title = (tool ? tool->Info().shortCaption : plugin) + " \\ " + params.GetValue("report::fullname").toString();
    const QStringList names = permittedClients(project, plugin);
    const QString whom = !names.isEmpty()
        ? tr("Publish to client(s): ") + names.join(", ")
        : tr("No clients have access to this report. Please go to \"Client Manager - Client Account Management Wizard - Set access to "
             "services\" and grant permissions to the respective service to be able to publish the report.");

    QList<LayoutItem> details{plain("stLabel1", tr("The specified report will be sent to Sorvane data server and will be available to your "
                                                   "client(s) immediately through Docviewer."))};
    if (const QString options = params.GetValue("report::filterdescr").toString(); !options.isEmpty())
        details.prepend(plain("lblAddInfo", tr("The report will be sent with the following options:\r\n") + options));
    details += stretch;
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton *publish = skinned("button green", named("btnPublish", buttons->button(QDialogButtonBox::Ok)));
    publish->setText(tr("&Publish report"));
    // With nobody to receive the report the dialog still opens, to tell how access is granted, but
    // it can't be accepted.
    publish->setEnabled(!names.isEmpty());

    // The header is HTML, so title and names are escaped first; an opening angle bracket in a
    // client's name would otherwise begin a tag.
    zqdlgs::TdlgDetails1 dialog("main/large/question", tr("Do you want to publish this report?"),
                                "<p>" + title.toHtmlEscaped() + "</p><p>" + whom.toHtmlEscaped() + "</p>", buttons,
                                named("pnlDetails", panel(column(details))));
    dialog.setWindowTitle(tr("Publishing to Docviewer"));
    return dialog.exec() == QDialog::Accepted;
}

TXmlDocument requestFor(TXmlNode data, const QString &reportId, int serverId)
{
    const TXmlDocument request = Sessionxml::NewPackage();
    const QDateTime now = QDateTime::currentDateTime();
    TXmlNode command = Sessionxml::PackageHeader(request).AppendElement("command");
    command.SetAttrValue("name", "getOffline");
    command.SetAttrValue("report", reportId);
    command.SetAttrValue("id_site", QString::number(serverId));
    command.SetAttrValue("date", now.toString("yyyy-MM-dd"));
    command.SetAttrValue("session", now.toString("yyyy-MM-dd-HH-mm-ss-zzz"));
    TXmlNode copy = Sessionxml::PackageBody(request).AppendElement("report").AppendElement("data");
    // Clones go into the package, so the report's own data stay where they are.
    for (const TXmlNode child : data.Elements())
        copy.AppendChild(child.Clone());
    // Saving and parsing again makes data that don't survive as XML fail here, with a message of
    // their own, before anything is sent.
    try {
        return TXmlDocument::CreateFromDoc(request.SaveToDoc()); // as the service will read it
    } catch (const Exception &) {
        throw Exception(tr("Sorvane encountered errors while trying to prepare the report for publishing (invalid data format)"));
    }
}

} // namespace

bool CanPublish()
{
    return zqBase::HasOnlineService();
}

// An empty result can mean that the user declined or cancelled, or that the report went out but no
// receiver's name was found; failures throw instead.
QString PublishData(const Ref<jxFactory::IjxData> &data, bool ask, const std::stop_token &stop)
{
    const auto params = data->Params();
    const QString reportId = params->GetValue("report::id").toString(), plugin = params->GetValue("report::plugin").toString();
    const auto internalError = [&](int number) { return Exception(tr("jxReport: internal error %1. report_id = %2").arg(number).arg(reportId)); };
    const int project = params->GetValue("project::localid").toInt();
    // toInt gives 0 for a missing or non-numeric parameter, so 0 stands for no project.
    if (!project)
        throw Exception(tr("Local project Id must be stored in report parameter \"project::localid\""));
    if (plugin.isEmpty())
        throw internalError(101);
    if (ask && !confirmed(*params, project, plugin))
        return {};
    // The lambda's copy of the stop source shares its state with this one, so a click on the
    // splash is seen both through the sender's token and in the catch block below.
    const std::stop_source cancelled;
    std::optional<zqDialogUtils::Splash> splash;
    if (ask) {
        splash.emplace(tr("Publishing report... Please wait."), tr("Cancel"), [cancelled] { cancelled.request_stop(); }, core::Host()->window());
    }
    const auto site = core::SiteManager()->ById(project);
    if (!site)
        throw internalError(105);
    const TXmlDocument request = requestFor(query<jxFactory::IXmlObject>(data)->GetNode(), reportId, site->GetServerId());
    const auto sender = core::manager<sendmgr2::ISendManager2>("sendmgr2");
    if (!sender)
        throw Exception(tr("Cannot create manager [%1]").arg("sendmgr2"));
    try {
        const sendmgr2::TPublished published = sender->PublishReport(plugin, request, {.stop = ask ? cancelled.get_token() : stop, .unattended = !ask});
        if (const TXmlNode fault = Sessionxml::PackageFault(published.Answer)) {
            const QString message = fault.GetAttrValue("message");
            // Thrown inside the try, so the catch block puts its own words in front: "Could not
            // send the report: Wrong answer from server (…)".
            throw Exception(tr("Wrong answer from server (%1)").arg(message.isEmpty() ? QString::fromUtf8(published.Answer.SaveToDoc()) : message));
        }
        const QString names = receivers(published.ClientIds);
        if (ask) {
            const QString told = names.isEmpty() ? tr("The report has been sent, but no client has access to it.") : tr("The report has been published to: %1").arg(names);
            zqVaxoUtils::MessageToMeX(plugin, project, told, core::LogInformation | core::HidesByItself);
        }
        return names;
    } catch (const Exception &error) {
        const auto session = dynamic_cast<const zqVaxoCtrls::ESessionError *>(&error);
        // Cancelling is looked at first, since stopping may itself surface as an error. Without
        // ask neither test can be true, so whatever is caught here is thrown on with its text.
        if (cancelled.stop_requested() || (ask && session && session->number() == zqVaxoCtrls::ssAborted))
            return {}; // the user has cancelled, or didn't log on
        throw Exception(tr("Could not send the report: %1").arg(error.text()));
    }
}

} // namespace jxReport
