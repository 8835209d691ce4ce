// Repainting a window of 200 controls: the skin beside Qt's Fusion style.
#include "platform/system/Application.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

namespace {

// Lays out 20 rows of ten kinds of control, the kind depending on the column: 57 is a group box in
// row 5, column 7. Both windows get the same content, so their times can be compared.
void fill(QWidget &window)
{
    auto grid = new QGridLayout(&window);
    for (int i = 0; i < 200; ++i) {
        QWidget *made = nullptr;
        switch (i % 10) {
        case 0: made = new QPushButton("Options..."); break;
        case 1: made = new QCheckBox("Pages"); break;
        case 2: made = new QRadioButton("Weekly"); break;
        case 3: made = new QLineEdit("panniers"); break;
        case 4: made = new QComboBox; static_cast<QComboBox *>(made)->addItem("Weekly"); break;
        case 5: made = new QSpinBox; break;
        // The values run from 3 to 98, so the bars are filled to different lengths.
        case 6: made = new QProgressBar; static_cast<QProgressBar *>(made)->setValue(i / 2); break;
        case 7: made = new QGroupBox("Crawl"); break;
        case 8: made = new QToolButton; static_cast<QToolButton *>(made)->setText("Ranking"); break;
        case 9: made = new QScrollBar(Qt::Horizontal); break;
        }
        grid->addWidget(made, i / 10, i % 10);
    }
    window.resize(1400, 1000);
    window.show();
    // Handles the events of showing and laying out now, so that they do not fall into the first
    // measurement.
    QCoreApplication::processEvents();
}

double median(QWidget &window)
{
    // Painting goes into one image made beforehand, which keeps its allocation out of the times.
    QImage image(window.size(), QImage::Format_ARGB32_Premultiplied);
    std::vector<double> times;
    for (int i = 0; i < 200; ++i) {
        QElapsedTimer timer;
        timer.start();
        window.render(&image);
        times.push_back(double(timer.nsecsElapsed()) / 1e6);
    }
    // Partly sorts, just enough to put the right value at index 100, the upper of the two in the
    // middle. A few slow repaints hardly move it, unlike a mean.
    std::nth_element(times.begin(), times.begin() + 100, times.end());
    return times[100];
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    QApplication::setStyle("fusion");
    QWidget plain, skinned;
    fill(plain);
    // Measured before the skin is loaded, so that the skin cannot affect this figure.
    const double fusion = median(plain);
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    fill(skinned);
    std::printf("200 controls, median of 200 repaints: Fusion %.2f ms, skin %.2f ms\n", fusion, median(skinned));
}
