#pragma once
// The tracking code in the bytes of one page. Nothing else of the page changes, whatever its character set and line ends are:
// WithoutTrackingCode(WithTrackingCode(page, …)) is the page again.
#include "Trackpages/Scripts.h"

namespace Trackpages {

enum TScriptState { // stored
    NotApplicable, Inserted, NoCode, OtherSite, OldFormat, NoBody, FramesetInserted, FramesetNoCode, Replica, FramesetOtherSite
};

struct TAnalysis
{
    TScriptState state = NotApplicable;
    int codeVersion = 0, pageId = 0; // of this site's code
};
TAnalysis AnalysePage(const QByteArray &page, int site, const TScripts &scripts);

bool HasTrackingBlock(QStringView text);
QString BuildTrackingCode(const TTemplate &code, int site, int pageId, const QString &fileName, const QString &scriptUrl);

QByteArray WithTrackingCode(const QByteArray &page, const QString &code, bool frameset); // throws when there is no place for it
QByteArray WithoutTrackingCode(const QByteArray &page);
QByteArray WithoutOwnTrackingCode(const QByteArray &page, int site, const TScripts &scripts); // other sites' stays

struct TScriptLocation
{
    QString folder, url;
};
TScriptLocation ResolveScriptLocation(const QString &siteUrl, QString location); // the site may be empty

} // namespace Trackpages
