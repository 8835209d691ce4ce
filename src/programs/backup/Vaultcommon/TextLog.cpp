#include "Vaultcommon/TextLog.h"
#include "Vaultcommon/Config.h"
#include <sys/file.h>

namespace Vaultcommon {

TdbmTextLogEventHandler::TdbmTextLogEventHandler() : m_file(ExpandPathMacros("%COREPATH%/DB/Vaultry/Vaultconsole.log"))
{
    if (m_file.open(QIODevice::Append | QIODevice::Unbuffered) && flock(m_file.handle(), LOCK_EX | LOCK_NB) == 0)
        m_file.write(m_file.size() ? "\r\n" : "\xEF\xBB\xBF");
    else
        m_file.close();
}

void TdbmTextLogEventHandler::Handle(const Ref<InamedValues> &values)
{
    if (!m_file.isOpen())
        return;
    QByteArray rest = values->GetValue("message").toString().toUtf8();
    while (!rest.isEmpty()) {
        const qsizetype end = rest.indexOf("\r\n");
        const QByteArray piece = end < 0 ? rest : rest.first(end + 2);
        const QString time = m_atLineStart ? QDateTime::currentDateTime().toString(u"yyyy-MM-dd hh:mm:ss ") : QString();
        m_file.write(time.toUtf8() + piece);
        m_atLineStart = end >= 0;
        rest.remove(0, piece.size());
    }
}

} // namespace Vaultcommon
