// A small world for the engine: a folder with a database and a list, and a configuration and templates of its own.
#pragma once
#include "Vaultcommon/Config.h"
#include "errors.h"
#include "jxFactory/Archive.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QBuffer>
#include <QDirIterator>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace Qt::StringLiterals;
using namespace Vaultcommon;
using platform::Database;
using platform::readFile;
using platform::writeFile;
using testing::AllOf;
using testing::ElementsAre;

// Takes the part as UTF-8, so that plain literals can be matched against a QString, also inside
// ElementsAre.
MATCHER_P(Has, part, "")
{
    return arg.contains(QString::fromUtf8(part));
}

// The procedure's body contains semicolons, so the terminator is switched to "^" around it. The
// revision it returns, 1, is where a database with this schema starts.
inline const QString SignedSchema = u"CREATE EXCEPTION IDENT '{00000000-0000-0000-0000-000000000000}';"
                                    "SET TERM ^ ; CREATE PROCEDURE GETSVXREVISION RETURNS (SVXREVISION INTEGER) AS "
                                    "BEGIN SVXREVISION = 1; SUSPEND; END^ SET TERM ; ^"_s;

// The rows, parted by ";", their values by ",".
inline QString rowsOf(Database &database, const QString &sql)
{
    platform::Transaction transaction(database);
    QStringList rows;
    for (platform::Query query(transaction, sql); query.next();) {
        QStringList values;
        for (int i = 0; i < query.columnCount(); ++i)
            values << query.text(i);
        rows << values.join(u',');
    }
    return rows.join(u';');
}
// Opens the file for this one query and closes it on return.
inline QString rowsOf(const QString &file, const QString &sql = u"SELECT * FROM NOTES"_s)
{
    Database database(file);
    return rowsOf(database, sql);
}

inline QByteArray newDatabase(const QString &script)
{
    const QTemporaryDir work;
    Database::create(work.filePath("a"));
    // The unnamed Database is gone at the end of this statement, so the file is closed before it
    // is read.
    Database(work.filePath("a")).executeScript(script);
    return readFile(work.filePath("a"));
}

// What the database engine's backup makes of it.
inline QByteArray databaseBackup(const QString &script)
{
    const QTemporaryDir work;
    writeFile(work.filePath("a"), newDatabase(script));
    Database::backup(work.filePath("a"), work.filePath("b"));
    return readFile(work.filePath("b"));
}

// An id may be added more than once: the tests keep the database, its updates and its conversion
// all under "Notes", told apart by their attributes. Values are stored as text, so a revision of
// 70 becomes "70".
inline void addObject(const QString &archive, const QString &id, const QVariantMap &attributes, QByteArray data)
{
    const auto object = NewArchive(archive, jxFactory::ReadWrite)->AddObject(id);
    for (const auto [name, value] : attributes.asKeyValueRange())
        object->SetAttrValue(name, value.toString());
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    object->LoadFromStream(buffer);
}

// The configuration of a program that knows only the folder.
inline Ref<IdbmConfig> configIn(const QString &folder, const QVariantMap &options = {})
{
    const auto config = CreateStandardConfig(folder + "/vault.cfg");
    QVariantMap all{{"transaction_log", folder + "/vault.tl"}, {"storage_templates", folder + "/vault.dat"}, {"storage_backup", folder + "/out/b.vfm"}};
    // Comes after the defaults so that the caller's values win: {"storage_backup", ""} leaves the
    // backup without a path.
    all.insert(options);
    for (const auto [name, value] : all.asKeyValueRange())
        config->GetOptions()->SetValue(name, value);
    return config;
}

