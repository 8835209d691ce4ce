/*
 * Asks for a new website step by step in a modal dialog and makes a project of it on Finish. The
 * constructor gathers the pages, each with an action for when it is entered, leaves out the steps
 * the suite can't offer, and builds one notebook from them. A page change leads to entered, which
 * refreshes Next and the help topic and runs the page's action. The address is settled on the way
 * from the first page to the second, and accept later reads it from its field. accept stores the
 * project before its rankings and report language, and ShowSiteWizard returns the outcome.
 */
#include "zqVaxoKrnl/projects/uSiteAdd.h"
#include "Posiframe/Posiframe.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkinCtrls/uStNotebook.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "zqVaxoKrnl/projects/ReportLanguage.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/projects/uValidateURL.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

namespace {

// What was typed outlives a cancelled wizard.
QString cacheKey()
{
    return zqBase::RegCoreKey() + "\\Site.Add.Cache";
}

// checkAddress gives this to NormalizeSiteURL as the way to ask whether the domain alone or the
// domain with its folder becomes the project. Cancel returns nullopt, and the wizard then stays on
// its page.
std::optional<QString> confirmNewSiteUrl(const QString &domain, const QString &folder)
{
    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(tr("New Site Wizard"));
    QString chosen;
    auto *buttons = okCancel(&dialog);
    auto *ok = buttons->button(QDialogButtonBox::Ok);
    // No button is preselected (the -1 below), so OK waits for a choice; otherwise an empty
    // address could be confirmed.
    ok->setEnabled(false);
    const QStringList urls{domain, folder};
    QStringList captions;
    // The address is cut to 380 pixels first and its ampersands are doubled afterwards, so that
    // the doubling uses up no width. A single one would mark a shortcut key: /r&d/ has to be
    // passed as /r&&d/ to look right. The tooltips carry the address uncut.
    for (const QString &url : urls)
        captions += dialog.fontMetrics().elidedText(platform::readableUrl(url), Qt::ElideMiddle, 380).replace('&', "&&");
    const auto choices = radioButtons(captions, -1, [&](int index) {
        chosen = urls[index];
        ok->setEnabled(true);
    });
    named("rbDomain", choices[0])->setToolTip(platform::readableUrl(domain));
    named("rbDomainPath", choices[1])->setToolTip(platform::readableUrl(folder));
    dialog.setLayout(dialogLayout(
        banner(tr("Confirmation"), tr("Specify and confirm the entered website's URL")),
        column({
            text(tr("Warning: a web page, file name or any other parameter except for the domain or domain with the folder path can not "
                    "be entered as Sorvane Project! Since you have entered one of such parameters, the URL has been automatically truncated.")),
            text(tr("Please select one of the options below to be used as your new Sorvane Project:")),
            choices,
            text(tr("Note: when you start working with Sorvane tools which deal with web pages, you will be prompted to specify the pages' "
                    "URLs by hand or scan your website for the pages."), "gray_text"),
        }, 12),
        {stretch, buttons, HelpButton()}));
    SetDialogWidth(dialog, 448);
    choices[0]->setFocus(Qt::TabFocusReason);
    return dialog.exec() ? std::optional(chosen) : std::nullopt;
}

QString reasonFor(TUrlCheck check)
{
    switch (check) {
    case WrongScheme: return tr("Sorvane does not support this protocol. Use standard HTTP and HTTPS protocols in the Web address.");
    case Loopback: return tr("Do not use IP addresses in the 127.xx.xx.xx range");
    case WrongPort: return tr("The port specified contains illegal characters: *, &, %, etc.");
    case WrongPath: return tr("The address contains illegal characters: *, !, ?. A typical address: http://www.example.com/shop/");
    case KnownProject: return tr("This website is already in your Projects");
    default: return tr("The address contains illegal characters: *, !, ?, comma and others. A typical address: http://www.example.com/");
    }
}

// A ranking page makes its frame when it is first entered, so null means a page not yet visited or
// not offered, and counts as nothing checked.
QStringList checkedOn(const Posiframe::TSetupFrame *page)
{
    return page ? page->CheckedNames() : QStringList();
}

QString someOf(const QStringList &names)
{
    constexpr int most = 10;
    if (names.isEmpty())
        return tr("none");
    // Ten names are listed in full; twelve become the first ten "and 2 more". Both values go into
    // one arg call, so a keyword containing %2 isn't filled in a second time.
    return names.size() > most ? tr("%1 and %2 more").arg(names.first(most).join(", "), QString::number(names.size() - most)) : names.join(", ");
}

} // namespace

