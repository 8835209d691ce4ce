// How the program reaches the Internet: limits, what it says and keeps as a web client, proxies.
#include "Fetchmgr/uFetchmgrIntf.h"
#include "Settingshub/Pages.h"
#include "core/Coreinst.h"
#include "framework/contracts/NetworkCheck.h"
#include "platform/network/Connection.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqDialogUtils/Validator.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QGridLayout>
#include <QHeaderView>
#include <QMessageBox>
#include <QStyledItemDelegate>
#include <QTableWidget>
#include <QUrl>

namespace Settingshub {

using namespace zqStSkinCtrls;
using platform::Connection;

namespace {

// Edits three numbers that the editors keep in the members, so Save() can store them without
// asking the widgets. The connection limit takes effect after a restart, the other two count for
// the connection test.
class TLimitsPage : public TSettingsPage
{
public:
    TLimitsPage()
    {
        const auto number = [](const char *name, int &value, int least, int most, int step, const QString &unit = {}) {
            QSpinBox *box = named(name, editor(value, least, most));
            box->setSingleStep(step);
            box->setSuffix(unit);
            box->setMinimumWidth(96);
            return box;
        };
        QSpinBox *const connections = number("edConnections", m_connections, 10, 10000, 10);
        QLabel *const restart = text(tr("You must restart Sorvane to apply this setting."), "gray_text");
        // The lambda keeps a copy of the value the page was built with. Going from 60 to 70 turns
        // the note red, going back to 60 turns it gray again. Saving doesn't move this mark, so
        // the note stays red while the page exists.
        connect(connections, &QSpinBox::valueChanged, restart, [restart, before = m_connections](int now) { styled(now == before ? "gray_text" : "red", restart)->update(); });
        setLayout(column({group(tr("Connection limits"), QList<LayoutItem>{
            column({form({{tr("&Maximum simultaneous Internet connections:"), connections}}), restart}),
            form({{tr("Connection &time-out:"), number("edTimeout", m_timeout, 1, 3600, 10, tr(" sec"))},
                  {tr("&Attempts to connect to Web servers:"), number("edAttempts", m_attempts, 1, 10, 1)}})}), stretch}));
    }
    void Save() override
    {
        Store("MaxConnections", m_connections);
        Store("Timeout", m_timeout);
        Store("RetriesCount", m_attempts);
    }

    // The connection limit is left out because it needs a restart, so a test couldn't show its
    // effect. The defaults 60 and 3 must equal those of the members below, otherwise a page
    // without stored values would count as changed at once.
    bool ChangesConnection() const override { return m_timeout != Stored("Timeout", 60) || m_attempts != Stored("RetriesCount", 3); }

private:
    int m_connections = Stored("MaxConnections", 60), m_timeout = Stored("Timeout", 60), m_attempts = Stored("RetriesCount", 3);
};

// The names that the user may choose from; a typed one is added.
QString userAgentsFile()
{
    return platform::programFile("BIN/useragents.txt");
}

QStringList userAgents()
{
    QFile file(userAgentsFile());
    if (!file.open(QIODevice::ReadOnly))
        return {};
    // Removing the carriage returns makes files with either kind of line end read the same, and
    // skipping empty parts drops the one after the last line end.
    return QString::fromUtf8(file.readAll()).remove(u'\r').split(u'\n', Qt::SkipEmptyParts);
}

// Adds a name unless the list has it already in any mix of upper and lower case. The file is read
// anew and written whole, with plain line feeds.
void keepUserAgent(const QString &name)
{
    QStringList names = userAgents();
    if (name.isEmpty() || names.contains(name, Qt::CaseInsensitive))
        return;
    // A name goes before the first one that it begins: "Abc/1" is put ahead of "Abc/1.5 (X11)". If
    // there is no such name, find_if gives end() and the name is appended.
    const auto longer = std::find_if(names.begin(), names.end(),
                                     [&](const QString &each) { return each.startsWith(name, Qt::CaseInsensitive); });
    names.insert(longer, name);
    try {
        platform::writeFile(userAgentsFile(), names.join(u'\n').toUtf8() + '\n');
    } catch (const Exception &) {
        // The setting itself is saved; only the list lacks it.
    }
}

// Hides passwords on the screen while the table items keep the real text, which TLogins compares
// and saves.
class TPasswordCells : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    QString displayText(const QVariant &value, const QLocale &) const override
    {
        // The number of dots is fixed so that it doesn't tell the length of the password. An empty
        // cell stays empty, which shows that no password is set.
        return value.toString().isEmpty() ? "" : "••••••";
    }
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        QWidget *editor = QStyledItemDelegate::createEditor(parent, option, index);
        // The base class picks the editor by the type of the value, and the cast gives null for
        // one that isn't a line edit.
        if (auto *edit = qobject_cast<QLineEdit *>(editor))
            edit->setEchoMode(QLineEdit::Password);
        return editor;
    }
};

