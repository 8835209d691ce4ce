#include "Allyscout/ContactTab.h"
#include "Allyscout/LetterWindow.h"
#include "Allyscout/SiteList.h"
#include "AllyscoutProfile/ContactProfile.h"
#include "AllyscoutProfile/LetterEditor.h"
#include "PartnerProject.h"
#include "PostOffice.h"
#include "StandIn.h"
#include "WebServer.h"
#include "child.h"
#include "framework/contracts/Host.h"
#include "modal.h"
#include "platform/system/Application.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QListWidget>
#include <QMessageBox>
#include <QTextEdit>
#include <csignal>
#include <gmock/gmock.h>

using namespace Allycore;
using testing::HasSubstr;

namespace {

void pick(QDialog &dialog, const char *name, const QString &text)
{
    QComboBox &box = control<QComboBox>(dialog, name);
    box.setCurrentText(text);
    Q_EMIT box.activated(box.currentIndex());
}

void click(const QWidget &window, const char *name)
{
    control<QAbstractButton>(window, name).click();
}

void typeName(const QString &title, const QString &name)
{
    inDialog(title, [name](QDialog &dialog) {
        control<QLineEdit>(dialog, "edName").setText(name);
        press(dialog, QDialogButtonBox::Ok);
    });
}

std::string told(const QWidget &window, const char *name)
{
    QString texts;
    for (const QLabel *label : control(window, name).findChildren<QLabel *>())
        texts += label->isVisible() ? label->text() : QString();
    return texts.toStdString();
}

struct Contact : testing::Test
{
    void SetUp() override
    {
        SetParameter("MailingActivePage", "0");
        tab.reset(Allyscout::NewContactTab());
        tab->SetProject(project);
        tab->resize(1280, 560);
        tab->show();
    }
    zqStSkinTree::TTree &list(int status) { return control<zqStSkinTree::TTree>(*tab, qPrintable("lstSites" + QString::number(status))); }
    QString cell(int status, size_t row, int column) { return list(status).model()->index(int(row), column).data().toString(); }
    void write(const std::function<void(QDialog &)> &act)
    {
        tab->Reload();
        list(ssPersonal).SetNodeFocused(list(ssPersonal).Root()->children().front());
        inDialog("Letter to", act);
        click(*tab, "btnWrite");
    }
    static void wait(QDialog &letter)
    {
        EXPECT_TRUE(QTest::qWaitFor([&] { return control(letter, "edTo").isEnabled(); }, 60000));
    }

    PostOffice post;
    const PartnerProject project;
    std::unique_ptr<Allyscout::TPartnerTab> tab;
};

} // namespace

TEST(LetterEditor, WritesPlainHtmlAndItsText)
{
    AllyscoutProfile::TLetterEditor editor(AllyscoutProfile::TLetterEditor::ForTemplate);
    const QString html = "<html><body><b>A &amp; B</b><br><br><a href=\"&lt;MyProjectUrl&gt;\">our </a><a href=\"&lt;MyProjectUrl&gt;\"><i>tea</i></a>.</body></html>";
    editor.SetText({"Subject", {}, html});
    EXPECT_EQ(editor.Text().BodyHtml, html);
    EXPECT_EQ(editor.Text().Body, "A & B\n\nour tea (<MyProjectUrl>).");

    editor.SetText({"Subject", {}, ""});
    editor.show();
    editor.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor)); // or its shortcuts do nothing
    editor.BodyEdit()->setFocus();
    QTest::keyClick(editor.BodyEdit(), Qt::Key_B, Qt::ControlModifier);
    QTest::keyClicks(editor.BodyEdit(), "See ");
    click(editor, "btnBold");
    for (const char *address : {"tea.test/x", "ann@tea.test"}) {
        inDialog("Link", [address](QDialog &dialog) {
            control<QLineEdit>(dialog, "edAddress").setText(address);
            press(dialog, QDialogButtonBox::Ok);
        });
        click(editor, "btnLink");
        QTest::keyClicks(editor.BodyEdit(), "!");
    }
    EXPECT_EQ(editor.Text().BodyHtml, "<html><body><b>See </b><a href=\"http://tea.test/x\">http://tea.test/x</a>!"
                                      "<a href=\"mailto:ann@tea.test\">ann@tea.test</a>!</body></html>");
    editor.SetText({"Subject", "Plain <b>"});
    EXPECT_EQ(editor.Text(), (TLetterText{"Subject", "Plain <b>"}));

    editor.SetText({"Subject", {}, ""});
    editor.BodyEdit()->setPlainText("  Tea:   10\n\tA pot: 20");
    editor.SetText(editor.Text());
    EXPECT_EQ(editor.BodyEdit()->toPlainText(), "  Tea:   10\n    A pot: 20");
}

