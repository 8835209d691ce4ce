#pragma once
#include <QString>

namespace zqUtils {

// Positions count from 1; 0 means that there is none.
int GetToken(const QString &token, const QString &text);   // two past a tag's name: after "<b " for b
int GetCloseToken(int start, const QString &text);         // of what stands before "/>", counted from the start
QString BoolToStr(bool value);                             // "0" or "1"
bool StrToBool(const QString &text);

// Ends lines at one of the characters so that they fit, where they have one; breaks that are there already stay.
QString WrapText(const QString &line, const QString &lineBreak, const QString &breakCharacters, int maximumColumn);

} // namespace zqUtils
