#pragma once
#include <QDir>
#include <QString>
#include <functional>

namespace zqUtils {

QString Before(const QString &text, const QString &sub); // the whole text when it has no such part
QString After(const QString &text, const QString &sub);
void SplitPos(const QString &text, const QString &separator, QString &left, QString &right);

// The parts between separators, counted from 1; with merge a run of separators counts once.
int NumToken(QStringView text, QChar separator, bool merge = false);
QString Token(QStringView text, QChar separator, int number, bool merge = false);
// Calls for each part until one answers true.
bool TokenEval(const QString &text, QChar separator, const std::function<bool(const QString &)> &function, bool skipEmpty = false);
int StrInList(const QString &list, const QString &text, QChar separator); // its place from 1, 0 when it isn't there
QString ZStr(int number, int width); // with zeros before it

// Calls for each match of a mask such as "/home/me/*.txt" until one answers true.
bool EnumFiles(const QString &mask, const std::function<bool(const QFileInfo &)> &function, QDir::Filters kinds = QDir::Files);
QString JustFileName(const QString &path); // without folder and extension
bool ForceDeleteFile(const QString &fileName); // also one that is read-only
QString TempPath();                            // ends with a slash, as ExePath() does
QString TempFileName();                        // of a new, empty file, which is the caller's
QString CorrectFileName(const QString &text);  // blanks in place of what some system refuses in a name
QString ExePath();
bool FileLocked(const QString &fileName);
QString WinErrorToStr(int code); // empty when the system has no text
QString LastErrorToStr();

QString ByteToHex(quint8 byte);
QString BufToHex(const QByteArray &bytes);
QByteArray HexToBuf(const QString &hex); // none when anything else than digits is in it

} // namespace zqUtils
