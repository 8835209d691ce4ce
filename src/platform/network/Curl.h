#pragma once
// Inside the platform layer: libcurl, which brings 23 libraries, from the first request on.
#include "platform/objects/LateLibrary.h"
#include "platform/objects/Text.h"
#include <QDate>
#include <QLocale>
#include <curl/curl.h>

namespace platform {

CALLED_LATE("libcurl.so.4", curl_easy_cleanup)
CALLED_LATE("libcurl.so.4", curl_easy_duphandle)
CALLED_LATE("libcurl.so.4", curl_easy_getinfo)
CALLED_LATE("libcurl.so.4", curl_easy_init)
CALLED_LATE("libcurl.so.4", curl_easy_perform)
CALLED_LATE("libcurl.so.4", curl_easy_reset)
CALLED_LATE("libcurl.so.4", curl_easy_setopt)
CALLED_LATE("libcurl.so.4", curl_easy_strerror)
CALLED_LATE("libcurl.so.4", curl_global_init)
CALLED_LATE("libcurl.so.4", curl_multi_add_handle)
CALLED_LATE("libcurl.so.4", curl_multi_cleanup)
CALLED_LATE("libcurl.so.4", curl_multi_info_read)
CALLED_LATE("libcurl.so.4", curl_multi_init)
CALLED_LATE("libcurl.so.4", curl_multi_perform)
CALLED_LATE("libcurl.so.4", curl_multi_poll)
CALLED_LATE("libcurl.so.4", curl_multi_remove_handle)
CALLED_LATE("libcurl.so.4", curl_multi_setopt)
CALLED_LATE("libcurl.so.4", curl_multi_socket_action)
CALLED_LATE("libcurl.so.4", curl_slist_append)
CALLED_LATE("libcurl.so.4", curl_slist_free_all)

// Why a transfer failed without an answer. `text` is the error buffer's.
inline QString transferError(CURLcode code, const char *text)
{
    if (code == CURLE_RECV_ERROR && QByteArrayView(text).startsWith("response reading failed")) // "(errno: 115)"
        return tr("The server has closed the connection.");
    const QString why = QString::fromUtf8(*text ? text : curl_easy_strerror(code));
    const bool isOutOfTime = why.contains(u"certificate has expired") || why.contains(u"certificate is not yet valid");
    return isOutOfTime ? tr("%1 (this computer's date is %2)").arg(why, QLocale().toString(QDate::currentDate())) : why; // which may be wrong
}

} // namespace platform
