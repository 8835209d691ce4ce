#include "clients/ProfileEditor.h"
#include "clients/ProfileParts.h"
#include "clients/ReportPreview.h"
#include "clients/Transfer.h"
#include "zqDialogUtils/Validator.h"
#include "zqVaxoNav/SettingsPages.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>

namespace clients {

using namespace zqStSkinCtrls;

namespace {

constexpr int HelpContext = 20111;

class TProfileNameEditor : public zqdlgs::TdlgSimple3
{
public:
    TProfileNameEditor(const QString &header, const QString &proposal, int own)
        : TdlgSimple3(header, {}, HelpContext), m_own(own), m_name(named("edNameProfile", new QLineEdit(proposal)))
    {
        setWindowTitle(tr("Profile"));
        m_name->setMaxLength(50);
        m_name->setMinimumWidth(280);
        m_name->selectAll();
        setContent(form({{tr("&Profile name:"), m_name}}));
        zqDialogUtils::needsFilled(button(QDialogButtonBox::Ok), {m_name});
        m_name->setFocus();
    }

    QString Name() const { return m_name->text().trimmed(); }

    void accept() override
    {
        const auto engine = ClientManager()->GetEngine();
        if (std::ranges::any_of(engine->profiles, [this](const TProfile &other) { return other.id != m_own && ProfileCaption(other) == Name(); }))
            return tellWrong(m_name, tr("This profile name is already in use. Please create another name."));
        if (!Name().isEmpty())
            TdlgSimple3::accept();
    }

private:
    const int m_own;
    QLineEdit *m_name;
};

class TFrmProfileEditor : public zqdlgs::TdlgSimple3
{
public:
    explicit TFrmProfileEditor(const TProfile &loaded);
    void accept() override;
    void reject() override;
    int Id() const { return m_edited.id; }

private:
    void addInterfacePages();
    void addReportPages();
    void addLanguagePages();
    void addPage(const QString &name, const QString &description, const QList<LayoutItem> &items, QTreeWidgetItem *above);
    QLayout *serviceNames();
    TProfile collectIntoProfile() const;
    bool isChanged() const { return m_edited.id == NewProfileId || collectIntoProfile() != m_before; }
    bool validateSettings();

