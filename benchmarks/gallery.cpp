// Every control with sample data, skinned, in one window; with a FILE it is saved as a picture instead of shown:
//     build/bin/gallery [FILE]
#include "platform/Application.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

using namespace zqStSkinCtrls;

namespace {

// Lays out sample controls in two groups side by side in one dialog, all fed from the single
// global sample. fields and buttons each build a group, and main joins them above a row with the
// OK and Cancel buttons. With an argument the dialog is grabbed into that file and the exit code
// tells whether saving worked; without one the event loop runs.
enum class Period { Day, Week, Month };

struct Sample
{
    int depth = 30;
    double priority = 0.8;
    bool robots = true;
    QString address = "https://www.fennick.example/";
    QStringList words{"panniers", "touring bikes"};
    QDate date{2026, 12, 26};
    QTime time{9, 30};
    Period period = Period::Week;
} sample;

QWidget *fields()
{
    // The choice and the radio buttons are given the same sample.period and the same three pairs.
    return group("Fields", {
        form({
            {"&Depth:", editor(sample.depth)},
            {"&Priority:", editor(sample.priority, 0, 1, 1)},
            {"&Every:", choice(sample.period, {{"Daily", Period::Day}, {"Weekly", Period::Week}, {"Monthly", Period::Month}})},
            {"D&ate:", row({editor(sample.date), QString("and time"), editor(sample.time)})},
            {"", editor(sample.robots, "Obey &robots.txt")},
        }),
        column({
            field("Website address", editor(sample.address), "(e.g. My Superstore)"),
            field("Keywords", editor(sample.words)),
            radios(sample.period, {{"Daily", Period::Day}, {"Weekly", Period::Week}, {"Monthly", Period::Month}}),
        }),
    });
}

QWidget *buttons()
{
    return group("Buttons", {
        row({button("Options..."), mainButton("Start", {}, "main/colored-buttons/start"), stopButton("Stop", {}, "main/colored-buttons/stop"),
            toolButton("main/edit/delete", "Delete"), stretch}),
        text("Please <a href='add'>add pages</a> to the list"),
    });
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    // LoadSkin returns a message that is empty on success; a failure is logged and the window
    // opens all the same.
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    // Declared after application, so it is destroyed first, as widgets must be.
    QDialog window;
    window.setLayout(column({row({grow(column({fields(), stretch})), grow(column({buttons(), stretch}))}), row({stretch, okCancel(&window)})}));
    window.resize(1200, 800);
    window.show();
    if (argc < 2)
        return QApplication::exec();
    QCoreApplication::processEvents();
    // The suffix of the file name decides the picture's format.
    return window.grab().save(QCoreApplication::arguments().at(1)) ? 0 : 1;
}
