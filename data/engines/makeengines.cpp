// makeengines DATABASE FILE…: writes search engines into the knowledge base that ships. README.md tells how they are described.
#include "JXSEPars/Description.h"
#include "platform/database/Database.h"
#include <QFile>
#include <cstdio>

using JXSEPars::Description;
using platform::Query, platform::Transaction;

namespace {

using Values = Description::Values;

// Writes the engines described in the given files into a database within one transaction,
// committed only after the last file, so a file that throws leaves nothing committed. For each
// file main stores one picture, drawn here from the letters of its first engine, and then write
// adds the rows of every engine in it with that picture's number. One letter is drawn at size 11,
// more at size 9.
QByteArray mark(const QString &letters)
{
    return QStringLiteral("<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 16 16'><rect width='16' height='16' rx='3' "
                          "fill='currentColor' fill-opacity='.14'/><text x='8' y='12' font-family='Open Sans' font-weight='600' "
                          "font-size='%1' text-anchor='middle' fill='currentColor'>%2</text></svg>")
        .arg(letters.size() > 1 ? 9 : 11).arg(letters.toHtmlEscaped()).toUtf8();
}

void write(Transaction &transaction, const Values &engine, int picture, const Description &description)
{
    const int id = engine["id"].toInt();
    // Values are bound by index from 0, so each list must follow the order of the placeholders,
    // and these the order of the table's columns, since the statements name none.
    const auto insert = [&](const char *sql, const QVariantList &values) {
        Query row(transaction, sql);
        for (int i = 0; i < values.size(); ++i)
            row.bind(i, values[i]);
        row.execute();
    };
    // An empty text is stored as NULL.
    const QVariant variable = engine["variable"].isEmpty() ? QVariant() : engine["variable"];
    insert("INSERT INTO SE VALUES (:ID, :V, :C, :L, :G)", {id, variable, engine["country"], engine["language"], engine["group"]});
    insert("INSERT INTO DESCRIPTION_NAME VALUES (:ID, :NAME)", {id, engine["name"]});
    insert("INSERT INTO DESCRIPTION_HINT VALUES (:ID, :HINT)", {id, engine["hint"]});
    insert("INSERT INTO DESCRIPTION_PICTURE VALUES (:ID, :PICTURE)", {id, picture});
    insert("INSERT INTO KB VALUES (:ID, :LOCATION)", {id, engine["location"].toInt()});
    // "3 7" gives two rows; an empty text gives none, and double spaces add no tool 0.
    for (const QString &tool : engine["tools"].split(' ', Qt::SkipEmptyParts))
        insert("INSERT INTO SE_SEPLUGIN VALUES (:ID, :TOOL)", {id, tool.toInt()});
    for (const QString &section : description.rules.keys()) {
        // A section is named by a tool and an optional mode: "3 1" gives 3 and 1, while "3" alone
        // gets mode -1. The section "all" gets no row of its own.
        const QStringList kind = section.split(' ');
        if (section != "all")
            insert("INSERT INTO SE_QUERY VALUES (:ID, :TOOL, :MODE, :RULES)",
                {id, kind[0].toInt(), kind.value(1, "-1").toInt(), description.rulesOf(engine, section)});
    }
}

} // namespace

int main(int count, char **arguments)
{
    try {
        platform::prepareDatabaseEngine();
        platform::Database database(QFile::decodeName(arguments[1]));
        Transaction transaction(database);
        for (int i = 2; i < count; ++i) {
            const Description description = JXSEPars::readDescription(QFile::decodeName(arguments[i]));
            // Needs at least one engine in the file. An id of -12 gives picture 12, so the first
            // engines of two files must differ by more than the sign.
            const int picture = std::abs(description.engines[0]["id"].toInt()); // small numbers are marks of the suite itself
            Query row(transaction, "INSERT INTO PICTURE_IMAGE VALUES (:ID, :DATA)");
            row.bind(0, picture).bind(1, mark(description.engines[0]["picture"])).execute();
            for (const Values &engine : description.engines)
                write(transaction, engine, picture, description);
        }
        transaction.commit();
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
