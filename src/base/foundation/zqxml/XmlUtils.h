#pragma once
#include "zqxml/Xml.h"
#include <QVariant>

namespace zqxml {

// An XPath expression with values in the place of %s and %d: xmlfmt("rows[@ref_id=\"%s\"]", {id}).
// A value between double quotes becomes an XPath text whatever it holds; others are names or numbers and go in as they are.
QString xmlfmt(QStringView format, const QVariantList &values);

// Follows a path such as "site/pages" by the first child of each name.
TXmlNode xmlEvalFirstChild(TXmlNode node, QStringView path);

} // namespace zqxml
