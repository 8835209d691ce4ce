#pragma once
#include <QDialog>
#include <functional>
#include <optional>

class QProgressBar;

namespace zqVaxoKrnl {

struct TUpdateOffer
{
    QString message, description;
    std::optional<QString> critical{}; // why the update can't wait

    // The last one, for the reminder of a later run.
    static TUpdateOffer Read(const QString &section);
    void Write(const QString &section) const;
};
// True: download it. Without asking once the user has chosen automatic updates, which is kept under `ident`.
bool ShowUpdateConfirm(const TUpdateOffer &offer, const QString &leadText, const QString &picture, const QString &ident);
bool IsAutomatic(const QString &ident);

// Hidden. It floats over all windows at the screen's top right, and can't be closed.
QWidget *NewCriticalUpdateBar(QWidget *parent, std::function<void()> update, std::function<void()> whatsNew);

// It can't be closed, but only be destroyed.
class TDBUpdateForm : public QDialog
{
public:
    TDBUpdateForm(QWidget *parent, const QString &name, const QString &description);
    QProgressBar *const ProgressBar;

private:
    void reject() override {}
};

} // namespace zqVaxoKrnl
