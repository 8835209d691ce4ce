#pragma once
// Pieces of pages and addresses, for reports.
#include <QStringList>

class QWidget;

namespace Gradecommon {

QStringList GetPagesList(const QString &html, const QString &host); // the paths that it links to on that host, sorted

// A rule "A","B","C" gives A, and cuts the text down to what lies from the match of B up to that of C, which may be missing.
// Any other rule is its own result.
QString ParsRe(const QString &rule, QString &text);

QString PrepareCommaText(QString text); // without quotes and empty items
QString LongUrlFormater(QString text);  // may break after slashes and full stops
QString DelHttpInUrl(const QString &url);
QString GetPageFromURL(const QString &delimiters, const QString &url); // its last part without query and fragment; else "/"

bool SaveProfileQuery(QWidget *parent, const QString &profile); // asks whether its changes are to be kept

} // namespace Gradecommon
