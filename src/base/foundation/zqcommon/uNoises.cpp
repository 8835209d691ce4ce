/*
 * Plays the sound that is due for a tool, through libcanberra. Noise asks SoundFile, which reads
 * the settings afresh at each call, and hands the answer to PlaySoundFromFile, which ends in play
 * with its one context for the whole process. Noise swallows an Exception on the way, while
 * PlaySoundFromFile lets it reach the caller.
 */
#include "zqcommon/uNoises.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoUtils/uStorage.h"
#include <QFile>
#include <canberra.h>

namespace zqcommon {

namespace {

void play(const char *kind, const QByteArray &sound)
{
    static ca_context *const context = [] {
        ca_context *made = nullptr;
        ca_context_create(&made);
        return made;
    }();
    constexpr int only = 1;
    ca_context_cancel(context, only);
    const int result = ca_context_play(context, only, kind, sound.constData(), nullptr);
    if (result != CA_SUCCESS)
        throw Exception(tr("Cannot play the sound %1: %2").arg(QString::fromUtf8(sound), QString::fromUtf8(ca_strerror(result))));
}

} // namespace

std::optional<QString> SoundFile(const QString &tool)
{
    zqVaxoUtils::TZQStorage settings;
    // A sound needs "Mute" to be false in both groups, since a value that is not set counts as
    // true.
    for (const QString &group : {u"KERNEL"_qs, tool}) {
        if (settings.ReadVariant(group, "Mute", true).toBool())
            return {};
    }
    return settings.ReadVariant(tool, "WAV.File").toString().replace("%COREPATH%", platform::programFolder()).replace(u'\\', u'/');
}

void Noise(const QString &tool)
{
    try {
        if (const auto file = SoundFile(tool))
            PlaySoundFromFile(*file);
    } catch (const Exception &) {
        // A missing sound is no reason to disturb the work that it tells about.
    }
}

void PlaySoundFromFile(const QString &file)
{
    if (file.isEmpty())
        return play(CA_PROP_EVENT_ID, "complete");
    play(CA_PROP_MEDIA_FILENAME, QFile::encodeName(file));
}

} // namespace zqcommon
