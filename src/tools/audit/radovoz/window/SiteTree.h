#pragma once
// A page's flags as pictures and texts.
#include "radovoz/scan/PageFlags.h"

namespace radovoz {

class IRadovozStorage;

// Pictures of the result trees. A kind of page that came over HTTPS has one of its own.
enum TPageImage {
    piText, piImage, piUnknown, piRedirect, piPage, piFtp, piMail, piChecking, piAnchor, piBroken, piVideo, piAudio, piApplication, piStyle,
    piWarning, piError, piXml = 17,
    piSecureText, piSecureImage, piSecureUnknown, piSecureRedirect, piSecurePage, piSecureAnchor, piSecureBroken, piSecureVideo,
    piSecureAudio, piSecureApplication, piSecureStyle, piSecureXml
};
TPageImage GetPageImageIndex(const TPage &page);

struct TProblemKinds
{
    bool errors = false, warnings = false; // piError, piWarning
    auto operator<=>(const TProblemKinds &) const = default;
};
TProblemKinds GetPageProblemKinds(const TPage &page);
QStringList GetPageProblemHints(const TPage &page); // all that these two stand for

QStringList GetDezaRirorText(const TPage &page); // its errors: it is broken
QStringList GetPageWarningText(const TPage &page);
QStringList GetImageAttributeText(quint64 linkFlags);
QStringList GetPageSummaryText(const TPage &page); // for a list of problem pages: "Broken internal links", "Title: missing"

struct TProblem
{
    enum Place { Own, Link, Image };
    int page; // that it is about: the one asked for, or the target of one of its links
    Place place;
    bool isError;
    QString text;
};
// The page's own errors and warnings, then its broken links, then its images without attributes.
QList<TProblem> GetPageProblemTexts(const IRadovozStorage &storage, int page);

struct TProblemTotals
{
    int page, errors, warnings; // an image counts once, whatever it lacks
};
QList<TProblemTotals> GetProblemTotals(const IRadovozStorage &storage); // of the site's web pages that have any

} // namespace radovoz
