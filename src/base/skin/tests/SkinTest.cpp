/*
 * Tests the skin engine from its XML descriptions up to the behaviour of real widgets. Skins are
 * written into a temporary folder or taken from the shipped archive, loaded through SkinManager(),
 * and then looked up, laid out and painted, or tried on widgets with clicks, keys, the wheel,
 * pasting and dropping. The manager is shared by the whole process, so a loaded skin stays until
 * another one replaces it; tests that depend on a look therefore load theirs first. LoadSkin
 * returns the problems as text, and an empty text means there were none.
 */
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/Sync.h"
#include "print.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinFactory/uSkinDraw_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SkinArchive.h"
#include "zqStSkins/SliceRows.h"
#include "zqStSkins/StripSlice.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include "zqStSkins/uSlicesFactory.h"
#include "zqxml/Xml.h"
#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QDropEvent>
#include <QFileDialog>
#include <QHeaderView>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>
#include <QMimeData>
#include <QPainter>
#include <QPlainTextEdit>
#include <QPointer>
#include <QProcess>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QSignalSpy>
#include <QStyle>
#include <QSpinBox>
#include <QTabBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>
#include <QToolTip>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <QWheelEvent>
#include <gmock/gmock.h>

using namespace zqStSkins;
using testing::HasSubstr;

namespace {

// Put around the skins of a test. The colour "ink" is the one name that slices in these
// descriptions can refer to.
const QByteArray start = "<skin><colors ink='#102030'/><skins>", end = "</skins></skin>";

class Skins : public testing::Test
{
protected:
    // Writes the description as the file "skin", the name under which a skin folder keeps it, and
    // loads the folder. The file is closed first so that its buffered bytes are on disk when the
    // manager reads them. The result is LoadSkin's text, which tests compare with "" or search for
    // the culprit.
    QString load(const QByteArray &description)
    {
        QFile file(folder.filePath("skin"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(description) > 0);
        file.close();
        return SkinManager().LoadSkin(folder.path());
    }
    QTemporaryDir folder;
};

TEST_F(Skins, AStripHasAFrameForEachState)
{
    // Five frames of 10 x 10 pixels with the greys 0, 40, 80, 120 and 160. The grey tells which
    // frame was drawn, and the red 2 x 2 corner shows whether the borders were stretched.
    QImage strip(50, 10, QImage::Format_RGB32); // frames of their own grey, each with a red corner
    for (int x = 0; x < 50; ++x)
        for (int y = 0; y < 10; ++y)
            strip.setPixel(x, y, x % 10 >= 8 && y >= 8 ? qRgb(255, 0, 0) : qRgb(x / 10 * 40, x / 10 * 40, x / 10 * 40));
    ASSERT_TRUE(strip.save(folder.filePath("strip.png")));
    // The file is called Add.png and is asked for as "main/add", so the lookup has to ignore case.
    ASSERT_TRUE(QDir(folder.path()).mkpath("Image/UI/main") && strip.save(folder.filePath("Image/UI/main/Add.png")));
    ASSERT_EQ(load(start + "<skin class='button' name='default'><client><body><slices>"
        "<slice class='strip' file='strip.png' alignh='client' alignv='client'><clip left='2' top='2' right='8' bottom='8'/>"
        "<lighten hot='5'/></slice></slices></body></client></skin>" + end), "");
    EXPECT_EQ(icon("main/add").actualSize({50, 50}), QSize(50, 10));
    auto &slice = static_cast<TStripSlice &>(*SkinManager().getSkin("button")->getSlices(eiClient, tiBody).GetSlice(0));
    // With a step of 1 the frames stand for normal, hot, down, disabled and focused, and being
    // selected changes nothing. With a step of 2, selected takes frame 2 (80), selected and hot
    // takes frame 3 plus the lightening (120 + 5 = 125), and mixed takes frame 4 (160). Disabled
    // outweighs hot: it gives 120 without the extra 5.
    const struct { TDrawState state; int grey, step = 1; } cases[] = {
        {{}, 0}, {{.Hot = true}, 45}, {{.Down = true}, 80}, {{.Enabled = false, .Hot = true}, 120}, {{.Focused = true}, 160},
        {{.Selected = true}, 0}, {{.Selected = true}, 80, 2}, {{.Selected = true, .Hot = true}, 125, 2}, {{.Flags = TDrawState::Mixed}, 160, 2}};
    for (const auto &c : cases) {
        slice.Step = c.step;
        QImage drawn(80, 30, QImage::Format_RGB32);
        QPainter painter(&drawn);
        GetDrawer(slice)->Draw(painter, slice, drawn.rect(), c.state);
        // The clip leaves 2 pixels at each edge unstretched. In a target of 80 x 30 the stretched
        // middle therefore ends at 77, 27 and the red corner begins at 78, 28.
        EXPECT_EQ(qRed(drawn.pixel(77, 27)), c.grey);
        EXPECT_EQ(qRed(drawn.pixel(78, 28)), 255) << "a corner keeps its size";
    }
}

TEST_F(Skins, TheShippedOneIsWhole)
{
    EXPECT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QPushButton button("OK");
    button.ensurePolished();
    EXPECT_EQ(button.sizeHint(), QSize(80, 28));
    QComboBox names;
    // A combo box normally derives its width from its longest entry, which would be thousands of
    // pixels here.
    names.addItem(QString(5000, u'x'));
    names.ensurePolished();
    EXPECT_LT(names.minimumSizeHint().width(), 600) << "no name makes a window wider than the screen";
    EXPECT_EQ(QApplication::palette().color(QPalette::Window), SkinManager().getColor("window"));
}

TEST_F(Skins, AWidgetChoosesItsLookByProperties)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    // The pixel at 6, 6 has to lie inside the border and beside the text, or the comparison would
    // see their colours instead of the fill.
    const auto fill = [](QWidget &widget) { return widget.grab().toImage().pixelColor(6, 6); };
    QPushButton button("Start");
    EXPECT_EQ(fill(button), SkinManager().getColor("paper"));
    QLineEdit chosen;
    EXPECT_EQ(fill(chosen), SkinManager().getColor("paper"));
    chosen.setReadOnly(true);
    EXPECT_EQ(fill(chosen), SkinManager().getColor("window")) << "it takes no typing";
    // The button has been painted already, so the property has to change the look of a widget that
    // is in use, not just of a new one. The label below is polished before its change for the same
    // reason.
    button.setProperty("skin", "button green");
    EXPECT_EQ(fill(button), SkinManager().getColor("accent"));
    QLabel label("Text");
    label.ensurePolished();
    label.setProperty("style", "red");
    EXPECT_EQ(label.palette().color(QPalette::WindowText), SkinManager().getColor("err"));
}

TEST_F(Skins, AToolBarShowsThatItHasMore)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QToolBar bar;
    for (const char *text : {"Rename", "Edit", "Delete"})
        bar.addAction(text);
    // Three actions do not fit into 90 pixels, which makes Qt show its extension button, known by
    // the object name used below.
    bar.resize(90, 36);
    bar.show();
    auto *more = bar.findChild<QToolButton *>("qt_toolbar_ext_button");
    ASSERT_TRUE(QTest::qWaitFor([&] { return more->isVisible(); }));
    const QImage shown = more->grab().toImage();
    QImage plain = shown;
    // A copy filled with the colour of one pixel near the corner: the button equals it if no arrow
    // or other sign is painted on it.
    plain.fill(shown.pixelColor(1, 1));
    EXPECT_NE(shown, plain);
}

