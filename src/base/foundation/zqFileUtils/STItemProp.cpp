/*
 * Hands files to the desktop through Qt, GIO and the session bus. The context menu gathers the
 * choices, then passes the chosen verb to PerformVerb, which picks the Qt call, the bus call or
 * the clipboard; "Open With" entries bypass the verbs and launch their application directly. Local
 * paths become encoded file URLs on the way to other programs. Failures come back as false from
 * the verb functions, while the menu and the launching turn them into exceptions.
 */
#include "zqFileUtils/STItemProp.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QClipboard>
#include <QDesktopServices>
#include <QFile>
#include <QGuiApplication>
#include <QMenu>
#include <QMimeData>
#include <QMimeDatabase>
#include <QUrl>
#include <gio/gio.h>

namespace zqFileUtils {

namespace {

using Application = std::shared_ptr<GAppInfo>;

QByteArrayList addresses(const QStringList &files)
{
    QByteArrayList result;
    for (const QString &file : files)
        result += QUrl::fromLocalFile(file).toEncoded();
    return result;
}

QList<Application> applicationsFor(const QString &file)
{
    const QByteArray type = QMimeDatabase().mimeTypeForFile(file).name().toUtf8();
    GList *const found = g_app_info_get_recommended_for_type(type.constData());
    QList<Application> result;
    // The call hands over a reference to each application, which the shared pointer takes on. That
    // is why only the list's nodes are freed afterwards.
    for (GList *each = found; each; each = each->next)
        result += Application(G_APP_INFO(each->data), g_object_unref);
    g_list_free(found);
    return result;
}

void launch(const Application &application, const QStringList &files)
{
    // The list below borrows the character data of these byte arrays, so they must outlive the
    // launch.
    const QByteArrayList uris = addresses(files);
    GList *list = nullptr;
    for (const QByteArray &uri : uris)
        list = g_list_append(list, const_cast<char *>(uri.constData()));
    GError *error = nullptr;
    g_app_info_launch_uris(application.get(), list, nullptr, &error);
    g_list_free(list);
    if (error) {
        const QString why = QString::fromUtf8(error->message);
        // The message was copied first, because freeing the error frees its text too.
        g_error_free(error);
        throw Exception(tr("Cannot start %1: %2").arg(QString::fromUtf8(g_app_info_get_name(application.get())), why));
    }
}

bool showProperties(const QStringList &files)
{
    // Without a session bus there is nobody to ask, and the answer is false.
    GDBusConnection *const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus)
        return false;
    const QByteArrayList uris = addresses(files);
    GVariantBuilder list;
    g_variant_builder_init(&list, G_VARIANT_TYPE("as"));
    for (const QByteArray &uri : uris)
        g_variant_builder_add(&list, "s", uri.constData());
    // This blocks the calling thread until the file manager answers, for five seconds at most. The
    // call consumes the parameters, and with them the builder, so neither is released here.
    GVariant *const answer = g_dbus_connection_call_sync(
        bus, "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1", "ShowItemProperties",
        g_variant_new("(ass)", &list, ""), nullptr, G_DBUS_CALL_FLAGS_NONE, 5000, nullptr, nullptr);
    if (answer)
        g_variant_unref(answer);
    g_object_unref(bus);
    // The pointer is already released and serves only as a yes or no: null means that the call
    // failed or timed out.
    return answer;
}

void toClipboard(const QStringList &files, bool cut)
{
    auto *data = new QMimeData;
    QList<QUrl> urls;
    for (const QString &file : files)
        urls += QUrl::fromLocalFile(file);
    data->setUrls(urls);
    // Each family of file managers has its own way to tell moving from copying.
    data->setData("x-special/gnome-copied-files", (cut ? "cut\n" : "copy\n") + addresses(files).join('\n'));
    data->setData("application/x-kde-cutselection", cut ? "1" : "0");
    // The clipboard takes ownership of the data, so it isn't deleted here.
    QGuiApplication::clipboard()->setMimeData(data);
}

} // namespace

bool PerformDefaultAction(const QStringList &files)
{
    // The check for emptiness is needed because all_of is true for an empty list. The first file
    // that fails ends the loop, and those after it aren't opened.
    return !files.isEmpty()
        && std::ranges::all_of(files, [](const QString &file) { return QDesktopServices::openUrl(QUrl::fromLocalFile(file)); });
}

bool PerformVerb(const QString &verb, const QStringList &files)
{
    if (files.isEmpty())
        return false;
    if (verb == "open")
        return PerformDefaultAction(files);
    // Stops at the first file that can't be moved; those before it stay in the trash.
    if (verb == "delete")
        return std::ranges::all_of(files, [](const QString &file) { return QFile::moveToTrash(file); });
    if (verb == "properties")
        return showProperties(files);
    if (verb != "cut" && verb != "copy")
        return false;
    toClipboard(files, verb == "cut");
    return true;
}

bool DisplayContextMenu(const QStringList &files, const QPoint &globalPosition, QWidget *owner)
{
    if (files.isEmpty())
        return false;
    QMenu menu; // the tool may end its work meanwhile
    // exec() below runs its own event loop, in which the owner may be destroyed. Closing the menu
    // then makes exec() return without a choice.
    QObject::connect(owner, &QObject::destroyed, &menu, &QMenu::close);
    const auto add = [&](const QString &text, const QString &verb) { menu.addAction(text)->setData(verb); };
    add(tr("&Open"), "open");
    // The first file alone decides which applications are offered, though the chosen one receives
    // all of the files.
    const QList<Application> applications = applicationsFor(files.first());
    QMenu *const with = applications.isEmpty() ? nullptr : menu.addMenu(tr("Open &With"));
    for (const Application &application : applications) {
        // An application's name may hold an "&", which isn't a short-cut.
        with->addAction(QString::fromUtf8(g_app_info_get_name(application.get())).replace(u'&', u"&&"_qs), owner,
                        [application, files] { launch(application, files); });
    }
    menu.addSeparator();
    add(tr("Cu&t"), "cut");
    add(tr("&Copy"), "copy");
    menu.addSeparator();
    add(tr("Move to Tras&h"), "delete");
    // Stays null for several files, which is why the comparison after exec() first tests that
    // something was chosen.
    QAction *const rename = files.size() == 1 ? menu.addAction(tr("&Rename")) : nullptr;
    menu.addSeparator();
    add(tr("P&roperties"), "properties");

    QAction *const chosen = menu.exec(globalPosition);
    if (chosen && chosen == rename)
        return true;
    // An "Open With" entry carries no data, so its verb is empty and nothing more is done for it
    // here.
    const QString verb = chosen ? chosen->data().toString() : QString();
    if (!verb.isEmpty() && !PerformVerb(verb, files))
        throw Exception(tr("The desktop could not do this with %1").arg(files.join(", ")));
    return false;
}

QString DefaultApplication(const QString &mimeType)
{
    // A shared pointer with its own deleter calls it even for null, which g_object_unref doesn't
    // accept; hence the test.
    const Application found(g_app_info_get_default_for_type(qUtf8Printable(mimeType), false), [](GAppInfo *info) {
        if (info)
            g_object_unref(info);
    });
    return found ? QString::fromUtf8(g_app_info_get_name(found.get())) : QString();
}

} // namespace zqFileUtils
