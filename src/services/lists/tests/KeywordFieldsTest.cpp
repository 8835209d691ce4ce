#include "Pagelists/KeywordFields.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <QApplication>
#include <QClipboard>
#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QPlainTextEdit>

TEST(KeywordFields, TellAgainWhatCouldNotBeSaved)
{
    Pagelists::KeywordFields fields(80);
    bool isFull = true;
    QStringList saved;
    QObject::connect(&fields, &Pagelists::KeywordFields::edited, [&](const Pagelists::Keywords &keywords) {
        if (isFull)
            throw Exception("The disk is full.");
        saved += keywords[0];
    });
    fields.findChild<QLineEdit *>("dbedKeyword1")->setText("tea");
    EXPECT_THROW(fields.tell(), Exception);
    EXPECT_THROW(fields.tell(), Exception);
    isFull = false;
    fields.tell();
    fields.tell();
    EXPECT_EQ(saved, QStringList("tea"));
}

TEST(KeywordFields, TakeADroppedPhraseThatGoesOverTwoLines)
{
    Pagelists::KeywordFields fields(80);
    auto *field = fields.findChild<QLineEdit *>("dbedKeyword1");
    QMimeData copied;
    copied.setText("green\n  tea ");
    QDragEnterEvent enter({5, 5}, Qt::CopyAction, &copied, Qt::LeftButton, {});
    QApplication::sendEvent(field, &enter);
    QDropEvent drop({5, 5}, Qt::CopyAction, &copied, Qt::LeftButton, {});
    QApplication::sendEvent(field, &drop);
    EXPECT_EQ(field->text(), "green tea");
}

TEST(KeywordFields, TakeACopiedRow)
{
    Pagelists::KeywordFields fields(80);
    for (const auto &[field, taken] : {std::pair{"dbedKeyword1", Pagelists::Keywords{"green tea", "mugs", "cups"}}, {"dbedKeyword2", {"", "green tea", "mugs"}}}) {
        fields.setKeywords({});
        QGuiApplication::clipboard()->setText("green tea\tmugs\tcups\r\n");
        fields.findChild<QLineEdit *>(field)->paste();
        EXPECT_EQ(fields.keywords(), taken);
    }
}

TEST(KeywordList, TakesACopiedColumn)
{
    const std::unique_ptr<QPlainTextEdit> list(Pagelists::keywordList());
    for (const auto &[copied, taken] : {std::pair{"green tea\r\n\r\nblack tea\r\n", "green tea, black tea"}, {"Keyword\tVolume\ngreen tea\t1,500\nmugs\t90\n", "green tea, mugs"}, {"tea,\n cups", "tea,\n cups"}, {" cups", " cups"},
                                       {"tea\n<?=run()?>\n{{run}}\n", "tea, ?=run()?>, run}}"}, {"<?=$own?>", "<?=$own?>"}}) {
        QGuiApplication::clipboard()->setText(copied);
        list->clear();
        list->paste();
        EXPECT_EQ(list->toPlainText(), taken);
    }
}