TEST_F(Contact, ALetterByHand)
{
    WebServer web;
    web.set("/", {.body = "ann@shop.localhost"});
    const QString domain = "shop.localhost:" + QString::number(web.port());
    project.add(domain, ssPersonal);
    write([&](QDialog &letter) {
        press(letter, QDialogButtonBox::Ok); // to nobody
        SetEmailsForSite(domain, "typed@shop.localhost");
        click(letter, "btnFind");
        wait(letter);
        EXPECT_EQ(GetEmailsForSite(domain), "typed@shop.localhost,ann@shop.localhost");
        control<QLineEdit>(letter, "edSubject").setText("Чай");
        control<QTextEdit>(letter, "edBody").setPlainText("For <PartnerDomain>");
        answer("Draft", QDialogButtonBox::Save);
        letter.reject();
    });
    EXPECT_EQ(cell(ssPersonal, 0, 1), "Draft");
    shoot(*tab, "contact-personal");
    write([&](QDialog &letter) {
        QLineEdit &to = control<QLineEdit>(letter, "edTo");
        EXPECT_EQ(to.text(), "ann@shop.localhost");
        QTest::keyClick(&to, Qt::Key_Return);
        EXPECT_TRUE(to.isEnabled());
        to.setText("name@example.com"); // is never to be used
        press(letter, QDialogButtonBox::Ok);
        EXPECT_TRUE(to.isEnabled());
        to.setText("unknown@shop.localhost");
        press(letter, QDialogButtonBox::Ok);
        wait(letter);
        EXPECT_THAT(told(letter, "Notice"), HasSubstr("550 No such mailbox"));
        to.setText("ann@shop.localhost; bob@shop.localhost");
        press(letter, QDialogButtonBox::Ok);
        wait(letter);
    });
    EXPECT_EQ(cell(ssPersonal, 0, 4), "Чай"); // without a template
    write([&](QDialog &letter) {
        pick(letter, "cbTemplate", "Reminder");
        control<QLineEdit>(letter, "edSubject").setText("Changed");
        pick(letter, "cbFormat", "HTML");
        shoot(letter, "letter");
        press(letter, QDialogButtonBox::Ok);
        wait(letter);
    });
    ASSERT_EQ(post.all("to"), (QStringList{"ann@shop.localhost,bob@shop.localhost", "typed@shop.localhost,ann@shop.localhost"}));
    EXPECT_EQ(post.all("plain")[0], "For " + domain);
    EXPECT_THAT(post.all("html")[1].toStdString(), HasSubstr("<br>Jörg<br>http://www.tea.test/<br>me@tea.test"));
    EXPECT_EQ(GetSentHistoryReport(project.Id, domain).value(0).Subject, "Чай");
    EXPECT_EQ(GetSentHistoryReport(project.Id, domain).value(1).Subject, "Changed");
    EXPECT_EQ((QStringList{cell(ssPersonal, 0, 1), cell(ssPersonal, 0, 3), cell(ssPersonal, 0, 4)}), (QStringList{"", "2", "Reminder"}));
}

TEST_F(Contact, TheCycleDoesntRepeatALetterByHand)
{
    project.add("a.test", ssPersonal);
    write([](QDialog &letter) {
        control<QLineEdit>(letter, "edTo").setText("ann@a.test");
        pick(letter, "cbTemplate", "First letter");
        click(letter, "btnSaveDraft");
    });
    write([](QDialog &letter) {
        press(letter, QDialogButtonBox::Ok);
        wait(letter);
    });
    EXPECT_EQ(cell(ssPersonal, 0, 2), "ann@a.test");
    EXPECT_EQ(cell(ssPersonal, 0, 4), "First letter"); // also from a draft
    QList<TTemplate> templates = GetTemplateForProject(project.Id);
    std::swap(templates[0].Name, templates[1].Name);
    SaveCorrespondence(project.Id, {}, templates);
    EXPECT_EQ(GetSentHistoryReport(project.Id, "a.test").value(0).TemplateName, "Reminder") << "as it is called now";
    templates[0].Name = "Hello";
    templates[1].Name = "Reminder";
    SaveCorrespondence(project.Id, {.Templates = {templates[0].Id, templates[1].Id}}, templates);
    SetSiteStatus(project.Id, "a.test", ssAutomatic);
    EXPECT_EQ(GetAutomaticMailingReport(project.Id).value(0).NextTemplate, "Reminder");
}

