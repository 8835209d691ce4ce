#include "zqDialogUtils/Validator.h"
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTextEdit>

namespace zqDialogUtils {

bool isFilled(const QWidget *field)
{
    if (const auto *line = qobject_cast<const QLineEdit *>(field))
        return !line->text().isEmpty();
    if (const auto *memo = qobject_cast<const QPlainTextEdit *>(field))
        return !memo->document()->isEmpty();
    if (const auto *memo = qobject_cast<const QTextEdit *>(field))
        return !memo->document()->isEmpty();
    const auto *box = qobject_cast<const QComboBox *>(field);
    return !box || !box->currentText().isEmpty();
}

void needsFilled(QWidget *button, const QList<QWidget *> &fields)
{
    const auto update = [button, fields] { button->setEnabled(std::ranges::all_of(fields, isFilled)); };
    for (QWidget *field : fields) {
        if (const auto *line = qobject_cast<QLineEdit *>(field))
            QObject::connect(line, &QLineEdit::textChanged, button, update);
        else if (const auto *memo = qobject_cast<QPlainTextEdit *>(field))
            QObject::connect(memo, &QPlainTextEdit::textChanged, button, update);
        else if (const auto *memo = qobject_cast<QTextEdit *>(field))
            QObject::connect(memo, &QTextEdit::textChanged, button, update);
        else if (const auto *box = qobject_cast<QComboBox *>(field))
            QObject::connect(box, &QComboBox::currentTextChanged, button, update);
    }
    update();
}

} // namespace zqDialogUtils