TEST_F(Skins, ListsAndHeadersShowAnAmpersand)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    const auto list = [](const char *text) {
        QComboBox box;
        box.addItem(text);
        return box.grab(QRect(0, 0, 60, 20)).toImage();
    };
    const auto header = [](const char *text) {
        QTreeWidget tree;
        tree.setHeaderLabel(text);
        return tree.header()->grab(QRect(0, 0, 60, 20)).toImage();
    };
    // If the ampersand were taken as the mark of a shortcut letter, it would not be drawn, and
    // both texts would give the same picture.
    EXPECT_NE(list("R&D"), list("RD"));
    EXPECT_NE(header("R&D"), header("RD"));
}

TEST_F(Skins, FaultsAreToldAndTheRestIsUsed)
{
    // Each faulty slice stands in front of a good one. The problem text has to contain the third
    // value, the word by which an author finds the place in the description.
    const struct { const char *what; QByteArray slice, told; } cases[] = {
        {"unknown slice", "<slice class='cloud'/>", "cloud"},
        {"bad colour", "<slice class='shape' color='inky'/>", "inky"},
        {"missing picture", "<slice class='dib' file='image/none.svg'/>", "image/none.svg"},
        {"unknown state", "<slice class='shape' color.wet='ink'/>", "wet"},
        {"missing template", "<template name='none'/>", "none"},
        {"no number", "<slice class='shape' height='high'/>", "high"},
    };
    for (const auto &c : cases) {
        const QString problem = load(start + "<skin class='button' name='default' height='50'><client><body><slices>" + c.slice
            + "<slice class='shape' color='ink'/></slices></body></client></skin>" + end);
        EXPECT_THAT(problem.toStdString(), HasSubstr(c.told.toStdString())) << c.what;
        const TCustomSkin *skin = SkinManager().getSkin("button");
        ASSERT_TRUE(skin) << c.what;
        const TSlices &slices = skin->getSlices(eiClient, tiBody);
        ASSERT_FALSE(slices.isEmpty()) << c.what;
        // The good slice is looked for at the end, not at a fixed index, because a faulty slice
        // may or may not be kept in the list. Its colour shows that reading went on after the
        // fault.
        EXPECT_EQ(static_cast<TShapeSlice *>(slices.GetSlice(slices.GetCount() - 1))->Color.at({}), QColor("#102030")) << c.what;
    }
}

TEST_F(Skins, ADamagedOneLeavesTheLastOne)
{
    // Gives the manager a skin to keep. The two failing loads, a file that is no archive and XML
    // that ends too early, have to name their path and leave this "edit" skin in place.
    ASSERT_EQ(load(start + "<skin class='edit' name='default'/>" + end), "");
    QFile archive(folder.filePath("damaged.stSkin"));
    ASSERT_TRUE(archive.open(QIODevice::WriteOnly) && archive.write(QByteArray(5000, 'x')) > 0);
    archive.close();
    EXPECT_THAT(SkinManager().LoadSkin(archive.fileName()).toStdString(), HasSubstr("damaged.stSkin"));
    EXPECT_THAT(load("<skin><skins>").toStdString(), HasSubstr(folder.path().toStdString()));
    EXPECT_TRUE(SkinManager().getSkin("edit"));
}

TEST_F(Skins, WithoutAnythingWindowsStillShow)
{
    ASSERT_EQ(load("<skin/>"), "");
    QMessageBox box(QMessageBox::Warning, "Title", "Text", QMessageBox::Ok);
    box.show();
    EXPECT_GT(box.grab().width(), 50);
}

TEST_F(Skins, AreFoundByClassAndName)
{
    ASSERT_EQ(load(start + "<skin class='Button' name='default' height='1'/><skin class='button' name='Big' inherited='button.default' width='2'>"
        "<skin class='edit' name='ok' height='3'/></skin>" + end), "");
    // Class and name are compared without regard to case. "BIG" has its own width of 2 and
    // inherits the height of 1 from the default, and the unknown "small" falls back to the
    // default. A skin nested in another is reached by the path of its owner, as in
    // "button.big.edit".
    const struct { const char *skinClass, *name; QSize size; } cases[] = {
        {"Button", "", {0, 1}}, {"button", "BIG", {2, 1}}, {"button", "small", {0, 1}}, {"button.big.edit", "ok", {0, 3}},
    };
    for (const auto &c : cases) {
        const TCustomSkin *skin = SkinManager().getSkin(c.skinClass, c.name);
        ASSERT_TRUE(skin) << c.skinClass << c.name;
        EXPECT_EQ(skin->MinimumSize, c.size) << c.skinClass << c.name;
    }
    // The nested "edit" skin belongs to its button and must not turn up among the outer ones.
    EXPECT_FALSE(SkinManager().getSkin("edit"));
    EXPECT_EQ(SkinManager().getSkinNames("button"), QStringList({"big", "default"}));
}

