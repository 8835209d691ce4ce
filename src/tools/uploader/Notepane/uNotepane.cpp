/*
 * Opens a file in a dialog, shows it as a page, and saves it with a check that nobody else has
 * changed it. Open() fetches a server's file into a private folder, reads it and hands the bytes
 * to Load() of the derived window. Save() compares the present file with the bytes last known,
 * writes the local file and then uploads it. Local files take the same path without the transfers.
 * Failures travel as exceptions up to Open() and Save(), which tell the user and return false.
 */
#include "Notepane/uNotepane.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "platform/system/WriteAll.h"
#include "zqSTFilesCommon/FileNames.h"
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "zqSTFilesCommon/uShareFilesClasses.h"
#include "zqSourceEdit/PageCharset.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqie/Browser.h"
#include <QShortcut>
#include <QUrl>
#include <fcntl.h>
#include <unistd.h>

using namespace zqSTFilesCommon;
using zqStSkinCtrls::column, zqStSkinCtrls::fill;

namespace Notepane {
namespace {

// In bytes. Checked by the listed size before a download, and by the real size before reading.
constexpr qint64 LargestFile = 50'000'000;

// Opens the file by the bytes of its name, which QFile would change in a name that isn't UTF-8.
void openFile(QFile &file, const QString &path, QIODevice::OpenMode mode)
{
    // Without O_NONBLOCK, opening a pipe that has no writer would hang the window; this way it
    // opens and is turned away below.
    const int handle = open(BytesOf(path).constData(), O_CLOEXEC | O_NONBLOCK | (mode & QIODevice::WriteOnly ? O_WRONLY | O_TRUNC : O_RDONLY));
    if (handle < 0 || !file.open(handle, mode, QFile::AutoCloseHandle)) {
        // Taken first, as building the message could change errno.
        const QString reason = qt_error_string();
        throw Exception(tr("Cannot open %1: %2").arg(path, reason));
    }
    if (file.isSequential())
        throw Exception(tr("%1 is no ordinary file.").arg(path));
}

void writeFile(const QString &path, const QByteArray &bytes)
{
    // Only a name that isn't valid UTF-16, and so has no faithful text form, needs the way by its
    // bytes.
    if (path.isValidUtf16())
        return platform::writeFile(path, bytes);
    QFile file;
    // Unbuffered, so a full disk shows at the write and not when the file is closed.
    openFile(file, path, QIODevice::WriteOnly | QIODevice::Unbuffered);
    if (!platform::writeAll(file, bytes))
        throw Exception(tr("Cannot write %1: %2").arg(path, file.errorString()));
}

class TfrmWebView : public TNotepane
{
public:
    using TNotepane::TNotepane;

private:
    void Load(const QByteArray &bytes, bool) override
    {
        const auto browser = new zqie::BrowserView;
        setLayout(fill(column({browser})));
        browser->makePreview();
        browser->setContextMenu(zqie::BrowserView::NoMenu);
        // Links of a server's page aren't followed; those of a local one are.
        browser->mayFollow = [this](const QString &) { return !IsRemote(); };
        // A shortcut of the window, since the browser has the focus and may keep the key from the
        // dialog.
        new QShortcut(Qt::Key_Escape, this, [this] { reject(); });
        if (IsRemote() && IsPage()) // as a stranger's, which gets at no file here
            browser->showPage(zqSourceEdit::PageCharset(bytes).decode(bytes), QStringLiteral("about:blank"));
        else
            browser->load(QUrl::fromLocalFile(LocalPath).toString(QUrl::FullyEncoded));
    }
};

} // namespace

TNotepane::TNotepane(QWidget *owner) : QDialog(owner, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint), m_owner(owner)
{
    // No larger than the owner's window, but never held below 640 x 400: an owner of 800 x 300
    // gives 800 x 400.
    resize(QSize(920, 680).boundedTo(owner->window()->size().expandedTo({640, 400})));
}

bool TNotepane::IsPage() const
{
    const QString kind = QFileInfo(Path).suffix().toLower();
    // Takes in htm, html, shtml and xhtml, in any case of letters.
    return kind.contains(u"htm") || kind == u"htt";
}

bool TNotepane::Open(const TBaseFiles &file, bool readOnly)
try {
    Path = LocalPath = file.Path;
    m_server = FTPRootOf(&file);
    setWindowTitle(tr(" %1 file : %2").arg(readOnly ? tr("View") : tr("Edit"), file.GetName()));
    setProperty("helpContext", readOnly ? 8121 : 8120);
    if (file.FileSize > LargestFile)
        throw Exception(tr("%1 is too large to be opened here.").arg(Path));
    if (m_server) {
        if (!m_folder.emplace().isValid())
            throw Exception(m_folder->errorString());
        const QString name = file.GetName();
        // The copy keeps its name where it can, and with it the suffix by which a browser tells
        // its kind.
        LocalPath = m_folder->filePath(IsPlainName(name) && name.isValidUtf16() ? name : QStringLiteral("file"));
        if (!transfer(file.FileSize, [this](TFTPThread::TTransfer &copy) { m_server->GetFTPThread().Get(copy); }))
            return false;
    }
    m_known = read();
    Load(*m_known, readOnly);
    return true;
} catch (const Exception &error) {
    tell(error.text());
    return false;
}

QByteArray TNotepane::read() const
{
    platform::requireAnswer(QFileInfo(LocalPath).path());
    QFile file;
    openFile(file, LocalPath, QIODevice::ReadOnly);
    if (file.size() > LargestFile) // a link tells its own size in a listing
        throw Exception(tr("%1 is too large to be opened here.").arg(Path));
    const QByteArray bytes = file.readAll();
    if (file.error())
        throw Exception(tr("Cannot read %1: %2").arg(Path, file.errorString()));
    return bytes;
}

// Another program may have changed it since.
bool TNotepane::mayReplace()
{
    // After an upload that was cut off, the server holds a part of this very text. That is no
    // other program's change, so there is nothing to ask.
    if (!m_known)
        return true;
    bool isThere = !m_server && !access(BytesOf(Path).constData(), F_OK);
    // Fetches the server's present file over the local copy, which Save() writes anew anyway. A
    // refusal is swallowed, so the transfer counts as done with isThere still false, and a deleted
    // file is saved without a question.
    if (m_server && !transfer(m_known->size(), [&](TFTPThread::TTransfer &copy) {
            try {
                m_server->GetFTPThread().Get(copy);
                isThere = true;
            } catch (const EFTPRefusal &) { // it has been deleted
            }
        }))
        return false;
    if (!isThere || read() == *m_known)
        return true;
    QMessageBox box(QMessageBox::Question, tr("Edit"), tr("%1 was changed by another program. Do you want to overwrite it?").arg(Path),
                    QMessageBox::Yes | QMessageBox::No, this);
    box.setDefaultButton(QMessageBox::No);
    return box.exec() == QMessageBox::Yes;
}

bool TNotepane::Save(const std::function<QByteArray()> &text)
try {
    platform::requireAnswer(QFileInfo(LocalPath).path());
    // Taken before mayReplace() and the upload, which both let events run.
    const QByteArray bytes = text();
    if (!mayReplace())
        return false;
    writeFile(LocalPath, bytes);
    if (m_server && !transfer(bytes.size(), [this](TFTPThread::TTransfer &copy) { m_server->GetFTPThread().Put(copy); }))
        return false;
    // Only now, when the file has arrived as a whole, is this the state to compare with at the
    // next save.
    m_known = bytes;
    if (m_server && OnUploaded)
        OnUploaded();
    return true;
} catch (const Exception &error) {
    tell(error.text());
    return false;
}

// This isn't a copy of the panels, which would ask before it replaces the file, and might give it another name.
bool TNotepane::transfer(qint64 size, const std::function<void(TFTPThread::TTransfer &file)> &step)
{
    TFWVirtualTree VT;
    TFTPThread::TTransfer file{.Remote = Path, .Local = LocalPath};
    file.OnProgress = [&](qint64 position) {
        VT.Tell([&](TProgress &progress) { progress = {.Doing = tr("File: ") + Path, .TotalPercent = Percent(position, size)}; });
    };
    {
        const TRootFTPFiles::TBusy busy(m_server);
        // Open() runs before the dialog is shown, so the progress then belongs to the owner's
        // window.
        ShowProgress(isVisible() ? this : m_owner, VT, tr("Copying selected item(s)"), false, [&] {
            file.OnProgress(0);
            VT.Attempt(Path, [&] { step(file); });
        });
    }
    // If nothing began, the target is as it was and m_known still holds.
    if (!VT.Succeeded() && file.Began) {
        m_known.reset();
        tell(tr("\"%1\" was cut off: at most its beginning has arrived.").arg(Path));
    }
    return VT.Succeeded();
}

void TNotepane::tell(const QString &error)
{
    QMessageBox box(QMessageBox::Warning, tr("Error"), error, QMessageBox::Ok, isVisible() ? this : m_owner);
    box.exec();
}

} // namespace Notepane

// Plain C linkage, so the loader finds it by this name. The caller owns the result.
extern "C" Notepane::INotepane *GetINotepane(QWidget *owner, Notepane::TKind kind)
{
    return kind == Notepane::TKind::WebView ? new Notepane::TfrmWebView(owner) : Notepane::NewEditor(owner);
}