TEST_F(Contact, ATrialToOneselfIsNoLetterToTheSite)
{
    useCycle(project.Id, 3);
    project.add("a.test", ssPersonal);
    write([](QDialog &letter) {
        control<QLineEdit>(letter, "edTo").setText("Me@tea.test");
        pick(letter, "cbTemplate", "First letter");
        press(letter, QDialogButtonBox::Ok);
        wait(letter);
    });
    EXPECT_EQ(post.all("to"), QStringList("Me@tea.test"));
    EXPECT_EQ(GetEmailsForSite("a.test"), "");
    EXPECT_EQ(cell(ssPersonal, 0, 1), "Draft") << "its text may be the user's own";
    EXPECT_TRUE(GetSentHistoryReport(project.Id, "a.test").isEmpty());
    write([](QDialog &letter) {
        control<QLineEdit>(letter, "edTo").setText("ann@a.test, me@tea.test");
        press(letter, QDialogButtonBox::Ok);
        wait(letter);
    });
    EXPECT_EQ(GetEmailsForSite("a.test"), "ann@a.test");
    EXPECT_EQ(GetSentHistoryReport(project.Id, "a.test").value(0).TemplateName, "First letter");
}

TEST(Child, DISABLED_IsToldToEndWhileSomebodyWrites)
{
    const PartnerProject project;
    project.add("a.test", ssPersonal);
    const TMailingRow site = GetPersonalMailingReport(project.Id, false).first();
    QTimer::singleShot(0, [&] {
        inDialog("Letter to", [](QDialog &letter) {
            control<QTextEdit>(letter, "edBody").insertPlainText("Dear Ann");
            std::raise(SIGTERM);
            QTest::qWait(500);
        });
        Allyscout::WriteLetter(project.Id, site);
    });
    platform::Application::run();
    EXPECT_EQ(GetEmailDraft(project.Id, site.SiteId).Body, "Dear Ann");
}

TEST(LetterWindow, LeavesADraftWhenTheProgramHasToEnd)
{
    EXPECT_TRUE(succeeded(startChild("IsToldToEndWhileSomebodyWrites")));
}

TEST_F(Contact, SettingsKeepTemplatesAndTheirSteps)
{
    useCycle(project.Id, 3);
    inDialog("Correspondence settings", [](QDialog &dialog) {
        QTabWidget &pages = control<QTabWidget>(dialog, "pgcSettings");
        for (int page = pages.count() - 1; page >= 0; --page) {
            pages.setCurrentIndex(page);
            shoot(dialog, QString("contact-settings%1").arg(page));
        }
        pages.setCurrentIndex(1);
        answer("Delete template", QDialogButtonBox::Yes);
        click(dialog, "btnDelete");
        typeName("Rename template", "First letter");
        click(dialog, "btnRename");
        typeName("New template", "Mine");
        click(dialog, "btnAdd");
        press(dialog, QDialogButtonBox::Ok); // it is empty
        control<QLineEdit>(dialog, "edSubject").setText("Tea");
        control<QTextEdit>(dialog, "edBody").setPlainText("Hello <First name>");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(std::ranges::any_of(dialog.findChildren<QLabel *>(), [](const QLabel *label) { return label->text().contains("&lt;First name&gt;"); }));
        control<QTextEdit>(dialog, "edBody").setPlainText("Hello");
        pages.setCurrentIndex(0);
        pick(dialog, "cbTemplate3", "Mine");
        control<QSpinBox>(dialog, "edPeriod").setValue(3);
        control<QPlainTextEdit>(dialog, "edAdditional").setPlainText("  Yours\n\nAnn");
        press(dialog, QDialogButtonBox::Ok);
    });
    ASSERT_TRUE(AllyscoutProfile::ContactProfile(project.Id));
    const QList<TTemplate> cycle = GetCycleTemplates(project.Id);
    ASSERT_EQ(cycle.size(), 2);
    EXPECT_EQ(cycle[0].Name + '|' + cycle[0].Subject, "First letter|My question about a link");
    EXPECT_EQ(cycle[1].Subject + '|' + cycle[1].Body, "Tea|Hello");
    EXPECT_EQ(GetEmailOptions(project.Id).CyclePeriod, 3);
    EXPECT_EQ(GetTemlateVariables(project.Id, true).MyAdditionalText, "  Yours\n\nAnn");
    EXPECT_EQ(GetTemplateForProject(0).size(), 3);
}

