/*
 * Shows a scanned page in an embedded browser and, on demand, catches the forms submitted there
 * and keeps them for the next scan. ShowPage() sets the page and the mode, lists the forms stored
 * for that page and passes its address to load(), which notes it in m_wanted. Once the browser
 * engine runs, loadWanted() makes the browser if there is none yet and takes the noted address.
 * Caught forms come back through addForm(), which stores them in the site and refreshes the list.
 * The rows of that list are indexes into m_forms, so the two have to be renewed together.
 */
#include "radovoz/window/PreviewPane.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlobjects/uCommonObjs.h"
#include "core/Log.h"
#include "platform/system/Responds.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqie/Browser.h"
#include <QDir>
#include <QFileInfo>
#include <QMenu>
#include <QUrl>

namespace radovoz {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using zqie::BrowserView;

static const QString Blank = QStringLiteral("about:blank");

// No margins or gaps are wanted around the browser and its buttons, which are put into these
// panels later.
static QWidget *emptyPanel(QBoxLayout *layout)
{
    layout->setSpacing(0);
    return panel(fill(layout));
}

TPreviewPane::TPreviewPane(TSite &site)
    : m_site(site), m_address(named("IEAddress", new QLineEdit(Blank))), m_buttons(named("tbBrowser", emptyPanel(row({})))),
      m_browserPlace(emptyPanel(column({}))), m_formList(named("FormData", new TTree))
{
    // Previews and reports will need it. Its start copies the process, and so takes the longer the more pages that holds.
    BrowserView::whenEngineRuns(this, [] {});
    m_address->setAccessibleName(tr("Address"));
    // A typed address leaves m_page as it was, so forms caught there are still stored under the
    // page shown last.
    connect(m_address, &QLineEdit::returnPressed, this, [this] { load(m_address->text()); });
    makeFormList();
    QSplitter *both = named("SplitterBrw", split(Qt::Vertical, {m_browserPlace, m_formList}));
    // Additional height goes to the browser, while the form list keeps its own.
    both->setStretchFactor(0, 1);
    both->setSizes({600, 140});
    m_formList->setFrameShape(QFrame::NoFrame);
    m_formList->hide();
    m_sheet = named("stgbBrw", group(tr("Page preview"), {row({m_buttons, grow(m_address)}), grow(both)}));
    setLayout(fill(column({m_sheet})));
}

void TPreviewPane::makeFormList()
{
    // Makes a column whose cells are filled from the form behind the row, sparing each column the
    // lookup in m_forms. A row out of range would fail in at().
    const auto with = [this](const QString &caption, std::function<void(const TFormData &, TCell &)> show) {
        return TColumn{.caption = caption, .stretch = true,
                       .fill = [this, show = std::move(show)](const TNode &node, TCell &cell) { show(m_forms.at(node.data), cell); }};
    };
    // Asked each time and not stored, because the option can change while the pane exists.
    const auto mayKeep = [this] { return m_site.Config().Options()->frmSave; };
    m_formList->setColumns({
        with(tr("Form action URL"), [this, mayKeep](const TFormData &form, TCell &cell) {
            // With saving switched off the box looks unchecked, but the form's own Keep is not
            // altered and shows again when the option returns.
            cell = {.text = m_site.URLPresentation(form.AbsURL), .check = form.Keep && mayKeep() ? Qt::Checked : Qt::Unchecked};
        }),
        with(tr("POST data"), [](const TFormData &form, TCell &cell) { cell.text = QString::fromUtf8(form.Post).simplified(); }),
        with(tr("Header"), [](const TFormData &form, TCell &cell) { cell.text = form.Headers.simplified(); }),
    });
    m_formList->setRootIsDecorated(false);
    m_formList->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_formList->setEmptyText(tr("What you submit above is not sent now, but listed here for the next scan."));
    connect(m_formList, &TTree::OnCellCheck, this, [this, mayKeep](const TNode *node, int, bool checked) {
        // The inner assignment updates the local copy and passes the same value to the site, so
        // the list needs no reload.
        if (mayKeep())
            m_site.SetFormKept(m_forms[node->data].ID, m_forms[node->data].Keep = checked);
    });

    auto *menu = named("PopupForms", new QMenu(this));
    // Gives back the slot for one of the two menu entries, which differ only in the flag.
    const auto keep = [this](bool kept) { return [=, this] { changeSelectedForms([=, this](int form) { m_site.SetFormKept(form, kept); }); }; };
    QAction *save = menu->addAction(tr("&Save"), this, keep(true)), *dontSave = menu->addAction(tr("Do&n't save"), this, keep(false));
    QAction *remove = menu->addAction(tr("&Delete"), QKeySequence::Delete, this, [this] {
        changeSelectedForms([this](int form) { m_site.DeleteForm(form); });
        // Deleting changes which forms there are, so others are told. Marking them as saved or not
        // does not send this signal.
        Q_EMIT FormsChanged();
    });
    // Delete acts only while the list has the focus; in the address field it goes on erasing text.
    // For that the action must also belong to the list, hence the next line.
    remove->setShortcutContext(Qt::WidgetShortcut);
    m_formList->addAction(remove);
    menu->setDefaultAction(save);
    // Set anew at each opening, to follow the option. Deleting stays possible either way.
    connect(menu, &QMenu::aboutToShow, this, [=] { save->setEnabled(mayKeep()), dontSave->setEnabled(mayKeep()); });
    m_formList->setNodePopupMenu(menu);
}

void TPreviewPane::makeBrowser()
{
    m_browser = named("WebBrowser", new BrowserView);
    m_browserPlace->layout()->addWidget(m_browser);
    // The buttons are made long after the address field, so each is put into the tab order behind
    // the one before it, starting from the widget that preceded the field.
    QWidget *before = m_address->previousInFocusChain();
    for (const auto command : {BrowserView::Back, BrowserView::Forward, BrowserView::Stop, BrowserView::Reload, BrowserView::Print}) {
        QToolButton *button = toolButton({}, {});
        button->setDefaultAction(m_browser->action(command));
        m_buttons->layout()->addWidget(button);
        setTabOrder(std::exchange(before, button), button);
    }
    setTabOrder(m_address, m_browser);
    connect(m_browser, &BrowserView::progress, this, &TPreviewPane::Progress);
    connect(m_browser, &BrowserView::loaded, this, [this](bool whole) {
        // Shows where the browser really ended up, for example after a redirect, but never
        // overwrites what the user is typing.
        if (whole && !m_address->hasFocus())
            m_address->setText(m_browser->address());
    });
    // Scripts run only on addresses that the scanner counts as part of the site.
    m_browser->mayRunScripts = [this](const QString &address) { return m_site.Scanner().IsSiteURL(address); };
    // While forms are caught, a navigation is refused and recorded as a submission that has only
    // an address. Otherwise it is allowed and nothing is recorded.
    m_browser->mayFollow = [this](const QString &address) {
        if (m_catchesForms) // some forms are sent by a script that goes to their result
            addForm({address});
        return !m_catchesForms;
    };
}

// Empty for what no browser shows: a mail address would open the user's mail program.
QString TPreviewPane::addressOf(const TPage &page) const
{
    const auto scheme = Crawlcommon::GetScheme(page.URL);
    if (scheme != Crawlcommon::scHttp && scheme != Crawlcommon::scHttps)
        return {};
    const auto scanned = m_site.Config().Reference();
    // Only internal pages of a local scan have to be turned into files. Any other page is shown
    // under its own URL.
    if (!scanned->IsLocalScan || !(page.QP & qpInternal))
        return page.URL;
    // The fragment goes first, then the query: "a.htm?x=1#top" becomes "a.htm?x=1" and then
    // "a.htm".
    const QString address = page.URL.section(u'#', 0, 0).section(u'?', 0, 0);
    QString file = Crawlobjects::URL2File(address, m_site.InitialURL, scanned->LSHomePage);
    // The disk is consulted only if the place of the home page responds. If not, the file name
    // derived from the URL is used as it is.
    if (platform::responds(scanned->LSHomePage)) {
        const QString start = QFileInfo(scanned->LSHomePage).fileName(), index = Crawlobjects::IndexPageIn(file, start);
        // An index page found for the address has precedence; ServedFile is asked only when there
        // is none.
        file = index.isEmpty() ? Crawlobjects::ServedFile(file, start) : index;
    }
    return QUrl::fromLocalFile(file).toString();
}

void TPreviewPane::ShowPage(int page, bool catchesForms)
{
    // Page and mode are set before the calls below, since showForms(), loadWanted() and addForm()
    // read them.
    m_page = page;
    m_catchesForms = catchesForms;
    m_sheet->setTitle(catchesForms ? tr("Select a URL from the list in the left pane and fill in the form:") : tr("Page preview"));
    m_formList->setVisible(catchesForms);
    showForms();
    const auto found = m_site.Storage().Page(page);
    // A page that is no longer stored, or that has no address to show, leads to the blank page.
    load(found ? addressOf(*found) : QString());
}

void TPreviewPane::load(const QString &address)
{
    m_address->setText(m_wanted = address.isEmpty() ? Blank : address);
    // As long as no browser exists, a blank page is no reason to make one.
    if (m_browser || !address.isEmpty())
        BrowserView::whenEngineRuns(this, [this] { loadWanted(); });
}

void TPreviewPane::loadWanted()
{
    // Several loads may have waited for the engine. The first call takes the latest address, and
    // the others find nothing left to do.
    if (m_wanted.isEmpty())
        return;
    if (!m_browser)
        makeBrowser();
    const auto caught = [this](const BrowserView::Submission &form) {
        // The headers are joined as lines. With no content type the text consists of the Referer
        // line alone.
        const QString type = form.contentType.isEmpty() ? QString() : "Content-Type: " + form.contentType + u'\n';
        const QString referrer = m_site.Storage().Page(m_page).value_or(TPage()).URL;
        addForm({form.address, form.body, type + "Referer: " + referrer, form.passwordFields});
    };
    // Set before each load, because the mode may have changed since the last one. Null switches
    // the catching off.
    m_browser->catchForms(m_catchesForms ? std::function(caught) : nullptr);
    m_browser->setSiteFolder(QFileInfo(m_site.Config().Reference()->LSHomePage).path());
    // The exchange empties m_wanted, which marks the request as done.
    m_browser->load(std::exchange(m_wanted, {}));
}

void TPreviewPane::Stop()
{
    // Also cancels a load that is still waiting for the engine, when there may be no browser to
    // stop.
    m_wanted.clear();
    if (m_browser)
        m_browser->action(BrowserView::Stop)->trigger();
    // Sent in every case, because without a browser nothing else would report the end of the
    // progress.
    Q_EMIT Progress(100);
}

// The browser calls it, and must get no exception.
void TPreviewPane::addForm(const TFormSubmission &submission)
{
    // While the site is scanning or otherwise busy, a submission is dropped without a message.
    if (m_site.Activity() != TActivity::Idle)
        return;
    try {
        // False means that the same data is already stored for this form. Neither that nor an
        // exception changes the list, so both leave before the refresh.
        if (!m_site.AddForm(m_page, submission)) {
            return m_site.ShowMessage(tr("The URL is already in the list and cannot be added again. The data you have put in the form exactly "
                                         "repeats the details that you previously entered into this form. Please enter different form data."),
                                      core::LogWarning);
        }
    } catch (const Exception &error) {
        return m_site.ShowMessage(error.text(), core::LogWarning);
    }
    showForms();
    Q_EMIT FormsChanged();
}

void TPreviewPane::showForms()
{
    // The rows go before m_forms is replaced: old ones could point past the end of a shorter list.
    m_formList->Clear();
    m_forms = m_site.FormsOf(m_page);
    m_formList->addRows(int(m_forms.size()));
}

void TPreviewPane::changeSelectedForms(const std::function<void(int)> &change)
{
    // m_forms must stay as it is during the loop. When rows 0 and 2 are deleted, 2 still has to
    // mean the same form after the first deletion, so the reload waits until all are done.
    for (const TNode *node : m_formList->getSelected())
        change(m_forms[node->data].ID);
    showForms();
}

} // namespace radovoz

#include "moc_PreviewPane.cpp"
