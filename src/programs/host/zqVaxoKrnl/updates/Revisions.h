#pragma once
#include <QString>

namespace zqVaxoKrnl {

struct Revisions
{
    int program = 0, database = 0; // of the program and its knowledge base
    QString name, history;
};
// Reads them, and brings the knowledge base's number in the registry and in the projects database into step.
Revisions ReadRevisions();

} // namespace zqVaxoKrnl
