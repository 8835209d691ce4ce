#pragma once
// Objects whose values are kept by name in a document: an archive that can hold several of them, each in a stream of its own.
#include <QVariantMap>

namespace Gradecommon {

class TWideDocStre
{
public:
    virtual ~TWideDocStre() = default;
    QString Root; // in front of every file name
    QString RepStream = QStringLiteral("default");

    // Other processes may use the same document: each call has it for itself.
    [[nodiscard]] bool LoadFromDocFile(const QString &fileName, const QString &stream = {}); // false: no such document or stream
    void SaveToDocFile(const QString &fileName);                                             // anew, with this stream alone
    void SaveToDocFile2(const QString &fileName, const QString &stream); // into a document that exists, otherwise nothing

protected:
    virtual QVariantMap published() const = 0;
    virtual void publish(const QVariantMap &values) = 0; // absent ones keep their value
};

} // namespace Gradecommon
