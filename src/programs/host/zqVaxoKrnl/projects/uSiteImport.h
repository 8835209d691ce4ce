#pragma once
// Many projects at once, from a text file with an address and, if wanted, a description in each line.
#include "zqVaxoKrnl/projects/SitesOffline.h"

namespace zqVaxoKrnl {

void ImportSites(); // asks for the file, and tells what came of it

struct TSiteList
{
    int found = 0;
    QList<TNewSite> sites; // the valid ones
    struct Refusal
    {
        QString url, reason;
    };
    QList<Refusal> refused;
};
TSiteList ReadSiteList(const QString &text, QChar delimiter);

} // namespace zqVaxoKrnl
