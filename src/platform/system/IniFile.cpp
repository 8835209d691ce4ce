/*
 * Turns INI text into a list of sections, each with its lines in order, and back again. The
 * constructor reads a file through fromText(), the getters and setters work on the lists in
 * memory, and only save() writes to disk. Lookups take the first section and the first line whose
 * name matches. Comments, blank lines and what stands before the first section are dropped in
 * parsing, so a saved file no longer has them.
 */
#include "platform/system/IniFile.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QFile>
#include <QStringConverter>
#include <algorithm>

namespace platform {

namespace {

// Fits sections and lines alike, as both have a name. It holds a reference, so the name must
// outlive the search.
auto called(const QString &name)
{
    return [&name](const auto &item) { return item.name.compare(name, Qt::CaseInsensitive) == 0; };
}

} // namespace

IniFile::IniFile(const QString &fileName)
{
    QFile file(fileName);
    if (file.open(QIODevice::ReadOnly)) {
        const QByteArray bytes = file.readAll();
        // A byte order mark decides the encoding; without one it is UTF-8, which save() writes in
        // any case.
        QStringDecoder decode(QStringDecoder::encodingForData(bytes).value_or(QStringDecoder::Utf8));
        *this = fromText(QString(decode(bytes)));
    } else if (file.exists()) {
        // A file that is there but can't be read must not pass for an empty one, or a later save()
        // would replace its contents.
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    }
    // Only now, since the assignment from fromText() also replaces the file name with an empty
    // one.
    m_fileName = fileName;
}

IniFile IniFile::fromText(QStringView text)
{
    IniFile ini;
    for (QStringView line : text.tokenize(u'\n')) {
        if (line.endsWith(u'\r'))
            line.chop(1);
        if (line.isEmpty() || line.startsWith(u';'))
            continue;
        if (line.startsWith(u'[') && line.endsWith(u']')) {
            ini.m_sections.append({line.mid(1, line.size() - 2).toString(), {}});
        } else if (!ini.m_sections.isEmpty()) {
            // The first "=" divides and nothing is trimmed: "a=b=c" gives "a" and "b=c", "a=" an
            // empty value that isn't null, and a bare "a" a null one.
            const qsizetype equals = line.indexOf(u'=');
            ini.m_sections.last().lines.append(
                equals < 0 ? Line{line.toString(), {}} : Line{line.left(equals).toString(), line.mid(equals + 1).toString()});
        }
    }
    return ini;
}

const IniFile::Section *IniFile::find(const QString &section) const
{
    const auto found = std::find_if(m_sections.begin(), m_sections.end(), called(section));
    return found == m_sections.end() ? nullptr : &*found;
}

QString IniFile::value(const QString &section, const QString &name, const QString &missing) const
{
    const Section *found = find(section);
    if (!found)
        return missing;
    const auto line = std::find_if(found->lines.begin(), found->lines.end(), called(name));
    return line == found->lines.end() ? missing : line->value;
}

void IniFile::setValue(const QString &section, const QString &name, const QString &value)
{
    auto found = std::find_if(m_sections.begin(), m_sections.end(), called(section));
    if (found == m_sections.end())
        found = m_sections.insert(m_sections.end(), {section, {}});
    const auto line = std::find_if(found->lines.begin(), found->lines.end(), called(name));
    // A null value would make toText() write the bare name without "=".
    const QString kept = value.isNull() ? QStringLiteral("") : value;
    if (line == found->lines.end())
        found->lines.append({name, kept});
    else
        line->value = kept;
}

void IniFile::removeValue(const QString &section, const QString &name)
{
    const auto found = std::find_if(m_sections.begin(), m_sections.end(), called(section));
    if (found != m_sections.end())
        found->lines.removeIf(called(name));
}

void IniFile::removeSection(const QString &section)
{
    // Takes out every section of that name, while removeValue() looks into the first one only.
    m_sections.removeIf(called(section));
}

bool IniFile::hasSection(const QString &section) const
{
    return find(section);
}

QStringList IniFile::sections() const
{
    QStringList list;
    for (const Section &section : m_sections)
        list += section.name;
    return list;
}

QStringList IniFile::names(const QString &section) const
{
    QStringList list;
    if (const Section *found = find(section)) {
        for (const Line &line : found->lines)
            list += line.name;
    }
    return list;
}

QString IniFile::toText() const
{
    QString text;
    for (const Section &section : m_sections) {
        text += u'[' + section.name + QStringLiteral("]\n");
        for (const Line &line : section.lines)
            text += (line.value.isNull() ? line.name : line.name + u'=' + line.value) + u'\n';
        text += u'\n';
    }
    return text;
}

void IniFile::save() const
{
    writeFile(m_fileName, toText().toUtf8());
}

} // namespace platform