TEST(ContactSettings, LeadToTheMailAccounts)
{
    struct MainWindow : Object<core::IHost>
    {
        bool showSettings(const QString &, const QString &page) override { return !(shown = page).isEmpty(); }
        QString shown;
    };
    const StandIn<MainWindow> host("host");
    const PartnerProject project;
    inDialog("Correspondence settings", [](QDialog &dialog) {
        for (QLabel *label : dialog.findChildren<QLabel *>()) {
            if (label->text().contains("no mail account"))
                Q_EMIT label->linkActivated("add");
        }
        press(dialog, QDialogButtonBox::Cancel);
    });
    EXPECT_FALSE(AllyscoutProfile::ContactProfile(project.Id));
    EXPECT_EQ(host->shown, "mail transfer");
}

TEST_F(Contact, TheCycleShowsAStateForEachSite)
{
    addAddressee(project.Id, "a.test", "ann@a.test");
    addAddressee(project.Id, "b.test", "unknown@b.test");
    control<zqStSkinCtrls::ViewSwitch>(*tab, "Pages").button(1)->click();
    inDialog("Correspondence settings", [](QDialog &dialog) { // there is no cycle yet
        pick(dialog, "cbTemplate1", "First letter");
        pick(dialog, "cbTemplate3", "Last letter");
        click(dialog, "cbLimit");
        press(dialog, QDialogButtonBox::Ok);
    });
    tab->Start();
    EXPECT_FALSE(tab->IsBusy());
    EXPECT_EQ(cell(ssAutomatic, 0, 1), "Pending email -'First letter'");
    inDialog("Partners", [](QDialog &question) {
        const QString text = static_cast<QMessageBox &>(question).text();
        EXPECT_TRUE(text.contains("from me@tea.test") && text.endsWith("a.test\nb.test")) << text.toStdString(); // another project's account may be the default
        QTest::keyClick(&question, Qt::Key_Return);
    });
    tab->Start();
    EXPECT_FALSE(tab->IsBusy()) << "one key too many";
    inDialog("Partners", [this](QDialog &question) {
        addAddressee(project.Id, "c.test", "cy@c.test"); // later than what the question names
        press(question, QDialogButtonBox::Yes);
    });
    tab->Start();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !tab->IsBusy(); }, 60000));
    EXPECT_EQ(post.all("to"), QStringList("ann@a.test"));
    EXPECT_EQ(cell(ssAutomatic, 2, 1), "Pending email -'First letter'");
    EXPECT_EQ(cell(ssAutomatic, 0, 1), "Waiting for the next step");
    EXPECT_EQ(cell(ssAutomatic, 1, 1), "Can't send email");
    EXPECT_THAT(told(*tab, "Outcome"), HasSubstr("Letters sent: 1."));
    shoot(*tab, "contact-automatic");
    inDialog("Errors occurred", [](QDialog &parts) {
        EXPECT_FALSE(control(parts, "btnDetails1").isEnabled());
        shoot(parts, "mail-errors");
        inDialog("E-mail sending errors", [](QDialog &errors) {
            const QAbstractItemModel &rows = *control<zqStSkinTree::TTree>(errors, "Tree").model();
            EXPECT_EQ(rows.rowCount(), 1);
            EXPECT_THAT(rows.index(0, 2).data().toString().toStdString(), HasSubstr("550"));
            shoot(errors, "mail-error-list");
            errors.accept();
        });
        click(parts, "btnDetails2");
        parts.reject();
    });
    tab->ShowErrors();

    list(ssAutomatic).SetNodeFocused(list(ssAutomatic).Root()->children()[1]);
    inDialog("E-mail addresses", [](QDialog &dialog) {
        QLineEdit &addresses = control<QLineEdit>(dialog, "edAddresses");
        EXPECT_EQ(addresses.text(), "unknown@b.test");
        addresses.setText("bob");
        press(dialog, QDialogButtonBox::Ok);
        addresses.setText("bob@b.test; bea@b.test");
        shoot(dialog, "contact-addresses");
        press(dialog, QDialogButtonBox::Ok);
    });
    click(*tab, "btnAddresses");
    EXPECT_EQ(GetEmailsForSite("b.test"), "bob@b.test,bea@b.test");
}
