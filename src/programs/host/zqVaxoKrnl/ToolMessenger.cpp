#include "zqVaxoKrnl/ToolMessenger.h"
#include "platform/Text.h"
#include "zqVaxoKrnl/HostMessages.h"
#include <QLocale>
#include <QTextBrowser>

namespace zqVaxoKrnl {

TToolMessenger::TToolMessenger()
    : QDockWidget(tr("Messages Log"))
    , m_log("log::messages",
            [this](const auto &, int, const QVariant &item) { add(fromVariant<core::ILogItem>(item)->Record()); })
{
    setObjectName("ToolMessenger");
}

// Made when it is needed: the start of the program would wait for it.
QTextBrowser &TToolMessenger::text()
{
    if (!m_text) {
        m_text = new QTextBrowser;
        m_text->setOpenLinks(false);
        m_text->setFrameShape(QFrame::NoFrame);
        m_text->document()->setMaximumBlockCount(1000);
        connect(m_text, &QTextBrowser::anchorClicked, this, [](const QUrl &link) { OpenHostLink(link.toString()); });
        setWidget(m_text);
    }
    return *m_text;
}

void TToolMessenger::add(const core::TLogItemRecord &item)
{
    text().append(QStringLiteral("%1 <b>%2</b> %3")
                      .arg(QLocale().toString(item.time.time(), QLocale::ShortFormat), item.source.toHtmlEscaped(), item.text));
    if ((item.kind & 0xFFFF) != core::LogInformation)
        show();
}

void TToolMessenger::showEvent(QShowEvent *event)
{
    text();
    QDockWidget::showEvent(event);
}

} // namespace zqVaxoKrnl
