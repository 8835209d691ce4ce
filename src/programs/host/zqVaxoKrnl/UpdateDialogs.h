#pragma once
#include <QDialog>

class QProgressBar;

namespace zqVaxoKrnl {

struct TUpdateOffer
{
    QString message, description;
};
// True: download it. Without asking once the user has chosen automatic updates, which is kept under `ident`.
bool ShowUpdateConfirm(const TUpdateOffer &offer, const QString &leadText, const QString &picture, const QString &ident);
bool IsAutomatic(const QString &ident);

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