// Names and passwords for web sites and proxies that ask for them.
class TLogins : public QTableWidget
{
public:
    // Row n shows m_stored[n], and added rows follow after these. IsChanged() and Save() rely on
    // this, so the table must not be sorted, and no row may be taken out before Save().
    TLogins() : QTableWidget(0, 4), m_stored(platform::savedLogins())
    {
        setHorizontalHeaderLabels({tr("Host"), tr("Realm"), tr("Username"), tr("Password")});
        horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
        verticalHeader()->hide();
        setSelectionBehavior(SelectRows);
        setSelectionMode(SingleSelection);
        // A view doesn't take ownership of its delegate, so the table is made its parent.
        setItemDelegateForColumn(3, new TPasswordCells(this));
        for (const platform::SavedLogin &login : m_stored)
            addRow(cellsOf(login));
    }
    // Goes to the last row if that is still blank instead of adding another, so pressing the
    // button repeatedly doesn't pile up empty rows.
    void Add()
    {
        const int last = rowCount() - 1;
        if (last < 0 || !texts(last).join(QString()).trimmed().isEmpty())
            addRow({{}, {}, {}, {}});
        setCurrentCell(rowCount() - 1, 0);
        editItem(currentItem());
    }
    // Marks the current row or takes the mark off again. The row itself stays until Save(), so a
    // second press undoes the first. The struck-out font is the mark that isDeleted() reads, not
    // just decoration.
    void ToggleDeleted()
    {
        if (currentRow() < 0)
            return;
        const bool deleted = !isDeleted(currentRow());
        for (int column = 0; column < 4; ++column) {
            QTableWidgetItem *cell = item(currentRow(), column);
            QFont font = cell->font();
            font.setStrikeOut(deleted);
            cell->setFont(font);
            // An empty QVariant clears the role, so the cell returns to the normal text color of
            // the current style.
            cell->setData(Qt::ForegroundRole, deleted ? QBrush(QColor(0xA3, 0x2F, 0x23)) : QVariant());
        }
    }
    bool IsChanged() const
    {
        for (int row = 0; row < rowCount(); ++row) {
            // Past the end of m_stored, value() gives an empty login. A new row therefore compares
            // with four empty texts, and a blank one that was added but not filled in is no
            // change.
            if (isDeleted(row) || texts(row) != cellsOf(m_stored.value(row)))
                return true;
        }
        return false;
    }

