/*
 * Builds the windows through which updates are offered and followed, and keeps the last offer in
 * an ini file. ShowUpdateConfirm() joins the dialog to the stored choice of automatic updates:
 * where that is set, it accepts without showing anything. The confirmation dialog and the progress
 * window share the helpers for plain text and folded details, while the critical bar only passes
 * clicks on to the callbacks it was given.
 */
#include "zqVaxoKrnl/updates/UpdateDialogs.h"
#include "Coreforms/DSAMsg.h"
#include "Patchcommon/UpdateFolders.h"
#include "platform/objects/Text.h"
#include "platform/system/IniFile.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"
#include <QCloseEvent>
#include <QProgressBar>
#include <QScreen>
#include <QToolButton>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {
namespace {

// QLabel guesses by default whether its text is rich. Fixing the format shows an offer's words
// literally, even if they contain something like <b>.
QLabel *plainText(const QString &words, const char *style = "")
{
    QLabel *label = text(words, style);
    label->setTextFormat(Qt::PlainText);
    return label;
}

// The description starts hidden, and the button toggles it. The caption is chosen after the
// toggle, so it names what the next click will do.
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
        // The layout has to take in the changed visibility first, or the height asked for below
        // would still be that of the old state. The width stays as the user has set it.
        window->layout()->activate();
        window->resize(window->width(), window->heightForWidth(window->width()));
    });
    return column({row({fold, stretch}), grow(memo)});
}

class TfrmUpdateConfirm : public zqdlgs::TdlgSimple1
{
public:
    // `automatic` is bound to the check box by reference, so the caller's variable has to outlive
    // the dialog.
    TfrmUpdateConfirm(const TUpdateOffer &offer, const QString &leadText, const QString &picture, bool &automatic)
        : TdlgSimple1(tr("New update has arrived"), {}, 20000, QDialogButtonBox::Ok | QDialogButtonBox::Cancel)
    {
        setWindowTitle(tr("Notification"));
        auto mark = new QLabel;
        mark->setPixmap(zqStSkins::icon(picture).pixmap(48));
        QLabel *critical = plainText(offer.critical.value_or(""), "red_alert");
        // Without a reason for urgency the label would still take up a place in the column.
        if (critical->text().isEmpty())
            critical->hide();
        setContent(row({column({mark, stretch}), grow(column({plainText(offer.message, "bold"), text(leadText), critical,
                                                              text(tr("Please download and install the latest update.")), foldedDetails(offer.description),
                                                              editor(automatic, tr("&Automatically download and install updates"))}))}));
        button(QDialogButtonBox::Ok)->setText(tr("&Download"));
        button(QDialogButtonBox::Cancel)->setText(tr("&Later"));
        button(QDialogButtonBox::Ok)->setFocus();
        // The texts wrap, so the height follows from the chosen width.
        resize(540, heightForWidth(540));
        ignoreTyping(this);
    }
};

// The bar stays above other windows without taking part in the program's life: it neither takes
// the focus when it appears nor keeps the program running once the last ordinary window has
// closed.
class TCriticalUpdateBar : public QWidget
{
public:
    TCriticalUpdateBar(QWidget *parent, std::function<void()> update, std::function<void()> whatsNew)
        : QWidget(parent, Qt::Tool | Qt::WindowStaysOnTopHint | Qt::CustomizeWindowHint | Qt::WindowTitleHint)
    {
        const auto tool = [](const QString &caption, const QString &hint, const QString &picture, std::function<void()> work) {
            auto made = new QToolButton;
            made->setText(caption);
            made->setToolTip(hint);
            made->setIcon(zqStSkins::icon(picture));
            made->setIconSize({32, 32});
            made->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
            made->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
            connect(made, &QToolButton::clicked, made, std::move(work));
            return made;
        };
        setObjectName("ToolbarUpdate");
        setWindowTitle(tr("Critical Update"));
        setAttribute(Qt::WA_ShowWithoutActivating);
        setAttribute(Qt::WA_QuitOnClose, false);
        setStyleSheet("#ToolbarUpdate { background: #ffe680; }");
        setLayout(row({tool(tr("Update \nSorvane now"), tr("Press this button to update to the latest version of Sorvane"), "UPDATE_SOFT_BMP", update),
                       tool(tr("What's new?"), tr("Description of changes and improvements introduced in the latest update"), "main/dialog/help", whatsNew)}));
        layout()->setContentsMargins(8, 8, 8, 8);
        // Ties the window to its layout's size hint, so the user can't resize it, and setVisible()
        // can rely on that hint for the position.
        layout()->setSizeConstraint(QLayout::SetFixedSize);
    }

    // Places the bar anew at each showing, since the screen or its free area may have changed.
    // With the free area's right edge at 1919 and a bar 200 wide, its left edge comes to 1919 -
    // 200 - 8 = 1711.
    void setVisible(bool visible) override
    {
        if (visible)
            move(screen()->availableGeometry().topRight() + QPoint(-sizeHint().width() - 8, 8));
        QWidget::setVisible(visible);
    }

private:
    // A spontaneous event comes from the window system, that is from the user, and is refused. A
    // close() called by the program itself still works.
    void closeEvent(QCloseEvent *event) override { event->setAccepted(!event->spontaneous()); }
};

QString offersFile()
{
    return Patchcommon::GetUpdatesDir() + "/update.ini";
}

} // namespace

// Descriptions are kept on one line in the file, with "#n" for each line break, which is turned
// back here.
TUpdateOffer TUpdateOffer::Read(const QString &section)
{
    const platform::IniFile file(offersFile());
    return {file.value(section, "Msg"), file.value(section, "Desc").replace("#n", "\n")};
}

// replace() changes a string in place, so it works on a copy of the description. The critical
// reason is written even when there is none, so that one from an earlier offer doesn't remain.
void TUpdateOffer::Write(const QString &section) const
{
    platform::IniFile file(offersFile());
    file.setValue(section, "Msg", message);
    file.setValue(section, "Desc", QString(description).replace(u'\n', "#n"));
    file.setValue(section, "Critical", critical.value_or("").replace(u'\n', "#n"));
    file.save();
}

QWidget *NewCriticalUpdateBar(QWidget *parent, std::function<void()> update, std::function<void()> whatsNew)
{
    return new TCriticalUpdateBar(parent, std::move(update), std::move(whatsNew));
}

// The stored state has the opposite sense: set means that the user still wants to be asked.
bool IsAutomatic(const QString &ident)
{
    return !Coreforms::DSAIdentsGetState(ident);
}

// When updates are automatic, the || skips the dialog. Otherwise the dialog may change `automatic`
// through its reference, and the choice is stored whichever button ended it.
bool ShowUpdateConfirm(const TUpdateOffer &offer, const QString &leadText, const QString &picture, const QString &ident)
{
    bool automatic = IsAutomatic(ident);
    const bool accepted = automatic || TfrmUpdateConfirm(offer, leadText, picture, automatic).exec();
    Coreforms::DSAIdentsSetState(ident, !automatic);
    return accepted;
}

// ProgressBar is public so that whoever runs the installation can move it. The window itself does
// no work and has no end of its own.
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
