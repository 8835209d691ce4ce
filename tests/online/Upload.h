// The stand-in takes uploaded projects at /upload, outside the session, and says so at log-on.
#pragma once
#include "OnlineService.h"

// Announces at log-on where projects go and how to pack them, then answers the form posted there:
// status 0 with a claim address if it is whole, status 1 if not.
inline void addProjectUpload(OnlineService &service, const QString &compress = "gzip")
{
    // Cut before the third slash, which leaves scheme, host and port.
    const QString site = service.url().section(u'/', 0, 2);
    service.onLogOn([=](OnlineReply &reply) { reply.add("jx", "d=30,k=200,r=1,c=" + compress + ",u=" + site + "/upload"); });
    service.web().serve("/upload", [site](const WebRequest &request) {
        const QByteArray boundary = "--" + request.value("Content-Type").split('=').last();
        const bool whole = request.body.startsWith(boundary + "\r\n") && request.body.endsWith("\r\n" + boundary + "--\r\n")
            && request.body.contains("name=\"email\"") && request.body.contains("name=\"file\"");
        // Percent-encoding lets the é travel as ASCII.
        return WebAnswer{.body = whole ? "status=0\r\nlifetime=7\r\nurl=" + (site + "/claim?for=tée").toUtf8().toPercentEncoding()
                                       : QByteArray("status=1\r\nstatus_msg=The form is not whole.")};
    });
}
