#include "zqVaxoKrnl/UpdateDialogs.h"
#include "Coreforms/DSAMsg.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"
#include <QProgressBar>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {
namespace {

QLabel *plainText(const QString &words, const char *style = "")
{
    QLabel *label = text(words, style);
    label->setTextFormat(Qt::PlainText);
    return label;
}

QLayout *foldedDetails(const QString &description)
{
    auto memo = new QPlainTextEdit(description);
    memo->setReadOnly(true);
    memo->setAccessibleName(tr("Description"));
    memo->hide();
    QPushButton *fold = button(tr("Show update details"));
    QObject::connect(fold, &QPushButton::clicked, memo, [=] {
        memo->setVisible(memo->isHidden());
        fold->setText(memo->isHidden() ? tr("Show update details") : tr("Hide update details"));
        QWidget *window = memo->window();
        window->layout()->activate();
        window->resize(window->width(), window->heightForWidth(window->width()));
    });
    return column({row({fold, stretch}), grow(memo)});
}

class TfrmUpdateConfirm : public zqdlgs::TdlgSimple1
{
public:
    TfrmUpdateConfirm(const TUpdateOffer &offer, const QString &leadText, const QString &picture, bool &automatic)
        : TdlgSimple1(tr("New update has arrived"), {}, 20000, QDialogButtonBox::Ok | QDialogButtonBox::Cancel)
    {
        setWindowTitle(tr("Notification"));
        auto mark = new QLabel;
        mark->setPixmap(zqStSkins::icon(picture).pixmap(48));
        setContent(row({column({mark, stretch}), grow(column({plainText(offer.message, "bold"), text(leadText), text(tr("Please download and install the latest update.")),
                                                              foldedDetails(offer.description),
                                                              editor(automatic, tr("&Automatically download and install updates"))}))}));
        button(QDialogButtonBox::Ok)->setText(tr("&Download"));
        button(QDialogButtonBox::Cancel)->setText(tr("&Later"));
        button(QDialogButtonBox::Ok)->setFocus();
        resize(540, heightForWidth(540));
    }
};

} // namespace

bool IsAutomatic(const QString &ident)
{
    return !Coreforms::DSAIdentsGetState(ident);
}

bool ShowUpdateConfirm(const TUpdateOffer &offer, const QString &leadText, const QString &picture, const QString &ident)
{
    bool automatic = IsAutomatic(ident);
    const bool accepted = automatic || TfrmUpdateConfirm(offer, leadText, picture, automatic).exec();
    Coreforms::DSAIdentsSetState(ident, !automatic);
    return accepted;
}

TDBUpdateForm::TDBUpdateForm(QWidget *parent, const QString &name, const QString &description) : QDialog(parent), ProgressBar(new QProgressBar)
{
    setWindowTitle(tr("Knowledge Base Updater"));
    setModal(true);
    ProgressBar->setValue(0);
    setLayout(column({plainText(name, "bold"), text(tr("Please wait while Sorvane updates your Knowledge Base...")), ProgressBar, foldedDetails(description)}));
    layout()->setContentsMargins(16, 16, 16, 16);
    resize(440, heightForWidth(440));
}

} // namespace zqVaxoKrnl
