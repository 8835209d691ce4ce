#include "JXSEDialogs/CachedPage.h"
#include "JXSEDialogs/ShowErrors.h"
#include "JXSEJob/PageCache.h"
#include "JXSEJobCmn/Job.h"
#include "WebServer.h"
#include "print.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqie/Browser.h"
#include <QApplication>
#include <QLabel>
#include <QPlainTextEdit>
#include <QSignalSpy>
#include <QTimer>
#include <gmock/gmock.h>

namespace {

// Does something in the dialog that the next call shows, and closes it.
void inDialog(std::function<void(QWidget &)> act)
{
    QTimer::singleShot(0, [act] {
        QWidget *dialog = QApplication::activeModalWidget();
        act(*dialog);
        dialog->close();
    });
}

class FailedJob : public Object<JXSEJobCmn::IJXSEJob>
{
public:
    JXSEJobCmn::TSEWorkProgressRecord ReadProgress() const override
    {
        using namespace JXSEJobCmn;
        return {.Phrases = {"green tea", "black tea"}, .SeNames = {"Plain search", "Paged search"},
                .Details = {{.SeId = -2, .State = tsDone},
                            {.SeId = -1, .SeIndex = 1, .State = tsFailed, .ErrorCode = 429, .ErrorMessage = "The search engine refuses to answer for now.",
                             .ErrorDetail = "Address: https://search.test/?q=green%20tea\nProxy: none"},
                            {.SeId = -2, .PhraseIndex = 1, .State = tsFailed, .ErrorCode = 200, .ErrorMessage = "The page wasn't understood."}}};
    }
};

TEST(Dialogs, ShowWhatFailed)
{
    inDialog([](QWidget &dialog) {
        const auto tree = dialog.findChild<zqStSkinTree::TTree *>("Errors");
        ASSERT_EQ(tree->Root()->children().size(), 2);
        const auto &row = *tree->Root()->children()[0];
        EXPECT_EQ(tree->Items().cell(row, 0).text, "Paged search");
        EXPECT_EQ(tree->Items().cell(row, 1).text, "green tea");
        EXPECT_TRUE(dialog.findChild<QPlainTextEdit *>("Detail")->toPlainText().contains("q=green%20tea"));
    });
    JXSEDialogs::SEShowErrorsDetail(std::make_shared<FailedJob>(), "Zarazi");
}

TEST(Dialogs, ShowAKeptPageWithoutItsScripts)
{
    WebServer server;
    JXSEJob::PageCache cache;
    cache.store({-1, -1659, 0, "tea", "", 1}, "", {server.url("/search?q=tea"),
        "<html><title>Kept</title><noscript><meta http-equiv=refresh content='0;url=/elsewhere'></noscript>"
        "<body onload='document.title = 1'><h1>Results for tea</h1><script>document.title = 2</script>"});
    JXSEDialogs::TSECacheInputRec wanted{.Caption = "Site rankings cache", .Info = "View your rankings as they were displayed on the SE results page",
                                         .SeId = -1, .Phrase = "tea", .Date = QDate::currentDate()};
    inDialog([](QWidget &dialog) {
        const auto browser = dialog.findChild<zqie::BrowserView *>("Page");
        QSignalSpy loaded(browser, &zqie::BrowserView::loaded);
        ASSERT_TRUE(loaded.wait(20000));
        loaded.wait(300); // time to go elsewhere
        EXPECT_EQ(browser->title(), "Kept");
    });
    JXSEDialogs::ShowSECacheResForm(wanted);
    for (const WebRequest &request : server.requests())
        EXPECT_EQ(request.path, "/favicon.ico");

    wanted.Page = 2;
    inDialog([](QWidget &dialog) {
        EXPECT_FALSE(dialog.findChild<zqie::BrowserView *>("Page"));
    });
    JXSEDialogs::ShowSECacheResForm(wanted);
}

} // namespace
