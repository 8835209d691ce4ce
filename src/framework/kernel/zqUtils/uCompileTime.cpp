#include "zqUtils/uCompileTime.h"
#include <QCoreApplication>

namespace zqUtils {

QString FileVersionString()
{
    QStringList numbers = QCoreApplication::applicationVersion().split(u'.');
    while (numbers.size() < 4)
        numbers += QStringLiteral("0");
    return numbers.join(u'.');
}

} // namespace zqUtils