    // Finds a row with a realm, user or password but no host, and makes it current so that the
    // user sees which one is meant. Save() would drop such a row with all that was typed. Deleted
    // and wholly blank rows pass.
    bool LacksHost()
    {
        for (int row = 0; row < rowCount(); ++row) {
            const QStringList cells = texts(row);
            if (!isDeleted(row) && cells[0].trimmed().isEmpty() && !cells.join(QString()).trimmed().isEmpty()) {
                setCurrentCell(row, 0);
                return true;
            }
        }
        return false;
    }
    // Removes and rewrites the rows that differ from m_stored and leaves the others untouched.
    // Here "logins" gathers all that remain and becomes the new m_stored, while "changed" holds
    // those still to be written.
    void Save()
    {
        QList<platform::SavedLogin> logins, changed;
        platform::Registry::Transaction transaction;
        for (int row = 0; row < rowCount(); ++row) {
            const QStringList cells = texts(row);
            const bool isStored = row < m_stored.size(), isKept = !isDeleted(row) && !cells[0].trimmed().isEmpty();
            platform::SavedLogin login = m_stored.value(row); // keeps what the table doesn't show
            if (isStored && isKept && cells == cellsOf(login)) { // a newer password may have been typed for it meanwhile
                logins += login;
                continue;
            }
            // This has to come before the fields are overwritten below: the entry must be removed
            // under its old host, realm and user, which the edit may have changed.
            if (isStored)
                platform::removeLogin(login);
            if (!isKept)
                continue;
            login.server = cells[0].trimmed();
            login.realm = cells[1];
            login.user = cells[2];
            login.password = cells[3];
            logins += login;
            changed += login;
        }
        // Writing waits until all removals are done. If the hosts of two rows are swapped, the
        // first row would otherwise be written under the host of the second, and the removal of
        // the second could take it away again.
        for (const platform::SavedLogin &login : changed)
            platform::saveLogin(login);
        transaction.commit();
        // Drops the rows that the loop above didn't keep, by the same test, so that rows and
        // logins match one to one again. It runs from the end because removing a row shifts those
        // after it.
        for (int row = rowCount() - 1; row >= 0; --row) {
            if (isDeleted(row) || texts(row)[0].trimmed().isEmpty())
                removeRow(row);
        }
        m_stored = logins;
    }

private:
    static QStringList cellsOf(const platform::SavedLogin &login)
    {
        // The order here is the order of the columns. The headers, the password delegate on column
        // 3 and the assignments in Save() depend on it.
        return {login.server, login.realm, login.user, login.password};
    }
    void addRow(const QStringList &cells)
    {
        const int row = rowCount();
        insertRow(row);
        for (int column = 0; column < 4; ++column)
            setItem(row, column, new QTableWidgetItem(cells[column]));
    }
    QStringList texts(int row) const
    {
        QStringList cells;
        // item() is null for a cell that was never set, so each row has to be made by addRow(),
        // which fills all four.
        for (int column = 0; column < 4; ++column)
            cells += item(row, column)->text();
        return cells;
    }
    bool isDeleted(int row) const { return item(row, 0)->font().strikeOut(); }

    QList<platform::SavedLogin> m_stored; // the first rows, in this order
};

// Edits how the program presents itself to web servers, the cache option and the saved logins. The
// simple values wait in members or widgets until Save(), and the table looks after its own
// storage.
class THttpPage : public TSettingsPage
{
public:
    THttpPage()
        : m_agent(named("cbUserAgent", new QComboBox)), m_logins(named("tblLogins", new TLogins))
    {
        m_agent->setEditable(true);
        m_agent->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        m_agent->addItems(userAgents());
        // Must follow addItems(): filling an empty combo box selects its first entry, which would
        // otherwise stand in the field as if it were the user's setting.
        m_agent->setEditText(Stored("HTTP_UserAgent", QString()));
        // Shows a long name from its beginning rather than its end.
        m_agent->lineEdit()->setCursorPosition(0);
        m_agent->lineEdit()->setPlaceholderText(platform::userAgent());
        auto *clear = named("btnClearCache", button(tr("C&lear cache"), [this] { clearCache(); }));
        auto *remove = named("btnDeleteLogin", button(tr("&Delete"), [this] { m_logins->ToggleDeleted(); }));
        auto *add = named("btnAddLogin", button(tr("&Add"), [this] { m_logins->Add(); }));
        auto *tag = named("cbTag", editor(m_tag, tr("Add the Sorvane &tag to the specified user-agent")));
        // Puts the complete text in the tool tip, as the field may be too narrow for it. With the
        // tag on, "Abc/1" becomes "Abc/1", a space and the program's own user agent. An empty
        // field gets no tag.
        const auto showWhole = [this] {
            const QString agent = m_agent->currentText().trimmed();
            m_agent->setToolTip(agent.isEmpty() || !m_tag ? agent : agent + u' ' + platform::userAgent());
        };
        connect(m_agent, &QComboBox::editTextChanged, this, showWhole);
        connect(tag, &QCheckBox::toggled, this, showWhole);
        // The signals report later changes only, so the first tool tip is set by hand.
        showWhole();
        setLayout(column({
            group(tr("Identification"), column({field(tr("&User agent"), m_agent), tag})),
            group(tr("Cache"), row({named("cbCache", editor(m_cache, tr("&Cache fetched objects"))), stretch, clear})),
            grow(group(tr("Websites and proxy servers that require authentication"),
                       {grow(m_logins), row({add, remove, stretch})}))}));
    }
    bool MayBeSaved() override
    {
        if (!m_logins->LacksHost())
            return true;
        QMessageBox::warning(this, tr("Warning"), tr("Please enter the host that the username and password are for."));
        return false;
    }
    void Save() override
    {
        const QString agent = m_agent->currentText().trimmed();
        Store("HTTP_UserAgent", agent);
        Store("HTTP_UserAgent_Tag", m_tag);
        Store("UseLoadManagerCache", m_cache);
        keepUserAgent(agent);
        m_logins->Save();
    }

