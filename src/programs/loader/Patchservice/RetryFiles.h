#pragma once
// Files, with a question to the user for each failure. What has changed is on the disk when a call returns.
#include <QStringList>
#include <optional>

namespace Patchservice {

// Times count 100 ns since 1601.
struct TFileInfo
{
    quint32 mode = 0;
    qint64 lastAccess = 0, lastWrite = 0, size = 0;
};

class TFile
{
public:
    // Replace: the file, or what stood in its place, stays as it is until Commit().
    enum Use { Read, Replace, Create, Append };
    TFile(const QString &name, Use use);
    ~TFile();
    Q_DISABLE_COPY_MOVE(TFile)

    TFileInfo Info() const;
    QByteArray ReadUpTo(qint64 count);
    QByteArray ReadRest();
    qint64 Position() const;
    void Seek(qint64 position);

    void Write(QByteArrayView bytes);
    void WriteRestOf(TFile &source);
    void SetMode(quint32 mode);
    void SetTimes(qint64 lastAccess, qint64 lastWrite); // after the last Write()
    void Commit();

private:
    const QString m_name;
    const Use m_use;
    int m_file = -1;
};

std::optional<TFileInfo> FindFile(const QString &name); // none: nothing has that name
void RetryDeleteFile(const QString &name);              // which may be missing
void DiscardUnfinished(const QString &name);            // what a killed process had written to replace it
void RetryMoveFile(const QString &source, const QString &destination);
void RetrySetFileTime(const QString &name, qint64 time);
void RetryForceDirectories(const QString &path);
void RetryDeleteDirectory(const QString &path); // if it is there and empty
void RetryFlushFileBuffers(const QString &name); // of a file or folder that others have written
void RetryDecompressFile(const QString &source, const QString &target);
void DeleteDirTree(const QString &path); // as far as it goes

// A mask whose folder is the real one. Throws when an update may change nothing there.
struct TSearch
{
    explicit TSearch(const QString &mask);
    QStringList Files() const;
    QStringList Folders() const; // all of them, whatever the pattern

    QString folder, pattern;
};

} // namespace Patchservice
