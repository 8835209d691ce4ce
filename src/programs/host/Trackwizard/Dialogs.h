#pragma once
// What the wizard opens. None: the user has cancelled.
#include "Trackpages/Settings.h"

namespace Trackwizard {

// Unsent: OK takes them also when nothing is changed.
std::optional<QList<Trackpages::TUrlMask>> EditURLMasks(const QList<Trackpages::TUrlMask> &masks, const QString &siteUrl, bool unsent);
std::optional<QString> EditScriptLocation(const QString &location, const QString &siteUrl);
void ShowScript(const QString &caption, const QString &text, const QString &remark = {});
void PreviewPage(const QString &path);

} // namespace Trackwizard
