#include "Adcampaigns/fmAdcampaigns.h"
#include "Adcampaigns/Console.h"
#include "Adcampaigns/Dialogs.h"
#include "Adcampaigns/InfoPage.h"
#include "framework/contracts/Host.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoNav/BackForward.h"
#include "zqdlgs/TypedText.h"
#include "zqdlgs/frmTeach.h"
#include <QKeyEvent>
#include <QMenu>
#include <QMessageBox>
#include <QMouseEvent>

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using zqStSkins::icon;

namespace Adcampaigns {

namespace {

constexpr int SheetHeader = 32, RoomForCaptions = 660;

TBasePPCObject *nodeOf(const TNode *row)
{
    return row ? reinterpret_cast<TBasePPCObject *>(row->data) : nullptr;
}

int compareRows(const TNode &first, const TNode &second, bool isDescending)
{
    const auto *a = dynamic_cast<TSearchEngine *>(nodeOf(&first)), *b = dynamic_cast<TSearchEngine *>(nodeOf(&second));
    if (!a || !b)
        return nodeOf(&first)->Caption().localeAwareCompare(nodeOf(&second)->Caption());
    if (a->Picture.isNull() != b->Picture.isNull()) // always last
        return a->Picture.isNull() == isDescending ? -1 : 1;
    return CompareEngines(*a, *b);
}

bool isMaximizeKey(const QEvent &event, QEvent::Type type)
{
    return event.type() == type && static_cast<const QKeyEvent &>(event).keyCombination() == (Qt::ALT | Qt::Key_E);
}

QToolButton *buttonFor(QAction *action)
{
    auto made = new QToolButton;
    made->setDefaultAction(action);
    made->setAutoRaise(true);
    return made;
}

} // namespace

TfmAdcampaigns::~TfmAdcampaigns()
{
    // The rows go before the data that they show.
    if (m_tree) {
        m_tree->disconnect(this);
        m_tree->Clear();
    }
    qDeleteAll(std::exchange(m_consoles, {}));
}

void TfmAdcampaigns::StartUp()
{
    setWindowTitle(tr("PPC Campaigns Manager"));
    setMinimumSize(600, 400);
    makeActions();
    m_failure = named("stFailure", notice(Notice::Error, {}));
    m_failure->hide();
    QSplitter *sides = named("VSplitter", split(Qt::Horizontal, {makeTreeSide(), makeBrowserSide()}));
    setBrowserMaximized(false);
    sides->setStretchFactor(0, 0);
    sides->setStretchFactor(1, 1);
    sides->setSizes({260, 740});
    QLayout *top = row({stretch, zqdlgs::teachMeLink("Adcampaigns")});
    QLayout *work = column({top, m_failure, grow(sides)}, 4);
    work->setContentsMargins(8, 4, 8, 8);
    setLayout(fill(column({grow(work), makeStatusBar()}, 0)));
    zqUtils::storePlacement(this, "Adcampaigns\\UI", {"VSplitter", "NotesSplitter", "cbShowHideNotes.checked"});

    sides->show(); // at once, for the page that tells of the start
    layout()->activate();
    m_zone->setText(tr("Starting"));
    showWaiting("_starting.html", tr("Loading data. Please wait..."));
    m_data.emplace();
    buildTree(nullptr);
    m_tree->setFocus();
}

void TfmAdcampaigns::makeActions()
{
    const auto action = [this](const char *name, const QString &text, const QString &picture, const Action &act) {
        auto made = named(name, new QAction(picture.isEmpty() ? QIcon() : icon(picture), text, this));
        connect(made, &QAction::triggered, this, act);
        addAction(made);
        return made;
    };
    acSEManager = action("acSEManager", tr("SE List Manager"), "main/colored-buttons/configure", [this] { chooseEngines(); });
    acCreateAccount = action("acCreateAccount", tr("Add an account dataset"), "main/add", [this] { createAccount(); });
    acEditAccount = action("acEditAccount", tr("Edit account dataset"), "main/edit/edit", [this] { editAccount(); });
    acDeleteAccount = action("acDeleteAccount", tr("Delete account dataset"), "main/edit/delete", [this] { deleteAccount(); });
    acLoginAccount = action("acLoginAccount", tr("Log In to Account"), "main/connected", [this] { logIn(); });
    acLogoutAccount = action("acLogoutAccount", tr("Log Out Account"), "main/disconnected", [this] {
        if (TConsole *console = m_consoles.value(m_node); console && !console->mayGo())
            return;
        dropConsole(*m_node);
        showPage();
        m_tree->setFocus();
    });
    acLogoutAccount->setToolTip(tr("Log Out"));
    acOpenLastSession = action("acOpenLastSession", tr("Open Last Session"), {}, [this] {
        browse([url = engine()->Session.Url](TConsole &console) {
            if (console.address() != url) // else it is still there, with what was typed
                console.load(url);
        });
    });
    acBackInfoPage = action("acBackInfoPage", tr("Back To Info Page"), "main/mimetypes/file2", [this] { backToInfoPage(); });
    acStop = action("acStop", tr("Stop"), "main/stop3", [this] { console()->action(TConsole::Stop)->trigger(); });
    acRefresh = action("acRefresh", tr("Refresh"), "main/reload4", [this] { console() ? console()->action(TConsole::Reload)->trigger() : showPage(); });
    acMaximize = action("acMaximize", {}, "main/full-screen", [this] { setBrowserMaximized(!m_treeSide->isHidden()); });
    acRefresh->setShortcut(Qt::Key_F5);
    acRefresh->setShortcutContext(Qt::WidgetWithChildrenShortcut);
}

QWidget *TfmAdcampaigns::makeTreeSide()
{
    m_tree = named("SETree", new TTree);
    m_tree->setColumns({{.caption = tr("Search Engines"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
        TBasePPCObject *node = nodeOf(&row);
        const auto *engine = dynamic_cast<TSearchEngine *>(node);
        const bool isBrowsing = m_browsing.contains(node);
        cell.text = node->Caption();
        cell.style = !engine && isBrowsing ? "bold" : "text";
        if (const QIcon picture = engine ? engine->Picture : icon("main/account"); !picture.isNull())
            cell.pictures += picture;
        if (engine && isBrowsing)
            cell.pictures += icon("main/mimetypes/site");
    }}});
    m_tree->Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int) { return compareRows(a, b, m_tree->Items().sortOf(0) == stDesc); };
    m_tree->Sort(0);
    connect(m_tree, &TTree::OnNodeFocus, this, [this](TNode *row) { showNode(nodeOf(row)); });
    connect(m_tree, &TTree::OnNodeDblClick, acLoginAccount, &QAction::trigger);
    auto menu = named("pmTree", new QMenu(this));
    connect(menu, &QMenu::aboutToShow, this, [=, this] {
        menu->clear();
        addCommands(*menu, false);
    });
    menu->addSeparator(); // an empty one wouldn't open
    m_tree->setNodePopupMenu(menu);

