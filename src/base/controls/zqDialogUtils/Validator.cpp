#include "zqDialogUtils/Validator.h"
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QRegularExpressionValidator>
#include <QTextEdit>

namespace zqDialogUtils {

namespace {

class PatternValidator : public QRegularExpressionValidator
{
    using QRegularExpressionValidator::QRegularExpressionValidator;
    State validate(QString &text, int &position) const override
    {
        text = text.trimmed();
        position = std::min(position, int(text.size()));
        return QRegularExpressionValidator::validate(text, position);
    }
};

} // namespace

bool isFilled(const QWidget *field)
{
    if (const auto *line = qobject_cast<const QLineEdit *>(field))
        return !line->text().isEmpty();
    if (const auto *memo = qobject_cast<const QPlainTextEdit *>(field))
        return !memo->document()->isEmpty();
    if (const auto *memo = qobject_cast<const QTextEdit *>(field))
        return !memo->document()->isEmpty();
    if (const auto *list = qobject_cast<const QListWidget *>(field))
        return list->currentRow() > 0;
    const auto *box = qobject_cast<const QComboBox *>(field);
    return !box || !box->currentText().isEmpty();
}

void needsFilled(QWidget *button, const QList<QWidget *> &fields, std::function<bool(const QWidget *)> isValid)
{
    const auto update = [button, fields, isValid = std::move(isValid)] { button->setEnabled(std::ranges::all_of(fields, isValid)); };
    for (QWidget *field : fields) {
        if (const auto *line = qobject_cast<QLineEdit *>(field))
            QObject::connect(line, &QLineEdit::textChanged, button, update);
        else if (const auto *memo = qobject_cast<QPlainTextEdit *>(field))
            QObject::connect(memo, &QPlainTextEdit::textChanged, button, update);
        else if (const auto *memo = qobject_cast<QTextEdit *>(field))
            QObject::connect(memo, &QTextEdit::textChanged, button, update);
        else if (const auto *box = qobject_cast<QComboBox *>(field))
            QObject::connect(box, &QComboBox::currentTextChanged, button, update);
        else if (const auto *list = qobject_cast<QListWidget *>(field))
            QObject::connect(list, &QListWidget::currentRowChanged, button, update);
    }
    update();
}

void takesOnly(QLineEdit *field, const QString &pattern)
{
    field->setValidator(new PatternValidator(QRegularExpression(pattern), field));
}

void splitPort(QLineEdit *address, std::function<void(const QString &)> take)
{
    QObject::connect(address, &QLineEdit::editingFinished, address, [address, take = std::move(take)] {
        static const QRegularExpression both(R"(^(.*[^:]):(\d+)/*\s*$)");
        if (const auto typed = both.match(address->text()); typed.hasMatch()) {
            take(typed.captured(2));
            address->setText(typed.captured(1));
        }
    });
}

} // namespace zqDialogUtils
