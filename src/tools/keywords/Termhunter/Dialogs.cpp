/*
 * Asks for typed keywords, shows a CAPTCHA picture and tells messages for the keyword window. The
 * two dialog classes stay private: AskKeywords runs one and waits for it, while ShowCaptchaDialog
 * returns at once and delivers the text later through a callback. RunOrTell and TellTooLong both
 * report through ShowMessage, so their texts appear under the window's own title.
 */
#include "Termhunter/Dialogs.h"
#include "core/Coreinst.h"
#include "core/Forms.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqUtils/Csv.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QShortcut>

namespace Termhunter {

using namespace zqStSkinCtrls;

namespace {

constexpr int HelpContext = 1001;

// Edits the caller's TTypedKeywords by reference, so that has to live as long as the dialog. Lines
// that it already holds are shown, which lets a failed attempt be repeated.
class TfrmKWAddKeywordManually : public QDialog
{
public:
    TfrmKWAddKeywordManually(QWidget *window, TTypedKeywords &typed, bool canRefresh)
        : QDialog(window), m_lines(named("edKeyword", editor(typed.Lines)))
    {
        setWindowTitle(tr("Sorvane :: Manually Add Keyword to Basket"));
        setProperty("helpContext", HelpContext);
        QPlainTextEdit *lines = m_lines;
        lines->setProperty("texts", QVariant::fromValue(zqUtils::Texts::Phrases));
        QDialogButtonBox *buttons = okCancel(this);
        QPushButton *add = buttons->button(QDialogButtonBox::Ok);
        add->setText(tr("Add to Basket"));
        add->setToolTip(tr("Ctrl+Enter"));
        // The text is in place before textChanged is connected, so the first state has to be set
        // by hand.
        add->setEnabled(!typed.Lines.isEmpty());
        connect(lines, &QPlainTextEdit::textChanged, add, [=] { add->setEnabled(!lines->document()->isEmpty()); });
        // Return alone starts a new line in the editor, hence the Ctrl. A click on a disabled
        // button does nothing, so the shortcut can't add an empty text.
        new QShortcut(Qt::CTRL | Qt::Key_Return, this, add, &QPushButton::click);

        QList<LayoutItem> content{grow(field(tr("Enter keywords you want to add to your basket (each on a new line):"), grow(lines)))};
        // Overwrites what the caller had: ticked at each opening when a refresh is possible,
        // otherwise false and without a box.
        typed.Refresh = canRefresh;
        if (canRefresh)
            content << named("cbRefreshBasket", editor(typed.Refresh, tr("Refresh the keyword list in the basket after adding keywords")));
        setLayout(dialogLayout(nullptr, column(content), {stretch, buttons}));
        resize(480, 360);
        zqUtils::storePlacement(this, "Termhunter\\UI\\TfrmKWAddKeywordManually");
    }

    void reject() override
    {
        // Escape and the window's close button come here too. An empty text and a single line both
        // count as one block, so the flag is set from the second line on.
        if (zqdlgs::MayDrop(this, m_lines->blockCount() > 1))
            QDialog::reject();
    }

private:
    QPlainTextEdit *const m_lines;
};

// Hands over what was typed, or an empty string, when it finishes.
class TfrmKWAskPassword : public QDialog
{
public:
    TfrmKWAskPassword(QWidget *window, const QByteArray &bytes, std::function<void(const QString &)> answer) : QDialog(window)
    {
        setWindowTitle(tr("Enter the CAPTCHA"));
        setAttribute(Qt::WA_DeleteOnClose);
        QLabel *picture = named("imgCaptcha", new QLabel(tr("The picture cannot be shown.")));
        picture->setMinimumSize(361, 97);
        picture->setAlignment(Qt::AlignCenter);
        // Bytes that are no picture leave the label's text in place. Too large a picture shrinks
        // in proportion: 1440 by 400 becomes 720 by 200.
        if (QPixmap image; image.loadFromData(bytes))
            picture->setPixmap(image.width() > 720 || image.height() > 400 ? image.scaled(720, 400, Qt::KeepAspectRatio) : image);
        QLineEdit *typed = named("edPassword", new QLineEdit);
        typed->setAccessibleName(tr("The characters in the picture"));
        QDialogButtonBox *buttons = zqdlgs::dialogButtons(this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, HelpContext);
        QPushButton *ok = named("btnOKPassword", buttons->button(QDialogButtonBox::Ok));
        named("btnCancelPassword", buttons->button(QDialogButtonBox::Cancel));
        ok->setEnabled(false);
        connect(typed, &QLineEdit::textChanged, ok, [ok](const QString &text) { ok->setEnabled(!text.isEmpty()); });
        // Connected to `finished`, which comes for OK, Cancel and closing alike. OK is disabled
        // while the field is empty, so an empty answer can only mean cancelled.
        connect(this, &QDialog::finished, this, [=](int result) { answer(result == Accepted ? typed->text() : QString()); });
        setLayout(dialogLayout(nullptr,
            column({tr("To get Google Traffic Estimator data, please type the characters that\nappear in the picture below:"), picture, typed}),
            {stretch, buttons}));
        typed->setFocus();
        ignoreTyping(this);
    }
};

} // namespace

bool ShowMessage(QWidget *window, QMessageBox::Icon icon, const QString &text, const QString &title)
{
    // An empty title is replaced by the window's, so `window` must not be null then.
    QMessageBox box(icon, title.isEmpty() ? window->windowTitle() : title, text,
        icon == QMessageBox::Question ? QMessageBox::Yes | QMessageBox::No : QMessageBox::StandardButtons(QMessageBox::Ok), window);
    // A box with only OK never returns Yes, so plain messages give false.
    return box.exec() == QMessageBox::Yes;
}

void RunOrTell(QWidget *window, const std::function<void()> &command)
{
    try {
        // Abort ends the command without a message; Exception is shown. Other exception types pass
        // through to the caller.
        command();
    } catch (const Abort &) {
    } catch (const Exception &error) {
        ShowMessage(window, QMessageBox::Warning, error.text());
    }
}

void TellTooLong(QWidget *window, Termcore::TDat &dat)
{
    // A count of 0 shows nothing, so this can be called after each change.
    if (const int count = dat.TakeTooLong())
        ShowMessage(window, QMessageBox::Warning, tr("Keywords with more than %1 characters can't be added. Left out: %2").arg(Termcore::LongestKeyword).arg(count));
}

void FollowHostLink(const QString &link)
{
    constexpr int FollowLink = 10;
    // Posts the link to a channel instead of calling a window, so no result comes back.
    core::EventManager()->Channel("ui.notify.forms")->Post(std::make_shared<Object<core::IHostLinkWindow>>(), FollowLink, link);
}

bool AskKeywords(QWidget *window, TTypedKeywords &typed, bool canRefresh)
{
    // Waits until the dialog closes; true only when it was accepted.
    return TfrmKWAddKeywordManually(window, typed, canRefresh).exec();
}

QDialog *ShowCaptchaDialog(QWidget *window, const QByteArray &picture, std::function<void(const QString &)> answer)
{
    // `window` is the parent and deletes the dialog if it goes first. The returned pointer is no
    // longer valid once the dialog has closed and been deleted.
    const auto dialog = new TfrmKWAskPassword(window, picture, std::move(answer));
    dialog->show();
    dialog->activateWindow();
    return dialog;
}

} // namespace Termhunter
