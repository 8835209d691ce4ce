// 500 clients with 20 sites each: their first synchronisation, one that finds nothing new, and their window.
#include "Agency.h"
#include "core/Extensions.h"
#include "measure.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include <QApplication>

extern "C" Ref<core::IPluginExtension> CreateClientMgrForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &);

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    if (const QString error = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !error.isEmpty())
        qFatal("%s", qPrintable(error));
    const Agency agency;
    constexpr int clients = 500, sitesEach = 20, projects = 2000;
    platform::Database database(core::Storage()->File());
    repeat(database, projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, URL, DESCRIPTION) VALUES (5000 + :I, (SELECT MIN(ID_FOLDER) FROM FOLDERS),"
                               " 'http://site' || :I || '.example/', 'Site'); INSERT INTO SERVERSITES (ID_SITE, SRV_ID_SITE) VALUES (5000 + :I, :I + 9000);");
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    const QString reports = QString("{V002},").repeated(39) + "{V003}";
    for (int n = 0; n < clients; ++n) {
        auto &sites = agency.remote->change(agency.addAtService(QString("Client %1").arg(n))).sites = {};
        for (int site = 0; site < sitesEach; ++site)
            sites[9001 + (n * sitesEach + site) % projects] = {{"Zarazi", {"active", "offline"}}, {"Dezari", {"active", "offline"}}, {"Pomvia", {"active", reports}}};
    }

    measure("first synchronisation, with the stand-in", [] { Agency::manager()->RunFullSync(); });
    measure("one that finds nothing new", [] { Agency::manager()->RunFullSync(); });
    int listed = 0;
    for (const char *what : {"the window", "the window, with reading the database"}) {
        Ref<core::IForm> form;
        measure(what, [&] {
            form = query<core::IForm>(CreateClientMgrForm(std::make_shared<TestPlugin>("clients"), {}));
            form->Show();
            QCoreApplication::processEvents();
        });
        for (const QWidget *window : QApplication::topLevelWidgets()) {
            if (const auto *tree = window->findChild<zqStSkinTree::TTree *>("TreeMgr"))
                listed += int(tree->Root()->children().size());
        }
        core::Core()->Register("clients", {});
    }
    return listed == 2 * clients ? 0 : 1;
}
