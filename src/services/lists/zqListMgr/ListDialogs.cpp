/*
 * Runs three modal dialogs, for entering lines, for choosing how to scan a site and for previewing
 * a page, each behind a plain function that returns when its dialog closes. The two that edit work
 * on their own copies of the caller's values, bound to the input fields. Those copies go back only
 * after OK, so cancelling leaves the caller's data as it was. Captions and help contexts can come
 * from the caller's parameters, with defaults for missing ones.
 */
#include "zqListMgr/ListDialogs.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Validator.h"
#include "zqUtils/Csv.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include "zqie/Browser.h"
#include <QMessageBox>

using namespace zqStSkinCtrls;

namespace zqListMgr {

namespace {

class TAddManuallyDlg : public zqdlgs::TdlgSimple3
{
public:
    // Reads the data type once and passes it on as a flag, because the base class already needs it
    // for its texts.
    TAddManuallyDlg(core::InamedValues &params, const QStringList &lines)
        : TAddManuallyDlg(params, lines, Param(params, "data_type", QString()) == u"filenames")
    {
    }
    const QStringList &lines() const { return m_lines; }
    // Cancel, Escape and closing the window all come through here. If MayDropTexts says no, the
    // dialog stays open with its text.
    void reject() override
    {
        if (zqdlgs::MayDropTexts(this))
            TdlgSimple3::reject();
    }

private:
    TAddManuallyDlg(core::InamedValues &params, const QStringList &lines, bool files)
        : TdlgSimple3(files ? tr("Enter file paths") : tr("Enter URLs"),
                      files ? tr("Begin each file path with a new line") : tr("Begin each URL with a new line"),
                      Param(params, "c_attr_manualdlg_helpcontext", 0)),
          m_lines(lines)
    {
        const QString caption = files ? tr("File paths") : tr("URLs");
        setWindowTitle(caption);
        auto memo = named("URLsMem", editor(m_lines));
        // Without wrapping, a visible row is one entry, however long the address.
        memo->setLineWrapMode(QPlainTextEdit::NoWrap);
        if (!files)
            memo->setProperty("texts", QVariant::fromValue(zqUtils::Texts::Addresses));
        setContent(grow(field(caption, grow(memo))));
        const auto updateOk = [this, memo] { button(QDialogButtonBox::Ok)->setEnabled(!memo->toPlainText().trimmed().isEmpty()); };
        connect(memo, &QPlainTextEdit::textChanged, this, updateOk);
        // The initial text was set before the connection, so the state of OK has to be worked out
        // once by hand.
        updateOk();
        resize(480, 400);
        memo->moveCursor(QTextCursor::End); // behind the site's address, to go on with the path
        memo->setFocus();
    }

    QStringList m_lines;
};

class TScanningDlg : public zqdlgs::TdlgSimple3
{
public:
    TScanningDlg(core::InamedValues &params, const TScanChoice &choice, const TScanOffer &offer)
        : TdlgSimple3(Param(params, "c_attr_scandlg_header", tr("Import page addresses from your website")), {},
                      Param(params, "c_attr_scandlg_helpcontext", 0)),
          m_choice{platform::readableUrl(choice.url), choice.level, choice.obeyRobots}, m_offer(offer), m_site(named("SiteEdt", editor(m_choice.url)))
    {
        setWindowTitle(tr("Add pages by scanning links"));
        m_site->setEnabled(offer.otherSites);
        // The radio buttons store the numbers beside them, not their positions: "Scan entire site"
        // comes last but gives level 0.
        QList<LayoutItem> items{
            field(tr("Enter a web address to retrieve URLs from:"), m_site),
            group(tr("Scanning options"), column({radios(m_choice.level, {{tr("Scan top-level links only"), 1},
                {tr("Scan 2 levels of links"), 2}, {tr("Scan 3 levels of links"), 3}, {tr("Scan entire site"), 0}})}))};
        // Without this offer no box is made, and obeyRobots goes back to the caller as it came.
        if (offer.robots) {
            items += column({named("cbRobots", editor(m_choice.obeyRobots,
                                 tr("Ignore pages with noindex meta tags and pages disallowed in Robots.txt"))),
                text(tr("With this option enabled Sorvane will exclude from the list pages with nofollow meta tags and/or those "
                        "disallowed in Robots.txt."), "hint_text")}, 4);
        }
        setContent(column(items, 12));
        zqDialogUtils::needsFilled(button(QDialogButtonBox::Ok), {m_site});
        setMinimumWidth(480);
    }
    const TScanChoice &choice() const { return m_choice; }

