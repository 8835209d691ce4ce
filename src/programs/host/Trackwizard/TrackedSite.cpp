/*
 * Holds the tracking state of one project for the wizard and turns edits into requests to the
 * online service. Pages change the public settings copy, while a private copy keeps what was last
 * sent; an update carries only the difference between them. The private copy moves forward after a
 * request has returned, so a request that throws leaves its changes to be sent again. The list of
 * pages is bound to the site's server id and is built anew by an activation, which may bring that
 * id.
 */
#include "Trackwizard/TrackedSite.h"
#include "platform/database/Database.h"
#include "platform/objects/Text.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/uCompileTime.h"
#include "core/StoredSettings.h"
#include <QFileInfo>

namespace Trackwizard {

using platform::Query, platform::Transaction, Sessionxml::TParams;

static QString coreKey(int project)
{
    return QString("%1\\%2\\Core").arg(zqBase::RegProjectsKey()).arg(project);
}

TTrackedSite::TTrackedSite(const TWizardSetup &given) : setup(given), m_stored(StoredSettings(given.database, given.project->GetId()))
{
    // The master goes in before the copy is made, so both copies start equal and it doesn't count
    // as an edit.
    m_stored.master = setup.master;
    edited = m_stored;
    m_pages.emplace(setup.database, Id());
    m_homePage = Stored("HomePage").toString();
}

QString TTrackedSite::UiKey() const
{
    return coreKey(Project()) + "\\UI";
}

QVariant TTrackedSite::Stored(const char *name, const QVariant &missing) const
{
    return core::ReadGroup(Project(), StorageGroup).value(name, missing);
}

void TTrackedSite::Store(const char *name, const QVariant &value) const
{
    core::WriteGroups(Project(), {{StorageGroup, {{name, value}}}});
}

QString TTrackedSite::HomeFolder() const
{
    return m_homePage.isEmpty() ? QString() : QFileInfo(m_homePage).absolutePath();
}

void TTrackedSite::SetHomePage(const QString &path)
{
    // The path and the mark for a new scan are written in one call. The folders chosen so far
    // belong to the former copy, so the empty map below deletes their rows and adds none.
    core::WriteGroups(Project(), {{StorageGroup, {{"HomePage", path}, {"DirtyScan", true}}}});
    m_homePage = path;
    SaveSelection({});
}

TScriptLocation TTrackedSite::ScriptLocation() const
{
    return ResolveScriptLocation({}, Stored("External JS Location", "/").toString());
}

QMap<QString, bool> TTrackedSite::LoadSelection() const
{
    Transaction transaction(setup.database, Transaction::Read);
    QMap<QString, bool> selection;
    for (Query query(transaction, "SELECT PATH, CHECKED FROM SELECTION WHERE SRV_ID_SITE = :SRV_ID_SITE", Id()); query.next();) {
        // A folder that has since been deleted or renamed is left out, so the result can be
        // smaller than the table.
        if (QFileInfo(query.text(0)).isDir())
            selection.insert(query.text(0), query.integer(1) > 0);
    }
    return selection;
}

void TTrackedSite::SaveSelection(const QMap<QString, bool> &selection) const
{
    Transaction transaction(setup.database);
    // Replaces the site's whole selection. The delete and the inserts are one unit of work, so the
    // old rows aren't given up without the new ones.
    transaction.run([&] {
        transaction.execute("DELETE FROM SELECTION WHERE SRV_ID_SITE = :ID_SITE", Id());
        Query add(transaction, "INSERT INTO SELECTION (SRV_ID_SITE, PATH, CHECKED) VALUES (:SRV_ID_SITE, :PATH, :CHECKED)");
        for (const auto &[path, checked] : selection.asKeyValueRange())
            add.bind(0, Id()).bind(1, path).bind(2, int(checked)).execute();
    });
}

bool TTrackedSite::LoadTrackingTemplates()
{
    // Reads up to three times with at most two requests between: read, ask, read, ask, read, give
    // up. On failure the incomplete scripts stay in the member.
    for (int requests = 0; !(scripts = ReadScripts()).IsWhole(); ++requests) {
        if (requests == 2)
            return LogMissingScripts(), false;
        setup.send("get_script", TParams().Add("FileVersion", zqUtils::FileVersionString()), {});
    }
    return true;
}

void TTrackedSite::PrepareExternalScript()
{
    // The same count of attempts as for the templates, but a failure only reaches the log; the
    // caller isn't told.
    for (int requests = 0; !CopyExternalScript(HomeFolder()); ++requests) {
        if (requests == 2)
            return LogMissingScripts();
        setup.send("get_script_ext", TParams().Add("FileVersion", zqUtils::FileVersionString()), {});
    }
}

TPageIDStorage TTrackedSite::PageIDs() const
{
    return TPageIDStorage(coreKey(Project()));
}

QString TTrackedSite::stamps(std::initializer_list<TDataKind> kinds) const
{
    QString all;
    for (const TDataKind kind : kinds)
        all += setup.stamp(kind);
    return all;
}

void TTrackedSite::RequestPageIDs(TPageIDStorage &pool, int count)
{
    const auto answer = setup.send("pre_pages", TParams().Add("id_site", Id()).Add("count", count).AddLiteral(stamps({PageData, GroupData, TransactionData})), {});
    // An answer for another site, or one without a site id, adds nothing to the pool.
    if (answer.Number("id_site") == Id())
        pool.AddRange(answer.Number("first_id").value_or(0), answer.Number("last_id").value_or(0));
}

void TTrackedSite::Send(const QString &command, const QString &data, const QString &waitText)
{
    setup.send(command, TParams().Add("id_site", Id()).AddLiteral(data), waitText);
}

void TTrackedSite::Activate()
{
    // Both copies become equal only once this has returned; if it throws, the edits still count as
    // not sent.
    Send("active_stat /POST", TParams().Add("id_local", Project()).AddLiteral(ActivationParams(edited, setup.project->GetUrl(), setup.checkStamp)));
    Store("UnsavedDatas", {});
    m_stored = edited;
    m_pages.emplace(setup.database, Id()); // which the site may have got only now
}

TSettings TTrackedSite::toSend() const
{
    TSettings settings = edited;
    if (!m_homePage.isEmpty()) {
        // The service gets the main page as a path from the root: /home/anna/site/index.html gives
        // "/index.html", unless the page list has an alias for that file. The edited settings
        // themselves stay as they are.
        const QString file = u'/' + QFileInfo(m_homePage).fileName();
        const auto page = std::ranges::find(m_pages->rows, file, &TPage::file);
        settings.mainPage = page == m_pages->rows.end() || page->alias.isEmpty() ? file : page->alias;
    }
    return settings;
}

QString TTrackedSite::updateParams() const
{
    // A viewer has no settings to send, so neither HasUnsent() nor Apply() finds any.
    return setup.viewer ? QString() : UpdateParams(m_stored, toSend());
}

bool TTrackedSite::HasUnsent() const
{
    return IsActivated() && (!updateParams().isEmpty() || std::ranges::any_of(m_pages->rows, &TPage::IsToSend));
}

bool TTrackedSite::Apply()
{
    // Saved before anything is sent, so the page edits are kept locally even when a request
    // throws.
    m_pages->SavePages();
    const QString settings = updateParams();
    if (!settings.isEmpty()) {
        Send("update_stat /POST", TParams().Add("id_local", Project()).AddLiteral(settings));
        m_stored = toSend();
    }
    const TChanges pages = m_pages->BuildPagesParams();
    if (pages.count) {
        Send("save_pages /POST", TParams().AddLiteral(pages.params).Add("RECC", pages.count).AddLiteral(stamps({PageData, GroupData, TransactionData})));
        // Pages are marked only after the request has returned, and saved a second time to keep
        // the marks.
        m_pages->MarkSent();
        m_pages->SavePages();
    }
    Store("UnsavedDatas", {});
    return !settings.isEmpty() || pages.count;
}

void TTrackedSite::SaveNames(TDataKind kind, const QList<TName> &names)
{
    // Any kind other than GroupData is handled as transactions, here and in the choice of the
    // command.
    const TChanges changes = NameChanges(kind == GroupData ? m_pages->groups : m_pages->transactions, names);
    if (changes.count) {
        Send(kind == GroupData ? "save_pgroups /POST" : "save_ptrans /POST",
             TParams().AddLiteral(changes.params).Add("RECC", changes.count).AddLiteral(stamps({GroupData, PageData, TransactionData})),
             tr("Saving changes to the Datacenter."));
    }
}

} // namespace Trackwizard
