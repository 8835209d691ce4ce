#include "print.h"
#include "zqDialogUtils/Validator.h"
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <gtest/gtest.h>

TEST(Validator, AButtonWaitsForAllFields)
{
    QPushButton ok;
    QLineEdit name;
    QPlainTextEdit text;
    QComboBox engine;
    engine.setEditable(true);
    zqDialogUtils::needsFilled(&ok, {&name, &text, &engine, new QWidget(&ok)});
    EXPECT_FALSE(ok.isEnabled());
    name.setText("me");
    text.setPlainText("hello");
    EXPECT_FALSE(ok.isEnabled());
    engine.setCurrentText("any");
    EXPECT_TRUE(ok.isEnabled());
    text.clear();
    EXPECT_FALSE(ok.isEnabled());
}
