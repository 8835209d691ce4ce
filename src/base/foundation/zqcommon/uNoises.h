#pragma once
// The tools' sounds. The settings ("Mute" of "KERNEL" and of each plug-in, its "WAV.File") are read when a sound is due, so there
// is nothing to prepare and nothing to tell after a change.
#include <QString>
#include <optional>

namespace zqcommon {

void Noise(const QString &tool); // by the plug-in's name, when it has something to tell; silent when it can't play

// What that plays: none while muted, which all are at first; empty for the desktop's own sound.
std::optional<QString> SoundFile(const QString &tool);

// Plays at once, also while sounds are muted; the one before it falls silent.
void PlaySoundFromFile(const QString &file);

} // namespace zqcommon
