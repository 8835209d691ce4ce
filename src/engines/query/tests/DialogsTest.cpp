#include "JXSEDialogs/CachedPage.h"
#include "JXSEDialogs/ShowErrors.h"
#include "JXSEJobCmn/Job.h"
#include "print.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QApplication>
#include <QLabel>
#include <QPlainTextEdit>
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
        return {.Phrases = {"Green tea", "xn--tpferei-90a.test"}, .SeNames = {"Plain search", "Paged search"},
                .Details = {{.SeId = -2, .State = tsDone},
                            {.SeId = -1, .SeIndex = 1, .State = tsFailed, .ErrorCode = 429, .ErrorMessage = "The search engine refuses to answer for now.",
                             .ErrorDetail = "Address: https://search.test/?q=green%20tea\nProxy: none"},
                            {.SeId = -1, .SeIndex = 1, .PhraseIndex = 1},
                            {.SeId = -2, .PhraseIndex = 1, .State = tsWaiting, .ErrorCode = 200, .ErrorMessage = "The page wasn't understood."}}};
    }
};

TEST(Dialogs, ShowWhatFailed)
{
    inDialog([](QWidget &dialog) {
        const auto tree = dialog.findChild<zqStSkinTree::TTree *>("Errors");
        ASSERT_EQ(tree->Root()->children().size(), 2);
        const auto &row = *tree->Root()->children()[0];
        EXPECT_EQ(tree->Items().cell(row, 0).text, "Paged search");
        EXPECT_EQ(tree->Items().cell(row, 1).text, "Green tea");
        EXPECT_EQ(tree->Items().cell(*tree->Root()->children()[1], 1).text, "töpferei.test");
        EXPECT_TRUE(dialog.findChild<QPlainTextEdit *>("Detail")->toPlainText().contains("q=green%20tea"));
    });
    JXSEDialogs::SEShowErrorsDetail(std::make_shared<FailedJob>(), "Zarazi");
}

TEST(Dialogs, TellThatAPageIsntKeptAnyMore)
{
    inDialog([](QWidget &dialog) {
        QStringList texts;
        for (const QLabel *label : dialog.findChildren<QLabel *>())
            texts += label->text();
        EXPECT_TRUE(texts.join('\n').contains("The result page 2 for \"<span>&lt;tea&gt;</span>\""));
    });
    JXSEDialogs::ShowSECacheResForm({.SeId = -1, .Phrase = "<tea>", .Page = 2, .Date = QDate::currentDate()});
}

} // namespace