class TfrmSiteAdd : public QDialog
{
public:
    explicit TfrmSiteAdd(int folder);
    // Filled in by accept. After a refused attempt its project is 0 or less, so cancelling then
    // still counts as no project.
    TAddedSite added;

    void accept() override;
    void reject() override;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void addPage(const QString &information, QLayout *content, Action enter);
    void addRankingPage(const QString &information, const char *maker, int helpContext, Posiframe::TSetupFrame *&frame);
    QLayout *detailsPage();
    QLayout *statisticsPage();
    QLayout *summaryPage();
    void entered();
    bool checkAddress();
    void fillFolders(int chosen);
    void fillSummary();
    void saveRankingProfile();
    void updateNext();

    const bool m_statistics; // the suite can count visitors
    const bool m_rankings = !platform::libraryFile("Posiframe").isEmpty(); // and check them
    // Set by updateNext, so going to another page counts as a change just as typing does. While it
    // is false, reject asks nothing.
    bool m_changed = false;
    QList<TstWizardNotebook::Page> m_pages;
    // Runs parallel to m_pages: entered finds the action by the notebook's page index, so both
    // lists must grow together, as they do in addPage.
    QList<Action> m_enter; // each page
    Posiframe::TSetupFrame *m_engines = nullptr, *m_keywords = nullptr;
    QLineEdit *m_address, *m_description;
    QListWidget *m_folders;
    TReportLanguage *m_language;
    QCheckBox *m_activate, *m_runReport;
    QLabel *m_summaryAddress, *m_summaryDescription, *m_summaryFolder, *m_summaryStatistics, *m_summaryEngines, *m_summaryKeywords;
    QLabel *m_missing; // why "Next" can't be used yet
    TstWizardNotebook *m_wizard;
};

// The page functions create the fields used further down, and the notebook needs the finished
// list, so the pages come first. Remembered text and folders are filled in before the change
// signals are connected; the one call of entered then brings Next up to date.
TfrmSiteAdd::TfrmSiteAdd(int folder)
    : QDialog(QApplication::activeWindow()), m_statistics(HostForm() && HostForm()->Command("acStatWizard")),
      m_activate(named("cbActivateStat", new QCheckBox(tr("Activate live Web traffic analysis"))))
{
    setWindowTitle(tr("New Site Wizard"));
    addPage(tr("Enter details for a new website"), detailsPage(), [this] {
        m_address->setFocus();
        m_address->selectAll(); // another one may be typed over what a cancelled wizard has left
    });
    if (m_statistics)
        addPage(tr("Decide whether you want to analyze your traffic"), statisticsPage(), [this] { m_activate->setFocus(); });
    if (m_rankings) {
        addRankingPage(tr("Select the search engines in which to check your rankings, now or later"), "NewSesFrame", 4002, m_engines);
        addRankingPage(tr("Add the keywords for which to check your rankings, now or later"), "NewKeywordsFrame", 4003, m_keywords);
    }
    addPage(tr("Check and confirm details you provided"), summaryPage(), [this] {
        fillSummary();
        m_wizard->btnNext()->setFocus();
    });
    m_wizard = new TstWizardNotebook(this, m_pages);
    // Page 1 is whichever follows the details, even the summary when nothing optional is offered.
    // Only the step from 0 to 1 checks the address; going back or moving between later pages
    // doesn't.
    m_wizard->mayChange = [this](int page) { return page != 1 || m_wizard->currentIndex() != 0 || checkAddress(); };
    connect(m_wizard, &QStackedWidget::currentChanged, this, &TfrmSiteAdd::entered);
    m_wizard->dialogLayout({HelpButton()});
    setFixedWidth(m_rankings ? 760 : 448);

    m_address->setText(platform::Registry::value(cacheKey(), "Address", QString()).toString());
    m_description->setText(platform::Registry::value(cacheKey(), "Description", QString()).toString());
    fillFolders(folder);
    for (const QLineEdit *edit : {m_address, m_description})
        connect(edit, &QLineEdit::textChanged, this, [this] { updateNext(); });
    connect(m_folders, &QListWidget::currentRowChanged, this, [this] { updateNext(); });
    // The first page is entered by hand, as no page change leads to it. That sets m_changed
    // through updateNext, so the flag is cleared afterwards and an untouched wizard closes without
    // a question.
    entered();
    m_changed = false;
}

