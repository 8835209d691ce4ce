#pragma once
// The style sheets of skins. A selector is one whole key: "td.grid:hover" has nothing to do with "td", lists and descendants
// mean nothing, and of two rules with one selector the first counts.
#include <QHash>
#include <QMap>

namespace zqStSkins {

using cssProperties = QMap<QString, QString>; // values by the property's name in lower case, in whose order they apply

QHash<QString, cssProperties> ParseCss(QString sheet); // by the selector in lower case

} // namespace zqStSkins
