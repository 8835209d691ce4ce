#pragma once
#include "core/Log.h"

namespace core {

// What the log shows. Plain text turns into it by itself: nothing in it, such as a file's name, becomes markup, and its lines
// stay lines.
struct LogText
{
    template<std::convertible_to<QString> Plain>
    LogText(const Plain &text) : html(QString(text).toHtmlEscaped().remove(u'\r').replace(u'\n', QLatin1StringView("<br>"))) {}

    QString html;
};

// For a text with links: HTML, with plain texts for its %1, %2 …
template<class... Plain>
LogText withLinks(const QString &html, const Plain &...texts)
{
    LogText text{QString()};
    if constexpr (sizeof...(texts) > 0)
        text.html = html.arg(LogText(texts).html...);
    else
        text.html = html;
    return text;
}

// An item without source and project, for "task::message".
Ref<ILogItem> CreateLogMessage(int kind, const LogText &text, const QDateTime &time = QDateTime::currentDateTime(),
                               const QVariant &data = {});

} // namespace core
