#pragma once
#include <QByteArray>

namespace platform {

// What a mail or FTP server answers, which may take several lines: "550-5.1.1 Nobody has this name. See", "550 5.1.1 http://a.test/"
class ServerReply
{
public:
    void hear(const QByteArray &line)
    {
        const QByteArray code = line.left(3), mark = line.mid(3, 1);
        if (!m_goesOn) {
            m_text = (code + ' ' + line.mid(4)).trimmed();
            m_goesOn = mark == "-";
            return;
        }
        const bool hasCode = code == m_text.left(3) && (mark.isEmpty() || mark == " " || mark == "-");
        m_goesOn = !hasCode || mark == "-";
        QByteArray more = hasCode ? line.mid(4) : line;
        const QByteArray detail = m_text.mid(4, m_text.indexOf(' ', 4) - 4); // "5.1.1" in each line, too
        if (detail.contains('.') && detail.front() == code.front() && more.startsWith(detail))
            more.remove(0, detail.size());
        m_text += ' ' + more.trimmed();
    }
    int code() const { return m_text.left(3).toInt(); }
    const QByteArray &text() const { return m_text; }

private:
    QByteArray m_text;
    bool m_goesOn = false;
};

} // namespace platform