TEST(ByState, TheWeightiestValueCounts)
{
    // The constructor's value holds where no state with a value of its own applies. Weights are
    // combined with |, so a value can belong to two states together: selected and hot gives 5
    // instead of 3 or 2. Disabled outweighs even that pair, which is why "all" gives 4.
    TByState<int> value(1);
    value.set(TDrawState::WeightOf(u"hot"), 2);
    value.set(TDrawState::WeightOf(u"selected"), 3);
    value.set(TDrawState::WeightOf(u"disabled"), 4);
    value.set(TDrawState::WeightOf(u"selected") | TDrawState::WeightOf(u"hot"), 5);
    const struct { const char *what; TDrawState state; int expected; } cases[] = {
        {"normal", {}, 1}, {"focused has none", {.Focused = true}, 1}, {"hot", {.Hot = true}, 2}, {"selected", {.Selected = true}, 3},
        {"both", {.Selected = true, .Hot = true}, 5}, {"all", {.Enabled = false, .Selected = true, .Hot = true}, 4},
    };
    for (const auto &c : cases)
        EXPECT_EQ(value.at(c.state), c.expected) << c.what;
}

// Adds a slice of fixed size to a list and returns it, still owned by the list. With trim, the
// slice takes its width away from the space left for centred and client slices; without it, the
// others may lie over it.
TSlice &add(TSlices &slices, QSize size, TstAlignH h, TstAlignV v, bool trim = false)
{
    auto slice = std::make_unique<TShapeSlice>();
    slice->AutoSize = TSlice::asFixed;
    slice->Width = size.width();
    slice->Height = size.height();
    slice->AlignH = h;
    slice->AlignV = v;
    slice->TrimH = trim;
    return slices.Add(std::move(slice));
}

TEST(Layout, SlicesDockInTheOrderOfTheirAlignment)
{
    SkinManager();
    TSlices slices;
    // Added first but docked last: the client slice gets what the trimmed ones leave over. Of the
    // 100 pixels from 100 on, left takes 20 and right takes 10, so 70 remain from 120 on. That is
    // also the room in which the centre slice is centred.
    const TSlice &rest = add(slices, {1, 1}, alhClient, alvClient);
    const TSlice &centre = add(slices, {65, 4}, alhCenter, alvCenter);
    const TSlice &left = add(slices, {20, 10}, alhLeft, alvTop, true);
    const TSlice &right = add(slices, {10, 10}, alhRight, alvBottom, true);
    const TSlice &loose = add(slices, {10, 10}, alhNone, alvTop);
    RealignSlices({100, 0, 100, 30}, slices);
    EXPECT_EQ(left.Bounds, QRect(100, 0, 20, 10));
    EXPECT_EQ(right.Bounds, QRect(190, 20, 10, 10));
    EXPECT_EQ(centre.Bounds, QRect(123, 13, 65, 4)); // of 5 left over, 3 stand before it
    EXPECT_EQ(rest.Bounds, QRect(120, 0, 70, 30));
    // Without a horizontal alignment a slice takes no part in docking and keeps its empty bounds.
    EXPECT_EQ(loose.Bounds, QRect());
}

TEST(Layout, AGroupPlacesItsChildrenInsideItsMargins)
{
    TSlices slices;
    auto group = std::make_unique<TGroupSlice>();
    group->AlignH = alhClient;
    group->AlignV = alvClient;
    group->Margins = {1, 2, 3, 4};
    // The reference stays valid when the group is moved into the list below, since just the
    // pointer to the group changes hands.
    TSlice &child = add(group->Children, {5, 5}, alhRight, alvBottom);
    child.UID = "ok";
    slices.Add(std::move(group));
    RealignSlices({0, 0, 50, 50}, slices);
    // The margins are left, top, right and bottom, so the inside of the 50 x 50 group ends before
    // x = 47 and y = 46. A child of 5 x 5 at the lower right therefore starts at 42, 41.
    EXPECT_EQ(child.Bounds, QRect(42, 41, 5, 5));
    EXPECT_EQ(FindSlice("ok", slices), &child);
    // Copying a list copies the slices in it, children of groups included, so that laying out the
    // copy does not move the original's.
    const TSlices copy = slices;
    EXPECT_NE(FindSlice("ok", copy), &child);
}

TEST_F(Skins, ToolTipsNameTheShortCutAndWrap)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QToolButton button;
    QAction action("Save");
    action.setShortcut(QKeySequence("Ctrl+S"));
    button.setDefaultAction(&action);
    button.show();
    // Sends the event that Qt would send after the mouse has rested on the button, which spares
    // the test the delay, and reads what is shown.
    const auto tip = [&] {
        QHelpEvent ask(QEvent::ToolTip, {}, {});
        QApplication::sendEvent(&button, &ask);
        return QToolTip::text();
    };
    EXPECT_EQ(tip(), "Save (Ctrl+S)");
    // Qt wraps a tool tip only when it is rich text. The 480 characters are therefore put into a
    // div, and then the ampersand has to be escaped to remain a plain character.
    button.setToolTip(QString("long & wide ").repeated(40));
    EXPECT_THAT(tip().toStdString(), HasSubstr("<div>long &amp; wide"));
    zqStSkinCtrls::explained("Save & close", "Keeps the page", &button, "main/add");
    EXPECT_THAT(tip().toStdString(), HasSubstr("png;base64,"));
    EXPECT_THAT(tip().toStdString(), HasSubstr("<b>Save &amp; close (Ctrl+S)</b><br>Keeps the page"));
    // The tool tip belongs to the application and not to the button, so it would stay on for the
    // next test.
    QToolTip::hideText();
}