    m_notes = named("memNotes", new QPlainTextEdit);
    m_notes->setTabChangesFocus(true);
    m_notes->setAccessibleName(tr("Notes"));
    zqdlgs::LimitLength(m_notes);
    connect(m_notes, &QPlainTextEdit::textChanged, this, [this] {
        if (m_node && m_node->Note != m_notes->toPlainText()) {
            m_node->Note = m_notes->toPlainText();
            m_node->NoteChanged = true;
        }
    });
    m_notesBox = named("gbNotes", group(tr("Notes"), grow(m_notes)));
    m_rollNotes = named("cbShowHideNotes", toolButton("main/details-show", tr("Show/Hide notes")));
    m_rollNotes->setParent(m_notesBox);
    m_rollNotes->setFixedSize(24, 24);
    m_rollNotes->setCheckable(true);
    connect(m_rollNotes, &QToolButton::toggled, this, [this](bool rolled) {
        if (rolled && m_notes->isVisible())
            m_notesHeight = m_notesBox->height();
        m_notes->setVisible(!rolled);
        m_notesBox->setMinimumHeight(rolled ? SheetHeader : 0);
        m_notesBox->setMaximumHeight(rolled ? SheetHeader : QWIDGETSIZE_MAX);
        const int height = rolled ? SheetHeader : m_notesHeight;
        m_treeSide->setSizes({m_treeSide->height() - m_treeSide->handleWidth() - height, height});
        m_rollNotes->setIcon(icon(rolled ? "main/details-hide" : "main/details-show"));
    });
    m_notes->installEventFilter(this);
    m_notesBox->installEventFilter(this);

