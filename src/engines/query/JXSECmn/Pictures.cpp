#include "JXSECmn/Pictures.h"
#include "platform/system/Application.h"
#include "zqStSkins/Pictures.h"

namespace JXSECmn {
namespace {

constexpr int marksOfAKind = 16, firstPictureMark = 256;

QIcon markPicture(int mark, const QList<QIcon> &colors)
{
    static const QList<QIcon> userPictures = zqStSkins::iconSet(u"main/profiles/keyword-user-image"_qs);
    return mark < firstPictureMark ? colors.value(mark) : userPictures.value(mark - firstPictureMark);
}

} // namespace

QIcon StatePicture(TStatePicture state)
{
    static constexpr const char *names[] = {"add", "remove", "up", "down", "updown", "check", "scan", "pause", "error", "update"};
    return zqStSkins::icon(u"ranking/changes/"_qs + QLatin1String(names[state]));
}

QIcon KindPicture(int kind)
{
    static const QList<QIcon> kinds = [] {
        QList<QIcon> list{QIcon(), zqStSkins::icon(u"ranking/results_paid"_qs)};
        for (const char *name : {"images", "video", "news", "shopping", "patents", "places", "blogs", "discussions", "books", "realtime"})
            list += QIcon(platform::programFile(u"Templates/SpecImages/%1.png"_qs.arg(QLatin1String(name))));
        return list;
    }();
    return kinds.value(kind);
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
    return markPicture(mark, GetColorList());
}

QIcon ImageToConfig(int mark)
{
    return markPicture(mark, GetNumberColorList());
}

QList<QIcon> GetColorList()
{
    static const QList<QIcon> colors = zqStSkins::iconSet(u"main/profiles/keyword-color"_qs);
    return colors;
}

QList<QIcon> GetNumberColorList()
{
    static const QList<QIcon> colors = zqStSkins::iconSet(u"main/profiles/keyword-numbered-color"_qs);
    return colors;
}

int GetColorIndex(int stored)
{
    static const QList<int> colors{0x00FFC0, 0x66CC66, 0x6AFA5C, 0x9999FF, 0x99CCFF, 0x99FFFF, 0xAAFBEB, 0xB5FAB5,
                                   0xCC9999, 0xCCCCFF, 0xFBAAEB, 0xFCAA3B, 0xFF9999, 0xFFCC99, 0xFFE3CC, 0xFFFFB6};
    return stored < marksOfAKind ? stored : int(colors.indexOf(stored));
}

} // namespace JXSECmn
