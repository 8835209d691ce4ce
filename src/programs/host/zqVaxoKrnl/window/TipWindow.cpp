/*
 * Shows one tip at a time from a list read when the dialog is made. The constructor already shows
 * the first, and the stored position moves on with each, so the next start continues where the
 * last one stopped.
 */
#include "zqVaxoKrnl/window/TipWindow.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoKrnl/Main.h"
#include <QFile>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {

TTipWindow::TTipWindow(QWidget *parent) : QDialog(parent), m_text(new QLabel), m_show(new QCheckBox(tr("Show Tips on Start")))
{
    // If the file can't be read the list stays empty, HasTips() is false and showNext() leaves the
    // text alone.
    QFile file(platform::programFile("BIN/tips.txt"));
    if (file.open(QIODevice::ReadOnly))
        m_tips = QString::fromUtf8(file.readAll()).split(u'\n', Qt::SkipEmptyParts);

    setWindowTitle(tr("Did you know..."));
    setFixedWidth(448);
    m_text->setWordWrap(true);
    m_text->setMinimumHeight(80);
    m_text->setAlignment(Qt::AlignTop);
    m_show->setChecked(true);
    auto *close = button(tr("&Close"), [this] { accept(); });
    setLayout(dialogLayout(nullptr, column({text(windowTitle(), "dialog_header_text"), m_text}, 12),
                           {m_show, stretch, button(tr("&Next Tip"), [this] { showNext(); }), close}));
    close->setDefault(true);
    showNext();
}

bool TTipWindow::ShowTips() const
{
    return m_show->isChecked();
}

void TTipWindow::showNext()
{
    if (m_tips.isEmpty())
        return;
    // The remainder brings the position back to the start: with 10 tips a stored 10 gives 0. It
    // also keeps the index in range when the file has become shorter.
    const int next = platform::Registry::value(UiKey(), "NextTip", 0).toInt() % int(m_tips.size());
    m_text->setText(m_tips[next]);
    platform::remember(UiKey(), "NextTip", next + 1);
}

} // namespace zqVaxoKrnl
