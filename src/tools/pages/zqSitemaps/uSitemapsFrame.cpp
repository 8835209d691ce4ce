/*
 * Shows a project's pages and sitemaps and runs their generation in the background. TFrameSitemaps
 * only notes the project and creates and loads its Content when it becomes visible. In Content,
 * generate() checks the folder and starts a job that reads the site and writes the files;
 * generated() receives the outcome in the window. If files are in the way, it asks the user and
 * calls generate(true), which skips the reading. Between the two m_closed holds a value, and
 * Generating() goes by that.
 */
#include "zqSitemaps/uSitemapsFrame.h"
#include "Coreforms/DSAMsg.h"
#include "Coreforms/Plugform.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "zqBase/BaseThread.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqScanUtils/UrlParse.h"
#include "zqSitemaps/SitemapFiles.h"
#include "zqSitemaps/SitemapPages.h"
#include "zqSitemaps/uSitemapGeneration.h"
#include "zqSitemaps/uSitemapScan.h"
#include "zqSitemaps/uSitemapSettings.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>
#include <QHideEvent>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QStatusBar>

using namespace zqStSkinCtrls;

namespace zqSitemaps {

constexpr char PlacementKey[] = "headediter";
static const QStringList Placed{"pgcSitemap.currentIndex", "splitter"};

constexpr QLatin1StringView Place("/My Sorvane Projects/Sitemaps/"); // among the user's documents

static QString usualFolder(QString name)
{
    // The scheme and a last slash go, a backslash divides folders, and characters that file
    // systems may refuse become "_": "Shop: new/" gives "Shop_ new". The path returned ends with a
    // slash.
    name.remove(QRegularExpression("^https?://|/$")).replace(u'\\', u'/').replace(QRegularExpression(R"([?*:<>|"])"), "_");
    return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation) + Place + name + u'/';
}

// A backup from another computer names the documents there.
static QString folderHere(const QString &folder)
{
    const qsizetype place = folder.indexOf(Place);
    // The part before Place is the documents folder of the computer that stored the path. The path
    // is kept if it has no such part, if that part doesn't respond, or if it exists here.
    // Otherwise what follows Place is put below the documents of this computer: from
    // "/home/old/Documents/My Sorvane Projects/Sitemaps/Shop/" only "Shop/" is taken over.
    return place < 0 || !platform::responds(folder.first(place)) || QDir(folder.first(place)).exists() ? folder : usualFolder(folder.sliced(place + Place.size()));
}

// Does the work of the frame. It is created once, and Load() then switches it from project to
// project.
class TFrameSitemaps::Content : public QWidget
{
public:
    Content(Coreforms::TPluginForm &window, QWidget &projects);
    // The controls still exist here, as QWidget deletes its children after this body. The key and
    // the list must be those that the constructor restores with.
    ~Content() override { zqUtils::saveControls(this, PlacementKey, Placed); }

    void Load(const TProject &project);
    void Settle() { m_pages->Settle(); }
    void Leave(); // the project
    bool Generating() const { return m_closed.has_value(); }
    // Cancels the group under which generate() starts its job. The crawl's jobs have another group
    // and end when ReadPages sees its thread stopped.
    void Stop() { zqVaxoUtils::GetJobManager()->Cancel(platform::handleOf(this)); }

private:
    // Carries the result from the job to the window. When the job was stopped, done is false while
    // others and error are empty, so nothing is reported.
    struct Outcome // of a generation
    {
        int project;
        bool done = false;
        QStringList others{}; // files in the way
        QString error{};
    };
    void log(const QString &text, int kind) const { zqVaxoUtils::MessageToMeX(m_plugin, m_project.id, text, kind); }
    void tellFolder(const QString &text) { m_status->showMessage(text.arg(m_settings.folder)); }
    void restoreFiles();
    void showFiles(bool there);
    void options();
    void generate(bool replacesOthers = false);
    bool hasItsFolder();
    bool mayReplace(const QStringList &others);
    void generated(const Outcome &outcome);
    // False: stopped before the first file.
    static bool readSite(TSitemapDat &data, const TProject &project, const QString &plugin, qintptr jobGroup, zqBase::TBaseThread &thread);

