/*
 * Splits SQL into tokens, just far enough to find parameters and the ends of statements without
 * being misled by quoted texts and comments. Both public functions walk through their text with
 * tokenEnd() and know little of the grammar: a few keywords decide what is changed, split or left
 * alone.
 */
#include "platform/database/Sql.h"

namespace platform {

namespace {

bool isWord(QChar c)
{
    return c.isLetterOrNumber() || c == u'_' || c == u'$';
}

// The end of the space, comment, text, quoted name or word that begins here; of anything else the next character.
qsizetype tokenEnd(QStringView sql, qsizetype at)
{
    // What is not closed reaches to the end. A doubled quote, as in 'it''s', makes two texts side
    // by side, which are the same again once joined.
    const auto after = [&](QStringView closing, qsizetype from) {
        const qsizetype found = sql.indexOf(closing, from);
        return found < 0 ? sql.size() : found + closing.size();
    };
    const QChar c = sql[at];
    if (c == u'\'' || c == u'"')
        return after(QStringView(&c, 1), at + 1);
    if (sql.sliced(at).startsWith(u"--"))
        return after(u"\n", at);
    if (sql.sliced(at).startsWith(u"/*"))
        return after(u"*/", at + 2);
    qsizetype end = at + 1;
    if (isWord(c) || c.isSpace())
        while (end < sql.size() && (c.isSpace() ? sql[end].isSpace() : isWord(sql[end])))
            ++end;
    return end;
}

bool isBlank(QStringView token)
{
    return token[0].isSpace() || token.startsWith(u"--") || token.startsWith(u"/*");
}

} // namespace

QString positionalSql(const QString &sql, QStringList &names)
{
    QString result;
    QStringList begin; // the first two words
    for (qsizetype at = 0, end; at < sql.size(); at = end) {
        end = tokenEnd(sql, at);
        QStringView token = QStringView(sql).sliced(at, end - at);
        if (begin.size() < 2 && !isBlank(token)) {
            begin.append(token.toString().toUpper());
            if (begin[0] == u"CREATE" || begin[0] == u"ALTER" || begin[0] == u"RECREATE")
                return sql;
        }
        // A block's head may take parameters, as in (a int = :a), so they are replaced up to AS.
        if (begin == QStringList{"EXECUTE", "BLOCK"} && token.compare(u"AS", Qt::CaseInsensitive) == 0)
            return result + sql.sliced(at);
        // A colon before a digit stays, as in 1:3. end moves past the name, so the loop goes on
        // behind it.
        if (token == u":" && end < sql.size() && isWord(sql[end]) && !sql[end].isDigit()) {
            const qsizetype name = end;
            end = tokenEnd(sql, name);
            names.append(sql.sliced(name, end - name).toUpper());
            token = u"?";
        } else if (token == u"?") {
            names.append(QString());
        }
        result += token;
    }
    return result;
}

QStringList scriptStatements(const QString &script)
{
    QStringList statements;
    QString terminator = QStringLiteral(";");
    QString statement;
    bool blank = true;
    const auto finish = [&] {
        const QString text = statement.trimmed();
        if (text.startsWith(u"SET TERM ", Qt::CaseInsensitive))
            terminator = text.sliced(9).trimmed();
        else if (!blank && text.compare(u"COMMIT", Qt::CaseInsensitive) != 0)
            statements.append(text);
        statement.clear();
        blank = true;
    };
    for (qsizetype at = 0, end; at < script.size(); at = end) {
        // Looked for only where a token begins, so a semicolon within a text or comment ends
        // nothing. "SET TERM ^ ;" makes it ^ until "SET TERM ; ^".
        if (QStringView(script).sliced(at).startsWith(terminator)) {
            end = at + terminator.size();
            finish();
            continue;
        }
        end = tokenEnd(script, at);
        const QStringView token = QStringView(script).sliced(at, end - at);
        // Drops space and comments before a statement; those within it stay.
        if (blank && isBlank(token))
            continue;
        blank = false;
        statement += token;
    }
    // The last statement needs no terminator.
    finish();
    return statements;
}

} // namespace platform
