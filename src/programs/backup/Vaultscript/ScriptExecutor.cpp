#include "Vaultscript/ScriptExecutor.h"
#include "platform/database/Sql.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using platform::Database;
using platform::DatabaseError;

namespace Vaultscript {

constexpr int OtherFailure = -607; // what is no error of the database engine counts as this for the hooks

static bool isJava(const QString &block)
{
    return block.startsWith(u"--JAVA", Qt::CaseInsensitive);
}

Database &TdbmIBScriptExecutor::GetConnection()
{
    if (!m_connection.isOpen())
        m_connection.open(m_file);
    return m_connection;
}

int TdbmIBScriptExecutor::ReadRevision()
{
    // The procedure itself doesn't run: the file may be a stranger's.
    static const QRegularExpression number(uR"(\bSVXREVISION\s*=\s*(\d+))"_s, QRegularExpression::CaseInsensitiveOption);
    platform::Transaction transaction(GetConnection(), platform::Transaction::Read);
    platform::Query source(transaction, "SELECT RDB$PROCEDURE_SOURCE FROM RDB$PROCEDURES WHERE RDB$PROCEDURE_NAME = 'GETSVXREVISION'");
    return source.next() ? number.match(source.text(0)).captured(1).toInt() : 0;
}

void TdbmIBScriptExecutor::RunUpdate(const QString &script, int revision)
{
    RunScript(script + "\n--SQL LAST");
    runStatement(u"RECREATE PROCEDURE GETSVXREVISION RETURNS ( SVXREVISION INTEGER) AS begin SVXREVISION = %1;suspend; end"_s.arg(revision));
}

void TdbmIBScriptExecutor::RunScript(const QString &script)
{
    struct Hook
    {
        int code;
        QString label;
    };
    QList<Hook> hooks;
    QString block, skipTo;
    const auto flush = [&] {
        const QString text = std::exchange(block, {});
        try {
            runBlock(text);
        } catch (const Exception &error) {
            const auto *server = dynamic_cast<const DatabaseError *>(&error);
            const auto hook = std::ranges::find(hooks, server ? server->sqlCode() : OtherFailure, &Hook::code);
            if (isJava(text) || hook == hooks.end())
                throw;
            skipTo = hook->label;
        }
    };

    for (const QString &whole : script.split(u'\n')) {
        const QString line = whole.trimmed();
        if (line.startsWith(u"--LBL"))
            continue;
        if (line.startsWith(u"--ERR ")) {
            hooks.append({line.sliced(6).section(u" GOTO "_s, 0, 0).trimmed().toInt(), line.section(u" GOTO "_s, 1).trimmed()});
        } else if (line.startsWith(u"--SQL ")) {
            const QString label = line.sliced(6).trimmed();
            const auto endsHere = [&](const Hook &hook) { return hook.label == label; };
            if (isJava(block) || std::ranges::any_of(hooks, endsHere))
                flush();
            hooks.removeIf(endsHere);
            if (skipTo == label)
                skipTo.clear();
        } else {
            if (line.startsWith(u"--JAVA"))
                flush();
            if (skipTo.isEmpty() && !(block.isEmpty() && line.isEmpty()))
                block += line + u'\n';
        }
    }
    if (!skipTo.isEmpty())
        throw Exception(tr("The script has no label %1 to go on at.").arg(skipTo));
    runBlock(block);
}

void TdbmIBScriptExecutor::runBlock(const QString &block)
{
    if (!isJava(block)) {
        for (const QString &statement : platform::scriptStatements(block))
            runStatement(statement);
        return;
    }
    if (!runJava)
        throw Exception(tr("JavaScript can't run here."));
    m_connection.close();
    runJava(block.sliced(6));
}

void TdbmIBScriptExecutor::runStatement(const QString &statement)
{
    // The connection always speaks dialect 3 in UTF-8, and always to its own file.
    static const QRegularExpression settled(uR"(^(SET\s+(SQL\s+DIALECT|NAMES|AUTODDL)|COMMIT\s+WORK)\b)"_s, QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression create(uR"(^CREATE\s+DATABASE\b(?:.*PAGE_SIZE\s*=?\s*(\d+))?)"_s,
                                           QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    try {
        if (const auto match = create.match(statement); match.hasMatch())
            Database::create(m_file, match.captured(1).toInt() > Database::SafePage ? Database::LongPage : Database::SafePage);
        else if (!settled.match(statement).hasMatch())
            platform::execute(GetConnection(), statement);
    } catch (const DatabaseError &error) {
        const QString text = tr("[%1] %2\r\nstatement:\r\n%3").arg(QString::number(error.sqlCode()), error.text(), QString(statement).replace(u'\n', u' '));
        throw DatabaseError(text, error.code(), error.sqlCode());
    }
}

} // namespace Vaultscript
