/*
 * Finds the help for a widget and shows it as a page in the browser or as a pop-up text. A context
 * number, read from the widget or its parents, picks the book, and the page is the one whose HTML
 * has that number as an id. AddHelpCommands installs an event filter for the whole application, so
 * the help keys work in dialogs too. ShowTips reads the switch that AddHelpCommands makes, so it
 * has to run later.
 */
#include "zqVaxoKrnl/window/Help.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqBase/OnlineService.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/window/AboutBox.h"
#include "zqVaxoKrnl/window/TipWindow.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/frmTeach.h"
#include <QAbstractButton>
#include <QApplication>
#include <QFileInfo>
#include <QKeyEvent>
#include <QRegularExpression>
#include <QUrl>
#include <QWhatsThis>

namespace zqVaxoKrnl {

bool OpenHelp(const QString &book, const QString &topic)
{
    // An absolute book is the folder itself; any other name is looked up below Help. A topic such
    // as "a.htm#20010" splits at the first # into page and place, and without a page index.htm is
    // opened.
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
    // The program's own range is tested first, so it wins over a tool's. Both ends of a tool's
    // range belong to it, and the first tool that fits is taken.
    if (context >= HostHelp && context < HostHelp + 10000)
        return QStringLiteral("main.chm");
    for (const auto &plugin : core::PluginManager()->Extensions(core::IPluginExtension::iid)) {
        const auto &help = plugin->Info().help;
        if (help && help->minHelpContext <= context && context <= help->maxHelpContext)
            return help->helpFile;
    }
    return {};
}

struct Topic
{
    QString page, firstParagraph;
};

// The page of the book that has the context as an id.
static std::optional<Topic> findTopic(const QString &book, int context)
{
    if (book.isEmpty())
        return {};
    // The closing quote keeps 2001 from matching id="20010". The paragraph is optional, so a page
    // without one is still found, with an empty firstParagraph. (?s) lets the match run over line
    // ends.
    const QRegularExpression place(QStringLiteral("(?s)\\bid=\"%1\"(?:.*?<p>(.*?)</p>)?").arg(context));
    const QDir folder(platform::programFile("Help/" + book));
    for (const QString &page : folder.entryList({"*.htm"}, QDir::Files)) {
        if (const auto found = place.match(QString::fromUtf8(platform::readFile(folder.filePath(page)))); found.hasMatch())
            return Topic{page, found.captured(1)};
    }
    return {};
}

bool OpenHelpContext(int context)
{
    const QString book = helpBook(context);
    // A number that no page has opens the index of its book; a number without a book opens nothing
    // and gives false.
    const auto topic = findTopic(book, context);
    return !book.isEmpty() && OpenHelp(book, topic ? topic->page + '#' + QString::number(context) : QString());
}

// Tries the nearest text set on the widget or around it, then a button's tooltip, then the first
// paragraph of the help topic. A null widget is allowed: it skips the first two and has context 0.
QString WhatsThis(const QWidget *widget)
{
    // The window itself is still asked, but not its parent, so a dialog doesn't show the text of
    // the window behind it.
    for (const QWidget *each = widget; each; each = each->isWindow() ? nullptr : each->parentWidget()) {
        if (!each->whatsThis().isEmpty())
            return each->whatsThis();
    }
    if (qobject_cast<const QAbstractButton *>(widget) && !widget->toolTip().isEmpty())
        return widget->toolTip();
    const int context = HelpContextOf(widget);
    const auto topic = findTopic(helpBook(context), context);
    // Only the tags go, the words between them stay. The \b spares tags that merely begin with an
    // a, such as abbr.
    static const QRegularExpression links("</?a\\b[^>]*>"); // they lead nowhere from a pop-up
    return topic && !topic->firstParagraph.isEmpty() ? "<p>" + QString(topic->firstParagraph).remove(links) : QString();
}

int HelpContextOf(const QWidget *widget)
{
    // Unlike WhatsThis, this goes on beyond the window, so a dialog can take the number of its
    // parent. A missing property reads as 0 and the search continues.
    for (; widget; widget = widget->parentWidget()) {
        if (const int context = widget->property("helpContext").toInt())
            return context;
        // A tool's window ends the search: the tool's lowest number stands for it, and the main
        // window's number is not reached.
        if (const auto window = core::PluginFormManager()->FindByWindow(widget)) {
            const auto &help = window->GetForm()->GetPluginHelper()->Info().help;
            return help ? help->minHelpContext : 0;
        }
    }
    return 0;
}

void GotoUrl(const QString &page)
{
    zqFileUtils::OpenAssocBrowserNewWindow(platform::serverUrl(zqVaxoUtils::GetHost()) + "/cgi-bin/goto.pl?" + page);
}

// F1 and "What's this?" in any window of the program.
class HelpRouter : public QObject
{
public:
    using QObject::QObject;
    bool eventFilter(QObject *object, QEvent *event) override
    {
        // The application's filter also sees objects that are not widgets, for which the cast
        // below would be wrong.
        if (!object->isWidgetType())
            return false;
        const auto *widget = static_cast<QWidget *>(object);
        switch (event->type()) {
        case QEvent::KeyPress:
            return keyPressed(widget, *static_cast<QKeyEvent *>(event));
        case QEvent::ShortcutOverride: // the menu only shows the key: it opens the help of the place that one is at
            // Once accepted, the key arrives as a KeyPress with its widget, instead of triggering
            // the shortcut of acHelpTopics, which knows no widget.
            event->setAccepted(static_cast<QKeyEvent *>(event)->matches(QKeySequence::HelpContents));
            return event->isAccepted();
        case QEvent::QueryWhatsThis: // with each move of the mouse; nearly everything has a topic
            event->accept();
            return true;
        case QEvent::WhatsThis:
            QWhatsThis::showText(static_cast<QHelpEvent *>(event)->globalPos(), WhatsThis(widget));
            return true;
        default:
            return false;
        }
    }

private:
    static bool keyPressed(const QWidget *widget, const QKeyEvent &key)
    {
        if (const QWidget *tool = HostForm() ? HostForm()->FrontTool() : nullptr; tool && widget->isAncestorOf(tool))
            widget = tool; // nothing in it has the focus
        if (key.matches(QKeySequence::WhatsThis))
            QWhatsThis::enterWhatsThisMode();
        else if (key.matches(QKeySequence::HelpContents))
            OpenHelpContext(HelpContextOf(widget)) || OpenHelpContext(HostHelp);
        else
            return false;
        // Otherwise the key could go on to the parent widget and come through this filter again.
        return true;
    }
};

void AddHelpCommands(THostForm &form)
{
    form.setProperty("helpContext", HostHelp);
    // The form owns the router, and Qt drops the filter when the router is deleted.
    qApp->installEventFilter(new HelpRouter(&form));
    zqStSkins::SkinManager().RegisterEvent("HelpLink", [](QObject *sender, auto &) {
        QWhatsThis::showText(QCursor::pos(), WhatsThis(qobject_cast<QWidget *>(sender)));
    });
    form.AddCommand("acWhatsThis", {.text = tr("What's this?"), .shortcut = QKeySequence::WhatsThis},
                    [](const QString &) { QWhatsThis::enterWhatsThisMode(); });
    form.AddCommand("acHelpTopics", {.text = tr("&Help Topics"), .hint = tr("Get detailed help"), .picture = "main/dialog/help",
                                     .shortcut = QKeySequence::HelpContents},
                    [](const QString &context) { OpenHelpContext(context.isEmpty() ? HostHelp : context.toInt()); });
    // The command keeps just the pointer to page, so it must be a literal or something else that
    // outlives the command.
    const auto addPage = [&form](const char *name, const char *text, const char *hint, const char *page) {
        form.AddCommand(name, {.text = tr(text), .hint = tr(hint)}, [page](const QString &) { GotoUrl(page); });
    };
    if (zqBase::HasOnlineService()) {
        addPage("acHelpWebSite", "Sorvane Home Page", "Visit Sorvane on the Web", "home");
        addPage("acHelpOnline", "Sorvane Online", "Open your projects on the Web", "online");
        addPage("acHelpMailSupport", "Contact Support", "Contact Sorvane Support", "csup");
        addPage("acManualDownload", "Quick Start Guide download", "Sorvane Quick Start download", "qsg");
    }
    if (QFileInfo::exists(platform::programFile("Help/Video-Tutorial.chm/vid_gen.htm")))
        form.AddCommand("acTeachMe", {.text = tr("Sorvane: Video Tour")}, [](const QString &) { zqdlgs::ShowTeachMe("vid_gen"); });
    form.AddCommand("acHelpAbout", {.text = tr("&About Sorvane")}, [&form](const QString &) { TAboutBox(&form).exec(); });
    form.AddSwitch("miShowTips", tr("Show Tips on Start"));
}

void ShowTips()
{
    static bool shown = false;
    QAction *wanted = HostForm()->Command("miShowTips");
    // The exchange is evaluated first, so the one chance of a run is used up even while the switch
    // is off. Turning it on later has no effect before the next run.
    if (std::exchange(shown, true) || !wanted->isChecked())
        return;
    TTipWindow window(HostForm());
    if (!window.HasTips())
        return;
    window.exec();
    wanted->setChecked(window.ShowTips());
}

} // namespace zqVaxoKrnl