TEST_F(Skins, ACopiedLineIsPastedWithoutWhatNobodySees)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QLineEdit password;
    QString value;
    // The value is taken from the signal, as a form would do it, so listeners have to end up with
    // the cleaned text too.
    QObject::connect(&password, &QLineEdit::textChanged, [&](const QString &now) { value = now; });
    password.setEchoMode(QLineEdit::Password);
    password.show();
    // Line ends and invisible marks go, but a space somebody can have meant stays, as in "s3cret
    // ". The 20000 line ends check that a long tail is dropped as well. The last text keeps its
    // closing mark, so such marks are not removed from everything.
    const std::pair<QString, const char *> cases[] = {{"s3cret \n", "s3cret "}, {"s3cret \r\n", "s3cret "}, {"s3cret \u200B", "s3cret "},
        {"s3cret " + QString(20000, u'\n'), "s3cret "}, {"\u200Fhttps://tea.test/\u200Eתה \u202C\n", "https://tea.test/תה "}, {"שלום C++\u200F", "שלום C++\u200F"}};
    for (const auto &[copied, pasted] : cases) {
        password.clear();
        QApplication::clipboard()->setText(copied);
        password.paste();
        QApplication::processEvents();
        EXPECT_EQ(value, pasted);
    }
    QComboBox recipients;
    recipients.setEditable(true);
    recipients.setEditText("c@tea.test");
    recipients.lineEdit()->selectAll();
    recipients.show();
    QApplication::clipboard()->setText("\u200Ea@tea.test, \u200Eb@tea.test\u200F");
    recipients.lineEdit()->paste();
    QApplication::processEvents();
    EXPECT_EQ(recipients.currentText(), "a@tea.test, b@tea.test");
    // Pasting and tidying up may be two steps in the undo history. Two calls bring back the former
    // text in either case, because setEditText starts a new history and undo cannot go behind it.
    // Events are processed in between so that a tidying that follows a change would show.
    for (int i = 0; i < 2; ++i) {
        recipients.lineEdit()->undo();
        QApplication::processEvents();
    }
    EXPECT_EQ(recipients.currentText(), "c@tea.test");
}

TEST_F(Skins, OlderDescriptionsAreUnderstood)
{
    // Covers several older spellings at once: slices within slices, a class name with a leading T,
    // named and numeric colours, text flags as one number, and an offset given as an effect of the
    // whole body.
    ASSERT_EQ(load(start + "<skin class='button' name='default'><client><body><effect name='OffsetDown' x='1' y='2'/><slices><slices>"
        "<slice class='TFocusSlice' UID='tint' color='clRed' inactive='16711680' border='0'><alpha normal='51'/></slice>"
        "<slice class='text' UID='caption' textflag='16386'/></slices></slices></body></client></skin>" + end), "");
    const TCustomSkin &skin = *SkinManager().getSkin("button");
    // The third argument restricts the search to a class of slices. A slice of another class is
    // not found, and that makes the cast of the caption below valid.
    EXPECT_FALSE(FindSkinSlice(skin, "tint", "text"));
    const auto *caption = static_cast<TStringSlice *>(FindSkinSlice(skin, "caption", "text"));
    ASSERT_TRUE(caption);
    // The single number 16386 has to yield both the alignment to the right and the ellipsis in the
    // middle.
    EXPECT_TRUE(caption->TextFlags & Qt::AlignRight);
    EXPECT_EQ(caption->Elide, Qt::ElideMiddle);
    EXPECT_EQ(caption->DownOffset, QPoint(1, 2));
    const TSlice &tint = *FindSkinSlice(skin, "tint");
    for (const bool focused : {true, false}) {
        QImage drawn(10, 10, QImage::Format_RGB32);
        drawn.fill(Qt::white);
        QPainter painter(&drawn);
        GetDrawer(tint)->Draw(painter, tint, drawn.rect(), {.Focused = focused});
        // An alpha of 51 out of 255 is a fifth, so over white the colour's missing channels fall
        // from 255 to 204. The number 16711680 is 0xFF0000 but has to come out blue, since these
        // numbers keep red in the lowest byte.
        EXPECT_EQ(drawn.pixelColor(5, 5), focused ? QColor(255, 204, 204) : QColor(204, 204, 255));
    }
}

TEST_F(Skins, ARowGivesWhatIsLeftToPercentagesFirst)
{
    TSlices row;
    for (const int size : {int(TSlice::asFixed), TSlice::asPercent | 25, int(TSlice::asStretch), int(TSlice::asStretch)}) {
        TSlice &slice = row.Add(CreateSlice("shape"));
        slice.AutoSize = size;
        slice.Width = 40;
    }
    LayoutRow(201, row);
    QList<int> ends;
    for (const auto &slice : row)
        ends << slice->Bounds.right() + 1;
    // The fixed slice takes 40 of 201 pixels. The percentage counts from the 161 left: a quarter
    // is 40, which ends at 80. The other 121 are shared by the two stretching slices as 61 and 60,
    // so the odd pixel is used and the row ends exactly at 201.
    EXPECT_THAT(ends, testing::ElementsAre(40, 80, 141, 201));
}

TEST_F(Skins, AnUnpackedCopyLoadsAndIsCurrentWhileItIsWhole)
{
    const QString archive = platform::programFile("Themes/Le5.stSkin"), copy = ExtractSkin(archive, folder.path());
    EXPECT_EQ(SkinManager().LoadSkin(copy), "");
    EXPECT_TRUE(CompareSkinArchive(archive, copy));
    // One missing file is enough to make the copy count as outdated, so it can be unpacked anew.
    ASSERT_TRUE(QFile::remove(copy + "/style/default.css"));
    EXPECT_FALSE(CompareSkinArchive(archive, copy));
}

TEST_F(Skins, AFileThatCannotBeUnpackedMayBeLeftOut)
{
    const QString archive = platform::programFile("Themes/Le5.stSkin");
    ASSERT_TRUE(QDir(folder.path()).mkpath("Le5.stSkin/style/default.css")); // stands in the way
    EXPECT_THROW(ExtractSkin(archive, folder.path()), platform::Exception);
    // The message box blocks ExtractSkin in an event loop of its own, so a timer has to answer it.
    // The first answer is Retry, which fails again because the folder is still in the way; the
    // second is Ignore. Hence two questions, after which the remaining files are unpacked.
    QStringList asked;
    QTimer answer;
    QObject::connect(&answer, &QTimer::timeout, [&] {
        if (const auto box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            asked << box->text();
            box->button(asked.size() == 1 ? QMessageBox::Retry : QMessageBox::Ignore)->click();
        }
    });
    answer.start(10);
    const QString copy = ExtractSkin(archive, folder.path(), true);
    ASSERT_EQ(asked.size(), 2);
    EXPECT_THAT(asked[0].toStdString(), HasSubstr("style/default.css"));
    EXPECT_TRUE(QFile::exists(copy + "/skin"));
}

