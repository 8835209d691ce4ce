#pragma once
// Cells look as the style sheet of the HTML reports says, as far as Excel can.
#include "XLSWritePackage/Workbook.h"
#include "zqStSkins/cssUtils.h"

namespace jxReportTree {

using XLSWritePackage::TCellStyle;
using zqStSkins::cssProperties;

void ApplyCss(TCellStyle &style, const cssProperties &properties);

class TcellStyles
{
public:
    explicit TcellStyles(const QString &sheet);

    struct Look
    {
        QString classes{}; // with blanks between them; a later one overrides; links have the class "a"
        QString local{};   // a style attribute
        QString align{};   // "left", "right", "center", "justify"
    };
    const TCellStyle &style(const Look &look);

private:
    QHash<QString, cssProperties> m_classes;
    QHash<QString, TCellStyle> m_styles;
};

} // namespace jxReportTree
