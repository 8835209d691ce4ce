// Shows ever longer pages that are one single line, as many shops send them: the time for a megabyte has to stay the same.
#include "measure.h"
#include "zqSourceEdit/SourceEdit.h"
#include <QApplication>

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    for (const int kilobytes : {100, 400, 1600}) {
        zqSourceEdit::SourceEdit edit;
        const QString page = QString("<p class=\"x\">Green <b>tea</b></p>").repeated(kilobytes * 30);
        measure(qPrintable(QString("%1 KB").arg(kilobytes)), [&] { edit.setSource(page); });
    }
}
