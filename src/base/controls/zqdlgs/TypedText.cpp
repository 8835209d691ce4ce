#include "zqdlgs/TypedText.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>

namespace zqdlgs {

QString Naming(const QString &question, const QStringList &what)
{
    constexpr int shown = 5;
    QString text = question;
    if (!what.isEmpty())
        text += "\n\n" + what.first(std::min<qsizetype>(what.size(), shown)).join(u'\n');
    if (what.size() > shown)
        text += u'\n' + tr("... and %1 more.").arg(what.size() - shown);
    return text;
}

bool MayLose(QWidget *asker, const QString &caption, const QString &question, const QStringList &what)
{
    return QMessageBox::question(asker, caption, Naming(question, what), QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

bool MayDrop(QWidget *dialog, bool isTyped)
{
    return !isTyped || MayLose(dialog, tr("Confirmation"), tr("Do you want to discard the text that you have typed?"));
}

constexpr int few = 50; // signs

bool IsLongLine(const QLineEdit *field)
{
    return field->isModified() && field->text().size() > few;
}

bool MayDropTexts(QWidget *dialog)
{
    const auto isTyped = [](const QPlainTextEdit *memo) {
        return memo->document()->isModified() && (memo->blockCount() > 1 || memo->document()->characterCount() > few);
    };
    return MayDrop(dialog, std::ranges::any_of(dialog->findChildren<QPlainTextEdit *>(), isTyped)
        || std::ranges::any_of(dialog->findChildren<QLineEdit *>(), IsLongLine));
}

void LimitLength(QPlainTextEdit *memo, int most)
{
    QObject::connect(memo, &QPlainTextEdit::textChanged, memo, [=, before = memo->toPlainText().size()]() mutable {
        const QString text = memo->toPlainText();
        const qsizetype grown = text.size() - std::exchange(before, text.size());
        QTextCursor added = memo->textCursor();
        const int excess = int(std::min({text.size() - most, grown, qsizetype(added.position())}));
        if (excess <= 0 || memo->document()->isRedoAvailable()) // an undo brings back what was there
            return;
        const int from = added.position() - excess;
        added.setPosition(from - text[from].isLowSurrogate(), QTextCursor::KeepAnchor);
        added.joinPreviousEditBlock(); // one undo takes back all that was pasted
        added.removeSelectedText();
        added.endEditBlock();
        zqStSkinCtrls::tellWrong(memo, tr("This field holds %1 characters. The rest of what you added was left out.").arg(memo->locale().toString(most)));
    });
}

QTextOption::WrapMode WrapModeFor(const QString &text)
{
    const auto huge = std::search_n(text.begin(), text.end(), 10'000, QChar(u' '), [](QChar c, QChar) { return !c.isSpace(); });
    return huge == text.end() ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::WrapAnywhere;
}

void ShowStored(QPlainTextEdit *memo, const QString &text)
{
    memo->setWordWrapMode(QTextOption::WrapAnywhere); // each change of the mode lays out the text that is there, maybe a huge one
    memo->setPlainText(text);
    memo->setWordWrapMode(WrapModeFor(text));
}

} // namespace zqdlgs