TEST_F(Skins, ASliceGrowsWhileItIsChosen)
{
    ASSERT_EQ(load(start + "<skin class='tab' name='default'><client><body><effect name='TabItemOffset' left='3'/><slices>"
        "<slice class='shape' color='ink' alignh='client' alignv='client'/></slices></body></client></skin>" + end), "");
    const TSlices &slices = SkinManager().getSkin("tab")->getSlices(eiClient, tiBody);
    // Laid out, the slice begins at x = 10. While selected it is drawn from 7 on because of the
    // offset of 3, so the pixel at 8 is painted only then. The bounds themselves are not laid out
    // again between the two drawings.
    RealignSlices({10, 0, 20, 10}, slices);
    for (const bool chosen : {false, true}) {
        QImage drawn(40, 10, QImage::Format_RGB32);
        drawn.fill(Qt::white);
        QPainter painter(&drawn);
        DrawSlices(painter, slices, TDrawState{.Selected = chosen});
        EXPECT_EQ(drawn.pixelColor(8, 5) != QColor(Qt::white), chosen);
    }
}

TEST_F(Skins, TemplatesAndTheirElementsAreFound)
{
    ASSERT_EQ(load("<skin><templates><slice name='Line' class='shape' height='1'/><slices name='two'><slice template='line'/></slices></templates>"
        "<skins><skin class='Panel' name='main'><skin class='button' name='ok' width='30'/></skin></skins></skin>"), "");
    TSkinManager &manager = SkinManager();
    EXPECT_EQ(manager.getTemplateSlice("line")->Height, 1);
    EXPECT_EQ(manager.GetSliceTemplateNode("LINE").GetAttrValue("height"), "1");
    EXPECT_EQ(manager.GetSkinNode("panel.main.button.ok").GetAttrValue("width"), "30");
    EXPECT_FALSE(manager.GetSkinNode("button.ok"));
    // Adding the node that was just looked up must leave a single entry under its name.
    manager.AddSlicesTemplate(manager.GetSlicesTemplateNode("two"));
    EXPECT_THAT(manager.getSlicesTemplateNames(), testing::ElementsAre("two"));
    QPushButton button("OK");
    // Painted once with the skin, so that the button has had the chance to remember parts of it
    // before Clear() removes them.
    button.grab();
    manager.Clear();
    EXPECT_EQ(manager.getSkinPath(), "");
    EXPECT_FALSE(manager.getSkin("panel", "main"));
    EXPECT_FALSE(manager.GetSkinNode("panel.main"));
    button.grab(); // in the style beneath
}

TEST_F(Skins, NumberFieldsUnderstandBothDecimalSigns)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    // The default locale belongs to the process. The guard puts it back on every way out of the
    // test, an early return by an ASSERT included.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    for (const auto language : {QLocale::English, QLocale::German}) {
        QLocale::setDefault(language);
        for (const char *typed : {"10.50", "10,50"}) {
            QDoubleSpinBox box;
            box.setMaximum(1e6);
            box.show();
            box.selectAll();
            QTest::keyClicks(&box, typed);
            EXPECT_EQ(box.value(), 10.5) << typed;
        }
        const bool english = language == QLocale::English;
        // When both signs occur, the last one is the decimal sign. A single sign before three
        // digits follows the language: "1,250" is 1250 in English. After a lone zero there can be
        // no thousands, so "0,125" is a fraction in both languages, cut to the two decimals such a
        // field has by default.
        for (const auto &[typed, expected] : {std::pair("1,250.50", 1250.5), {"1.250,50", 1250.5}, {english ? "1,250" : "1.250", 1250},
                                              {english ? "1,250,000" : "1.250.000", 1'250'000}, {"0,125", 0.12}, {"0.125", 0.12}}) {
            QDoubleSpinBox box;
            box.setMaximum(1e7);
            box.show();
            box.selectAll();
            QTest::keyClicks(&box, typed);
            box.interpretText();
            EXPECT_EQ(box.value(), expected) << typed;
        }
        // A field for whole numbers drops the fraction without rounding: 10.50 gives 10 and -3.5
        // gives -3. Three digits after a sign are thousands in either language here, so "1.500" is
        // 1500.
        for (const auto &[typed, expected] : {std::pair("10.50", 10), {"10,50", 10}, {"7.", 7}, {"1.500", 1500}, {"1,500", 1500}, {"-3.5", -3}, {"42", 42},
                                              {"1,250.50", 1250}, {"1.250,50", 1250}, {"1,250,000", 1'250'000}, {"1.250.000", 1'250'000}}) {
            QSpinBox box;
            box.setRange(-100, 10'000'000);
            // The suffix contains a dot, which must not be taken for a decimal sign.
            box.setSuffix(" s.");
            box.show();
            box.selectAll();
            QTest::keyClicks(&box, typed);
            EXPECT_EQ(box.value(), expected) << typed;
            if (QString(typed).endsWith(u'.'))
                continue;
            QApplication::clipboard()->setText(typed);
            box.setValue(0);
            box.selectAll();
            box.findChild<QLineEdit *>()->paste();
            // Leaving the field makes it tidy up its text. Afterwards the text has to show the
            // same number as value(), apart from signs between thousands, which are removed for
            // the comparison.
            QFocusEvent leave(QEvent::FocusOut, Qt::TabFocusReason);
            QApplication::sendEvent(&box, &leave);
            EXPECT_EQ(box.value(), expected) << typed;
            EXPECT_EQ(box.cleanText().remove(u'.').remove(u','), QString::number(expected)) << typed;
        }
        QSpinBox box;
        box.setMaximum(10'000);
        box.show();
        box.selectAll();
        // The two \b are backspaces. They leave "1,2" for a moment, which looks like a fraction;
        // if the field cut it to 1 at that point, the following 60 would make 160 and not 1260.
        QTest::keyClicks(&box, "1,250\b\b60");
        EXPECT_EQ(box.value(), 1260);
    }
    for (const char *territory : {"de_AT", "de_CH", "fr_FR"}) { // neither sign is theirs for thousands
        QLocale::setDefault(QLocale(territory));
        QDoubleSpinBox box;
        box.setMaximum(1e7);
        box.show();
        box.selectAll();
        QTest::keyClicks(&box, QLocale().decimalPoint() == u"," ? "1.250,50" : "1,250.50");
        EXPECT_EQ(box.value(), 1250.5) << territory;
        for (const char *copied : {"2'250.50", "2 250,50"}) {
            QApplication::clipboard()->setText(copied);
            box.setValue(0);
            box.selectAll();
            box.findChild<QLineEdit *>()->paste();
            EXPECT_EQ(box.value(), 2250.5) << copied << " in " << territory;
        }
    }
}