    Coreforms::TPluginForm &m_window;
    QWidget &m_projects;
    const QString m_plugin;
    // The job holds a share, so the database stays open even if the widget goes first. It is
    // declared before m_pages and m_files, which are built from it: members are initialised in the
    // order of their declaration.
    const std::shared_ptr<TSitemapDat> m_data = std::make_shared<TSitemapDat>(); // also the job's
    TProject m_project;
    TSettings m_settings;
    bool m_isNewFolder = false; // chosen since the last generation
    TSitemapPages *m_pages;
    TSitemapFiles *m_files;
    QPushButton *m_generate;
    QTabWidget *m_tabs;
    QWidget *m_bar;
    QStatusBar *m_status;
    quint32 m_splash = 0;
    std::optional<zqDialogUtils::Closed> m_closed; // while it generates
};

TFrameSitemaps::Content::Content(Coreforms::TPluginForm &window, QWidget &projects)
    : m_window(window), m_projects(projects), m_plugin(window.GetPluginHelper()->Info().name),
      m_pages(new TSitemapPages(*m_data, m_plugin)), m_files(new TSitemapFiles(*m_data, &window)),
      m_generate(named("btnGenerate", mainButton(tr("Generate"), [this] { generate(); }))),
      m_status(new QStatusBar)
{
    auto settings = named("btnExploreOptions", button(tr("Options..."), [this] { options(); }));
    auto commands = new QGridLayout; // the main button stays in the middle
    commands->addWidget(m_generate, 0, 1);
    commands->addWidget(settings, 0, 2, Qt::AlignRight);
    commands->setColumnStretch(0, 1);
    commands->setColumnStretch(2, 1);
    commands->setContentsMargins(16, 8, 16, 8);
    m_bar = panel(commands, "dialog buttons");
    m_tabs = named("pgcSitemap", secondTabs({
        {tr("Setup and generate"), column({grow(m_pages)})},
        {tr("View sitemaps"), column({grow(m_files)})},
    }));
    m_status->setSizeGripEnabled(false);
    setLayout(column({space(6), grow(m_tabs), m_bar, m_status}, 0));

    // With an empty list of pages there is nothing to generate.
    m_pages->OnLoaded = [this] { m_generate->setEnabled(m_pages->HasPages()); };
    m_files->OnEmpty = [this] { showFiles(false); };
    // The bar with the commands belongs to the first tab. That sitemaps were split is told only
    // when the user turns to the files.
    connect(m_tabs, &QTabWidget::currentChanged, this, [this](int tab) {
        m_bar->setVisible(tab == 0);
        m_pages->Settle();
        if (tab == 1)
            m_files->TellSplit();
    });
    // Comes last: the controls are named by now, and restoring the tab can call the handler above,
    // which needs m_bar, m_pages and m_files.
    zqUtils::restoreControls(this, PlacementKey, Placed);
}

void TFrameSitemaps::Content::Load(const TProject &project)
{
    m_project = project;
    m_isNewFolder = false;
    // Before the pages are loaded below, so that they appear with the addresses of the site's
    // present server.
    m_data->FollowSite(project.id, project.url);
    if (const auto settings = m_data->Settings(project.id)) {
        m_settings = *settings;
        // The new folder is stored only if it could be made. Otherwise the old path stays, and the
        // message at the end can name it.
        if (const QString here = folderHere(m_settings.folder); here != m_settings.folder && QDir().mkpath(here)) {
            m_settings.folder = here;
            m_data->SaveSettings(project.id, m_settings);
            platform::attempt([&] { restoreFiles(); }); // else the user is asked when he looks at one
        }
    } else {
        m_settings = {.folder = usualFolder(project.name)};
        // Must be asked before the settings are saved, or the project would find its own folder
        // taken. A second "Shop" gets its address added to the name.
        if (m_data->IsTaken(m_settings.folder)) // by another client's "Shop"
            m_settings.folder = usualFolder(project.name + u' ' + zqScanUtils::RemoveHttpSlash(project.url));
        m_data->SaveSettings(project.id, m_settings);
    }
    m_pages->Load(project);
    m_files->Load(project);
    showFiles(m_files->HasFiles());
    // A new project has no files and its folder needn't exist yet, so nothing is said then.
    if (m_files->HasFiles() && !(platform::responds(m_settings.folder) && QDir(m_settings.folder).exists()))
        log(tr("Unable to locate specified folder %1, where sitemaps should be kept. Please go to the Sitemaps settings (the \"Options\" button) and "
               "ensure that the path entered in the \"Save sitemaps to:\" field is correct.").arg(m_settings.folder), core::LogError);
}

