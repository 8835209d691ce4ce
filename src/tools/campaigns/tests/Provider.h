/*
 * Serves the log-in pages over plain http, relays https to them and enters their addresses in the
 * program's database, so the real window and browser can log in without a network. Making a
 * Provider also removes the accounts, notes, sessions and chosen engines that an earlier test left
 * there. PpcWindow then works the window through its object names and through scripts in the page;
 * its waiting methods return false when time runs out, so a caller has to check them.
 */
#pragma once
// An advertising provider on this machine, as the engine with id 0: a log-in of two steps over https, and a console that greets
// whom its cookie names. Make it before the program's first browser.
#include "Adcampaigns/Console.h"
#include "Adcampaigns/fmAdcampaigns.h"
#include "WebServer.h"
#include "platform/system/Application.h"
#include "plugin.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include <QAction>
#include <QCryptographicHash>
#include <QProcess>
#include <QSslKey>
#include <QSslServer>
#include <QStackedWidget>
#include <QTest>
#include <QUrlQuery>

// Puts https before a server.
class SecureDoor : public QSslServer
{
public:
    SecureDoor(const WebServer &server, const QByteArray &pem)
    {
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        // The same text holds the certificate and the key, and each constructor picks its own
        // block.
        tls.setLocalCertificate(QSslCertificate(pem));
        tls.setPrivateKey(QSslKey(pem, QSsl::Ec));
        tls.setPeerVerifyMode(QSslSocket::VerifyNone);
        setSslConfiguration(tls);
        setHandshakeTimeout(60'000); // after five seconds it would refuse the browser of a busy machine
        // Without a port given the system picks a free one, which url() asks for.
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::pendingConnectionAvailable, this, [this, port = QUrl(server.url("/")).port()] {
            // The inner socket belongs to the outer one and goes with it. What the browser sends
            // before the inner one is connected waits in its write buffer.
            QTcpSocket *outer = nextPendingConnection(), *inner = new QTcpSocket(outer);
            inner->connectToHost(QHostAddress::LocalHost, quint16(port));
            connect(outer, &QIODevice::readyRead, inner, [=] { inner->write(outer->readAll()); });
            connect(inner, &QIODevice::readyRead, outer, [=] { outer->write(inner->readAll()); });
        });
    }
    // The browser takes names under localhost for this machine, so another `host` reaches the same
    // server but counts as a different site.
    QString url(const QString &path, const QString &host = "ads.localhost") const { return QString("https://%1:%2").arg(host).arg(serverPort()) + path; }