    // A new user agent, tag or cache option doesn't count, so the test page won't ask to apply
    // changes for these alone. If it saves for another reason, they are saved as well.
    bool ChangesConnection() const override { return m_logins->IsChanged(); }

private:
    void clearCache()
    {
        // Takes effect at once and doesn't wait for Save(), hence the question.
        if (QMessageBox::question(this, tr("Confirm"), tr("Do you really want to clear cache?")) == QMessageBox::Yes)
            Fetchmgr::LoadManager()->ClearAllCaches();
    }

    QComboBox *m_agent;
    TLogins *m_logins;
    bool m_tag = Stored("HTTP_UserAgent_Tag", false), m_cache = Stored("UseLoadManagerCache", false);
};

// One proxy setting, stored as "address:port" but split in two for the editors. load() splits it
// and text() joins it again.
struct Proxy
{
    const char *setting;
    QString address{}, port{};

    void load()
    {
        const QString stored = Stored(setting, QString());
        const qsizetype colon = stored.lastIndexOf(u':'); // before it there may be a user's name and password
        address = stored.left(colon);
        port = colon < 0 ? QString() : stored.mid(colon + 1);
    }
    // Empty if either half is missing, so a half-filled proxy is stored as none at all.
    // MayBeSaved() tells the two cases apart by looking at the address itself.
    QString text() const { return address.trimmed().isEmpty() || port.isEmpty() ? QString() : address.trimmed() + u':' + port; }

    // One that was typed with the address goes to the others, which nobody else can read.
    void storeLogin()
    {
        const qsizetype scheme = address.indexOf(u"://"), start = scheme < 0 ? 0 : scheme + 3, length = address.lastIndexOf(u'@') - start;
        if (length < 0 || text().isEmpty())
            return;
        const QString login = address.sliced(start, length).trimmed();
        address.remove(start, length + 1);
        const auto decoded = [](const QString &part) { return QUrl::fromPercentEncoding(part.toUtf8()); };
        const QString host = address.sliced(start).trimmed().remove(u'/');
        platform::saveLogin({.proxy = true, .server = "http://" + host + u':' + port, .user = decoded(login.section(u':', 0, 0)),
                             .password = decoded(login.section(u':', 1))});
    }
};

