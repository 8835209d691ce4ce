/*
 * Shows a stored result page in a modal dialog. The constructor looks the page up in the page
 * cache by engine, phrase, location, page number and day, then fills the window with either a
 * browser or a line saying that the page is gone; ShowSECacheResForm() builds the dialog and runs
 * it.
 */
#include "JXSEDialogs/CachedPage.h"
#include "JXSEJob/PageCache.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqdlgs/Dialogs.h"
#include "zqie/Browser.h"
#include <QLocale>
#include <QShortcut>

using namespace zqStSkinCtrls;

namespace JXSEDialogs {

namespace {

constexpr int rankings = -1659;

class TCachedPage : public zqdlgs::TdlgSimple1
{
public:
    explicit TCachedPage(const TSECacheInputRec &wanted) : TdlgSimple1(wanted.Caption, wanted.Info, 0, QDialogButtonBox::Close)
    {
        const JXSEJob::CachedQuestion question{wanted.SeId, rankings, 0, wanted.Phrase, wanted.Location, wanted.Page};
        const auto page = JXSEJob::PageCache::open()->findOfDay(question, wanted.Date);
        if (!page) {
            const QString day = QLocale().toString(wanted.Date, QLocale::ShortFormat);
            const QString gone = tr("The result page %1 for \"%2\" of %3 isn't kept any more.");
            // Phrase and day go in with one arg() call, so a %3 inside the phrase isn't taken for
            // the place of the day.
            setContent(column({text(gone.arg(wanted.Page).arg(plain(wanted.Phrase), day))}));
            return;
        }
        auto browser = named("Page", new zqie::BrowserView);
        // OpenLink() takes the address, and false keeps this view on the stored page.
        browser->mayFollow = [](const QString &address) { return zqHtmlPreview::OpenLink(address), false; };
        browser->showPage(page->html, page->address);
        setContent(browser);
        new QShortcut(QKeySequence::Cancel, this, this, &QDialog::reject); // the browser would keep the key
        resize(1024, 720);
    }
};

} // namespace

void ShowSECacheResForm(const TSECacheInputRec &wanted)
{
    TCachedPage(wanted).exec();
}

} // namespace JXSEDialogs
