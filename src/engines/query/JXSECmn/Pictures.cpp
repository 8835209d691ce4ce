#include "JXSECmn/Pictures.h"
#include "platform/system/Application.h"
#include "zqStSkins/Pictures.h"

namespace JXSECmn {
namespace {

constexpr int marksOfAKind = 16, firstPictureMark = 256;

// Cells ask for them with every repaint. What the skin doesn't have yet is asked for again.
QIcon kept(const QString &name)
{
    static std::mutex guard;
    static QHash<QString, QIcon> pictures;
    const std::lock_guard lock(guard);
    QIcon &picture = pictures[name];
    if (picture.isNull())
        picture = name.endsWith(u".png") ? QIcon(platform::programFile(name)) : zqStSkins::icon(name);
    return picture;
}

QIcon markPicture(int mark, QStringView colors)
{
    const bool isColor = mark < firstPictureMark;
    const int number = isColor ? mark : mark - firstPictureMark;
    if (number < 0 || number >= marksOfAKind)
        return {};
    return kept(u"main/profiles/keyword-%1/%2"_qs.arg(isColor ? colors : u"user-image").arg(number, 2, 10, QChar(u'0')));
}

QList<QIcon> colorMarks(QIcon (*picture)(int mark))
{
    QList<QIcon> marks;
    for (int mark = 0; mark < marksOfAKind; ++mark)
        marks += picture(mark);
    return marks;
}

} // namespace

QIcon StatePicture(TStatePicture state)
{
    static constexpr const char *names[] = {"add", "remove", "up", "down", "updown", "check", "scan", "pause", "error", "update"};
    return kept(u"ranking/changes/"_qs + QLatin1String(names[state]));
}

QIcon KindPicture(int kind)
{
    static constexpr const char *files[] = {"images", "video", "news", "shopping", "patents", "places", "blogs", "discussions", "books", "realtime"};
    if (kind < 1 || kind - 2 >= std::ssize(files))
        return {};
    return kept(kind == 1 ? u"ranking/results_paid"_qs : u"Templates/SpecImages/%1.png"_qs.arg(QLatin1String(files[kind - 2])));
}

QString ColorIdToImage(int id)
{
    static const QMap<int, QString> paths{
        {-80, u"ranking/changes/add"_qs},         {-81, u"main/plugins/icons/ranking"_qs}, {-82, u"ranking/changes/updown"_qs},
        {-83, u"ranking/changes/remove"_qs},      {-85, u"ranking/changes/down-bigger"_qs},
        {-86, u"ranking/changes/up-bigger"_qs},   {-88, u"ranking/changes/check"_qs}};
    return paths.value(id);
}

QIcon ImageToLocal(int mark)
{
    return markPicture(mark, u"color");
}

QIcon ImageToConfig(int mark)
{
    return markPicture(mark, u"numbered-color");
}

QList<QIcon> GetColorList()
{
    return colorMarks(ImageToLocal);
}

QList<QIcon> GetNumberColorList()
{
    return colorMarks(ImageToConfig);
}

int GetColorIndex(int stored)
{
    static const QList<int> colors{0x00FFC0, 0x66CC66, 0x6AFA5C, 0x9999FF, 0x99CCFF, 0x99FFFF, 0xAAFBEB, 0xB5FAB5,
                                   0xCC9999, 0xCCCCFF, 0xFBAAEB, 0xFCAA3B, 0xFF9999, 0xFFCC99, 0xFFE3CC, 0xFFFFB6};
    return stored < marksOfAKind ? stored : int(colors.indexOf(stored));
}

} // namespace JXSECmn