// Chooses between a direct connection, proxies entered by hand, autoconfiguration and the settings
// of a browser. The constructor first brings the stored values into the form that the editors
// need, and values() turns them back for storing.
class TProxyPage : public TSettingsPage
{
public:
    TProxyPage()
    {
        // A stored number outside the range would not be found in the list of modes below, and
        // show() would then use -1 as an index.
        if (m_mode < Connection::Direct || m_mode > Connection::Automatic)
            m_mode = Connection::Direct;
        for (Proxy &proxy : m_proxies)
            proxy.load();
        // Whether one proxy serves all isn't stored but worked out from the four texts. Four empty
        // ones are equal too, so the box starts out checked when no proxy is set.
        m_same = std::all_of(m_proxies.begin(), m_proxies.end(),
                             [this](const Proxy &each) { return each.text() == m_proxies[0].text(); });
        const QString local = "<local>";
        m_local = m_exclude.contains(local);
        // The mark for local addresses has its own check box and is taken out of the visible text,
        // first together with the semicolon before it: "example.com;<local>" becomes
        // "example.com". A semicolon left at the front is skipped by values().
        m_exclude.remove(u';' + local).remove(local);

        Choices<QString> browsers;
        for (const QString &name : platform::installedBrowsers())
            browsers.append({name == "Default" ? tr("Default Browser") : name, name});
        // A stored browser that is no longer installed would match no entry of the list.
        if (std::none_of(browsers.begin(), browsers.end(), [this](const auto &each) { return each.second == m_browser; }))
            m_browser = "Default";

        auto *browser = named("cbBrowser", choice(m_browser, browsers));
        // The editors are bound to the members here, so the proxies must have been loaded, m_same
        // worked out and m_exclude cut before this.
        QWidget *byHand = manual(), *byItself = automatic();
        const QList<int> modes{Connection::Direct, Connection::Manual, Connection::Automatic, Connection::Browser};
        // The index is the position of the radio button, not the mode. The list of modes
        // translates it and must keep the order of the button labels below.
        const auto show = [=, this](int index) {
            m_mode = modes[index];
            byHand->setVisible(m_mode == Connection::Manual);
            byItself->setVisible(m_mode == Connection::Automatic);
            browser->setEnabled(m_mode == Connection::Browser);
        };
        const int chosen = int(modes.indexOf(m_mode));
        show(chosen);
        const auto buttons = radioButtons({tr("&Direct connection"), tr("Connect via proxy server (&manual settings)"),
                                           tr("Proxy &autoconfiguration"), tr("&Use proxy settings from")}, chosen, show);
        auto *last = row({buttons[3], browser, stretch});
        setLayout(column({column({buttons[0], buttons[1], buttons[2], last}, 4), byHand, byItself, stretch}));
        // Taken from values() rather than from the stored texts, so what the constructor tidied up
        // doesn't count as a change by the user.
        m_saved = values();
    }
    bool MayBeSaved() override
    {
        // Without address or port the program would connect directly, and show the address that the proxy hides.
        const size_t count = m_mode != Connection::Manual ? 0 : m_same ? 1 : m_proxies.size();
        // Counts the proxies without an address. One with an address but no port is refused at
        // once, whereas missing addresses are refused only if all the checked ones lack it. Of
        // four proxies a single complete one is enough; with one for all, that one must be
        // complete.
        size_t empty = 0;
        for (size_t i = 0; i < count; ++i) {
            const Proxy &proxy = m_proxies[i];
            if (!proxy.text().isEmpty())
                continue;
            const bool hasAddress = !proxy.address.trimmed().isEmpty();
            if (hasAddress || ++empty == count) {
                QMessageBox::warning(this, tr("Warning"), hasAddress ? tr("Please enter the port of the proxy server %1.").arg(proxy.address)
                                                                     : tr("Please enter the address of the proxy server."));
                return false;
            }
        }
        if (m_mode == Connection::Automatic && !m_detect && m_useScript && m_script.trimmed().isEmpty()) {
            QMessageBox::warning(this, tr("Warning"), tr("Please enter the address of the configuration script."));
            return false;
        }
        // The question comes up only in automatic mode with both methods unchecked. OK saves even
        // so, Cancel keeps the page from being saved.
        return m_mode != Connection::Automatic || m_detect || m_useScript
            || QMessageBox::warning(this, tr("Warning"),
                   tr("You have selected the \"Proxy autoconfiguration\" mode but haven't provided the method to have Sorvane "
                      "detect proxy settings. With the options \"Automatically detect settings\" and \"Use automatic "
                      "configuration script\" unchecked, Sorvane will use Direct connection to access the Internet.\r\nPress "
                      "\"Cancel\" to abort the saving process and continue with setting up the \"Proxy autoconfiguration\" "
                      "mode."),
                   QMessageBox::Ok | QMessageBox::Cancel) == QMessageBox::Ok;
    }
    void Save() override
    {
        // Must come before values(): it cuts names and passwords out of the addresses, which would
        // otherwise be stored in the proxy settings as readable text.
        for (Proxy &proxy : m_proxies)
            proxy.storeLogin();
        m_saved = values();
        for (const auto &[name, value] : m_saved)
            Store(name.constData(), value);
    }

