#pragma once
#include <QStringList>

namespace zqUtils {

// Text in one line: parts between commas, in double quotes where they hold blanks, commas or quotes.
void AddToCommaText(QString &text, QStringView part);
QString CommaText(const QStringList &parts);
QStringList SplitCommaText(QStringView text);
// The value of the first line "name=value", in any letter case; empty when there is none.
QString CommaTextValue(QStringView text, QStringView name);
// What a page's META tag names, each once. Some pages put semicolons between them, some nothing but blanks.
QStringList SplitMetaKeywords(const QString &content);
// A pattern of the commas that part a list's keywords. Those of "Matratze 1,40" don't, unless the others have no blanks behind them either.
QString KeywordComma(const QString &list);

} // namespace zqUtils
