#include "print.h"
#include "zqDialogUtils/PropStore.h"
#include "zqDialogUtils/Validator.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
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
    QListWidget list;
    list.addItems({"(none)", "Google"});
    zqDialogUtils::needsFilled(&ok, {&list});
    list.setCurrentRow(0);
    EXPECT_FALSE(ok.isEnabled());
    list.setCurrentRow(1);
    EXPECT_TRUE(ok.isEnabled());
}

TEST(PropertiesStorage, AFormGoesThroughAText)
{
    QWidget form;
    auto *host = new QLineEdit("example.org", &form);
    auto *notes = new QPlainTextEdit("one\ntwo", &form);
    auto *secure = new QCheckBox(&form);
    host->setObjectName("host");
    notes->setObjectName("notes");
    secure->setObjectName("secure");
    secure->setChecked(true);
    zqDialogUtils::TPropertiesStorage store(form);
    store.StoredProps = {"host.text", "notes.plainText", "secure.checked", "gone.text", "host.color"};
    store.StoredValues = {{"port", "21"}};
    const QString kept = store.GetPropertiesStr();
    host->clear();
    notes->clear();
    secure->setChecked(false);
    store.StoredValues["port"] = "22";
    store.SetProperties(kept);
    EXPECT_EQ(host->text(), "example.org");
    EXPECT_EQ(notes->toPlainText(), "one\ntwo");
    EXPECT_TRUE(secure->isChecked());
    EXPECT_EQ(store.StoredValues["port"], "21");
    store.PropertiesDelimiter = "&";
    store.StoredProps = {"host.text", "secure.checked"};
    store.OnSaveProp = [](const QString &name, QString &) { return name != "secure.checked"; };
    EXPECT_EQ(store.GetPropertiesStr(), "host.text=example.org&port=21&");
}