void TfrmSiteAdd::addPage(const QString &information, QLayout *content, Action enter)
{
    // Numbered by the pages already there, so the steps stay consecutive when one is left out:
    // without the statistics page, the search engines are Step 2.
    m_pages += {tr("Step %1").arg(m_pages.size() + 1), information, content};
    m_enter += std::move(enter);
}

// The position checker's libraries are loaded only when the user gets that far.
void TfrmSiteAdd::addRankingPage(const QString &information, const char *maker, int helpContext, Posiframe::TSetupFrame *&frame)
{
    // An empty layout holds the place until the page is first entered. frame is captured by
    // reference and stands for the member the constructor passed, m_engines or m_keywords, so it
    // outlives this call; later visits find it set and reuse the frame.
    QLayout *const place = column({});
    addPage(information, place, [=, this, &frame] {
        setProperty("helpContext", helpContext);
        if (!frame) {
            // Both makers are called through the type of NewSesFrame, so NewKeywordsFrame has to
            // keep the same signature. SiteUrl is a function and not a text, because the user may
            // go back and change the address after the frame was made.
            frame = platform::exported<decltype(Posiframe::NewSesFrame)>("Posiframe", maker)(
                {.SiteUrl = [this] { return m_address->text().trimmed(); }, .Locations = true});
            place->addWidget(frame);
            // In a QDialog, a push button with the focus would otherwise act as the default one
            // and take Enter away from Next.
            for (QPushButton *each : frame->findChildren<QPushButton *>())
                each->setAutoDefault(false);
            frame->show();
        }
        frame->setFocus();
    });
}

QLayout *TfrmSiteAdd::detailsPage()
{
    m_address = named("edAddress", new QLineEdit);
    m_address->setMaxLength(MaxSiteUrl);
    m_description = named("edDescription", new QLineEdit);
    m_description->setMaxLength(MaxSiteDescription);
    m_folders = named("lbFolders", new QListWidget);
    m_folders->setFixedHeight(146);
    // 0, as there is no project yet; accept saves the language under the number of the new one.
    m_language = new TReportLanguage(0);
    auto *newFolder = hinted(tr("Create a new folder where you will keep your websites"), button(tr("New Folder"), [this] {
        // Filling the list again with the new folder as the choice also selects it. With a result
        // of 0 or less, the list and its selection stay as they are.
        if (const int made = AddFolder(); made > 0)
            fillFolders(made), m_folders->setFocus(); // Enter leads on
    }));
    newFolder->setAutoDefault(false);
    return column({
        field(tr("Website &address"), m_address),
        field(tr("&Description"), m_description, tr("(e.g. My Superstore)")),
        field(tr("&Folder"), m_folders),
        row({styled("hint_text", new QLabel(tr("(e.g. eCommerce sites)"))), stretch, newFolder}),
        m_language,
        stretch,
        m_missing = named("lblMissing", styled("hint_text", new QLabel)),
    }, 12);
}

QLayout *TfrmSiteAdd::statisticsPage()
{
    auto *note = skinned("notice warning", text(tr("To complete the activation, you will need to insert the tracking code into the pages of your site.")));
    note->setContentsMargins(12, 8, 12, 8);
    note->hide();
    // The reminder shows only while the box is checked. Nothing is activated here: accept passes
    // the choice on in added.activateStatistics.
    connect(m_activate, &QCheckBox::toggled, note, &QWidget::setVisible);
    return column({
        text(tr("To best promote this project and get the most out of Sorvane, you should start using Pomvia, an invaluable source of "
                "information about your visitors. <p>After completing the setup you will be able to:<ul><li><b>Analyze your traffic</b>: "
                "visitors, visits, page views, navigation paths.<li><b>Analyze eCommerce activity</b>: revenues, conversions.<li><b>Analyze "
                "your ad campaigns</b>:  cost per click and transaction, ROI.</ul>Check <b>Activate live Web traffic analysis</b>, and the "
                "Pomvia Configuration Wizard will open after you have finished the New Site Wizard. This process takes an average of 5 to 15 "
                "minutes for a website.</p>")),
        m_activate,
        note,
        stretch,
    }, 12);
}

