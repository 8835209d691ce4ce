#pragma once
// What work with files asks and shows. Plain questions and messages are QMessageBox's.
//
//     const auto [button, forAll] = TFrm_ErrorRetry(this, fileName, error.text());
//
// They belong to the main thread: workers ask through platform::callMain().
#include <QDateTime>
#include <QDialog>
#include <QIcon>
#include <QMessageBox>
#include <optional>

class QLabel;
class QProgressBar;

namespace zqSTDialogs {

enum TSTOverwriteSet { so_Ask, so_Overwrite, so_Skip, so_Resume, so_Cancel };

struct FileAnswer
{
    QMessageBox::StandardButton button;
    bool forAll = false;
};
// Retry, Ignore or Abort; Ok when the window was closed without any.
FileAnswer TFrm_ErrorRetry(QWidget *parent, const QString &item, const QString &error);
// Yes, Ignore (skip) or Abort.
FileAnswer TFrm_WarnDelete(QWidget *parent, const QString &path, const QString &why);

struct FileState
{
    qint64 size = 0;
    QDateTime date = {};
};
struct OverwriteAnswer
{
    TSTOverwriteSet answer = so_Cancel;
    bool forAll = false;
};
// Only a file that is shorter than the new one can be resumed. `isChanged`: the existing one may hold somebody's changes.
OverwriteAnswer TFrm_FTPOverwrite(QWidget *parent, const QString &folder, const QString &name, const FileState &existing, const FileState &newOne,
                                  bool isChanged = false);

// What was entered before is offered, and a new text becomes the first of it. False: cancelled, and nothing changed.
// New folder, rename: `label` and `shown` tell what it is about ("Create folder in:", the folder). `forAll`: one of many is asked for.
bool TFrm_Rename(QWidget *parent, QString &name, const QString &label, const QString &shown, const QString &caption, QStringList *history = nullptr,
                 bool *forAll = nullptr);
bool TFrm_Filter(QWidget *parent, QString &mask, QStringList *history = nullptr);
bool TFrm_SelectMask(QWidget *parent, QString &mask);

struct TSelectParam
{
    QDate startDate, endDate;
    int days = 1;
    bool byDate = false, betweenDates = false; // else the last days
    bool byType = false;
    QString mask = "*.*";
    bool currentFolderOnly = false, emptyFolders = false;
};
bool TFrm_SelectedParam(QWidget *parent, TSelectParam &param, QStringList *history = nullptr);

// Permissions of owner, group and everyone, "rwxr-x---", or read-only, "R": "-" for what is off, "?" for what stays as it is.
struct FileAttributes
{
    QString attributes = {}, name = {};
    QDateTime date = {};
    qint64 size = 0;
    QIcon icon = {};
    bool folder = false, several = false;

    bool subfolders = false;           // the answer: also in the folders below
    std::optional<QDateTime> newDate = {};  // and of local files the new date, when it was changed
};
bool TFrm_FTPAttr(QWidget *parent, FileAttributes &file);
bool TFrm_LocalAttr(QWidget *parent, FileAttributes &file);
QString FileAttrToStr(quint32 attributes); // read-only 1, hidden 2, system 4, archive 32
quint32 StrToFileAttr(QStringView text);

// Two bars, for the file at work and for all. Shown beside a worker, whose calls may come from its own thread.
class TFrm_Progress : public QDialog
{
public:
    TFrm_Progress(QWidget *parent, const QString &caption, bool fileBar = true);

    void tell(const QString &doing, const QString &file = {}, const QString &total = {});
    void setProgress(int filePercent, int totalPercent);
    bool cancelled() const { return m_cancelled; }
    std::function<void()> onCancel;

protected:
    void reject() override; // the worker ends first, then its owner closes the window

private:
    QLabel *m_doing, *m_file, *m_total;
    QProgressBar *m_fileBar, *m_totalBar;
    QPushButton *m_cancel;
    std::atomic<bool> m_cancelled = false;
};

} // namespace zqSTDialogs
