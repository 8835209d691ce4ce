#pragma once
// The text styles of the skin's style sheet.
#include "zqStSkins/SliceStyles.h"

namespace zqStSkins {

// The style of a class of the sheet ("text", "hint_text"), with a sub-class as "class.sub". The pointer is good for ever:
// another sheet fills the same style anew.
const TSliceStyles *getStyle(const QString &name, const QString &subClass = {});
QString getStyleName(const TSliceStyles *style); // one that getStyle() takes for it
void ReLoadStyle(const QString &sheet);

} // namespace zqStSkins
