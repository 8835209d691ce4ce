/*
 * Checks that windows keep their place and the state of their controls in the registry from one
 * instance to the next. The Window below registers itself with storePlacement when it is built;
 * closing or rejecting one instance stores it, and showing the next brings it back. restorePlace
 * is also tried directly, with places written by hand that don't fit the screen or can't be read.
 * The tests use keys of their own below one root.
 */
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/uPropertyStorage.h"
#include <QCheckBox>
#include <QDialog>
#include <QGuiApplication>
#include <QHeaderView>
#include <QScreen>
#include <QSplitter>
#include <QTableWidget>
#include <QVBoxLayout>
#include <gtest/gtest.h>

namespace {

struct Window : QDialog
{
    QCheckBox box;
    QTableWidget list{2, 3};
    QSplitter panes;

    explicit Window(zqUtils::PlacementOptions options = {}, const QString &name = "Window")
    {
        box.setObjectName("cbSave");
        list.setObjectName("lstPages");
        panes.setObjectName("splitter");
        panes.addWidget(&list);
        panes.addWidget(new QWidget);
        auto *layout = new QVBoxLayout(this);
        layout->addWidget(&box);
        layout->addWidget(&panes);
        // gone.text names no child and has to be passed over.
        zqUtils::storePlacement(this, "Test\\UI\\" + name, {"cbSave.checked", "lstPages", "splitter", "gone.text"}, options);
        list.setColumnCount(4); // as a window does that fills its lists later
    }
    // Members are destroyed in reverse order, panes first, and a splitter deletes its children.
    // list is one of them but also a member, so it has to leave before that or it would be
    // destroyed twice.
    ~Window() override { panes.setParent(nullptr), list.setParent(nullptr), box.setParent(nullptr); }
};

QString key(const char *name)
{
    return zqBase::RegSorvaneRoot() + "\\Test\\UI\\" + name;
}

} // namespace

TEST(Placement, AWindowComesBackAsItWasLeft)
{
    QList<int> sizes;
    {
        Window window;
        window.show();
        window.setGeometry(60, 70, 500, 400);
        window.box.setChecked(true);
        window.list.horizontalHeader()->moveSection(0, 2);
        window.list.setColumnWidth(1, 61);
        window.panes.setSizes({300, 100});
        // Read back, as the splitter fits 300 and 100 to its real width.
        sizes = window.panes.sizes();
        window.reject();
    }
    Window window;
    window.show();
    EXPECT_EQ(window.geometry(), QRect(60, 70, 500, 400));
    EXPECT_TRUE(window.box.isChecked());
    EXPECT_EQ(window.list.horizontalHeader()->visualIndex(0), 2);
    EXPECT_EQ(window.list.columnWidth(1), 61);
    EXPECT_EQ(window.panes.sizes(), sizes);

    window.showMaximized();
    window.close();
    Window maximized;
    maximized.show();
    EXPECT_TRUE(maximized.isMaximized());
    // The normal place has to survive being stored while maximized.
    maximized.showNormal();
    EXPECT_EQ(maximized.geometry(), QRect(60, 70, 500, 400));
}

TEST(Placement, IsAlwaysOnAScreen)
{
    const QScreen *screen = QGuiApplication::primaryScreen();
    const QString here = QStringLiteral("NormPos(%1x%2)").arg(screen->size().width()).arg(screen->size().height());
    const struct
    {
        const char *what;
        QString name, place;
        // Places are left, top, right, bottom, so 10,50,410,350 is 400 by 300. An invalid size
        // here means that only being on the screen is checked.
        QSize size;
    } cases[] = {
        {"of a screen that is gone", "NormPos", "5000,-3000,5300,-2800", {300, 200}},
        {"larger than this screen", "NormPos", "0,0,9000,9000", {}},
        {"of this size of screen", here, "10,50,410,350", {400, 300}},
        {"damaged", here, "10,50", {}},
        {"turned round", here, "400,400,10,10", {}},
    };
    for (const auto &c : cases) {
        platform::Registry::removeKey(key("Place"));
        // Cases that write to NormPos replace this; the others have it beside the entry for this
        // size of screen.
        platform::Registry::setValue(key("Place"), "NormPos", "1,60,101,160");
        platform::Registry::setValue(key("Place"), "Screen", "DP-7");
        platform::Registry::setValue(key("Place"), c.name, c.place);
        QWidget window;
        EXPECT_FALSE(zqUtils::restorePlace(&window, "Test\\UI\\Place")) << c.what;
        EXPECT_TRUE(screen->geometry().contains(window.geometry())) << c.what;
        if (c.size.isValid()) {
            EXPECT_EQ(window.size(), c.size) << c.what;
        }
    }
}

TEST(Placement, WhatALaterVersionStoredIsLeftOut)
{
    // The reader is version 5, so what 6 stored is ignored, and what 5 and 4 stored is restored.
    for (const int version : {6, 5, 4}) {
        {
            Window stored({.version = version, .activeControl = true}, "Versions");
            stored.show();
            stored.resize(511, 400);
            stored.box.setChecked(true);
            stored.list.setFocus();
            stored.reject();
        }
        Window window({.version = 5, .activeControl = true}, "Versions");
        window.show();
        EXPECT_EQ(window.box.isChecked(), version <= 5) << version;
        EXPECT_EQ(window.width() == 511, version <= 5) << version;
        EXPECT_EQ(window.focusWidget() == &window.list, version <= 5) << version;
    }
}