    bool ChangesConnection() const override { return values() != m_saved; }

private:
    using Values = QList<std::pair<QByteArray, QVariant>>;
    // Gives all settings of the page as they would be stored. Save() and ChangesConnection() both
    // use it, so a setting added here is stored and compared alike.
    Values values() const
    {
        QStringList exclude;
        // Works on a copy, since remove() changes the string in place. Quotation marks, spaces
        // around the parts and empty parts go: "a.com"; b.com; becomes a.com;b.com.
        for (const QString &each : QString(m_exclude).remove(u'"').split(u';', Qt::SkipEmptyParts))
            exclude += each.trimmed();
        if (m_local)
            exclude += "<local>";
        Values all{{"Proxy_Mode", m_mode}, {"Proxy_Name", m_browser}, {"Proxy_Exclude", exclude.join(u';')}, {"Proxy_AutoDetect_Enabled", m_detect},
                   {"Proxy_AutoScript_Enabled", m_useScript}, {"Proxy_AutoScript", m_script.trimmed()}};
        // With one proxy for all, the first is written under all four names. The other members
        // keep their own texts, so unchecking the box brings them back.
        for (const Proxy &proxy : m_proxies)
            all.append({proxy.setting, m_same ? m_proxies[0].text() : proxy.text()});
        return all;
    }

    // Builds a grid with headings in row 0 and one row for each proxy below it, hence i + 1.
    QWidget *manual()
    {
        auto *grid = new QGridLayout;
        grid->setSpacing(4);
        grid->addWidget(styled("hint_text", new QLabel(tr("Proxy address to use"))), 0, 1);
        grid->addWidget(styled("hint_text", new QLabel(tr("Port"))), 0, 2);
        const QStringList names{tr("HTTP"), tr("HTTPS"), tr("FTP"), tr("Socks")};
        auto *first = new QLabel;
        QList<QWidget *> others;
        for (int i = 0; i < 4; ++i) {
            auto *label = i ? new QLabel(names[i]) : first;
            auto *address = editor(m_proxies[size_t(i)].address), *port = numbersOnly(editor(m_proxies[size_t(i)].port), 1, 65535);
            address->setObjectName("edProxy" + names[i]);
            port->setObjectName("edPort" + names[i]);
            port->setFixedWidth(72);
            zqDialogUtils::splitPort(address, [port](const QString &typed) { port->setText(typed); });
            int column = 0;
            for (QWidget *each : {static_cast<QWidget *>(label), static_cast<QWidget *>(address), static_cast<QWidget *>(port)}) {
                grid->addWidget(each, i + 1, column++);
                // Gathers the widgets of all rows but the first, which showRows hides when one
                // proxy serves all. The first row then stands for every protocol and is labelled
                // so.
                if (i)
                    others += each;
            }
        }
        const auto showRows = [=](bool same) {
            first->setText(same ? tr("All") : names[0]);
            for (QWidget *each : others)
                each->setVisible(!same);
        };
        auto *same = named("cbSame", editor(m_same, tr("Use the &same proxy server for all protocols")));
        connect(same, &QCheckBox::toggled, this, showRows);
        // The box gives no signal for the state it starts with, so the rows are set once by hand.
        showRows(m_same);
        return group(tr("Proxy servers"), QList<LayoutItem>{column({grid, same, text(tr("Sorvane connects to FTP servers directly, without a proxy."), "hint_text")}),
            column({field(tr("Do not use proxy server for addresses &beginning with: "),
                          named("edExclude", editor(m_exclude, "example.com;*.example.org"))),
                    named("cbLocal", editor(m_local, tr("Bypass proxy server for &local addresses")))})});
    }
    QWidget *automatic()
    {
        auto *script = named("edScript", editor(m_script));
        auto *useScript = enables(named("cbScript", editor(m_useScript, tr("Use automatic configuration &script"))), {script});
        auto *detect = named("cbDetect", editor(m_detect, tr("Automatically d&etect settings")));
        return group(tr("Proxy autoconfiguration"), column({detect, useScript, field(tr("Add&ress"), script),
            text(tr("Sorvane keeps a script until it ends: what is changed in it counts from the next start."), "hint_text")}));
    }

