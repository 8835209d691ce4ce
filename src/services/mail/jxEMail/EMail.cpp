#include "framework/contracts/EMail.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "jxEMail/EMailMapi.h"
#include "jxEMail/MailSender.h"
#include "jxEMail/SendForm.h"
#include "jxFactory/Data.h"
#include "platform/database/Database.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "framework/contracts/Host.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QMessageBox>

using core::InamedValues;

namespace jxEMail {
namespace {

Ref<InamedValues> newBag()
{
    return core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
}

int accountCount()
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    return accounts ? accounts->Count() : 0;
}

bool offerSettings()
{
    while (!accountCount()) {
        const QString question =
            tr("You have not specified your mail parameters.\r\nIt must be done if you want to send report.\r\n"
               "Would you like to do it now?");
        if (QMessageBox::critical(QApplication::activeWindow(), tr("Error"), question, QMessageBox::Yes | QMessageBox::No)
            != QMessageBox::Yes)
            return false;
        if (!core::Host()->showSettings({}, "mail transfer"))
            return accountCount();
    }
    return true;
}

class TjxEMailStorage : public Object<IjxEMailStorage>
{
public:
    TjxEMailStorage(const QString &plugin, int project) : m_plugin(plugin), m_project(std::max(0, project)) {}

    void LoadFields(InamedValues &fields) override
    {
        zqVaxoUtils::TZQStorage storage;
        storage.GetTransaction().run([&] {
            for (const Field &field : all)
                fields.SetValue(
                    key(field), storage.ReadVariant(site(field), group(field), QLatin1StringView(field.name), missing(field)));
        });
    }
    void SaveFields(const InamedValues &fields) override
    {
        zqVaxoUtils::TZQStorage storage;
        platform::attempt([&] {
            storage.GetTransaction().run([&] {
                for (const Field &field : all)
                    if (field.kind != Default
                        && !storage.WriteVariant(site(field), group(field), QLatin1StringView(field.name), fields.GetValue(key(field))))
                        throw Exception(tr("Cannot save the setting %1.").arg(QLatin1StringView(field.name)));
            });
        });
    }

private:
    enum Kind { Global, Shared, Own, Default }; // for all projects; for the project, by all tools or each; what a tool prescribes
    struct Field
    {
        const char *key;
        Kind kind;
        const char *name;
    };
    static constexpr Field all[] = {{"SenderEMail", Global, "SenderEMail"}, {"SenderName", Global, "SenderName"},
        {"ReceiverName", Shared, "ReceiverName"}, {"ReceiverEMail", Shared, "ReceiverEMail"}, {"CC", Shared, "CC"},
        {"BCC", Shared, "BCC"}, {"LastReceiverEMail", Shared, "LastReceiverEMail"}, {"LastCC", Shared, "LastCC"},
        {"LastBCC", Shared, "LastBCC"}, {"SubjectList", Own, "SubjectList"}, {"Subject", Own, "emails.ini_Subject"},
        {"Body", Own, "emails.ini_Body"}, {"AccountID", Own, "AccountID"}, {"DefaultSubject", Default, "DefaultEMailSubject"},
        {"DefaultBody", Default, "DefaultEMailBody"}};

    static QString key(const Field &field) { return QStringLiteral("emailstorage::") + QLatin1StringView(field.key); }
    static QVariant missing(const Field &field) { return qstrcmp(field.key, "AccountID") ? QVariant(QString()) : QVariant(-1); }
    QString group(const Field &field) const
    {
        const bool isOfAll = field.kind == Global || (field.kind == Shared && m_project); // without a project tools have nobody in common
        return isOfAll ? QStringLiteral("emails.ini") : m_plugin;
    }
    int site(const Field &field) const { return field.kind == Shared || field.kind == Own ? m_project : 0; }

