#pragma once
// Conversions by the system, for every code page that it knows.
#include <QByteArray>
#include <QString>
#include <optional>

class QIODevice;

namespace zqUTF {

// Converts between two encodings, by the names of the system's converter.
class SystemConverter
{
public:
    SystemConverter(const char *from, const char *to);
    ~SystemConverter();
    SystemConverter(const SystemConverter &) = delete;
    SystemConverter &operator=(const SystemConverter &) = delete;
    explicit operator bool() const;

    std::optional<QByteArray> exactly(QByteArrayView text); // none when anything in it doesn't convert
    // What doesn't convert becomes `instead`, written in UTF-16; `unit` is the size of the source's smallest character.
    QByteArray leniently(QByteArrayView text, QByteArrayView instead, int unit);

private:
    bool advance(QByteArrayView &rest, QByteArray &result);
    void *m_handle;
};

// Empty when the system doesn't know the code page. What can't be converted becomes U+FFFD or a question mark.
QString WinStringToUnicode(QByteArrayView text, quint16 codePage);
QByteArray WinUnicodeToString(QStringView text, quint16 codePage);
bool WinValidateCodePage(quint16 codePage);

QString UnicodeComposite(const QString &text);   // é as e and its accent
QString UnicodePreComposed(const QString &text); // e and its accent as é
bool DeterminationUnicode(QByteArrayView text);  // looks like UTF-16LE
bool DeterminationUnicode(QIODevice *stream);

} // namespace zqUTF