    TProfile m_edited, m_before;
    bool m_useLogo;
    TFailureBar *m_failure = new TFailureBar;
    zqVaxoNav::TSettingsPages *m_pages = named("GeneralBook", new zqVaxoNav::TSettingsPages);
    QPlainTextEdit *m_about = nullptr;
    TTextField *m_header = nullptr, *m_footer = nullptr;
};

QList<LayoutItem> overview(const QList<std::pair<QString, QString>> &topics)
{
    QList<LayoutItem> items;
    for (const auto &[heading, description] : topics)
        items << space(2) << column({text(heading, "bold"), text(description, "gray_text")}, 2);
    return items;
}

// What is stored stays to be chosen, also when it is unknown on this computer.
QComboBox *keepingChoice(QString &value, Choices<QString> choices)
{
    if (std::ranges::none_of(choices, [&](const auto &each) { return each.second == value; }))
        choices.append({value, value});
    return choice(value, choices);
}

TFrmProfileEditor::TFrmProfileEditor(const TProfile &loaded)
    : TdlgSimple3(tr("Customization profile for your clients' Docviewer"), tr("Set up a profile that defines the interface of your clients' Docviewer"), HelpContext),
      m_edited(loaded), m_useLogo(!loaded.reportLogo.data.isEmpty())
{
    setWindowTitle(tr("Profile Manager"));
    if (m_edited.reportStyle.isEmpty())
        m_edited.reportStyle = "default";
    addInterfacePages();
    addReportPages();
    addLanguagePages();
    m_before = collectIntoProfile();

    QLabel *name = named("dbProfiles", styled("bold", new QLabel(loaded.innerName)));
    name->setTextFormat(Qt::PlainText);
    setContent(column({
        m_failure,
        row({grow(text(tr("Edit your current customization profile. When done press the \"OK\" button to save changes."))), tr("Profile:"), name}),
        grow(m_pages),
    }), {styled("hint_text", new QLabel(tr("Note:") + u' ' + tr("Elements marked by the asterisk (*) are mandatory")))});
    resize(840, 620);
    m_pages->findChild<QWidget *>("NavTree")->setFocus();
}

void TFrmProfileEditor::addPage(const QString &name, const QString &description, const QList<LayoutItem> &items, QTreeWidgetItem *above)
{
    m_pages->add(name, column(QList<LayoutItem>{text(name, "dialog_header_text"), text(description, "gray_text"), space(2)} << items), above);
}

QLayout *TFrmProfileEditor::serviceNames()
{
    const struct { const char *id, *edit; QString label; } services[] = {
        {"pomvia", "edPomvia", tr("&Pomvia")}, {"monitoring", "edMonitoring", tr("&Monitoring")},
        {"offline", "edOffline", tr("&SEO Reports (Submission,\r\nRanking, Links and Radovoz)").remove(u'\r')}};
    QPushButton *defaults = named("TBXButton1", zqStSkinCtrls::button(tr("&Defaults")));
    defaults->setAutoDefault(false);
    QList<FormLine> lines;
    for (const auto &service : services) {
        QLineEdit *edit = named(service.edit, new QLineEdit(m_edited.serviceNames.value(service.id)));
        edit->setMaxLength(25);
        connect(edit, &QLineEdit::textChanged, this, [this, id = service.id](const QString &name) { m_edited.serviceNames[id] = name.trimmed(); });
        connect(defaults, &QPushButton::clicked, edit, [edit, id = service.id] { edit->setText(DefaultServiceNames()[id]); });
        lines += {service.label, edit};
    }
    return form(lines << FormLine{{}, row({defaults, stretch})});
}

void TFrmProfileEditor::addInterfacePages()
{
    QTreeWidgetItem *all = m_pages->addOverview(tr("Docviewer interface"), overview({
        {tr("Service names"), tr("Customize the Docviewer's names of the report tabs that represent the services you provide. For example, you can make the "
                                 "tab name \"Pomvia\" appear in Docviewer with another name, e.g. \"Web Analytics\".")},
        {tr("Splash screen"), tr("Customize the splash screen that appears when Docviewer starts. You may set your corporate logo as a splash screen.")},
        {tr("Header picture"), tr("Set the header image to appear in the top right corner of the Docviewer dialog windows.")},
        {tr("'About' window"), tr("Edit your information about your company and its privacy policy displayed in the \"About\" window inside Docviewer.")},
    }));
    addPage(tr("Service names"), tr("Set up names to be used for the services you provide to your clients using Sorvane.\r\nEnter the name (25 characters "
                                    "maximum) into the fields next to service names."), {serviceNames(), stretch}, all);
    addPage(tr("Splash screen"),
            tr("Set up an image to be used as a splash screen when Docviewer starts. Press the button below and browse to a graphic file (*.png, *.jpg, "
               "*.gif, *.bmp). The recommended resolution is 300 * 225 pixels (min. 100 * 75, max 800 * 600). The maximum size is 100 KB."),
            {grow(named("PreviewSplash", new TPictureField(m_edited.splash, tr("&Set splash screen picture") + " *",
                                                           {tr("the splash screen"), 100, {100, 75}, {800, 600}})))}, all);
    addPage(tr("Header picture"),
            tr("Set up an image to be used in the head of the Docviewer dialog windows. Press the button below and browse to a graphic file (*.png, *.jpg, "
               "*.gif, *.bmp). The recommended dimension is 257 * 47 pixels (generally, width / height ratio - 5.5 to 1). The maximum size is 40 KB."),
            {grow(named("PreviewWindowLogo", new TPictureField(m_edited.windowLogo, tr("&Set header picture") + " *", {tr("the header picture"), 40})))}, all);

    m_about = named("MemoAbout", new QPlainTextEdit(m_edited.about));
    m_about->setTabChangesFocus(true);
    m_about->setMaximumHeight(120);
    zqdlgs::LimitLength(m_about, 215);
    addPage(tr("'About' window"),
            tr("Customize the \"About\" window of Docviewer with your company information: name, e-mail address and privacy conditions. This helps you "
               "brand the Docviewer to make it look more official."),
            {field(tr("Company &email address:"), named("edEmail", editor(m_edited.email))), field(tr("Company &name:"), named("edCompany", editor(m_edited.company))),
             field(tr("&Privacy policy (maximum 215 characters):"), m_about), stretch}, all);
}

void TFrmProfileEditor::addReportPages()
{
    QTreeWidgetItem *all = m_pages->addOverview(tr("Exported reports"), overview({
        {tr("Header and Footer"), tr("Customize the exportable reports with your company information, e.g. phone number, email, address, etc.")},
        {tr("Logo"), tr("Use your company logo in the exportable reports available in Docviewer.")},
        {tr("Color scheme"), tr("Make the reports match the color scheme of your Client's brand on his/her own preferences. Select visual style to be "
                                "applied to the exportable reports available in Docviewer.")},
    }));
    addPage(tr("Header"), tr("Check the \"Use header\" option if you want the exportable reports to contain private-labeled text in the head section. You "
                             "can use HTML markup to tweak the appearance of that text."),
            {grow(m_header = named("Header", new TTextField(m_edited.header, tr("header"))))}, all);
    addPage(tr("Footer"), tr("Check the \"Use footer\" option if you want the exportable reports to contain private-labeled text in the foot section. You "
                             "can use HTML markup to tweak the appearance of that text."),
            {grow(m_footer = named("Footer", new TTextField(m_edited.footer, tr("footer"))))}, all);
    QWidget *logo = named("PreviewVendorLogo", new TPictureField(m_edited.reportLogo, tr("&Set logo picture"), {tr("the logo"), 60}));
    addPage(tr("Logo"),
            tr("Set up a picture to be used as your company logo in the reports your clients will export through their Docviewer. Press the button below "
               "and browse to a graphic file (*.png, *.jpg, *.gif, *.bmp). The recommended resolution is 150 * 100 pixels, maximum size is 60 KB."),
            {enables(named("chkVendorLogo", editor(m_useLogo, tr("&Use logo"))), {logo}), grow(logo)}, all);

    Choices<QString> styles;
    for (const QString &style : ReportStyleNames())
        styles.append({style, style});
    QComboBox *style = named("cbReportsStyleList", keepingChoice(m_edited.reportStyle, styles));
    auto *preview = named("WB_Preview", new TreportPreviewHTML(TreportPreviewHTML::Report));
    const auto showStyle = [this, preview] { preview->ShowProfile(collectIntoProfile()); };
    connect(style, &QComboBox::currentIndexChanged, this, showStyle);
    connect(m_pages->findChild<QStackedWidget *>("Pages"), &QStackedWidget::currentChanged, this, showStyle); // with the header and logo of now
    addPage(tr("Color scheme"), tr("Select the color scheme of the reports exported by Docviewer."),
            {form({{tr("Color &scheme:"), style}}), grow(group(tr("Preview"), grow(preview)))}, all);
}

void TFrmProfileEditor::addLanguagePages()
{
    QTreeWidgetItem *all = m_pages->addOverview(tr("Localization settings"), {
        text(tr("This set of options influences the interface of the Docviewer from the localization standpoint."), "gray_text"),
        overview({{tr("Languages"), tr("With the help of this option you can set the language of Docviewer interface. This option also affects the language "
                                       "of the reports your client will be getting. \r\nE.g. if you set French as your client's profile language, the "
                                       "interface of this client's Docviewer and the reports themselves will be in French.")}}).last(),
    });
    Choices<QString> languages;
    const auto engine = ClientManager()->GetEngine();
    for (const auto &[id, name] : engine->languages)
        languages.append({name, id});
    addPage(tr("Languages"), tr("Set the language of Docviewer interface and reports available to your client."),
            {form({{tr("Choose the interface &language:"), named("cbLanguages", keepingChoice(m_edited.language, languages))}}), stretch}, all);
}

TProfile TFrmProfileEditor::collectIntoProfile() const
{
    TProfile profile = m_edited;
    profile.email = profile.email.trimmed();
    profile.company = profile.company.trimmed();
    profile.about = m_about->toPlainText().trimmed();
    profile.header = m_header->Value();
    profile.footer = m_footer->Value();
    if (!m_useLogo)
        profile.reportLogo = {};
    return profile;
}

bool TFrmProfileEditor::validateSettings()
{
    const TProfile profile = collectIntoProfile();
    QList<std::pair<QString, QString>> errors{ // by their pages
        {tr("Splash screen"), profile.splash.data.isEmpty() ? tr("No Splash screen set!") : QString()},
        {tr("Header picture"), profile.windowLogo.data.isEmpty() ? tr("No Header picture set!") : QString()},
        {tr("'About' window"), profile.email.isEmpty() || zqVaxoUtils::ValidateEMail(profile.email) ? QString() : tr("Invalid company email address entered!")},
        {tr("Header"), m_header->Problem()},
        {tr("Footer"), m_footer->Problem()}};
    errors.removeIf([](const auto &error) { return error.second.isEmpty(); });
    if (errors.isEmpty())
        return true;
    QString message = tr("Not enough data:") + u'\n';
    for (const auto &error : std::as_const(errors))
        message += error.second + u'\n';
    m_pages->open(errors.first().first);
    QMessageBox::warning(this, tr("Warning"), message + u'\n' + tr("Please correct the above errors to continue."));
    return false;
}

void TFrmProfileEditor::accept()
{
    if (!validateSettings())
        return;
    if (isChanged()) {
        QString question = (m_edited.id == NewProfileId ? tr("This will create a customization profile %1. Proceed?")
                                                        : tr("The customization profile %1 will be modified. Do you want to proceed?")).arg(m_edited.innerName);
        if (const qsizetype users = ClientManager()->GetEngine()->ProfileClients(m_edited.id).size()) // who came from one client may mean that one alone
            question += "\n\n" + tr("%1 client(s) have it, and will see the change.").arg(users);
        QMessageBox box(QMessageBox::Question, tr("Confirm"), question, QMessageBox::Ok | QMessageBox::Cancel, this);
        if (box.exec() != QMessageBox::Ok)
            return;
        if (!m_failure->Transfer([this](const TCall &call) { m_edited.id = ClientManager()->UploadProfile(collectIntoProfile(), call); }))
            return;
    }
    TdlgSimple3::accept();
}

void TFrmProfileEditor::reject()
{
    if (!isChanged() || Confirmed(this, tr("Do you want to close the Profile Manager? If you close the dialog, the changes will not be applied."), true))
        TdlgSimple3::reject();
}

} // namespace

std::optional<int> EditProfile(QWidget *parent, const TProfile &loaded)
{
    TFrmProfileEditor dialog(loaded);
    dialog.setParent(parent->window(), dialog.windowFlags());
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.Id()) : std::nullopt;
}

std::optional<QString> AskProfileName(QWidget *parent, const QString &header, const QString &proposal, int own)
{
    TProfileNameEditor dialog(header, proposal, own);
    dialog.setParent(parent->window(), dialog.windowFlags());
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.Name()) : std::nullopt;
}

} // namespace clients