    int m_mode = Stored("Proxy_Mode", int(Connection::Direct));
    QString m_browser = Stored("Proxy_Name", QString("Default"));
    // The order must match the labels in manual(), which uses the same index. The first one also
    // serves as the proxy for all.
    std::array<Proxy, 4> m_proxies{Proxy{"HTTP_Proxy"}, Proxy{"HTTPS_Proxy"}, Proxy{"FTP_Proxy"}, Proxy{"SOCKS_Proxy"}};
    // Neither has a value before the constructor body sets it, which must happen before manual()
    // or values() reads them.
    bool m_same, m_local;
    QString m_exclude = Stored("Proxy_Exclude", QString());
    bool m_detect = Stored("Proxy_AutoDetect_Enabled", true), m_useScript = Stored("Proxy_AutoScript_Enabled", false);
    QString m_script = Stored("Proxy_AutoScript", QString());
    Values m_saved;
};

// Has no settings of its own. It works on the other connection pages through their common
// interface: asks whether they changed, lets them check and save, and then starts the test.
class TConnectionTestPage : public TSettingsPage
{
public:
    explicit TConnectionTestPage(const QList<TSettingsPage *> &pages) : m_pages(pages)
    {
        setLayout(column({group(tr("Connection test"), column({text(tr("Check whether Sorvane can connect to the Internet with these settings.")),
            row({named("btnTestConnection", button(tr("&Test connection..."), [this] { test(); })), stretch})})), stretch}));
    }

    void Save() override {}

private:
    void test()
    {
        // Without unsaved changes the test starts right away. With "No" it runs on the settings as
        // stored, and the edits stay on their pages.
        if (std::ranges::any_of(m_pages, &TSettingsPage::ChangesConnection)
            && QMessageBox::question(this, tr("Warning"),
                   tr("Do you want to apply changes before testing?\r\n\r\nConnection settings have been modified though not saved.\r\nPress \"Yes\" to "
                      "apply changes and test the new settings, or press \"No\" to check your connection with the previous settings.")) == QMessageBox::Yes) {
            // All pages are asked before the first one saves, so a refusal leaves nothing half
            // saved. The check stops at the first page that refuses, so the user sees one message
            // and no test follows.
            if (!std::ranges::all_of(m_pages, &TSettingsPage::MayBeSaved))
                return;
            // Saves every page of the list, not just those that changed. The notice comes after
            // the last one, when all new values are stored, and before the test that is to use
            // them.
            std::ranges::for_each(m_pages, &TSettingsPage::Save);
            TellChangedSettings();
        }
        // Without a manager the button does nothing further.
        if (const auto tests = core::manager<zqConnect::INetworkCheckMgr>("zqConnect"))
            tests->CreateChecker(zqConnect::ConnectionTest)->ShowModal();
    }

    // The list is a copy, but the pages are not: they must exist as long as this page can be used.
    const QList<TSettingsPage *> m_pages;
};

} // namespace

// The page classes are local to this file, so other code gets them through these functions, as
// plain TSettingsPage. A page is made without a parent, so the caller has to see to its ownership.
TSettingsPage *NewLimitsPage()
{
    return new TLimitsPage;
}

TSettingsPage *NewHttpPage()
{
    return new THttpPage;
}

// The pages to be tested must have been made before. One that is missing from the list is neither
// checked for changes nor saved ahead of a test.
TSettingsPage *NewConnectionTestPage(const QList<TSettingsPage *> &connectionPages)
{
    return new TConnectionTestPage(connectionPages);
}

TSettingsPage *NewProxyPage()
{
    return new TProxyPage;
}

} // namespace Settingshub
