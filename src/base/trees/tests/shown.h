/*
 * Gives tree tests a skin to draw with and turns the rows a tree shows into one line of text to
 * compare.
 */
#pragma once
#include "platform/system/Application.h"
#include "print.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include <QTest>
#include <gmock/gmock.h>

class Skinned : public testing::Test
{
protected:
    Skinned()
    {
        // A skin that is already set is kept, so the loading is left to a test that finds none.
        if (zqStSkins::SkinManager().getSkinPath().isEmpty()) {
            EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
    }
};

// The first column, with children in brackets: "1(11 12) 2".
inline QString shown(const zqStSkinTree::TTree &tree, const zqStSkinTree::TNode *parent = nullptr)
{
    QStringList rows;
    for (const auto row : (parent ? parent : tree.Root())->shown())
        rows << tree.Items().cell(*row, 0).text + (row->shown().empty() ? "" : '(' + shown(tree, row) + ')');
    return rows.join(' ');
}
