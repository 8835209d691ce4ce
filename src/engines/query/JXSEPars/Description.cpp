/*
 * Reads an engine's description: lines "name = value" at the top, then sections of rules under
 * headings in brackets. readDescription() builds one set of values for the engine and one for each
 * edition, while the rules are shared by them all. rulesOf() later joins the general rules with a
 * section's and fills in the values of the chosen set.
 */
#include "JXSEPars/Description.h"
#include "platform/objects/Exception.h"
#include <QDir>
#include <QFile>

namespace JXSEPars {

static QStringList trimmed(QStringList texts)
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
    Description::Values engine;
    QStringList columns, editions;
    QString section;
    for (const QString &line : QString::fromUtf8(file.readAll()).split('\n')) {
        // Only the first '=' divides, so a value may contain others: "a = b=c" gives "b=c".
        const QString name = line.section('=', 0, 0).trimmed(), value = line.section('=', 1).trimmed();
        if (line.startsWith('[')) {
            section = line.trimmed().sliced(1).chopped(1);
            // The first word of a heading has to be in the engine's list of tools, so that list
            // must come before the sections. From the first heading on, all other lines are rule
            // text, even those that look like "name = value".
            if (section != "all" && !engine["tools"].split(' ').contains(section.section(' ', 0, 0)))
                throw Exception(fileName + ": the engine's tools have no such rules: " + line.trimmed());
        } else if (!section.isEmpty())
            description.rules[section] += line + '\n';
        else if (name == "like") {
            // Takes over the model's own values, not its editions, and its rules for all sections,
            // not those of single ones. The assignment replaces what was read so far, so this line
            // belongs before the engine's own values. Lines in its own section "all" are added
            // behind the model's.
            const Description model = readDescription(QFileInfo(fileName).dir().filePath(value + ".txt"));
            engine = model.engines.first();
            description.rules["all"] = model.rules["all"];
        } else if (name == "editions")
            columns = trimmed(value.split('|'));
        else if (name == "edition")
            editions += value;
        else if (!name.isEmpty() && !name.startsWith('#'))
            engine[name] = value;
    }
    description.engines += engine;
    for (const QString &edition : editions) {
        const QStringList values = trimmed(edition.split('|'));
        // Each edition is written over the values of the one before. Only because it fills every
        // column does nothing of its predecessor remain.
        if (values.size() != columns.size())
            throw Exception(fileName + ": this edition has not one value for each column: " + edition);
        for (qsizetype i = 0; i < columns.size(); ++i)
            engine[columns[i]] = values[i];
        description.engines += engine;
    }
    return description;
}

QString Description::rulesOf(const Values &engine, const QString &section) const
{
    QString text = rules["all"] + rules[section];
    const QStringList columns{"id", "name", "hint", "country", "language", "group", "picture", "tools", "location", "variable"};
    for (const auto &[name, value] : engine.asKeyValueRange()) {
        // These names describe the engine itself and are left in braces here. Other values are put
        // in by order of their names, so braces inside a value are filled too if they name a later
        // one.
        if (!columns.contains(name))
            text.replace('{' + name + '}', value);
    }
    return text;
}

} // namespace JXSEPars