TEST_F(Skins, ADropDownFieldHasRoomForEachOfItsTexts)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    for (const char *text : {"User default", "Deutsch", "All sites", "Every month", "11", "1 h", "\"l\"", "'", "(i)", "Hi!"}) {
        QComboBox box;
        box.addItem(text);
        // Exactly the size the box asks for, with nothing to spare, so that a hint that is too
        // small by one pixel shows in the field's width.
        box.resize(box.sizeHint());
        QStyleOptionComboBox option;
        option.initFrom(&box);
        const QRect field = box.style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, &box);
        EXPECT_GE(field.width(), box.fontMetrics().size(Qt::TextSingleLine, text).width()) << text;
    }
}

TEST_F(Skins, TypedTextIsNotMadeAnEarlierOne)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QComboBox box;
    box.setEditable(true);
    box.addItems({"*.html", "shop"});
    box.show();
    // Qt completes an editable box from its entries and ignores case in doing so. Without a change
    // to that, "*.htm" could become "*.html" and "Shop" could become "shop" on Return.
    for (const char *typed : {"*.htm", "Shop"}) {
        box.lineEdit()->selectAll();
        QTest::keyClicks(&box, typed);
        QTest::keyClick(&box, Qt::Key_Return);
        EXPECT_EQ(box.currentText(), typed);
    }
}

TEST_F(Skins, NumberFieldsUnderstandTheDigitsOfAPersianKeyboard)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    QLocale::setDefault(QLocale::Persian);
    // QTest::keyClicks passes its characters through Latin-1, which has no Persian digits, so they
    // are inserted into the field directly. They go in one by one because the field also has to
    // accept the unfinished "۲." on the way to "۲.۵".
    const auto typeInto = [](QAbstractSpinBox &box, const QString &text) {
        box.show();
        box.selectAll();
        for (const QChar c : text)
            box.findChild<QLineEdit *>()->insert(c);
        box.interpretText();
    };
    for (const char *typed : {"۲.۵", "۲٫۵", "2.5"}) {
        QDoubleSpinBox exact;
        typeInto(exact, typed);
        EXPECT_EQ(exact.value(), 2.5) << typed;
        QSpinBox whole;
        typeInto(whole, typed);
        EXPECT_EQ(whole.value(), 2) << typed;
    }
    const std::unique_ptr<QLineEdit> port(zqStSkinCtrls::numbersOnly(new QLineEdit, 1, 65535));
    // The Persian digits arrive as 80 and the space is dropped. The "x" is refused, and the 8 is
    // appended, which gives 808.
    port->insert("۸۰ "); // as copied
    port->insert("x");
    port->insert("8");
    EXPECT_EQ(port->text(), "808");
}

TEST_F(Skins, PastingWithoutAnythingCopiedDoesNothing)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QPlainTextEdit plain;
    QTextEdit rich;
    for (const QString &copied : {QString(), QString("copied")}) {
        // The clipboard takes ownership of the data, so it is not deleted here. In the first round
        // it holds no text at all, which differs from an empty text; both editors have to stay
        // empty for the second round.
        auto *data = new QMimeData;
        if (!copied.isEmpty())
            data->setText(copied);
        QApplication::clipboard()->setMimeData(data);
        for (QWidget *text : {static_cast<QWidget *>(&plain), static_cast<QWidget *>(&rich)}) {
            text->show();
            QTest::keyClick(text, Qt::Key_V, Qt::ControlModifier);
        }
        EXPECT_EQ(plain.toPlainText(), copied);
        EXPECT_EQ(rich.toPlainText(), copied);
    }
}

TEST_F(Skins, LongTextsCanBeDropped)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QPlainTextEdit memo;
    memo.resize(400, 60);
    memo.setPlainText("some words\nand more");
    memo.show();
    QString expected = memo.toPlainText();
    for (const QPoint place : {QPoint(60, 12), QPoint(200, 30), QPoint(60, 12)}) {
        QApplication::processEvents(); // paints it
        QMimeData data;
        data.setText(QString(3000, u'a'));
        // The position is asked for before the drop, since the text moves afterwards. The third
        // round repeats the first place, which by then lies within a long word wrapped over many
        // lines.
        expected.insert(memo.cursorForPosition(place).position(), data.text());
        QDragEnterEvent enter(place, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(memo.viewport(), &enter);
        QDropEvent drop(place, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(memo.viewport(), &drop);
        EXPECT_EQ(memo.toPlainText(), expected);
        // The editor has to scroll to the cursor, which stands far below the 60 pixels of the
        // field after 3000 more characters.
        EXPECT_TRUE(memo.viewport()->rect().intersects(memo.cursorRect()));
    }
}

TEST_F(Skins, TextMovedOntoALockedPlaceStaysWhereItWas)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QPlainTextEdit page;
    page.setPlainText("free\nlocked");
    // The page locks itself as soon as the cursor enters the second line. The lock can thus fall
    // in the middle of a drop, after the editor has been found writable and before the text goes
    // in.
    QObject::connect(&page, &QPlainTextEdit::cursorPositionChanged, &page, [&] { page.setReadOnly(page.textCursor().blockNumber() == 1); });
    page.show();
    QTextCursor end(page.document());
    end.movePosition(QTextCursor::End);
    const QPoint locked = page.cursorRect(end).center();
    QMimeData text;
    text.setText("moved");
    QDragEnterEvent enter(locked, Qt::MoveAction, &text, Qt::LeftButton, {});
    QApplication::sendEvent(page.viewport(), &enter);
    QDropEvent drop(locked, Qt::MoveAction, &text, Qt::LeftButton, {});
    QApplication::sendEvent(page.viewport(), &drop);
    EXPECT_EQ(page.toPlainText(), "free\nlocked");
    EXPECT_FALSE(drop.isAccepted()) << "its source would delete it";
}

