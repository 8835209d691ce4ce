/*
 * Runs small scripts through the executor and compares the rows they leave and the error they end
 * with. Each case packs its script into one string with "|" between the lines, and the loop
 * expands the short forms to SQL before running it. All cases share one database, so the table is
 * emptied before each.
 */
#include "Vault.h"
#include "Vaultscript/ScriptExecutor.h"

using Scripts = Vault;

TEST_F(Scripts, HooksAndLabels)
{
    // A letter in a line of its own is inserted; "!" fails with -607, "?" with -204.
    const struct
    {
        // The error is only a part of the expected message; an empty one means that the script
        // must succeed.
        const char *what, *script, *rows, *error;
    } cases[] = {
        {"plain", "a|--LBL note|--SQL MARK|b", "a;b", ""},
        {"a hook skips the rest of its block", "--ERR -607 GOTO ON|a|!|b|--SQL ON|c", "a;c", ""},
        {"another code", "--ERR -607 GOTO ON|?|--SQL ON|c", "", "[-204]"},
        {"over other labels", "--ERR -204 GOTO FAR|--ERR -607 GOTO NEAR|?|--SQL NEAR|a|--SQL FAR|b", "b", ""},
        {"a hook ends at its label", "--ERR -607 GOTO ON|--SQL ON|a|!|--SQL ON", "a", "[-607]"},
        {"the last block has no hooks", "--ERR -607 GOTO ON|!", "", "[-607]"},
        {"a label that never comes", "--ERR -607 GOTO NONE|--ERR 1 GOTO ON|!|--SQL ON|a", "", "no label NONE"},
        {"lower case is no directive", "--err -607 GOTO ON|!|--SQL ON", "", "[-607]"},
        {"JavaScript between", "a|--JAVA j|--SQL ON|b", "a;j;b", ""},
        {"skipped JavaScript", "--ERR -607 GOTO ON|!|--JAVA j|--SQL ON|b", "b", ""},
    };
    for (const auto &c : cases) {
        Database(database).executeScript("DELETE FROM NOTES");
        const auto insert = [](const QString &text) { return u"INSERT INTO NOTES VALUES ('%1');"_s.arg(text.trimmed()); };
        QStringList lines = QString(c.script).split(u'|');
        for (QString &line : lines)
            line = line == u"!" ? u"ALTER TABLE NOTES ADD TEXT INT;"_s : line == u"?" ? u"DELETE FROM NOWHERE;"_s : line.size() == 1 ? insert(line) : line;
        const QString error = errorOf([&] {
            Vaultscript::TdbmIBScriptExecutor executor(database);
            // Stores the program's text as a row, which shows whether and when the JavaScript ran.
            executor.runJava = [&](const QString &program) { Database(database).executeScript(insert(program)); };
            executor.RunScript(lines.join("\r\n"));
        });
        EXPECT_TRUE(*c.error ? error.contains(c.error) : error.isEmpty()) << c.what << ": " << qPrintable(error);
        // The record version is the number of the writing transaction, so the rows come in the
        // order of their transactions.
        EXPECT_EQ(rowsOf(database, "SELECT TEXT FROM NOTES ORDER BY RDB$RECORD_VERSION, TEXT"), c.rows) << c.what;
    }
}
