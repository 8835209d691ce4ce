#pragma once
// The host's main window and the services reached through it, and what the pages that the suite makes share. The program folder
// is platform::programFolder(), the database of a module platform::openDatabase().
#include "core/Jobs.h"
#include "core/Logmessages.h"
#include "platform/threads/Messages.h"

class QWidget;

namespace zqVaxoUtils {

// Set by the host when its window is made; 0 and none elsewhere.
platform::Handle &MainFormHandle();
QWidget *&ProjectBoxPlacement(); // the panel that holds the project selection box

QString GetHost(); // the online service's address; the switch -host NAME chooses another one of the registry's

// Files of the pages that the suite makes; escaped for a link when asked.
QString GetCSSFilename(bool escape = false); // the style that the user chose for reports
QString GetUICSSFilename(bool escape = false);
QString GetLogoFilename(bool escape = false);
QString GetSorvaneUserAgentTag(); // " Sorvane/1.0.0.0"
QList<std::pair<QString, QString>> ReportLanguages(); // names and codes of those that reports can be translated into

Ref<core::IJobManager> GetJobManager();

// Writes into the host's log, with the time of the call. Plain text needs no care; core::withLinks() is for texts with links. Nothing
// happens without a log manager.
void MessageToMeX(const QString &source, int projectId, const core::LogText &text, int kind, const QString &data = {});

// A message box of the main window in its own time, once while it waits; a balloon while the window is hidden. With `accepted` the
// box can be cancelled. Any thread.
void ShowMessageAsync(const QString &text, const QString &caption, core::LogKind kind, std::function<void()> accepted = {});

bool ValidateEMail(const QString &address);
QStringList SplitEMails(const QString &list); // at commas, semicolons and spaces

} // namespace zqVaxoUtils