QLayout *TfrmSiteAdd::summaryPage()
{
    // Creates a label and stores it in the member through the reference. Plain text matters, since
    // typed text with angle brackets could otherwise be read as markup.
    const auto value = [](QLabel *&label) {
        label = text({});
        label->setTextFormat(Qt::PlainText);
        label->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
        return label;
    };
    QFormLayout *lines = form({
        {tr("Web address:"), value(m_summaryAddress)},
        {tr("Description:"), value(m_summaryDescription)},
        {tr("Folder:"), value(m_summaryFolder)},
        {tr("Traffic analysis:"), value(m_summaryStatistics)},
        {tr("Search engines:"), value(m_summaryEngines)},
        {tr("Keywords:"), value(m_summaryKeywords)},
    });
    // These rows are hidden and not left out, so fillSummary can set their labels without asking
    // what is offered.
    lines->setRowVisible(m_summaryStatistics, m_statistics);
    lines->setRowVisible(m_summaryEngines, m_rankings);
    lines->setRowVisible(m_summaryKeywords, m_rankings);
    m_runReport = named("cbRunReport", new QCheckBox(tr("&Run the ranking report on Finish")));
    m_runReport->setChecked(true);
    auto *summary = new QGroupBox;
    summary->setLayout(lines);
    return column({
        text(tr("Before pressing Finish, make sure you entered the right Web address and description for your new website:")),
        summary,
        m_runReport,
        text(tr("You may later change details for this website using Project Manager. You will not be able to change its URL."), "gray_text"),
        stretch,
    }, 12);
}

void TfrmSiteAdd::fillFolders(int chosen)
{
    m_folders->clear();
    for (const TFolder &folder : ReadFolders()) {
        auto *item = new QListWidgetItem(zqStSkins::icon("main/folders/folder-closed"), folder.name, m_folders);
        item->setData(Qt::UserRole, folder.id);
        // The first folder is selected as a fallback and gives way when the wanted one turns up.
        // With folders 3, 5 and 8 and 5 chosen, 3 is current for a moment, then 5; with 0 chosen,
        // 3 stays.
        if (folder.id == chosen || m_folders->count() == 1)
            m_folders->setCurrentItem(item);
    }
}

// Names the first thing missing in the order of the fields; blanks count as missing. Next is held
// back on page 0 alone. As it can't lead on without a folder, fillSummary and accept use
// currentItem without testing for null.
void TfrmSiteAdd::updateNext()
{
    m_changed = true;
    m_missing->setText(m_address->text().trimmed().isEmpty()       ? tr("To go on, enter the website's address and a description.")
                       : m_description->text().trimmed().isEmpty() ? tr("To go on, enter a description: the project's name in lists.")
                       : !m_folders->currentItem()                 ? tr("To go on, choose a folder.")
                                                                   : QString());
    m_wizard->btnNext()->setEnabled(m_wizard->currentIndex() > 0 || m_missing->text().isEmpty());
}

void TfrmSiteAdd::entered()
{
    updateNext();
    // Set before the page's action, because a ranking page replaces it with its own topic, which
    // would be lost the other way round.
    setProperty("helpContext", 20001);
    m_enter[m_wizard->currentIndex()]();
}

void TfrmSiteAdd::fillSummary()
{
    m_summaryAddress->setText(platform::readableUrl(m_address->text().trimmed()));
    m_summaryDescription->setText(m_description->text().trimmed());
    m_summaryFolder->setText(m_folders->currentItem()->text());
    m_summaryStatistics->setText(m_activate->isChecked() ? tr("will be activated") : tr("will not be activated"));
    const QStringList engines = checkedOn(m_engines), keywords = checkedOn(m_keywords);
    m_summaryEngines->setText(someOf(engines));
    m_summaryKeywords->setText(someOf(keywords));
    // A report needs at least one engine and one keyword. saveRankingProfile later takes the
    // hidden box as a no, even though it is still checked.
    m_runReport->setHidden(engines.isEmpty() || keywords.isEmpty());
}