    QPushButton *manager = named("btnSEManager", button(tr("&SE List Manager"), [this] { chooseEngines(); }, "main/colored-buttons/configure"));
    QSplitter *side = named("NotesSplitter", split(Qt::Vertical, {
        named("gbControlPanel", group(tr("PPC Search Engines List"), {grow(m_tree), row({manager, stretch})})), m_notesBox}));
    side->setMinimumWidth(200);
    side->setStretchFactor(0, 1);
    side->setStretchFactor(1, 0);
    side->setSizes({500, m_notesHeight});
    return m_treeSide = side;
}

QWidget *TfmAdcampaigns::makeBrowserSide()
{
    m_general = named("HtmlViewer", new jxaddctl::TJXHTMLViewer([this](const QString &) { chooseEngines(); }));
    m_general->setFrameShape(QFrame::NoFrame);
    m_info = new TInfoPage({acCreateAccount, acOpenLastSession, acLoginAccount, acEditAccount, acDeleteAccount, [this](int index) { goToPage(index); }});
    m_info->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(m_info, &QWidget::customContextMenuRequested, this, [this](const QPoint &place) {
        QMenu menu;
        addCommands(menu, true);
        menu.exec(m_info->mapToGlobal(place));
    });
    m_pages = named("WBNotebook", new QStackedWidget);
    m_pages->addWidget(m_general);
    m_pages->addWidget(m_info);
    m_histories = new QStackedWidget;
    m_histories->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    m_histories->addWidget(new zqVaxoNav::TBackForward({})); // an empty one, for info pages

    m_logOut = named("btnLogOut", buttonFor(acLogoutAccount));
    QLayout *bar = row({m_histories, buttonFor(acStop), buttonFor(acRefresh), stretch, m_logOut,
                        named("btnBackInfoPage", buttonFor(acBackInfoPage)), named("btnMaxMin", buttonFor(acMaximize))});
    m_browserBox = named("gbNavigate", group(tr("Manage Your Paid Search Campaigns"), {bar, grow(m_pages)}));
    m_browserBox->setMinimumWidth(380); // whatever the length of a page's title
    m_browserBox->installEventFilter(this);
    return m_browserBox;
}

QWidget *TfmAdcampaigns::makeStatusBar()
{
    m_status = named("lbStatus", styled("status", new QLabel));
    m_status->setTextFormat(Qt::PlainText);
    m_status->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_zone = named("lbZone", styled("status", new QLabel));
    m_zone->setMinimumWidth(120);
    m_zone->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_progress = gauge(100);
    m_progress->setRange(0, 100);
    m_progress->hide();
    return named("StatusBar", statusLine({grow(m_status), m_progress, m_zone}));
}

void TfmAdcampaigns::addCommands(QMenu &menu, bool withPages)
{
    if (withPages && (!account() || console())) {
        QMenu *pages = menu.addMenu(tr("Go to page"));
        for (int index = 0; const QString &name : {tr("Login"), tr("Sign Up"), tr("Learn More")}) {
            pages->addAction(name, this, [this, index] { goToPage(index); })->setEnabled(engine() && index < engine()->Pages.size());
            ++index;
        }
    }
    if (account()) {
        menu.addActions({acEditAccount, acDeleteAccount});
        menu.addSeparator();
        menu.addAction(m_browsing.contains(m_node) ? acLogoutAccount : acLoginAccount);
    } else if (withPages) {
        menu.addAction(acOpenLastSession);
        menu.addSeparator();
        menu.addAction(acCreateAccount);
    } else {
        menu.addActions({acCreateAccount, acBackInfoPage});
        menu.addSeparator();
        menu.addAction(acSEManager);
    }
}

