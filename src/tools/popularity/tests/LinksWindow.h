// The link tool's window, and a project of the host without anything in it. A LinkShop has it all: LinksWindow(shop.url, scanMySite).
//
//     LinksProject shop;
//     const QList<int> pages = shop.addPhrases(ptOwnPage, {"/", "/teas"});
//     shop.addProfile(scanMySite, engines, pages);
//     LinksWindow tool(shop.url, scanMySite);
#pragma once
#include "JXSECmn/Projects.h"
#include "JXSECmn/Tools.h"
#include "LinkEngines.h"
#include "NewProject.h"
#include "QueryToolWindow.h"
#include "Refreports/DezariMainFormUnit.h"

struct LinksProject
{
    // The project is made even if another address is given. The members depend on the order in
    // which they are declared: url may come from site, and id comes from url.
    explicit LinksProject(const QString &address = {}) : url(address.isEmpty() ? site->GetUrl() : address)
    {
        // The new store has to know its project before phrases are saved through it.
        JXSECmn::SetProjectLocalId(store, id);
    }

    QList<int> addPhrases(int kind, const QStringList &names)
    {
        JXSECmn::TDescriptions rows;
        for (const QString &name : names)
            rows += {.Name = name, .State = JXSECmn::TDescription::New};
        db_SavePhrase(fib, store, kind, rows);
        QList<int> ids;
        // The ids are read from the rows after saving, in the order of the names. They are what
        // addProfile expects as phrases.
        std::ranges::transform(rows, std::back_inserter(ids), &JXSECmn::TDescription::Id);
        return ids;
    }
    JXSECmn::TDescriptions phrases(int kind) { return db_LoadPhrases(fib, store, kind); }

    // Saves the profile in the group of this project and analysis and returns what the save gives
    // back. Engines 1 and 2 become the line "SEsChecked=1,2"; further lines are added behind the
    // two fixed ones.
    int addProfile(Refcore::TScanCode analysis, const QList<int> &engines, const QList<int> &phrases, const QString &name = "Teas",
                   const QStringList &further = {})
    {
        const QStringList lines{"SEsChecked=" + list(engines), "URLsChecked=" + list(phrases)};
        return db_ProfileSave(fib, Refcore::ProfileGroupOf(id, analysis), name, lines + further);
    }
    QList<JXSECmn::TTextProfile> profiles(Refcore::TScanCode analysis) { return db_GetProfiles(fib, Refcore::ProfileGroupOf(id, analysis)); }

    // An empty list gives an empty text, so the line of the profile then ends at its equals sign.
    static QString list(const QList<int> &ids)
    {
        QStringList texts;
        for (const int each : ids)
            texts += QString::number(each);
        return texts.join(u',');
    }

    const Ref<core::ISiteGeneric> site = newProject();
    const QString url;
    const int id = Refcore::DezariProjectId(url);
    const JXSECmn::ReportStore store = zqDataStore::CreateDataStore();
    JXSECmn::TFib fib{"SEDATA"};
};

class LinksWindow : public QueryToolWindow
{
public:
    enum Settings { Fresh, Kept }; // those of the pages: all projects share them

    // The window is made through a function handed to the base class. As that may run before this
    // object is complete, open is static and gets all it needs as arguments.
    LinksWindow(const QString &siteUrl, Refcore::TScanCode tab, Settings settings = Fresh)
        : QueryToolWindow([=](const Ref<IInterface> &site) { return open(site, tab, settings); }, siteUrl, 0, WhenIdle)
    {
    }

private:
    static JXSEBaseDlg::TBaseForm *open(const Ref<IInterface> &site, Refcore::TScanCode tab, Settings settings)
    {
        // Settings left by an earlier window would change what a test sees, so they go unless it
        // asks to keep them. This and the choice of the tab have to be done before the form is
        // made.
        if (settings == Fresh)
            execute(*JXSECmn::ToolDatabase("SEDATA"), "DELETE FROM DATASTORE WHERE NAME LIKE 'Dezari%Settings%'");
        JXSECmn::WriteDataStoreStr("ActiveDezariReport", Refcore::TabOfScan(tab));
        return new Refreports::TDezariMainForm(std::make_shared<TestPlugin>("Dezari"), site);
    }
};
