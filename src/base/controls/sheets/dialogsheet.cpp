// The suite's common dialogs with sample data, each as a picture: build/bin/dialogsheet FOLDER
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqHtmlPreview/PrintPreviewForm.h"
#include "zqStSkins/uSkinManager.h"
#include "jxaddctl/TibColorMemo.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqDialogUtils/uNotifyDlg.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqSTDialogs/FileDialogs.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"
#include "zqie/udlgBrowser.h"
#include "zqdlgs/uGroupsEditor.h"
#include <QApplication>
#include <QListWidget>
#include <QStandardItemModel>
#include <QTimer>

using namespace zqStSkinCtrls;

namespace {

// Where the pictures go. main sets it before the first save().
QString folder;

void save(QWidget &window, const QString &name)
{
    window.show();
    // Lets the pending layout and painting happen, or the picture could show an unfinished window.
    QApplication::processEvents();
    window.grab().save(folder + '/' + name + ".png");
}

// Takes a picture of a dialog whose call returns only when it is closed. The timer is set first
// and fires inside the dialog's own event loop, then closes the dialog so that show() returns. The
// lambda may refer to name because show() is still running at that time; for a window that doesn't
// block, use save() directly.
void saveModal(const QString &name, const std::function<void()> &show)
{
    QTimer::singleShot(50, [&] {
        QWidget *dialog = QApplication::activeModalWidget();
        save(*dialog, name);
        dialog->close();
    });
    show();
}

// Gives the base its title and text and adds only the fields, one with a value and one empty with
// a hint.
class SampleDialog : public zqdlgs::TdlgSimple3
{
public:
    SampleDialog() : TdlgSimple3("New website", "Enter the address of the site that you want to promote.", 20310)
    {
        setContent(column({field("Website address", new QLineEdit("https://www.fennick.example/")), field("Name", new QLineEdit, "(e.g. My Superstore)")}));
    }
};

// Has one of each thing that the style has to cover: headings, links, a list, a table with
// numbers, colored text and preformatted text. The end tags of list items and cells are left out,
// as HTML allows.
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
    // Exactly one argument is needed, the folder; otherwise it ends before a window is made.
    if (argc != 2)
        return 1;
    folder = QString::fromLocal8Bit(argv[1]);
    (void)zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));

    zqHtmlPreview::HtmlView view;
    view.resize(480, 400);
    view.setHtml(samplePage);
    save(view, "html");

    // Eight copies in a row give the preview a longer text. The browser at the end opens this file
    // again, so it has to stay until then.
    platform::writeFile(folder + "/sample.htm", QByteArray(samplePage).repeated(8));
    zqHtmlPreview::TfmPrintPreview preview(folder + "/sample.htm");
    save(preview, "preview");

    // Parent of the splashes and of the dialogs below, so it is shown first and lives until the
    // end.
    QWidget window;
    window.resize(720, 200);
    window.show();
    {
        // The inner block destroys this splash before the next one is laid over the same window.
        zqDialogUtils::Splash splash("Generating report... Please wait.", "Stop", [] {}, &window);
        splash.setProgress(64);
        save(window, "splash");
    }
    zqDialogUtils::Splash splash("Loading the project...", &window);
    save(window, "splash-busy");

    SampleDialog dialog;
    save(dialog, "simple3");
    zqdlgs::TdlgDetails1 details("main/large/exclamation", "Profile synchronization failed", "You can continue working, but editing of the "
        "profiles that failed will be restricted.", new QDialogButtonBox(QDialogButtonBox::Retry | QDialogButtonBox::Close), new QListWidget);
    // The same dialog is saved twice, before and after its details are opened.
    save(details, "details-hidden");
    details.ShowDetails();
    save(details, "details");

    using namespace zqSTDialogs;
    QStringList history{"*.htm", "*.php"};
    QString name = "index.html";
    TSelectParam selection;
    // The date is the current time, so the pictures differ a little from run to run.
    FileAttributes file{.attributes = "rwxr-x---", .name = "index.html", .date = QDateTime::currentDateTime(), .size = 12345};
    FileAttributes folders{.attributes = "R-H-", .name = "images", .date = file.date, .folder = true};
    // 98304 bytes are exactly 96 KB, against little more than 1 KB for the other file.
    const FileState small{.size = 1200, .date = file.date}, large{.size = 98304, .date = file.date};
    // From here on each call blocks until the timer in saveModal closes its dialog. They run one
    // after another, so the active modal window is the one just opened.
    saveModal("error-retry", [&] { TFrm_ErrorRetry(&window, "/public_html/index.html", "550 Permission denied"); });
    saveModal("overwrite", [&] { TFrm_FTPOverwrite(&window, "/public_html/shop", "index.html", small, large); });
    saveModal("warn-delete", [&] { TFrm_WarnDelete(&window, "/public_html/index.html", "The file is write-protected."); });
    saveModal("rename", [&] { TFrm_Rename(&window, name, "Selected file:", "/public_html/index.html", "Rename file", &history); });
    saveModal("filter", [&] { TFrm_Filter(&window, history[0], &history); });
    saveModal("selection", [&] { TFrm_SelectedParam(&window, selection, &history); });
    saveModal("ftp-attributes", [&] { TFrm_FTPAttr(&window, file); });
    saveModal("local-attributes", [&] { TFrm_LocalAttr(&window, folders); });
    // Isn't run as a modal dialog, so it is filled first and then saved directly.
    TFrm_Progress progress(&window, "Copying selected item(s)");
    progress.tell("Copying: /public_html/shop/index.html", "Copied 12 KB of 96 KB", "Total: Copied 1 MB of 4 MB");
    // Fits the texts above: 12 of 96 KB is about 12 percent, 1 of 4 MB is 25.
    progress.setProgress(12, 25);
    save(progress, "progress");

    zqDialogUtils::THintNotifyDialog balloon;
    balloon.setCaption("Sorvane");
    balloon.setText("<b>Scheduler</b><p>The task \"Fennick\" could not be started. <a href='option://x'>Details</a></p>");
    balloon.setStyle(zqDialogUtils::nsWarning);
    balloon.setMessages(1, 3);
    balloon.Show();
    save(balloon, "balloon");

    QStandardItemModel groups;
    for (const char *group : {"Directories", "Partners", "Shops"})
        groups.appendRow(new QStandardItem(group));
    saveModal("groups", [&] { zqdlgs::ExecuteGroupsEditor(&window, &groups, "Groups"); });

    jxaddctl::TTibColorMemo memo;
    memo.setPlainText("touring bikes\npanniers\nhelmets\nlocks");
    memo.SetColorByWord("touring bikes", "#17607D");
    memo.SetColorByWord("panniers", "#C4560E");
    memo.SetImageByWord("locks", zqStSkins::icon("main/success"));
    // A 3 for each line with a color and no number for the rest. So helmets, which has neither
    // color nor picture, stays without a mark, and locks shows its picture alone.
    memo.TibColorMemoGetColorNumber = [](const QColor &color) { return color.isValid() ? 3 : -1; };
    QString logo = "/home/me/logo.png";
    // Deleting this panel would delete memo too, which is a local variable and becomes its child
    // in the layout.
    QWidget *fields = panel(column({field("Keywords", &memo), field("Logo", zqDialogUtils::fileEdit(logo))}));
    fields->layout()->setContentsMargins(16, 16, 16, 16);
    save(*fields, "fields");

    // Like saveModal, but with 4 seconds instead of 50 ms, to leave the browser time to show its
    // page. It has to be started before the call below, which blocks.
    QTimer::singleShot(4000, [] {
        QWidget *dialog = QApplication::activeModalWidget();
        save(*dialog, "browser");
        dialog->close();
    });
    zqie::ShowModalBrowser("Message types", "Choose which messages you want to get.", folder + "/sample.htm");
}
