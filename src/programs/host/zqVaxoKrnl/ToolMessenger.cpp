#include "zqVaxoKrnl/ToolMessenger.h"
#include "core/Log.h"
#include "platform/Text.h"
#include "zqVaxoKrnl/HostMessages.h"
#include <QLocale>
#include <QTextBrowser>

namespace zqVaxoKrnl {

TToolMessenger::TToolMessenger()
    : QDockWidget(tr("Messages Log")), m_text(new QTextBrowser),
      m_log("log::messages", [this](const auto &, int, const QVariant &item) { add(fromVariant<core::ILogItem>(item)); })
{
    setObjectName("ToolMessenger");
    m_text->setOpenLinks(false);
    m_text->setFrameShape(QFrame::NoFrame);
    m_text->document()->setMaximumBlockCount(1000);
    connect(m_text, &QTextBrowser::anchorClicked, this, [](const QUrl &link) { OpenHostLink(link.toString()); });
    setWidget(m_text);
}

void TToolMessenger::add(const Ref<IInterface> &item)
{
    const auto &record = query<core::ILogItem>(item)->Record();
    m_text->append(QStringLiteral("%1 <b>%2</b> %3")
                       .arg(QLocale().toString(record.time.time(), QLocale::ShortFormat), record.source.toHtmlEscaped(), record.text));
    if ((record.kind & 0xFFFF) != core::LogInformation)
        show();
}

} // namespace zqVaxoKrnl