    // Closes the dialog only with an address that passed the check. An invalid one is reported, a
    // changed one has to be confirmed, and otherwise the dialog stays open for another try.
    void accept() override
    {
        const QString typed = m_choice.url.trimmed();
        const auto url = m_offer.check ? m_offer.check(typed) : typed;
        if (!url)
            return tellWrong(m_site, tr("Invalid URL: \"%1\". Please enter a valid one.").arg(plain(typed)));
        const QString shown = platform::readableUrl(*url);
        // Both sides are compared in readable form and without regard to case, so a difference in
        // those alone asks nothing. Any answer but Yes, Escape included, returns to the field.
        if (shown.compare(platform::readableUrl(typed), Qt::CaseInsensitive)
            && QMessageBox::warning(this, windowTitle(), tr("Invalid URL: \"%1\". Do you want to use \"%2\" instead?").arg(typed, shown),
                                    QMessageBox::Yes | QMessageBox::No) != QMessageBox::Yes)
            return m_site->setFocus();
        // Stores the address as the check returned it, not the readable form shown in the
        // question.
        m_choice.url = *url;
        TdlgSimple3::accept();
    }

private:
    // Has to stay declared before m_site, whose editor is bound to the url in here while the
    // members are initialized.
    TScanChoice m_choice;
    const TScanOffer m_offer;
    QLineEdit *m_site;
};

class TBrowserDlg : public zqdlgs::TdlgSimple2
{
public:
    TBrowserDlg(const QString &address, const QString &siteFolder) : TdlgSimple2(tr("Page preview"), {})
    {
        auto browser = named("PreviewWB", new zqie::BrowserView);
        browser->makePreview();
        auto page = named("PageGB", group(tr("Loading..."), browser));
        // A group box takes a single "&" as the mark of a shortcut key, so "?x=1&y=2" is written
        // with "&&" to show the character itself.
        connect(browser, &zqie::BrowserView::loaded, page, [page, browser] { page->setTitle(tr("Page - %1").arg(browser->address()).replace(u'&', "&&")); });
        setContent(column({grow(page)}));
        button(QDialogButtonBox::Cancel)->setText(tr("Close"));
        setWindowFlag(Qt::WindowMinMaxButtonsHint);
        resize(960, 720);
        // Set ahead of load, so that the folder is known when loading starts.
        browser->setSiteFolder(siteFolder);
        browser->load(address);
    }
};

} // namespace

std::optional<QStringList> AddManually(core::InamedValues &params, const QStringList &lines)
{
    TAddManuallyDlg dialog(params, lines);
    // The lines are copied into the result before the dialog that owns them is destroyed.
    return dialog.exec() ? std::optional(dialog.lines()) : std::nullopt;
}

bool EditScan(core::InamedValues &params, TScanChoice &choice, const TScanOffer &offer)
{
    TScanningDlg dialog(params, choice, offer);
    if (!dialog.exec())
        return false;
    // Reached only after OK, so a cancelled dialog never touches the caller's choice.
    choice = dialog.choice();
    return true;
}

void PreviewPage(const QString &address, const QString &siteFolder)
{
    TBrowserDlg(address, siteFolder).exec();
}

} // namespace zqListMgr
