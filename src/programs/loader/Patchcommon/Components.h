#pragma once
// The updater's own files, which the answer to "soft" may offer ahead of the update:
//
//     PATCHNET=https://…     and PATCHNET.VER, .SIZE, .CRC, .SHA256, .TIMESTAMP
//
// Two of them are in use while they are downloaded. These wait beside the installed one as <name>.$$$.
#include "Patchcommon/FileVersion.h"
#include "Patchcommon/UpdateAnswer.h"

namespace Patchcommon {

enum TComponentKind { PATCHSERVICE, PATCHENGINE, PATCHNET, SORVANE };

struct TComponent
{
    TComponent(TComponentKind kind, const TUpdateAnswer &answer); // of an answer whose signature has been checked
    static TComponent Kept(TComponentKind kind);                  // as the answer that was kept offers it; throws

    bool IsNewer() const; // than the installed one
    bool IsWaiting() const;
    void Put(const QString &from, const QString &to) const; // in one step; throws unless `from` is the signed file

    QString Name, URL;
    qint64 SIZE, TIMESTAMP;
    std::optional<quint32> CRC;
    QByteArray SHA256;
    TVersion VER;
    QString Installed, Target; // the second is the first, or where it waits
};

QString WaitingFile(TComponentKind kind);

} // namespace Patchcommon