    static QByteArray newCertificate() // with its key
    {
        QProcess tool;
        // "-nodes" leaves the key without a passphrase, and "-keyout -" writes it to the standard
        // output, where the certificate goes too.
        tool.start("openssl", {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-subj", "/CN=ads.localhost", "-keyout", "-"});
        tool.waitForFinished();
        return tool.readAllStandardOutput();
    }
    static QByteArray trustedCertificate()
    {
        // Made once for the whole process, because the browser engine reads its flags only when it
        // starts.
        static const QByteArray pem = newCertificate();
        // The flag expects the Base64 of a SHA-256 over the public key. It excuses this one key,
        // so a certificate from another call of newCertificate() is still refused.
        const QByteArray key = QCryptographicHash::hash(QSslCertificate(pem).publicKey().toDer(), QCryptographicHash::Sha256);
        qputenv("QTWEBENGINE_CHROMIUM_FLAGS", "--ignore-certificate-errors-spki-list=" + key.toBase64());
        return pem;
    }
};

struct Provider
{
    Provider()
    {
        [[maybe_unused]] static const QString skinError = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
        for (const char *sql : {"DELETE FROM ACCOUNTS", "DELETE FROM NOTES", "DELETE FROM SE_SESSIONS", "DELETE FROM SETREE", "UPDATE SE SET NOTE_ID = NULL"})
            platform::execute(database, sql);
        // Page 0 is the one that LoginUrl() returns.
        setPage(0, door.url("/login"));
        setPage(1, door.url("/signup"));
        setPage(2, door.url("/help"));
        server.set("/signup", {.lines = {Html}, .body = "<title>Sign up &amp; save</title><a href='/help'>Help</a>"});
        server.set("/help", {.lines = {Html}, .body = "<title>Help</title>"});
        server.set("/refused", {.lines = {Html, "Cache-Control: no-store"}, .body = "<title>Refused</title>The headline is too long. Please go back."});
        // Both steps in one page, with a field for a code besides.
        server.set("/both", {.lines = {Html}, .body = "<title>Both</title><input name='identifier'><input name='Passwd' type='password'><input name='Code'>"});
        // The first submit finds no password field, adds one and returns false, which cancels the
        // sending. The second finds it and posts both fields.
        server.set("/login", {.lines = {Html}, .body = R"(<title>Log in</title><h2>Log in</h2><form method="post" action="/console"
            onsubmit="if (!this.Passwd) { this.insertAdjacentHTML('beforeend', '<input name=Passwd type=password>'); return false }">
            <input name="identifier"><button>Next</button></form>)"});
        server.serve("/console", [this](const WebRequest &request) {
            // A form sends a blank as "+", which QUrlQuery leaves alone, and a real plus as "%2B".
            // So "a b+c" arrives as "a+b%2Bc", becomes "a b%2Bc" here and is decoded in full
            // below.
            const QUrlQuery form(QString::fromUtf8(QByteArray(request.body).replace('+', ' ')));
            const QString login = form.queryItemValue("identifier", QUrl::FullyDecoded);
            // An unknown login has to be ruled out first, since its value() is empty and would
            // equal an empty password. Status 303 makes the browser fetch the console with GET,
            // which has no form data and so gets the page below.
            if (passwords.contains(login) && passwords.value(login) == form.queryItemValue("Passwd", QUrl::FullyDecoded))
                return WebAnswer{.status = 303, .lines = {"Location: /console", "Set-Cookie: user=" + login.toUtf8() + "; Secure; Max-Age=9999"}};
            // Cuts off "user=", so the cookie "user=anna" gives "Campaigns of anna". Without a
            // cookie no name follows, and a failed log-in is told by the title.
            return WebAnswer{.lines = {Html}, .body = "<title>Campaigns of " + request.value("Cookie").mid(5) + "</title><input name='Passwd' type='password'>"
                                                           "<form action='/refused' method='post'><input name='Headline'></form>"};
        });
    }

    // Index 0 is row 11 of URLS, index 2 is row 13.
    void setPage(int index, const QString &url) { platform::execute(database, "UPDATE URLS SET URL = :URL WHERE ID = :ID", {{"URL", url}, {"ID", 11 + index}}); }
    // Chooses it, and adds a dataset for each of its users.
    void addAccounts()
    {
        // A manager of its own writes to the database, so only a window opened afterwards shows
        // these accounts.
        Adcampaigns::TPPCDataManager data;
        data.ChooseEngines({0});
        for (const auto &[login, password] : passwords.asKeyValueRange())
            data.AddAccount(*std::ranges::find(data.Engines, 0, &Adcampaigns::TSearchEngine::Id), {login, login, Adcampaigns::EncodePassword(password)});
    }

    static constexpr char Html[] = "Content-Type: text/html; charset=utf-8";
    // Quotes, a closing script tag, a backslash, "%1" and letters beyond ASCII: each would spoil a
    // password that is put into a script or a format string without care.
    const QMap<QString, QString> passwords{{"anna", "s3cret-\"');</script>\\%1 é"}, {"boris", "s3cret-пароль"}};
    platform::Database database = platform::openDatabase("Adcampaigns.dll");
    WebServer server;
    // Stands after the server, whose port it reads when it is made.
    SecureDoor door{server, SecureDoor::trustedCertificate()};
};

// The tool's window, and what a user does in it.
struct PpcWindow : Adcampaigns::TfmAdcampaigns
{
    PpcWindow() : TfmAdcampaigns(std::make_shared<TestPlugin>("Adcampaigns"), {})
    {
        resize(1100, 680);
        show();
        StartUp();
    }

    zqStSkinTree::TTree &tree() const { return *findChild<zqStSkinTree::TTree *>("SETree"); }
    QAction &action(const char *name) const { return *findChild<QAction *>(name); }
    // Null while something other than a console is in front. script() doesn't check this and needs
    // a console there.
    Adcampaigns::TConsole *browser() const { return qobject_cast<Adcampaigns::TConsole *>(findChild<QStackedWidget *>("WBNotebook")->currentWidget()); }
    void focus(const QString &caption)
    {
        const QAbstractItemModel &rows = tree().Items();
        tree().setCurrentIndex(rows.match(rows.index(0, 0), Qt::DisplayRole, caption, 1, Qt::MatchExactly | Qt::MatchRecursive).value(0));
    }
    QString script(const QString &text) const
    {
        // Shared with the callback, which may still come after the wait has ended and the locals
        // are gone. Without an answer in time the result is empty, just like an empty answer.
        const auto value = std::make_shared<std::optional<QString>>();
        browser()->runScript(text, [value](const QVariant &result) { *value = result.toString(); });
        (void)QTest::qWaitFor([&] { return value->has_value(); }, 5000);
        return value->value_or(QString());
    }
    bool comesTrue(const QString &condition) const
    {
        // The question is asked again every 40 ms. A late "no" can't undo a "yes", as answers are
        // only added with "or".
        const auto isTrue = std::make_shared<bool>(); // a page that goes leaves a question unanswered, so none is waited for
        return QTest::qWaitFor([&] {
            if (browser())
                browser()->runScript("Boolean(" + condition + ")", [isTrue](const QVariant &result) { *isTrue |= result.toBool(); });
            QTest::qWait(40);
            return *isTrue;
        }, 30'000);
    }
    bool shows(const QString &title) const
    {
        // The title alone isn't enough, since it can be there before the page has finished
        // loading.
        return QTest::qWaitFor([&] { return browser() && !browser()->IsBusy && browser()->title() == title; }, 30'000);
    }
    bool logIn(const QString &account)
    {
        focus(account);
        action("acLoginAccount").trigger();
        for (const QString field : {"identifier", "Passwd"}) {
            // Waits until the program, not the test, has focused the field and filled it in.
            if (!comesTrue("document.activeElement?.name === '" + field + "' && document.activeElement.value"))
                return false;
            // Unlike submit(), requestSubmit() runs the form's onsubmit, on which the first step
            // depends.
            script("document.forms[0].requestSubmit()");
        }
        return shows("Campaigns of " + account);
    }
};
