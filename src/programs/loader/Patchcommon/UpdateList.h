#pragma once
// The list of a program update, as docs/updates.md describes it. One exists only when the publisher has signed it.
#include "Patchcommon/UpdateAnswer.h"
#include <optional>

namespace Patchcommon {

// A section of the list.
struct TUPBasicAction
{
    QString Name, URL; // of its file; no address: it has none
    int PACK = 0, PRIO = 0;
    QString UPDATE_MSG, PATH, UpdateCommands, RestoreCommands;
    qint64 TIMESTAMP = 0;

    QString Info_URL, Msg;
    qint64 SIZE = 0;
    std::optional<quint32> CRC;
    QByteArray SHA256; // the 32 bytes
    QString File;      // where it lies once it is downloaded

    bool IsDownloaded() const; // and is the file that was signed
};

class TUpdateList
{
public:
    // Throws the reason: not signed, a file without its SHA256, a file outside the updates folder or in the place of our own.
    explicit TUpdateList(const TUpdateAnswer &answer);

    void Keep() const;         // update.lst, and the answer beside it
    static TUpdateList Kept(); // throws also when update.lst isn't the answer's
    static void Discard();     // those two

    // Called before anything is installed. Throws unless the revision is above the installed one and each file is the signed one.
    void CheckDownload() const;

    // What applies to this system, the highest PRIO first, else in the list's order.
    const QList<TUPBasicAction> &Entries() const { return m_entries; }
    TUpdateAnswer Answer() const { return TUpdateAnswer(m_answer); }

    int Revision = 0;
    QString RevisionName;
    bool Debug = false;

private:
    QByteArray m_answer, m_block;
    QList<TUPBasicAction> m_entries;
};

QString GetUpdateListPath();

using TSystemVersion = std::array<int, 3>;
bool MatchSystemVersions(const QString &include, const QString &exclude, const TSystemVersion &running);

} // namespace Patchcommon
