#pragma once
// What goes into the templates of reports. Their tokens are replaced as plain text, and each has a "_" or a "%" in it.
#include "Gradecommon/TemplateParser.h"

namespace Gradecore {

struct TPageSource;

// Anybody's text, also for an attribute: in a report it is neither markup nor a token.
QString HtmlEscape(QStringView text);
QString BreakableText(QStringView text); // the same, not for an attribute: long words may break, and don't widen their table

QString LocalNumber(const QString &value); // "12.5%" as the user writes it; other texts stay

QString LastPathSegment(const QString &address); // "/" when it ends with one
QString PageLinkCell(const QString &address, const QString &shown); // takes plain texts; only web addresses and paths are links
QString PageCell(const TPageSource &page, const QString &shown);    // also tells where the page has led, and what wasn't seen
QString ErrorHelpLink(const QString &code);                         // escaped
QString ErrorCell(const QString &code);                             // "Error 404", leading to its help

// Reads a report's .cfg, which data/analyser/README.md describes. Throws when it can't.
void LoadReportConfig(Gradecommon::TWideTemplateParser &parser, const QString &fileName);

// For the screen, since a report of a megabyte takes seconds to lay out: its long lists and texts end early, with a link to
// `wholeLink`. A report of usual size stays as it is.
QString Abridged(const QString &report, const QString &wholeLink);

} // namespace Gradecore
