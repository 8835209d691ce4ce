#pragma once
// What a user may lose: all that can't be brought back, and long texts that are being typed.
#include <QStringList>
#include <QTextOption>

class QLineEdit;
class QPlainTextEdit;
class QWidget;

namespace zqdlgs {

// Asks before something goes for good: Enter, or a blank too many, answers "No". `what` names all that would go.
[[nodiscard]] bool MayLose(QWidget *asker, const QString &caption, const QString &question, const QStringList &what = {});
QString Naming(const QString &question, const QStringList &what); // for a box of one's own

// For the reject() of a dialog: what has been typed there goes only with the user's consent.
//
//     void reject() override
//     {
//         if (MayDrop(this, m_memo->document()->isModified()))
//             TdlgSimple3::reject();
//     }
[[nodiscard]] bool MayDrop(QWidget *dialog, bool isTyped);
[[nodiscard]] bool MayDropTexts(QWidget *dialog); // asks when any of its fields has several new lines, or a long one
bool IsLongLine(const QLineEdit *field);          // such a one, typed

// Drops what is typed or pasted beyond that many characters, and says so. A text that is longer already stays as it is. Notes that a
// tool shows when it opens need a limit: Qt takes minutes to lay out a huge line without blanks.
void LimitLength(QPlainTextEdit *memo, int most = 50'000);

// A text with such a line is broken anywhere, which is soon done.
QTextOption::WrapMode WrapModeFor(const QString &text);

// For a stored text, which may be older than the limit.
void ShowStored(QPlainTextEdit *memo, const QString &text);

} // namespace zqdlgs
