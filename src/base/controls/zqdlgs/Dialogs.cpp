/*
 * Gives dialogs a common frame: a banner, the content, and a bottom line with the buttons. A class
 * based on TdlgSimple1 fills it by setContent, and may first call setDSAIdent to offer a check box
 * that skips the dialog in future. TdlgDetails1 is a message that grows to show more, and
 * ShowHTMLViewer shows a page from a file in such a frame.
 */
#include "zqdlgs/Dialogs.h"
#include "Coreforms/DSAMsg.h"
#include "platform/objects/Text.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkins/Pictures.h"
#include <QApplication>
#include <QKeyEvent>

using namespace zqStSkinCtrls;

namespace zqdlgs {

QDialogButtonBox *dialogButtons(QDialog *dialog, QDialogButtonBox::StandardButtons which, int helpContext)
{
    // A help context of 0 means no help, and then there is no Help button.
    auto buttons = new QDialogButtonBox(helpContext ? which | QDialogButtonBox::Help : which, dialog);
    dialog->setProperty("helpContext", helpContext);
    QObject::connect(buttons, &QDialogButtonBox::accepted, dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
    QObject::connect(buttons, &QDialogButtonBox::helpRequested, dialog, [dialog] {
        QKeyEvent f1(QEvent::KeyPress, Qt::Key_F1, Qt::NoModifier); // the main window answers it for all windows
        QApplication::sendEvent(dialog, &f1);
    });
    // The first of these that exists answers Enter: with both Ok and Close it is Ok.
    for (const auto each : {QDialogButtonBox::Ok, QDialogButtonBox::Yes, QDialogButtonBox::Close}) {
        if (QPushButton *main = buttons->button(each)) {
            main->setDefault(true);
            break;
        }
    }
    return buttons;
}

// Right after a dialog has closed, no window is active.
static QWidget *owner()
{
    return QApplication::activeWindow() ? QApplication::activeWindow() : QApplication::activeModalWidget();
}

// The dialog has no layout yet; the banner and the buttons are placed by setContent.
TdlgSimple1::TdlgSimple1(const QString &header, const QString &info, int helpContext, QDialogButtonBox::StandardButtons buttons)
    : QDialog(owner()), m_banner(banner(header, info)), m_buttons(dialogButtons(this, buttons, helpContext))
{
    setWindowTitle(header);
    setMinimumWidth(448);
}

void TdlgSimple1::setContent(const LayoutItem &content)
{
    setContent(content, {});
}

void TdlgSimple1::setContent(const LayoutItem &content, const QList<LayoutItem> &left)
{
    // The check box is placed only if it exists by now, so setDSAIdent has to be called before
    // setContent.
    const QList<LayoutItem> never = m_never ? QList<LayoutItem>{m_never} : QList<LayoutItem>();
    setLayout(dialogLayout(m_banner, content, never + left + QList<LayoutItem>{stretch, m_buttons}));
}

void TdlgSimple1::setDSAIdent(const QString &ident)
{
    m_ident = ident;
    m_never = new QCheckBox(tr("Don't show this again"));
}

int TdlgSimple1::exec()
{
    // A dialog switched off earlier answers as if accepted, without being shown, so the caller
    // goes on as after Ok.
    if (m_never && !Coreforms::DSAIdentsGetState(m_ident))
        return Accepted;
    // Queued, so that it runs in the event loop of exec(), when the window is already there.
    QMetaObject::invokeMethod(this, &QWidget::activateWindow, Qt::QueuedConnection);
    const int result = QDialog::exec();
    // The choice is kept only on acceptance. Kept after Cancel, it would make later calls answer
    // Accepted where the user had refused.
    if (m_never && result == Accepted && m_never->isChecked())
        Coreforms::DSAIdentsSetState(m_ident, false);
    return result;
}

TdlgDetails1::TdlgDetails1(const QString &picture, const QString &header, const QString &description, QDialogButtonBox *buttons,
    QWidget *details, const QString &switcherText)
    : QDialog(QApplication::activeWindow()), m_switcher(new QCheckBox(switcherText.isEmpty() ? tr("Show details") : switcherText))
{
    setWindowTitle(header);
    auto mark = named("lblIcon", new QLabel);
    mark->setPixmap(zqStSkins::icon(picture).pixmap(QSize(32, 32), devicePixelRatio()));
    auto message = column({row({column({mark, stretch}), space(8),
                               grow(column({named("lblHeader", text(header, "bold")), named("lblDescription", text(description)), stretch}))}),
        grow(details)}, 16);
    setLayout(dialogLayout(nullptr, message, {m_switcher, stretch, buttons}));
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    // Matches the check box, which starts unchecked; toggled comes only with a change.
    details->hide();
    setMinimumWidth(416);
    connect(m_switcher, &QCheckBox::toggled, this, [this, details](bool show) {
        // The window changes by the difference of the two hints, so height added by the user is
        // kept. If the hint goes from 150 to 350, a window of 180 becomes 380, and 180 again when
        // the details are hidden.
        const int before = layout()->sizeHint().height();
        details->setVisible(show);
        // Brings the layout's limits up to date before the resize; the old minimum height could
        // otherwise stop the window from shrinking.
        layout()->activate();
        resize(width(), height() + layout()->sizeHint().height() - before);
    });
}

namespace {

class TdlgMessage : public TdlgSimple1
{
public:
    TdlgMessage(const QString &header, const QString &info, zqHtmlPreview::HtmlView *page)
        : TdlgSimple1(header, info, 0, QDialogButtonBox::Close)
    {
        setContent(page);
        resize(596, 480);
    }
};

} // namespace

void ShowHTMLViewer(const QString &folder, const QString &fileName, const QString &caption, const QString &header, const QString &info)
{
    // Owned here while the file is loaded, so an exception frees the page; release() then hands it
    // to the dialog.
    auto page = std::make_unique<zqHtmlPreview::HtmlView>();
    page->LoadFromFile(fileName, folder);
    TdlgMessage dialog(header, info, page.release());
    // The constructor has used the header as the window's title; the caption takes its place.
    dialog.setWindowTitle(caption);
    dialog.exec();
}

} // namespace zqdlgs