TEST_F(Skins, FileDialogsMoveNoFiles)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QFileDialog dialog;
    // A native dialog would have no Qt views to look into.
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.show();
    for (const auto &[mode, name] : {std::pair(QFileDialog::List, "listView"), {QFileDialog::Detail, "treeView"}}) {
        dialog.setViewMode(mode);
        EXPECT_FALSE(dialog.findChild<QAbstractItemView *>(name)->dragEnabled()) << name;
    }
}

TEST_F(Skins, TheWheelTurnsNoPagesAndNoFieldsInPassing)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QTabBar tabs;
    QComboBox box;
    for (const char *text : {"Rankings", "Competitors", "Indexed pages", "Snippets"}) {
        tabs.addTab(text);
        box.addItem(text);
    }
    tabs.resize(150, 36);
    // Turns the wheel one notch down over the widget and tells whether the widget kept the event.
    // One that is not accepted goes on to the parent, which is how the page gets to scroll.
    const auto turn = [](QWidget &widget) {
        widget.show();
        QWheelEvent wheel({5, 5}, widget.mapToGlobal(QPointF(5, 5)), {}, {0, -120}, Qt::NoButton, {}, Qt::NoScrollPhase, false);
        QApplication::sendEvent(&widget, &wheel);
        return wheel.isAccepted();
    };
    const int before = tabs.tabRect(0).x();
    EXPECT_TRUE(turn(tabs));
    EXPECT_EQ(tabs.currentIndex(), 0);
    // At a width of 150 the four tabs do not fit, so there is something to scroll: the first tab
    // moves to the left while the current one stays the same.
    EXPECT_LT(tabs.tabRect(0).x(), before);
    EXPECT_FALSE(turn(box)) << "the page below scrolls";
    EXPECT_EQ(box.currentIndex(), 0);

    QScrollArea page;
    auto *sheet = new QWidget;
    auto *chosen = new QComboBox(sheet);
    chosen->addItems({"English", "German"});
    page.setWidget(sheet);
    page.resize(200, 200);
    page.show();
    page.activateWindow();
    // The focus only counts in an active window, and the field may use the wheel only while it has
    // the focus.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&page));
    chosen->setFocus();
    for (const int height : {2000, 100}) { // a page that fits leaves the wheel to the field
        sheet->resize(180, height);
        turn(*chosen);
        // On the sheet of 2000 pixels the index stays 0 although the field has the focus. On the
        // one of 100 there is nothing to scroll, and the notch leads to index 1.
        EXPECT_EQ(chosen->currentIndex(), height == 100);
    }
}

TEST_F(Skins, DialogsFitOnTheScreen)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QDialog dialog;
    dialog.resize(5000, 5000);
    dialog.show();
    EXPECT_EQ(dialog.size().boundedTo(dialog.screen()->availableSize()), dialog.size());

    QDialog wordy;
    auto *text = new QLabel;
    text->setWordWrap(true);
    // Fills about three quarters of the screen's height at a width of 300, whatever the screen and
    // the font. The maximum width of 320 then keeps the dialog from gaining room by getting wider.
    while (text->heightForWidth(300) < wordy.screen()->availableSize().height() * 3 / 4)
        text->setText(text->text() + "many words ");
    wordy.setLayout(zqStSkinCtrls::column({text}));
    wordy.setMaximumWidth(320);
    wordy.show();
    EXPECT_GE(wordy.height(), wordy.heightForWidth(wordy.width())) << "its text has room";
}

TEST_F(Skins, APageMayCloseWhileAMenuIsOpenOnIt)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QPointer page = new QScrollArea;
    page->setContextMenuPolicy(Qt::ActionsContextMenu);
    page->addAction("Copy");
    page->show();
    // Runs while the menu is open and deletes the page under it. The check is an EXPECT so that
    // the page is deleted even if it fails. The QPointer becomes null with the deletion, which the
    // wait below relies on, and the menu has to disappear with its page.
    QTimer::singleShot(50, [&] {
        const auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        EXPECT_TRUE(menu && menu->actions() == page->actions());
        delete page;
    });
    QContextMenuEvent event(QContextMenuEvent::Mouse, {}, page->mapToGlobal(QPoint(5, 5)));
    QApplication::sendEvent(page->viewport(), &event);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !page; }));
    EXPECT_FALSE(QApplication::activePopupWidget());
}

// Qt's own code goes on with the menu when the command has ended.
TEST_F(Skins, AMenuOutlivesACommandThatWaits)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QScrollArea page;
    page.setContextMenuPolicy(Qt::ActionsContextMenu);
    QEventLoop loop;
    QPointer<QWidget> menu;
    page.addAction("Scan", [&] {
        // Lets events run while the command is still at work. A menu that is deleted as soon as it
        // closes would be gone now, and the QPointer would be null.
        platform::waitFor({}, std::chrono::milliseconds(100));
        EXPECT_TRUE(menu);
        loop.quit();
    });
    page.show();
    // Clicks from within loop.exec(), because the command ends the loop with quit(), which has no
    // effect on a loop that is not running yet.
    QTimer::singleShot(0, [&] {
        QContextMenuEvent event(QContextMenuEvent::Mouse, {}, page.mapToGlobal(QPoint(5, 5)));
        QApplication::sendEvent(page.viewport(), &event);
        menu = QApplication::activePopupWidget();
        ASSERT_TRUE(menu);
        QTest::mouseClick(menu->windowHandle(), Qt::LeftButton, {}, {10, 10});
    });
    loop.exec();
}