void TFrameSitemaps::Content::restoreFiles()
{
    for (const TSitemap &file : m_data->Sitemaps(m_project.id)) {
        // Only missing files are written. One that exists is left as it is, even if its content
        // differs from the stored one.
        if (const QString path = QDir(m_settings.folder).filePath(file.fileName); !QFileInfo::exists(path))
            SaveToFile(path, m_data->Content(file.id));
    }
}

void TFrameSitemaps::Content::Leave()
{
    m_pages->Settle();
    // The job may end after another project has been loaded. It brings its project's number along,
    // which generated() compares.
    if (Generating())
        Stop();
}

void TFrameSitemaps::Content::showFiles(bool there)
{
    m_tabs->setTabEnabled(1, there);
    // The user mustn't be left on a tab that has just been disabled.
    if (!there)
        m_tabs->setCurrentIndex(0);
    // tellFolder puts the folder in place of "%1", so the bare "%1" shows the path alone.
    tellFolder(there ? QStringLiteral("%1") : tr("Generated sitemaps will be saved to %1."));
}

void TFrameSitemaps::Content::options()
{
    // Read anew, so that saving below doesn't put back older values, such as a balloonMode that
    // has been changed since.
    m_settings = m_data->Settings(m_project.id).value_or(m_settings);
    const QString before = m_settings.folder;
    if (!EditSitemapSettings(m_settings))
        return;
    // Once set, the mark outlasts further visits to the dialog, even if the old folder is chosen
    // again. A successful generation or loading a project clears it.
    m_isNewFolder |= m_settings.folder != before;
    m_data->SaveSettings(m_project.id, m_settings);
    m_files->Load(m_project);
    tellFolder(tr("Generated sitemaps will be saved to %1."));
}

// A disk or server that was mounted by hand leaves an empty folder. What is saved there is hidden once it is back.
bool TFrameSitemaps::Content::hasItsFolder()
{
    // There is nothing to ask if the folder was newly chosen, if no files are known, or if
    // something lies in it. A missing folder counts as empty, so the question comes before
    // generate() would create it.
    if (m_isNewFolder || !m_files->HasFiles() || !QDir(m_settings.folder).isEmpty())
        return true;
    const QString question = tr("Your last sitemaps are no longer in %1. If this folder is on another disk or on a server, please connect that first.\n\n"
                                "Do you want to save the new sitemaps there now?");
    const QString ident = QStringLiteral("emptysitemapfolder_prompt%1").arg(m_project.id); // another client's disk is another question
    return Coreforms::DSAMessage(ident, QMessageBox::Question, m_window.windowTitle(), question.arg(m_settings.folder),
                                 QMessageBox::Yes | QMessageBox::No, QMessageBox::Yes, this) == QMessageBox::Yes;
}