// The main menu has Alt+E too, so as a shortcut it would be ambiguous: it is taken as a key, on its way to the focused control.
bool TfmAdcampaigns::event(QEvent *event)
{
    if (!isMaximizeKey(*event, QEvent::ShortcutOverride) || !focusWidget())
        return TPluginForm::event(event);
    focusWidget()->installEventFilter(this);
    event->accept();
    return true;
}

bool TfmAdcampaigns::eventFilter(QObject *watched, QEvent *event)
{
    if (isMaximizeKey(*event, QEvent::KeyPress)) {
        acMaximize->trigger();
        return true;
    }
    if (watched == m_notes && event->type() == QEvent::FocusOut && m_data) {
        saveChanges();
    } else if (watched == m_notesBox && event->type() == QEvent::Resize) {
        m_rollNotes->move(m_notesBox->width() - m_rollNotes->width() - 6, (SheetHeader - m_rollNotes->height()) / 2);
    } else if (watched == m_browserBox && event->type() == QEvent::Resize) {
        for (QToolButton *each : {m_logOut, m_browserBox->findChild<QToolButton *>("btnBackInfoPage"), m_browserBox->findChild<QToolButton *>("btnMaxMin")})
            each->setToolButtonStyle(m_browserBox->width() < RoomForCaptions ? Qt::ToolButtonIconOnly : Qt::ToolButtonTextBesideIcon);
    } else if (event->type() == QEvent::MouseButtonDblClick && static_cast<QMouseEvent *>(event)->position().y() < SheetHeader) {
        if (watched == m_notesBox)
            m_rollNotes->click();
        else if (watched == m_browserBox)
            acMaximize->trigger();
    }
    return TPluginForm::eventFilter(watched, event);
}

void TfmAdcampaigns::setBrowserMaximized(bool maximized)
{
    m_treeSide->setVisible(!maximized);
    acMaximize->setText(maximized ? tr("Restore") : tr("Maximize"));
    acMaximize->setToolTip(maximized ? tr("Show Engines list") : tr("Expand Browser"));
}

void TfmAdcampaigns::showWaiting(const QString &page, const QString &text)
{
    m_general->JXLoadFromFile(TemplateFile("Html/" + page));
    m_pages->setCurrentWidget(m_general);
    m_status->setText(text);
    repaint();
}

bool TfmAdcampaigns::SaveQuery(const std::function<bool()> &mayAsk)
{
    return std::ranges::all_of(m_consoles.values(), [&](TConsole *console) { return console->mayGo(mayAsk); });
}

bool TfmAdcampaigns::CloseQuery()
{
    if (!core::Host()->sessionEnds() && !SaveQuery([] { return true; })) {
        KeepHostOpen();
        return false;
    }
    if (!saveChanges()
        && QMessageBox::warning(this, tr("Confirm"), tr("Notes or sessions could not be saved. Do you want to close the window and lose them?"),
                                QMessageBox::Yes | QMessageBox::No, QMessageBox::No) != QMessageBox::Yes) {
        KeepHostOpen();
        return false;
    }
    if (!m_consoles.isEmpty()) // each takes a moment to go
        showWaiting("_closing.html", tr("Closing PPC Campaigns. Please wait..."));
    return true;
}

TSearchEngine *TfmAdcampaigns::engine() const
{
    return account() ? account()->Engine : static_cast<TSearchEngine *>(m_node);
}

