// The suite's common dialogs with sample data, each as a picture: build/bin/dialogsheet FOLDER
#include "platform/Application.h"
#include "platform/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqHtmlPreview/PrintPreviewForm.h"
#include "zqStSkins/uSkinManager.h"
#include <QApplication>

namespace {

// Draws a sample HTML page twice, in a bare view and in the print preview, and saves each widget
// as a PNG. main sets this folder from the command line before the first save, because save builds
// its paths from it, and loads the skin before either widget is made.
QString folder;

void save(QWidget &window, const QString &name)
{
    window.show();
    // Handles the events that show has queued, such as layout, before the picture is taken.
    QApplication::processEvents();
    window.grab().save(folder + '/' + name + ".png");
}

const char samplePage[] = R"(<html><head><link rel="stylesheet" href="%ZUZ_UI_CSS_STYLE_FILE%"></head><body>
<h1>Search engine visibility</h1>
<p>Your site was found by <b>3 of 5</b> search engines. <a href="action://HostForm/x">Scan again</a> or read <i>more</i>.</p>
<h2>Next steps</h2>
<ul><li>Add pages to the list<li>Check the links that are broken, since visitors and search engines follow them</ul>
<table class="data"><tr><th>Keyword<th class=number>Position<tr><td>touring bikes<td class=number>4<tr><td>panniers<td class=number>12</table>
<p><font color="#A32F23">Cannot read the page.</font></p><pre>User-agent:  *</pre></body></html>)";

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    if (argc != 2)
        return 1;
    folder = QString::fromLocal8Bit(argv[1]);
    (void)zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));

    zqHtmlPreview::HtmlView view;
    view.resize(480, 400);
    view.setHtml(samplePage);
    save(view, "html");

    // The preview is given a file name, so the file must exist before the form is constructed;
    // eight copies of the page make it longer.
    platform::writeFile(folder + "/sample.htm", QByteArray(samplePage).repeated(8));
    zqHtmlPreview::TfmPrintPreview preview(folder + "/sample.htm");
    save(preview, "preview");
}
