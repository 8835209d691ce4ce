// A file of the room's tests/fixtures. The build links that folder beside the programs: a path that was compiled in would make
// every checkout compile all tests anew.
#pragma once
#include <QFileInfo>

inline QString fixture(const QString &name = {})
{
    const QFileInfo program(QFileInfo(QStringLiteral("/proc/self/exe")).symLinkTarget());
    return QFileInfo(program.path() + "/../fixtures/" + program.fileName()).symLinkTarget() + '/' + name;
}
