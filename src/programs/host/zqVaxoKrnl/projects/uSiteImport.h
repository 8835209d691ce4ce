#pragma once
// Many projects at once, from a text file with an address and, if wanted, a description in each line.
#include <QStringList>

namespace zqVaxoKrnl {

void ImportSites(); // asks for the file, and tells what came of it

struct TImportResult
{
    int found = 0, imported = 0;
    struct Refusal
    {
        QString url, reason;
    };
    QList<Refusal> refused;
};
TImportResult ImportSiteList(const QString &text, QChar delimiter, int folder); // all valid ones, or an exception and none

} // namespace zqVaxoKrnl