void TFrameSitemaps::Content::generate(bool replacesOthers)
{
    // The job reads the pages from the database, so what was edited has to be there first.
    m_pages->Save();
    // Asked before the folder is looked into, which hasItsFolder() does next.
    if (!platform::responds(m_settings.folder))
        return log(platform::noAnswer(m_settings.folder), core::LogError);
    if (!hasItsFolder())
        return;
    if (!QDir().mkpath(m_settings.folder)) {
        log(tr("The path where sitemaps should be saved is invalid.\nPlease go to \"Setup and generate\" tab, press the \"Options...\" button, and in "
               "the Sitemaps settings window ensure that the path in the \"Save sitemaps to:\" field is correct."), core::LogError);
        return;
    }
    // From here on Generating() is true and the tabs, the commands and the projects are closed.
    // Only generated() opens them again, so no early return may follow.
    m_closed.emplace(QList<QWidget *>{m_tabs, m_bar, &m_projects});
    m_splash = zqDialogUtils::ShowSplashDef(tr("Generating sitemaps.\r\nPlease wait..."), tr("Cancel"), [this](quint32) { Stop(); }, &m_window);
    const qintptr group = platform::handleOf(this);
    // Works on copies and a share of the database and never uses the widget, which may be
    // destroyed while the job runs.
    const auto work = [=, data = m_data, project = m_project, plugin = m_plugin](zqBase::TBaseThread &thread) {
        Outcome outcome{project.id};
        try {
            // It was read before the user gave leave to replace files. The crawl's jobs are a group of their own.
            if (replacesOthers || readSite(*data, project, plugin, -group, thread)) {
                // The name changes when compression is switched on, from sitemap.xml to
                // sitemap.xml.gz, or when an index is added. If there was no XML sitemap before,
                // or there is none now, no warning is given.
                const QString before = data->XmlSitemap(project.id);
                outcome.others = GenerateSitemaps(*data, project.id, project.url, replacesOthers);
                // Any file in the way means that the generation isn't done; the names go to the
                // question in mayReplace().
                outcome.done = outcome.others.isEmpty();
                if (const QString now = data->XmlSitemap(project.id); !before.isEmpty() && !now.isEmpty() && now != before)
                    zqVaxoUtils::MessageToMeX(plugin, project.id, tr("The file of your XML sitemap is now %1. When you have uploaded it, name it in "
                        "robots.txt and delete %2 from the server, or search engines go on reading the old list of pages there.").arg(now, before), core::LogWarning);
            }
        } catch (...) {
            // An exception ends here as text, which generated() logs in the window.
            outcome.error = platform::currentExceptionText();
        }
        return outcome;
    };
    // The pointer is null once the widget is gone, and the outcome is dropped. A job without an
    // outcome yields an empty one for its project, so that the window is opened again in this case
    // too.
    core::runJob(group, work, [content = QPointer(this), project = m_project.id](const std::optional<Outcome> &outcome) {
        if (content)
            content->generated(outcome.value_or(Outcome{project}));
    });
}

bool TFrameSitemaps::Content::readSite(TSitemapDat &data, const TProject &project, const QString &plugin, qintptr jobGroup,
    zqBase::TBaseThread &thread)
{
    const TSettings settings = data.Settings(project.id).value_or(TSettings());
    std::vector<TPage> pages;
    // A TXT sitemap has only addresses. If it is the sole type, the list stays empty and the site
    // isn't asked.
    if (settings.inXML || settings.inROR || settings.inHTML)
        pages = data.Pages(project.id, true);
    // For XML alone only the dates of the server are wanted. If every page has a fixed date or
    // none, nothing remains to be read.
    if (!settings.inHTML && !settings.inROR) // which have titles
        std::erase_if(pages, [](const TPage &page) { return page.modifiedMode != FromServer; });
    if (!pages.empty()) {
        if (constexpr char hint[] = "SitemapLongProcessNeeded"; Coreforms::DSAIdentsGetState(hint)) {
            // Switched off before the message is sent, so later generations don't repeat it.
            Coreforms::DSAIdentsSetState(hint, false);
            zqVaxoUtils::MessageToMeX(plugin, project.id, tr("Since you have selected options that force Sorvane to connect to the Site (\"Use server's "
                "response\" in the page parameters, ROR Sitemap, and/or HTML sitemap), sitemap generation may take more time."), core::LogInformation | core::HidesByItself);
        }
        const TDoubts doubts = ReadPages(pages, project.url, jobGroup, thread);
        // If the thread was stopped during the reading, this ends at the first page and writes
        // none.
        data.SaveResponses(pages, [&] { return thread.GetStopped(); });
        const auto tell = [&](const QString &text, const QStringList &urls) {
            if (urls.isEmpty() || thread.GetStopped())
                return;
            // At most 20 addresses are named. With 21 the message ends in "...", with exactly 20
            // it doesn't.
            QStringList named = urls.mid(0, 20);
            std::ranges::transform(named, named.begin(), zqUTF::ReadableUrl);
            zqVaxoUtils::MessageToMeX(plugin, project.id, text.arg(named.join(u'\n') + (urls.size() > 20 ? "\n..." : "")), core::LogWarning);
        };
        tell(tr("These pages have gone or moved, but the sitemaps name them, and search engines report that as errors. Remove them from the list of "
                "pages:\n%1"), doubts.gone);
        tell(tr("These pages could not be read, or lead elsewhere for now. The sitemaps name them all the same, with what was known of them "
                "before:\n%1"), doubts.missing);
        tell(tr("These pages are closed to search engines, by \"noindex\" or in robots.txt, but the sitemaps name them. If they are to stay closed, "
                "remove them from the list of pages:\n%1"), doubts.closed);
    }
    // True also when nothing had to be read, so the files are then written without delay.
    return !thread.GetStopped();
}

