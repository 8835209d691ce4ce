#pragma once
#include <QString>
#include <QStringList>

namespace platform {

// The statement as the engine takes it, with ? for each :name; `names` gets them in upper case, one for each ?. The bodies of
// procedures, triggers and blocks keep their variables.
QString positionalSql(const QString &sql, QStringList &names);

// The statements of a script, parted by the terminator that SET TERM sets. COMMIT is left out.
QStringList scriptStatements(const QString &script);

} // namespace platform
