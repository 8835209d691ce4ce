/*
 * Builds a dialog of pages for a project's audit options and writes the result back to its
 * configuration. The constructor takes a copy of the stored options, and the page builders bind
 * the editors to fields of that copy by reference, so no separate step gathers the values. Apply
 * calls save() and leaves the dialog open, while OK goes through accept(), which closes it only if
 * save() succeeds. save() ends open mask edits, tidies the texts, has isRight() check them and
 * only then stores them.
 */
#include "radovoz/window/uInspectcfgFrm.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Inspectcfg/Editors.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "radovoz/Site.h"
#include "radovoz/window/FTPdirSelect.h"
#include "zqDialogUtils/Validator.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqVaxoNav/SettingsPages.h"
#include "zqctrls/uSTComboEdits.h"
#include <QFileDialog>
#include <QKeyEvent>

namespace radovoz {

using namespace zqStSkinCtrls;
using Inspectcfg::helped;
using Inspectcfg::TMaskList;

namespace {

// value is taken by reference and stays bound to the check box after the call, so pass a field of
// m_edited, not a local variable.
QCheckBox *option(const char *name, int helpContext, bool &value, const QString &text)
{
    return helped(helpContext, named(name, editor(value, text)));
}

// A mask is tested by constructing a TMaskAdv from it and dropping the object. An empty answer
// means the mask was accepted; otherwise it is the exception's text.
QString problemOfMask(const QString &mask)
{
    try {
        Crawlcommon::TMaskAdv{mask};
        return {};
    } catch (const Exception &error) {
        return error.text();
    }
}

// Returns a copy, so edits leave the configuration's own options alone until save() hands them
// over. The reload has to come first, or the dialog would start from values read earlier.
TAuditOptions storedOptions(TConfig &config)
{
    platform::attempt([&] { config.LoadAll(); }); // the uploader has the same access to the server, and may have changed it
    return *config.Options();
}

} // namespace

// m_edited has to be filled before the pages are built, because the builders bind editors to its
// fields. The order of the pages here is also the order of m_lists, and so the order in which
// isRight() checks the masks.
TInspectcfgFrm::TInspectcfgFrm(TSite &site, const QString &projectName)
    : TdlgSimple1(tr("Options"), tr("Configure the advanced Radovoz options to perform a deeper analysis"), 5001,
                  QDialogButtonBox::Ok | QDialogButtonBox::Apply | QDialogButtonBox::Cancel),
      m_site(site), m_edited(storedOptions(site.Config())), m_pages(new zqVaxoNav::TSettingsPages),
      m_failure(notice(Notice::Error, {}))
{
    setWindowTitle(tr("%1 :: Options :: %2 (%3)").arg(PluginName, projectName, platform::readableUrl(site.InitialURL)));
    const QString syntax = tr("In a mask * stands for any text, ? for one character and [abc] for one of these.");
    m_pages->add(tr("Check rules"), rulesPage());
    QTreeWidgetItem *const properties = m_pages->addOverview(tr("Site properties"), {
        text(tr("Under this section, you can specify domains to be considered internal, as well as page types to be "
                "excluded, i.e. links you want or do not want Radovoz to follow: images, secure pages, etc."))});
    m_pages->add(tr("Internal URLs"),
                 masksPage(tr("Specify masks that should be considered internal parts of your website"),
                           tr("For example shop.example.com/* or *.example.com/*.") + u' ' + syntax,
                           maskList(m_edited.Domains, {"SiteDomains", "idAdd", "idEdit", "idDel", "idClear"})), properties);
    m_pages->add(tr("Exclusions"), exclusionsPage(syntax), properties);
    m_pages->add(tr("Orphaned files search"), orphansPage());
    m_pages->add(tr("Local scanning"), localScanPage());
    QTreeWidgetItem *const ignored = m_pages->addOverview(tr("URLs to ignore in reports"), {
        text(tr("Under this section, you can specify masks for URLs that match an error rule but are not "
                "to be reported: spacer images, counters, or files that you keep on purpose."))});
    m_pages->add(tr("Missing ALT attributes"),
                 masksPage(tr("Masks for exclusion from 'Images with missing ALT' errors"), syntax,
                           maskList(m_edited.ExclMissAttr, {"ExclMissAlt", "emiAdd", "emiEdit", "emiDelete", "emiClear"})), ignored);
    m_pages->add(tr("Missing WIDTH/HEIGHT"),
                 masksPage(tr("Masks for exclusion from 'Images with missing WIDTH/HEIGHT' errors"), syntax,
                           maskList(m_edited.ExclMissSizes, {"ExclMissSizes", "emsAdd", "emsEdit", "emsDelete", "emsClear"})), ignored);
    m_pages->add(tr("Orphans"),
                 masksPage(tr("Masks for exclusion from 'Orphaned files' list"), syntax,
                           maskList(m_edited.ExclMissOrphaned, {"ExclOrphaned", "orpAdd", "orpEdit", "orpDelete", "orpClear"})), ignored);
    m_pages->add(tr("Miscellaneous"), miscellaneousPage());

    named("btSave", button(QDialogButtonBox::Ok))->setText(tr("Save"));
    connect(named("btApply", button(QDialogButtonBox::Apply)), &QPushButton::clicked, this, &TInspectcfgFrm::save);
    setContent(column({m_failure, grow(m_pages)}));
    m_failure->hide();
    m_pages->setFocus();
    resize(800, 640);
}

// Enter ends the editing of a mask; one too many must not close the dialog.
void TInspectcfgFrm::keyPressEvent(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        TdlgSimple1::keyPressEvent(event);
}

// Create mask lists through this method: save() ends open edits and isRight() checks masks only
// for the lists recorded in m_lists.
TMaskList *TInspectcfgFrm::maskList(QStringList &masks, const std::array<const char *, 5> &names)
{
    return m_lists.emplace_back(new TMaskList(masks, names));
}

QLayout *TInspectcfgFrm::masksPage(const QString &title, const QString &hint, TMaskList *list)
{
    return column({grow(helped(5014, group(title, grow(column({text(hint, "gray_text"), grow(list)})))))});
}

QLayout *TInspectcfgFrm::rulesPage()
{
    TAuditOptions &o = m_edited;
    return column({group(tr("Check rules"), {
        column({text(tr("General"), "bold"),
                option("ScanCheckExt", 5002, o.ScanCheckExt, tr("Check &external links")),
                option("ScanCheckAnch", 5003, o.ScanAnch, tr("Check a&nchors")),
                option("ScanCheckRedir", 5004, o.ScanRedir, tr("Check &redirects"))}),
        column({text(tr("Images"), "bold"),
                option("ScanCheckAlt", 5005, o.ScanCheckAlt, tr("Check missing A&LT attributes of images")),
                option("ScanCheckSizes", 5006, o.ScanCheckSizes, tr("Check missing &WIDTH/HEIGHT attributes of images"))}),
        column({text(tr("Meta"), "bold"),
                option("ScanCheckTitle", 5007, o.ScanCheckTitle, tr("Check <&Title>")),
                option("ScanCheckDesc", 5008, o.ScanCheckDesc, tr("Check META &Description")),
                option("ScanCheckKW", 5009, o.ScanCheckKW, tr("Check META &Keywords"))})}), stretch});
}

QLayout *TInspectcfgFrm::exclusionsPage(const QString &hint)
{
    TMaskList *exclude = maskList(m_edited.Exclude, {"SiteExclude", "seAdd", "seEdit", "seDelete", "seClear"});
    TMaskList *include = maskList(m_edited.Include, {"SiteInclude", "siAdd", "siEdit", "siDelete", "siClear"});
    exclude->offerDefault("seDefault", tr("Default masks"), DefaultExclusions());
    // Widens the first button of the lower list to the width of the default button, which only the
    // upper list has. offerDefault() must have run before, since findChild() returns null for a
    // button that does not exist yet.
    include->findChild<QPushButton *>()->setMinimumWidth(exclude->findChild<QPushButton *>("seDefault")->sizeHint().width());
    return column({grow(helped(5014, group(tr("Masks for URLs that are to be excluded"), {
        grow(column({text(hint, "gray_text"), tr("Do not scan URLs matching the following mask(s) :"), grow(exclude)})),
        column({tr("... yet scan URLs matching the following mask(s) :"), include})})))});
}

QLayout *TInspectcfgFrm::orphansPage()
{
    // radios() answers with the buttons in the order of the choices, so indexing by osNone, osFtp
    // and osLocal holds only while these are 0, 1 and 2, listed in that order.
    const auto sources = radios(m_edited.CheckOrphaned, {{tr("Do &not search for orphaned files"), osNone}, {tr("Search via &FTP"), osFtp},
                                                         {tr("&Local search"), osLocal}});
    helped(5010, named("OFrbNotCheck", sources[osNone]));
    helped(5011, named("OFrbFTP", sources[osFtp]));
    helped(5012, named("OFrbLocal", sources[osLocal]));
    QWidget *ftp = ftpGroup(), *local = localGroup();
    // Each sheet follows its own button. With FTP stored, a click on the local search makes the
    // FTP button emit toggled(false), which hides its sheet, and the local button toggled(true),
    // which shows the other.
    for (const auto &[button, sheet] : {std::pair(sources[osFtp], ftp), std::pair(sources[osLocal], local)}) {
        // connect() does not replay the present state, so the sheet that is not chosen is hidden
        // by hand. The chosen one needs no call; showing a widget without a parent would open it
        // as a window.
        if (!button->isChecked())
            sheet->hide();
        connect(button, &QRadioButton::toggled, sheet, &QWidget::setVisible);
    }
    return column({group(tr("Settings for orphaned files search"), column({sources})), ftp, local, stretch});
}

QWidget *TInspectcfgFrm::ftpGroup()
{
    TAuditOptions &o = m_edited;
    m_ftpServer = named("OFftpServer", editor(o.Host_Name));
    // setText() does not emit editingFinished, so the handler cannot set itself off again.
    connect(m_ftpServer, &QLineEdit::editingFinished, this, [this] { m_ftpServer->setText(WithoutFtpScheme(m_ftpServer->text().trimmed())); });
    auto *port = named("OFftpPort", editor(o.Host_Port, QStringLiteral("21")));
    port->setFixedWidth(64);
    zqDialogUtils::splitPort(m_ftpServer, [port](const QString &typed) { port->setText(typed); });
    auto *portLabel = new QLabel(tr("Po&rt"));
    portLabel->setBuddy(port);
    auto *password = named("OFftpPassw", editor(o.Pass));
    password->setEchoMode(QLineEdit::Password);
    auto *user = named("OFftpUser", editor(o.User_Name));
    auto *passive = named("cbxPASV", editor(o.PassiveMode, tr("Use passive &mode (PASV)")));
    m_ftpStartDir = named("OFftpStartDir", editor(o.FTPStartDir));
    // The closure outlives this method, so it copies the widget pointers and reaches the options
    // through this. Using o here would capture a copy of the options from the time the page was
    // built.
    const auto browse = [=, this] {
        const auto chosen = SelectFtpFolder(m_edited);
        if (!chosen)
            return;
        // The answer goes into the boxes, so that display and bound fields stay in step. The port
        // comes after the server, whose change may itself set the port through splitPort().
        m_ftpServer->setText(chosen->Host_Name);
        port->setText(chosen->Host_Port);
        user->setText(chosen->User_Name);
        password->setText(chosen->Pass);
        passive->setChecked(chosen->PassiveMode);
        m_ftpStartDir->setText(chosen->FTPStartDir);
    };
    zqctrls::editButton(m_ftpStartDir, "main/folders/browse", tr("Browse"), browse, QKeySequence(Qt::Key_F4));
    m_ftpStartFrom = named("OFftpStartFrom", editor(o.ftpStartFrom, QStringLiteral("http://")));
    auto *useInitial = named("OFftpCheckAll", editor(o.ftpCheckAll, tr("Use &initial URL")));
    // The address box is shown only while the initial URL is not used, and isRight() skips the
    // address in the same case.
    if (o.ftpCheckAll)
        m_ftpStartFrom->hide();
    connect(useInitial, &QCheckBox::toggled, m_ftpStartFrom, &QWidget::setHidden);
    return helped(5011, named("ftp", group(tr("FTP"), {
        form({{tr("S&erver"), row({grow(m_ftpServer), portLabel, port})},
              {tr("&User name"), user},
              {tr("&Password"), password},
              {tr("Initial &directory"), m_ftpStartDir},
              {{}, passive}}),
        column({text(tr("Specify URL corresponding to the initial directory on your FTP server. If URL ends with the file name, the file name "
                        "must be omitted.")), row({useInitial, grow(m_ftpStartFrom)})})})));
}

QWidget *TInspectcfgFrm::localGroup()
{
    m_localFolder = named("OFlocStartDir", zqDialogUtils::folderEdit(m_edited.locStartDir, tr("Initial directory")));
    // Only the file name is kept: choosing docs/start.html gives start.html. The dialog starts
    // from the folder that m_edited holds at the time of the click.
    auto *index = zqDialogUtils::dialogEdit(m_edited.locStartFile, tr("Browse"), [this](const QString &) {
        const QString filter = tr("HTML pages (*.html *.htm *.?html *.?htm);;All files (*)");
        return QFileInfo(QFileDialog::getOpenFileName(this, {}, platform::dialogStart(m_edited.locStartDir), filter)).fileName();
    });
    return helped(5012, named("local", group(tr("Local search"), column({
        field(tr("&Initial directory"), m_localFolder),
        field(tr("&Default index page (if not specified, index.html will be used by default)"), named("OFlocStartFile", index))}))));
}

QLayout *TInspectcfgFrm::localScanPage()
{
    // The buttons are numbered by their place in this list, not by value: answers[0] stands for
    // true and answers[1] for false.
    const auto answers = radios(m_edited.LSBrowDir, {
        {tr("My website allows &browsing directories"), true},
        {tr("My website returns the '403: &forbidden' error in case a directory\ndoes not contain an index file"), false}});
    named("LSBrowAllow", answers[0]);
    named("LSBrow403", answers[1]);
    return column({helped(5013, group(tr("Local scanning"), column({tr("Tune the Radovoz tool according to your server's behavior:"), answers}))), stretch});
}

QLayout *TInspectcfgFrm::miscellaneousPage()
{
    QSpinBox *timeout = helped(5016, named("edTimeout", editor(m_edited.Timeout, 10, 3600)));
    timeout->setSingleStep(10);
    QSpinBox *attempts = helped(5017, named("edRetriesCount", editor(m_edited.RetriesCount, 1, 10)));
    return column({group(tr("Miscellaneous"), column({option("ScanCaseInsens", 5015, m_edited.CaseSens, tr("Case sensitive &URLs"))})),
                   group(tr("Radovoz connection settings for the chosen website"),
                         form({{tr("Connection &time-out"), row({timeout, tr("sec"), stretch})},
                               {tr("Attempts to connect to &Web servers"), row({attempts, stretch})}})),
                   stretch});
}

// Stops at the first problem, so one is reported at a time. The orphan settings are checked only
// for the chosen search: a wrong FTP address does not block saving while the local search is
// selected.
bool TInspectcfgFrm::isRight()
{
    // The page is opened first, as the field may lie on one that is not on view.
    const auto refuse = [this](QWidget *field, const QString &why) {
        m_pages->openPageOf(field);
        tellWrong(field, why);
        return false;
    };
    const TAuditOptions &o = m_edited;
    // The path is refused only if it responds and is not a folder; one that does not respond is
    // accepted, and isDir() is then not asked at all.
    if (o.CheckOrphaned == osLocal && platform::responds(o.locStartDir) && !QFileInfo(o.locStartDir).isDir())
        return refuse(m_localFolder, tr("Choose the folder that holds the files of the site."));
    if (o.CheckOrphaned == osFtp && !o.ftpCheckAll && !platform::isWebUrl(o.ftpStartFrom))
        return refuse(m_ftpStartFrom, tr("Enter an address that begins with http:// or https://."));
    return std::all_of(m_lists.begin(), m_lists.end(), [](TMaskList *list) { return list->check(problemOfMask); });
}

bool TInspectcfgFrm::save()
{
    // Ends an edit that is still open, so that the mask being typed is checked and saved too.
    for (TMaskList *list : std::as_const(m_lists))
        list->EndLabelEdit();
    const QString folder = m_ftpStartDir->text().trimmed();
    // Drops one trailing slash but keeps the root: "/pub/" becomes "/pub", while "/" stays as it
    // is.
    m_ftpStartDir->setText(folder.size() > 1 && folder.endsWith(u'/') ? folder.chopped(1) : folder);
    TAuditOptions &o = m_edited;
    // Trimmed in m_edited itself and ahead of isRight(), so an address with a space in front is
    // judged without it.
    for (QString *text : {&o.Host_Name, &o.Host_Port, &o.User_Name, &o.Pass, &o.ftpStartFrom, &o.locStartDir, &o.locStartFile})
        *text = text->trimmed();
    if (!isRight())
        return false;
    try {
        // Passed twice, because one object holds both the site options and the FTP options.
        m_site.Config().SaveSiteAndFtpOptions(o, o);
    } catch (const Exception &error) {
        // The site gets the general advice, the notice in the dialog the reason. Returning false
        // keeps accept() from closing the dialog, so the edits are not lost.
        const QString text = tr("Profile saving error. It is recommended that you press \"Options\" and check the current project settings.");
        m_site.ShowMessage(text, core::LogError);
        m_failure->tell(Notice::Error, tr("The options were not saved. %1").arg(plain(error.text())));
        return false;
    }
    m_failure->hide();
    return true;
}

void TInspectcfgFrm::accept()
{
    if (save())
        TdlgSimple1::accept();
}

} // namespace radovoz