// Disabled because it needs the two screens that the next test sets up for a process of its own.
// The second place, 1366, is the x at which the larger screen begins there. On the small one the
// dialog is cut to 1366 x 648; on the large one it keeps the size it asked for.
TEST_F(Skins, DISABLED_DialogsOnTwoScreens)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    for (const int place : {0, 1366}) {
        QWidget window;
        window.setGeometry(place + 100, 100, 800, 500);
        window.show();
        QDialog dialog(&window);
        dialog.resize(1700, 1000);
        dialog.show();
        EXPECT_EQ(dialog.size(), place ? QSize(1700, 1000) : QSize(1366, 648));
    }
}

TEST_F(Skins, DialogsFitOnTheirOwnersScreen)
{
    const QTemporaryDir folder;
    platform::writeFile(folder.filePath("screens"), R"({"screens": [{"name": "laptop", "x": 0, "y": 0, "width": 1366, "height": 768},
        {"name": "desk", "x": 1366, "y": 0, "width": 2560, "height": 1440}]})");
    QProcess test;
    auto environment = QProcessEnvironment::systemEnvironment();
    // Qt chooses its platform when the application object is made, so other screens need a new
    // process. This same program is started again with just the one test, whose name in the filter
    // has to change together with the test above.
    environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + folder.filePath("screens"));
    test.setProcessEnvironment(environment);
    test.start(QCoreApplication::applicationFilePath(), {"--gtest_also_run_disabled_tests", "--gtest_filter=Skins.DISABLED_DialogsOnTwoScreens"});
    test.waitForFinished(-1);
    EXPECT_EQ(test.exitCode(), 0) << test.readAll().constData();
}

TEST_F(Skins, EnterPressesTheButtonThatHasTheKeyboard)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QDialog dialog;
    QPushButton add("Add file", &dialog), send("Send", &dialog);
    QToolButton menu(&dialog);
    // Fails if the key reaches the check box at all: Return has to be caught before that and
    // passed to the default button.
    struct Box : QCheckBox
    {
        using QCheckBox::QCheckBox;
        void keyPressEvent(QKeyEvent *) override { ADD_FAILURE() << "on GNOME, Qt changes the box"; }
    } box(&dialog);
    QVBoxLayout layout(&dialog);
    auto *views = zqStSkinCtrls::viewSwitch({"Day", "Week"});
    layout.addWidget(views);
    views->setCurrent(1);
    add.setAutoDefault(false);
    send.setDefault(true);
    QStringList pressed;
    // The tool button has no text, so its click adds an empty string to the list.
    for (QAbstractButton *each : QList<QAbstractButton *>{&add, &send, &menu})
        QObject::connect(each, &QAbstractButton::clicked, &dialog, [&pressed, each] { pressed += each->text(); });
    dialog.show();
    QTest::keyClick(&add, Qt::Key_Return);
    QTest::keyClick(&menu, Qt::Key_Enter, Qt::KeypadModifier);
    EXPECT_EQ(pressed, QStringList({"Add file", ""}));
    // The last argument of the event marks it as a repetition of a key that is held down. Such a
    // key may have been pressed for a window that has closed since, so it must press nothing.
    for (QWidget *held : QWidgetList{&add, &send, &dialog}) {
        QKeyEvent key(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
        QApplication::sendEvent(held, &key);
    }
    EXPECT_EQ(pressed.size(), 2) << "a held key answers what has just come up";
    // These three do not answer to Return themselves, so each time the default button is pressed.
    // The button of the view switch is the current one already.
    for (QWidget *other : QWidgetList{&box, views->button(1), &dialog})
        QTest::keyClick(other, Qt::Key_Return);
    EXPECT_EQ(pressed, QStringList({"Add file", "", "Send", "Send", "Send"}));
}

TEST_F(Skins, AButtonThatGoesWhileItIsPressedIsNotClicked)
{
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    QWidget window;
    QWidget work(&window); // shown as long as it lasts
    QPushButton cancel(&work);
    cancel.setFixedSize(80, 30);
    int clicks = 0;
    QObject::connect(&cancel, &QPushButton::clicked, [&] { ++clicks; });
    window.show();
    // The first round is an ordinary click and counts. In the second the button is hidden between
    // press and release, so the count has to stay at 1. The events go to the window, which leaves
    // it to Qt to find the widget for them.
    for (const bool isOver : {false, true}) {
        QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, {10, 10});
        work.setVisible(!isOver);
        QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {11, 11});
        EXPECT_EQ(clicks, 1);
    }
    work.show();
    // The release was not a click for the hidden button, but it still must not look pressed when
    // it is shown again.
    EXPECT_FALSE(cancel.isDown());
}

TEST_F(Skins, OneClickOpensNothingOnAnyDesktop)
{
    // Stands in for a desktop whose style opens entries with a single click. The skin's style lies
    // above it and has to answer this hint itself instead of passing it on.
    struct Kde : QProxyStyle
    {
        int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *data) const override
        {
            return hint == SH_ItemView_ActivateItemOnSingleClick ? 1 : QProxyStyle::styleHint(hint, option, widget, data);
        }
    };
    // QWidget::setStyle takes no ownership, so the style is declared before the list and outlives
    // it.
    zqStSkinFactory::TSkinStyle style;
    style.setBaseStyle(new Kde);
    QListWidget files;
    files.setStyle(&style);
    files.addItem("index.html");
    QSignalSpy opened(&files, &QListWidget::itemActivated);
    files.show();
    const QPoint file = files.visualItemRect(files.item(0)).center();
    QTest::mouseClick(files.viewport(), Qt::LeftButton, {}, file);
    EXPECT_EQ(opened.size(), 0);
    QTest::mouseDClick(files.viewport(), Qt::LeftButton, {}, file);
    EXPECT_EQ(opened.size(), 1);
}

} // namespace
