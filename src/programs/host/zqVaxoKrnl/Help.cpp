#include "zqVaxoKrnl/Help.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "framework/contracts/Hubcfg.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqVaxoKrnl/AboutBox.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/TipWindow.h"
#include <QApplication>
#include <QFileInfo>
#include <QKeyEvent>
#include <QUrl>

namespace zqVaxoKrnl {

bool OpenHelp(const QString &book, const QString &topic)
{
    const QString folder = QFileInfo(book).isAbsolute() ? book : platform::programFile("Help/" + book);
    const QString page = topic.section(u'#', 0, 0);
    QUrl url = QUrl::fromLocalFile(folder + '/' + (page.isEmpty() ? QStringLiteral("index.htm") : page));
    if (!QFileInfo::exists(url.toLocalFile()))
        return false;
    if (const QString place = topic.section(u'#', 1); !place.isEmpty())
        url.setFragment(place);
    return zqFileUtils::OpenAssocBrowserNewWindow(url.toString(QUrl::FullyEncoded));
}

static QString helpBook(int context)
{
    if (context >= HostHelp && context < HostHelp + 10000)
        return QStringLiteral("main.chm");
    for (const auto &plugin : core::PluginManager()->Extensions(core::IPluginExtension::iid)) {
        const auto &help = plugin->Info().help;
        if (help && help->minHelpContext <= context && context <= help->maxHelpContext)
            return help->helpFile;
    }
    return {};
}

bool OpenHelpContext(int context)
{
    const QString book = helpBook(context);
    return !book.isEmpty() && (OpenHelp(book, QString::number(context) + ".htm") || OpenHelp(book));
}

int HelpContextOf(const QWidget *widget)
{
    for (; widget; widget = widget->parentWidget()) {
        if (const int context = widget->property("helpContext").toInt())
            return context;
        if (const auto window = core::PluginFormManager()->FindByWindow(widget)) {
            const auto &help = window->GetForm()->GetPluginHelper()->Info().help;
            return help ? help->minHelpContext : 0;
        }
    }
    return 0;
}

static QString serviceHost()
{
    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    return settings->ReadPomviaProfile(settings->LastProfile()).Host;
}

void GotoUrl(const QString &page)
{
    zqFileUtils::OpenAssocBrowserNewWindow(platform::serverUrl(serviceHost()) + "/cgi-bin/goto.pl?" + page);
}

// F1 in any window of the program.
class HelpKey : public QObject
{
public:
    using QObject::QObject;
    bool eventFilter(QObject *object, QEvent *event) override
    {
        if (event->type() != QEvent::KeyPress || !object->isWidgetType()
            || !static_cast<QKeyEvent *>(event)->matches(QKeySequence::HelpContents))
            return false;
        OpenHelpContext(HelpContextOf(static_cast<QWidget *>(object))) || OpenHelpContext(HostHelp);
        return true;
    }
};

void AddHelpCommands(THostForm &form)
{
    form.setProperty("helpContext", HostHelp);
    qApp->installEventFilter(new HelpKey(&form));
    form.AddCommand("acHelpTopics", {.text = tr("&Help Topics"), .hint = tr("Get detailed help"), .picture = "main/dialog/help"},
                    [](const QString &context) { OpenHelpContext(context.isEmpty() ? HostHelp : context.toInt()); });
    const auto addPage = [&form](const char *name, const char *text, const char *hint, const char *page) {
        form.AddCommand(name, {.text = tr(text), .hint = tr(hint)}, [page](const QString &) { GotoUrl(page); });
    };
    if (!serviceHost().isEmpty()) {
        addPage("acHelpWebSite", "Sorvane Home Page", "Visit Sorvane on the Web", "home");
        addPage("acHelpMailSupport", "Contact Support", "Contact Sorvane Support", "csup");
        addPage("acManualDownload", "Quick Start Guide download", "Sorvane Quick Start download", "qsg");
    }
    form.AddCommand("acHelpAbout", {.text = tr("&About Sorvane")}, [&form](const QString &) { TAboutBox(&form).exec(); });
    form.AddSwitch("miShowTips", tr("Show Tips on Start"));
}

void ShowTips()
{
    static bool shown = false;
    QAction *wanted = HostForm()->Command("miShowTips");
    if (std::exchange(shown, true) || !wanted->isChecked())
        return;
    TTipWindow window(HostForm());
    if (!window.HasTips())
        return;
    window.exec();
    wanted->setChecked(window.ShowTips());
}

} // namespace zqVaxoKrnl
