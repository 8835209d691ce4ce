#pragma once
// What the editor and the viewer share: the file, and for one of a server its copy in a folder that only the user can read.
#include "Notepane/Notepane.h"
#include "platform/objects/Text.h"
#include "zqSTFilesCommon/uFTPClasses.h"
#include <QDialog>
#include <QTemporaryDir>

namespace zqSTFilesCommon {
class TRootFTPFiles;
}

namespace Notepane {

class TNotepane : public QDialog, public INotepane
{
public:
    explicit TNotepane(QWidget *owner);

    bool Open(const zqSTFilesCommon::TBaseFiles &file, bool readOnly) override;
    QDialog &GetForm() override { return *this; }

protected:
    virtual void Load(const QByteArray &bytes, bool readOnly) = 0; // throws
    [[nodiscard]] bool Save(const std::function<QByteArray()> &text); // and uploads; false: the user knows that it failed

    bool IsRemote() const { return m_server; }
    bool IsPage() const;

    QString Path, LocalPath;

private:
    QByteArray read() const;
    bool mayReplace();
    bool transfer(qint64 size, const std::function<void(zqSTFilesCommon::TFTPThread::TTransfer &file)> &step);
    void tell(const QString &error);

    QWidget *const m_owner;
    zqSTFilesCommon::TRootFTPFiles *m_server = nullptr;
    std::optional<QTemporaryDir> m_folder;
    std::optional<QByteArray> m_known; // the file as it was when last read or saved here; none when only a part has been sent
};

TNotepane *NewEditor(QWidget *owner);

} // namespace Notepane