    const QString m_plugin;
    const int m_project; // 0: none
};

class TjxEMail : public Object<IjxEMail>
{
public:
    TjxEMail()
    {
        m_params->SetValue("email::account_id", -1);
        m_params->SetValue("email::SendViaMapi", false);
        m_params->SetValue("email::Embedded", false);
    }
    Ref<InamedValues> GetParams() override { return m_params; }
    void AddAttachment(const QString &fileName) override { AddOnce(m_attachments, {fileName, true}); }
    void RemoveAttachment(const QString &fileName) override
    {
        m_attachments.removeIf([&](const Attachment &one) { return one.fileName.compare(fileName, Qt::CaseInsensitive) == 0; });
    }
    bool Send(std::stop_token stop) override;
    bool ShowDialog(const Attachments &attachments) override;
    bool OfferSettings() override { return offerSettings(); }
    bool CheckSettings(bool silent) override;

private:
    const Ref<InamedValues> m_params = newBag();
    AttachmentList m_attachments;
    bool m_isAsked = false; // somebody waits for the word that it is sent
};

bool TjxEMail::Send(std::stop_token stop)
{
    try {
        if (m_params->GetValue("email::SendViaMapi").toBool()) {
            SendByMapi(*m_params, m_attachments);
            return true;
        }
        SendBySmtp(*m_params, m_attachments, stop);
        if (m_isAsked) {
            const auto value = [this](const char *name) { return m_params->GetValue(QLatin1StringView(name)).toString(); };
            zqVaxoUtils::MessageToMeX("Mailto", -1, tr("\"%1\" was sent to %2.").arg(value("email::subject"), value("email::to")),
                                      core::LogInformation | core::HidesByItself);
        }
        return true;
    } catch (const Abort &) {
        throw;
    } catch (const EEMailAccountException &) {
        throw;
    } catch (const EEMailException &) {
        throw;
    } catch (const Exception &error) {
        throw EEMailException(error.text());
    }
}

bool TjxEMail::ShowDialog(const Attachments &attachments)
{
    if (!platform::isMainThread())
        throw Exception(tr("Call only in main thread!"));
    if (!offerSettings())
        return false;
    if (m_params->GetValue("email::JXReport").isNull())
        m_params->SetValue("email::JXReport", true);
    const QString plugin = m_params->GetValue("email::callerplugin").toString(), subject = m_params->GetValue("email::subject").toString();
    const int project = std::max(0, m_params->GetValue("email::projectid").toInt());
    TjxEMailStorage storage(plugin, project);
    const auto fields = newBag();
    storage.LoadFields(*fields);
    // Each report has a text of its own, which goes with its subject. One from before they were kept apart is only among the fields.
    const QString texts = QStringLiteral("LastTexts") + plugin;
    if (zqVaxoUtils::TZQStorage own; !subject.isEmpty()
        && (subject != fields->GetValue("emailstorage::Subject").toString() || own.ReadStream(project, texts, subject)))
        fields->SetValue("emailstorage::Body", own.ReadVariant(project, texts, subject));
    if (!EditMail(*m_params, m_attachments, *fields, attachments))
        return false;
    storage.SaveFields(*fields);
    zqVaxoUtils::TZQStorage().WriteVariant(project, texts, fields->GetValue("emailstorage::Subject").toString(), fields->GetValue("emailstorage::Body"));
    return m_isAsked = true;
}

bool TjxEMail::CheckSettings(bool silent)
{
    if (accountCount())
        return true;
    if (!silent)
        zqVaxoUtils::MessageToMeX("Mailto", -1,
            core::withLinks(tr("Email parameters needed to send reports by email \r\nare missing or incomplete. "
               "Please <a href=\"settings://General/Mail transfer\">configure the parameters correctly</a> \r\nto be able to "
               "email reports.")),
            core::LogWarning | core::GoesWhenClicked);
    return false;
}

class TjxEMailManager : public core::TBaseManager<IjxEMailManager>
{
public:
    Ref<IjxEMail> NewEMail() override { return std::make_shared<TjxEMail>(); }
    Ref<IjxEMailStorage> CreateStorage(const QString &plugin, int project) override
    {
        return std::make_shared<TjxEMailStorage>(plugin, project);
    }
};

} // namespace
} // namespace jxEMail

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<jxEMail::TjxEMailManager>();
}