void TfmAdcampaigns::buildTree(TBasePPCObject *focused)
{
    m_node = nullptr;
    m_tree->Clear();
    TNode *focusedRow = nullptr;
    const auto add = [&](TNode *parent, TBasePPCObject &node) {
        TNode *row = parent->add({}, reinterpret_cast<qintptr>(&node));
        if (&node == focused)
            focusedRow = row;
        return row;
    };
    {
        const TTree::TUpdate update(*m_tree);
        for (TSearchEngine &engine : m_data->Engines) {
            if (!engine.IsChosen)
                continue;
            TNode *row = add(m_tree->Root(), engine);
            for (TAccount &account : engine.Accounts)
                add(row, account);
            row->setOpen(true);
        }
    }
    if (!focusedRow && !m_tree->Root()->children().empty())
        focusedRow = m_tree->Root()->shown().front();
    if (focusedRow)
        m_tree->SetNodeFocused(focusedRow);
    m_notesBox->setVisible(focusedRow);
    showNode(nodeOf(focusedRow));
}

void TfmAdcampaigns::showNode(TBasePPCObject *node)
{
    saveChanges();
    m_node = nullptr; // to show notes isn't to edit them
    zqdlgs::ShowStored(m_notes, node ? node->Note : QString());
    m_node = node;
    showPage();
}

void TfmAdcampaigns::showPage()
{
    if (console()) {
        m_pages->setCurrentWidget(console());
    } else if (m_node) {
        account() ? m_info->ShowInfoPage(*account()) : m_info->ShowInfoPage(*engine());
        m_pages->setCurrentWidget(m_info);
    } else {
        m_general->JXLoadFromFile(TemplateFile("Html/_startpage.html"));
        m_pages->setCurrentWidget(m_general);
    }
    m_histories->setCurrentWidget(console() ? console()->History.data() : m_histories->widget(0));
    m_tree->repaintCells();
    showState();
}

void TfmAdcampaigns::showState()
{
    const TConsole *shown = console();
    const bool isAccount = account(), isEngine = m_node && !isAccount, isBrowsing = m_browsing.contains(m_node), isBusy = shown && shown->IsBusy;
    acCreateAccount->setEnabled(isEngine);
    acOpenLastSession->setEnabled(isEngine && engine()->HasSession());
    acEditAccount->setEnabled(isAccount);
    acDeleteAccount->setEnabled(isAccount && !isBrowsing);
    acLoginAccount->setEnabled(isAccount && !isBrowsing);
    acLogoutAccount->setEnabled(isAccount && isBrowsing);
    m_logOut->setVisible(isAccount && isBrowsing);
    acBackInfoPage->setEnabled(isAccount || isBrowsing);
    acStop->setEnabled(isBusy);
    acRefresh->setEnabled(m_node && !isBusy);

    QString title = shown ? shown->title() : QString();
    m_browserBox->setTitle(title.isEmpty() ? tr("Manage Your Paid Search Campaigns") : title.replace(u'&', "&&"));
    m_status->setText(!shown ? QString() : shown->StatusText.isEmpty() ? shown->address() : shown->StatusText);
    m_progress->setVisible(isBusy);
    m_progress->setValue(isBusy ? shown->Progress : 0);
    m_zone->setText(shown ? tr("Internet") : m_node ? m_node->InfoCaption() : tr("Start page"));
    m_zone->setToolTip(shown ? "<qt>" + (tr("Current URL: ") + shown->address()).toHtmlEscaped() : QString());
}

bool TfmAdcampaigns::saveChanges()
{
    try {
        m_data->SaveChanges();
        m_failure->hide();
        return true;
    } catch (const Exception &error) {
        m_failure->tell(Notice::Error, tr("Notes or sessions could not be saved: %1").arg(plain(error.text())));
        return false;
    }
}

void TfmAdcampaigns::browse(std::function<void(TConsole &)> start)
{
    m_browsing += m_node;
    showState();
    TConsole::whenEngineRuns(this, [this, node = m_node, start = std::move(start)] {
        if (!m_browsing.contains(node)) // it was left or has gone meanwhile
            return;
        TConsole *&console = m_consoles[node];
        if (!console)
            console = makeConsole(*node);
        start(*console);
        if (node == m_node) {
            showPage();
            passFocus(console);
        }
    });
}

