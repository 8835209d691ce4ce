#pragma once
#include <QList>
#include <QString>
#include <QStringList>

namespace platform {

// An INI file as it stands: texts without escapes or quotes (which QSettings would read differently), sections and names in
// the file's order, both looked up without regard to case.
class IniFile
{
public:
    IniFile() = default;
    explicit IniFile(const QString &fileName); // empty when there is no such file
    static IniFile fromText(QStringView text);

    QString value(const QString &section, const QString &name, const QString &missing = {}) const;
    void setValue(const QString &section, const QString &name, const QString &value);
    void removeValue(const QString &section, const QString &name);
    void removeSection(const QString &section);
    bool hasSection(const QString &section) const;
    QStringList sections() const;
    QStringList names(const QString &section) const;

    QString toText() const;
    void save() const; // to its file, in one step

private:
    struct Line
    {
        QString name, value; // null in a line without "="
    };
    struct Section
    {
        QString name;
        QList<Line> lines;
    };
    const Section *find(const QString &section) const;

    QString m_fileName;
    QList<Section> m_sections;
};

} // namespace platform
