#include "Pagelists/KeywordFields.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <QApplication>
#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>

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