// Gives each test a temporary folder with a list, a database, templates and a configuration, all
// in a known state. A test changes them through the setters, calls run, and compares state() or
// files() with what it expects. Each run reads the configuration from disk and uses a new engine,
// so event handlers have to be in the map before the run starts.
class Vault : public testing::Test
{
protected:
    // The "@" is replaced by the data folder in configure.
    static constexpr const char *ListEntity = R"(<ENTITY TYPE="file" NAME="Lists" FILEMASK="@/*.lst"/>)";
    static constexpr const char *FolderEntity = R"(<ENTITY TYPE="FOLDER" NAME="Reports" FILEMASK="@/Reports/*" SCANSUBDIRS="YES"/>)";
    static constexpr const char *DatabaseEntity = R"(<ENTITY TYPE="QDB" NAME="Notes" FILEMASK="@/Notes.QDB" FORMAT="firebird"/>)";

    Vault()
    {
        // Built once for the whole process and then copied as bytes, which spares every test the
        // making of a database.
        static const QByteArray empty = newDatabase(SignedSchema + "CREATE TABLE NOTES (TEXT VARCHAR(100));");
        QDir().mkpath(data);
        // The list of backups lies in the program's folder and would otherwise carry over from the
        // test before.
        QFile::remove(platform::programFile("DB/Vaultry/backup.lst"));
        writeFile(database, empty);
        addObject(templates, "Notes", {{"item_type", "QDB"}, {"filename", "Notes.QDB"}, {"format", "firebird"}}, empty);
        setRevision(100);
        configure(QByteArray(ListEntity) + DatabaseEntity);
        // Needs the database file written above. From here on state() is "saved|saved".
        setData("saved");
    }

    // Takes a copy, since replace changes the array in place.
    void configure(QByteArray entities) { writeFile(root.filePath("vault.cfg"), "<BODY>" + entities.replace("@", data.toUtf8()) + "</BODY>"); }
    // The revision is set on the archive itself, not on one of its objects.
    void setRevision(int revision) { NewArchive(templates, jxFactory::ReadWrite)->SetAttrValue("revision", QString::number(revision)); }
    void addUpdate(int revision, const QByteArray &script)
    {
        addObject(templates, "Notes", {{"item_type", "SQL"}, {"filename", "Notes.QDB"}, {"format", "firebird"}, {"revision", revision}}, script);
    }

    void setData(const QString &text)
    {
        writeFile(list, text.toUtf8());
        Database(database).executeScript("DELETE FROM NOTES; INSERT INTO NOTES (TEXT) VALUES ('" + text + "');");
    }
    // The name may contain subfolders, which are made as needed.
    void setReport(const QString &name) // the only one
    {
        QDir(data + "/Reports").removeRecursively();
        QDir().mkpath(QFileInfo(data + "/Reports/" + name).path());
        writeFile(data + "/Reports/" + name, "report");
    }
    // Gives paths relative to the folder, in the unsorted order of the iterator.
    QString reports() const
    {
        const QDir folder(data + "/Reports");
        QStringList names;
        for (QDirIterator i(folder.path(), QDir::Files, QDirIterator::Subdirectories); i.hasNext();)
            names << folder.relativeFilePath(i.next());
        return names.join(u' ');
    }
    // The list's text and the database's rows in one string, so that a single comparison shows
    // whether both were changed.
    QString state() const { return QString::fromUtf8(readFile(list)) + u'|' + rowsOf(database); }
    // Gives bare names without folders. Hidden files count as well, so a leftover temporary file
    // shows up. Capitals sort before small letters: "Words.lst" comes before "b.vfm".
    QStringList files() const // but for the engine's own
    {
        QStringList found;
        for (QDirIterator i(root.path(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); i.hasNext();)
            found << QFileInfo(i.next()).fileName();
        found.removeIf([](const QString &name) { return name == u"vault.cfg" || name == u"vault.dat" || name == u".vault.tl.sorvane-new"; });
        found.sort();
        return found;
    }

    Ref<IdbmConfig> config(const QVariantMap &options = {}) const { return configIn(root.path(), options); }
    Ref<Ivaultry> engine()
    {
        const auto made = NewVaultryEngine();
        // Messages are strung together without a separator, over all runs of a test.
        made->AddEventHandler(LogTextEvent, MakeEventHandler([this](InamedValues &values) { log += values.GetValue("message").toString(); }));
        for (const auto [event, handle] : handlers.asKeyValueRange())
            made->AddEventHandler(event, MakeEventHandler(handle));
        return made;
    }
    Outcome run(int actions, const QVariantMap &options = {}) { return engine()->Run(actions, config(options)); }
    QString errorOfRun(int actions, const QVariantMap &options = {}) { return run(actions, options).error; }

    // The apostrophe is there so that every path in the tests has one. Must stay the first of
    // these members, as the paths below are made from it.
    const QTemporaryDir root{QDir::tempPath() + "/it's-XXXXXX"};
    // The database and the list need data to be initialized before them.
    const QString data = root.filePath("Data"), database = data + "/Notes.QDB", list = data + "/Words.lst";
    const QString templates = root.filePath("vault.dat"), backup = root.filePath("out/b.vfm");
    QMap<QString, std::function<void(InamedValues &)>> handlers;
    QString log;
};