bool TFrameSitemaps::Content::mayReplace(const QStringList &others)
{
    const QString question = tr("These files in the folder of your sitemaps don't come from the last generation, or have been changed since:\n\n%1\n\n"
                                "Do you want to replace them? If not, no sitemap is written: choose another folder or other types under \"Options...\".");
    // It opens when the generation has ended: a key that was still typed for the window replaces nothing.
    const auto answers = QMessageBox::Yes | QMessageBox::No;
    return QMessageBox::question(this, m_window.windowTitle(), question.arg(others.join(u'\n')), answers, QMessageBox::No) == QMessageBox::Yes;
}

void TFrameSitemaps::Content::generated(const Outcome &outcome)
{
    zqDialogUtils::HideSplash(m_splash);
    // Comes before anything that can fail, as the user would otherwise face a closed window.
    m_closed.reset();
    m_window.workDone(); // before the database is read, which may be what has failed
    if (!outcome.error.isEmpty())
        zqVaxoUtils::MessageToMeX(m_plugin, outcome.project, tr("The sitemaps could not be generated: %1").arg(outcome.error),
                                  core::LogError);
    // The job may have stored new dates, which the list doesn't show yet.
    m_pages->Refresh();
    m_files->Load(m_project);
    showFiles(m_files->HasFiles());
    // Another project may have been loaded meanwhile. Its mark for a new folder must stay, and the
    // success isn't its own.
    if (outcome.done && outcome.project == m_project.id) {
        m_isNewFolder = false;
        tellFolder(tr("Sitemaps successfully generated and saved to %1"));
        // Works only after showFiles() has enabled the tab.
        m_tabs->setCurrentIndex(1);
        passFocus(m_files);
    }
    if (!outcome.others.isEmpty() && !m_window.isClosing()) {
        askInFront(this, [this, outcome] {
            // Checked when the question is about to open, not when it is requested: by then the
            // project may have changed or another generation may have begun.
            if (outcome.project == m_project.id && !Generating() && mayReplace(outcome.others))
                generate(true);
        });
    }
}

TFrameSitemaps::TFrameSitemaps(Coreforms::TPluginForm &window, QWidget &projects) : m_window(window), m_projects(projects)
{
    setLayout(column({}));
}

void TFrameSitemaps::SetProject(int id, const QString &name, const QString &url)
{
    // Settles the old project's edits and stops its generation before the new one is noted.
    if (m_loaded)
        m_content->Leave();
    m_project = {id, name, platform::canonicalUrl(url)};
    m_loaded = false;
    if (isVisible())
        load();
}

void TFrameSitemaps::load()
{
    // An ID of 0 means that no project has been chosen.
    if (!m_project.id)
        return;
    if (!m_content) {
        m_content = new Content(m_window, m_projects);
        layout()->addWidget(m_content);
    }
    if (m_loaded)
        return;
    m_content->Load(m_project);
    // Set after loading: if Load() throws, the next showing tries again. While it is set, showing
    // the frame again reads nothing.
    m_loaded = true;
}

void TFrameSitemaps::showEvent(QShowEvent *)
{
    load();
}

void TFrameSitemaps::hideEvent(QHideEvent *event)
{
    // A spontaneous event comes from the window system, as when the window is minimised. The user
    // hasn't left the page then, so nothing is settled.
    if (m_loaded && !event->spontaneous())
        m_content->Settle();
}

bool TFrameSitemaps::Generating() const
{
    // Before the first showing there is no Content, and so no generation.
    return m_content && m_content->Generating();
}

void TFrameSitemaps::Stop()
{
    if (m_content)
        m_content->Stop();
}

} // namespace zqSitemaps