TConsole *TfmAdcampaigns::makeConsole(TBasePPCObject &node)
{
    auto console = new TConsole;
    m_pages->addWidget(console);
    m_histories->addWidget(console->History);
    console->onContextMenu = [this](QMenu &menu, const QString &) {
        menu.addSeparator();
        addCommands(menu, true);
    };
    connect(console, &TConsole::changed, this, &TfmAdcampaigns::showState);
    connect(console, &TConsole::firstScriptError, this, [this, &node](const QString &text, const QString &source, int line) {
        askInFront(this, [=, this, caption = node.Caption()] {
            if (!m_scriptError)
                m_scriptError = ShowScriptErrorPrompt(this, caption, text, source, line);
        });
    });
    if (auto *engine = dynamic_cast<TSearchEngine *>(&node))
        connect(console, &TConsole::visited, this, [engine](const QString &url, const QString &title) { engine->RecordNavigation(url, title); });
    return console;
}

void TfmAdcampaigns::dropConsole(TBasePPCObject &node)
{
    m_browsing.remove(&node);
    TConsole *console = m_consoles.take(&node);
    if (!console)
        return;
    // Its own menu may be asking for this, so it goes later.
    console->watchForms({});
    console->disconnect(this);
    m_pages->removeWidget(console);
    console->deleteLater();
}

void TfmAdcampaigns::goToPage(int index)
{
    browse([url = engine()->Pages.value(index).Url](TConsole &console) { console.load(url); });
}

void TfmAdcampaigns::logIn()
{
    if (!DecodePassword(account()->PasswordData)) {
        QMessageBox::warning(this, tr("Error"), tr("The password was stored by another user or on another machine, and cannot be read. Please enter it again."));
        editAccount();
        if (!DecodePassword(account()->PasswordData))
            return;
    }
    m_data->StampLastLogin(*account());
    browse([account = account()](TConsole &console) { console.LogIn(*account); });
}

void TfmAdcampaigns::backToInfoPage()
{
    if (account())
        m_tree->SetNodeFocused(m_tree->GetNodeFocused()->parent());
    m_browsing.remove(m_node); // its page stays until another one is opened
    showNode(m_node);
    m_tree->setFocus();
}

void TfmAdcampaigns::chooseEngines()
{
    const std::optional<QList<int>> ids = ShowEngineChoice(m_data->Engines);
    if (!ids)
        return;
    QList<TBasePPCObject *> leaving;
    for (TSearchEngine &engine : m_data->Engines) {
        if (ids->contains(engine.Id))
            continue;
        leaving += &engine;
        for (TAccount &account : engine.Accounts)
            leaving += &account;
    }
    for (TBasePPCObject *each : std::as_const(leaving)) {
        if (TConsole *console = m_consoles.value(each); console && !console->mayGo())
            return;
    }
    m_data->ChooseEngines(*ids);
    for (TBasePPCObject *each : std::as_const(leaving))
        dropConsole(*each);
    if (m_notesBox->isHidden())
        m_rollNotes->setChecked(false);
    buildTree(m_node);
}

void TfmAdcampaigns::createAccount()
{
    TAccount *added = nullptr;
    EditAccountData(*engine(), nullptr, [&](const TAccountData &data) {
        if (m_data->AccountExists(*engine(), data.Description))
            throw Exception(tr("Account dataset \"%1\" already exists").arg(data.Description));
        added = &m_data->AddAccount(*engine(), data);
    });
    if (added)
        buildTree(added);
}

void TfmAdcampaigns::editAccount()
{
    EditAccountData(*engine(), account(), [this](const TAccountData &data) { m_data->UpdateRecord(*account(), data); });
    buildTree(m_node); // the name decides its place
}

void TfmAdcampaigns::deleteAccount()
{
    if (QMessageBox::question(this, tr("Confirm"), tr("Do you want to delete this account?"), QMessageBox::Ok | QMessageBox::Cancel,
                              QMessageBox::Cancel) != QMessageBox::Ok)
        return;
    TAccount &deleted = *account();
    TNode *row = m_tree->GetNodeFocused();
    m_tree->SetNodeFocused(row->parent());
    m_data->DeleteAccount(deleted);
    row->remove();
    m_tree->setFocus();
}

} // namespace Adcampaigns
