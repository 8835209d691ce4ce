#pragma once
#include <QPlainTextEdit>

namespace zqSourceEdit {

// The text with places that are those of the cursor; toPlainText() would make plain blanks of those that don't break.
inline QString TextOf(const QPlainTextEdit *edit)
{
    return edit->document()->toRawText().replace(QChar::ParagraphSeparator, '\n');
}

} // namespace zqSourceEdit