void TfrmSiteAdd::saveRankingProfile()
{
    // Something checked on either page is enough for a profile, though running the report takes
    // both.
    if (checkedOn(m_engines).isEmpty() && checkedOn(m_keywords).isEmpty())
        return;
    // accept has closed the dialog by now, so isVisible would be false in any case; isHidden tells
    // whether the box itself was hidden.
    const bool run = !m_runReport->isHidden() && m_runReport->isChecked();
    QList<Posiframe::TSetupFrame *> pages{m_engines, m_keywords};
    pages.removeAll(nullptr);
    platform::exported<decltype(Posiframe::NewProfileQuery)>("Posiframe", "NewProfileQuery")(added.project, m_address->text().trimmed(), pages, run);
    // Set after the call, so an exception from NewProfileQuery leaves it false.
    added.runRankingReport = run;
}

// Checks the form of the address, lets NormalizeSiteURL settle which part of it is used, and only
// then compares it with the known projects. The field receives the settled address, so that is
// what accept stores. If the user declines to choose, the result is false without a message.
bool TfrmSiteAdd::checkAddress()
{
    TSiteAddress site;
    TUrlCheck check = CheckSiteURL(m_address->text().trimmed(), site);
    if (isValid(check)) {
        const auto url = NormalizeSiteURL(site, confirmNewSiteUrl);
        if (!url)
            return false;
        m_address->setText(*url);
        // Parsed again, so that the comparison is about the address now in the field and not about
        // what was typed.
        CheckSiteURL(*url, site);
        if (!IsNewProjectURL(site, ReadKnownSites()))
            check = KnownProject;
    }
    if (!isValid(check))
        tellWrong(m_address, reasonFor(check));
    return isValid(check);
}

void TfrmSiteAdd::accept()
{
    const int folder = m_folders->currentItem()->data(Qt::UserRole).toInt();
    // Only the TRegistration part is assigned; the two flags that TAddedSite adds keep their
    // values.
    static_cast<TRegistration &>(added) = ApplySitesOffline({{m_address->text().trimmed(), m_description->text().trimmed()}}, folder);
    if (added.project <= 0) { // somebody else has added it meanwhile
        m_wizard->setCurrentIndex(0);
        tellWrong(m_address, reasonFor(KnownProject));
        return;
    }
    platform::remember([] { platform::Registry::removeKey(cacheKey()); });
    added.activateStatistics = m_activate->isChecked();
    // The project exists from here on, so the wizard closes even if the rest fails. exec returns
    // only after this method has ended, so what saveRankingProfile still sets in added reaches the
    // caller of ShowSiteWizard.
    QDialog::accept();
    try {
        saveRankingProfile(); // first, since typing that again takes longest
        m_language->Save(added.project);
    } catch (const Exception &error) {
        QMessageBox::critical(QApplication::activeWindow(), windowTitle(),
                              tr("The project was added, but not all of its search engines, keywords and settings could be saved. %1").arg(error.text()));
    }
}

void TfrmSiteAdd::reject()
{
    if (m_changed && !Confirmed(tr("Do you want to cancel %1?").arg(windowTitle()), QMessageBox::No))
        return;
    // Only these two texts are kept for the next time; the folder, the check boxes and the ranking
    // choices are not.
    platform::remember(cacheKey(), "Address", m_address->text().trimmed());
    platform::remember(cacheKey(), "Description", m_description->text().trimmed());
    QDialog::reject();
}

// Enter goes on; while something is missing, to the next field, and from the address to its description, which may be a cancelled site's.
void TfrmSiteAdd::keyPressEvent(QKeyEvent *event)
{
    if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && (m_address->hasFocus() || !m_wizard->btnNext()->isEnabled()))
        focusNextChild();
    else
        QDialog::keyPressEvent(event);
}

TAddedSite ShowSiteWizard(int folder)
{
    // The result of exec isn't needed, since added.project tells a finished wizard from a
    // cancelled one.
    TfrmSiteAdd wizard(folder);
    wizard.exec();
    return wizard.added;
}

} // namespace zqVaxoKrnl
