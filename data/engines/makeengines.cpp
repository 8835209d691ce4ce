// makeengines DATABASE FILE…: writes search engines into the knowledge base that ships. README.md tells how they are described.
#include "platform/database/Database.h"
#include <QFile>
#include <QMap>
#include <cstdio>

using platform::Query, platform::Transaction;

namespace {

using Values = QMap<QString, QString>;

struct Description
{
    QList<Values> engines; // the editions as well
    QMap<QString, QString> rules; // by section
};

QStringList trimmed(QStringList texts)
{
    for (QString &text : texts)
        text = text.trimmed();
    return texts;
}

Description readDescription(const QString &fileName)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(fileName + ": " + file.errorString());
    Description description;
    Values engine;
    QStringList columns, editions;
    QString section;
    for (const QString &line : QString::fromUtf8(file.readAll()).split('\n')) {
        const QString name = line.section('=', 0, 0).trimmed(), value = line.section('=', 1).trimmed();
        if (line.startsWith('['))
            section = line.trimmed().sliced(1).chopped(1);
        else if (!section.isEmpty())
            description.rules[section] += line + '\n';
        else if (name == "editions")
            columns = trimmed(value.split('|'));
        else if (name == "edition")
            editions += value;
        else if (!name.isEmpty() && !name.startsWith('#'))
            engine[name] = value;
    }
    description.engines += engine;
    for (const QString &edition : editions) {
        const QStringList values = trimmed(edition.split('|'));
        if (values.size() != columns.size())
            throw Exception(fileName + ": this edition has not one value for each column: " + edition);
        for (qsizetype i = 0; i < columns.size(); ++i)
            engine[columns[i]] = values[i];
        description.engines += engine;
    }
    return description;
}

// Puts in what the description names itself; the other names in braces are known when a page is asked for.
QString filled(QString rules, const Values &engine)
{
    const QStringList columns{"id", "name", "hint", "country", "language", "group", "picture", "tools", "location", "variable"};
    for (const auto &[name, value] : engine.asKeyValueRange()) {
        if (!columns.contains(name))
            rules.replace('{' + name + '}', value);
    }
    return rules;
}

QByteArray mark(const QString &letters)
{
    return QStringLiteral("<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 16 16'><rect width='16' height='16' rx='3' "
                          "fill='currentColor' fill-opacity='.14'/><text x='8' y='12' font-family='Open Sans' font-weight='600' "
                          "font-size='%1' text-anchor='middle' fill='currentColor'>%2</text></svg>")
        .arg(letters.size() > 1 ? 9 : 11).arg(letters.toHtmlEscaped()).toUtf8();
}

void write(Transaction &transaction, const Values &engine, int picture, const QMap<QString, QString> &rules)
{
    const int id = engine["id"].toInt();
    const auto insert = [&](const char *sql, const QVariantList &values) {
        Query row(transaction, sql);
        for (int i = 0; i < values.size(); ++i)
            row.bind(i, values[i]);
        row.execute();
    };
    const QVariant variable = engine["variable"].isEmpty() ? QVariant() : engine["variable"];
    insert("INSERT INTO SE VALUES (:ID, :V, :C, :L, :G)", {id, variable, engine["country"], engine["language"], engine["group"]});
    insert("INSERT INTO DESCRIPTION_NAME VALUES (:ID, :NAME)", {id, engine["name"]});
    insert("INSERT INTO DESCRIPTION_HINT VALUES (:ID, :HINT)", {id, engine["hint"]});
    insert("INSERT INTO DESCRIPTION_PICTURE VALUES (:ID, :PICTURE)", {id, picture});
    insert("INSERT INTO KB VALUES (:ID, :LOCATION)", {id, engine["location"].toInt()});
    for (const QString &tool : engine["tools"].split(' ', Qt::SkipEmptyParts))
        insert("INSERT INTO SE_SEPLUGIN VALUES (:ID, :TOOL)", {id, tool.toInt()});
    for (const auto &[section, text] : rules.asKeyValueRange()) {
        const QStringList kind = section.split(' ');
        if (section != "all")
            insert("INSERT INTO SE_QUERY VALUES (:ID, :TOOL, :MODE, :RULES)",
                {id, kind[0].toInt(), kind.value(1, "-1").toInt(), filled(rules["all"] + text, engine)});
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
            const Description description = readDescription(QFile::decodeName(arguments[i]));
            const int picture = std::abs(description.engines[0]["id"].toInt()); // small numbers are marks of the suite itself
            Query row(transaction, "INSERT INTO PICTURE_IMAGE VALUES (:ID, :DATA)");
            row.bind(0, picture).bind(1, mark(description.engines[0]["picture"])).execute();
            for (const Values &engine : description.engines)
                write(transaction, engine, picture, description.rules);
        }
        transaction.commit();
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
