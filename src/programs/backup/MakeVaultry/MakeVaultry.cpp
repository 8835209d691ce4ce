// MakeVaultry CONFIGURATION FOLDER [FILE=SHIPPED-AS…] [updates/DATABASE/REVISION.sql…]
// Writes Vaultconsole.cfg and Vaultconsole.dat into the folder: an entity and a template for each database and table that ships, and
// the update scripts; where there are some, also the first revision, which takes the rows of old backups. It goes without Application,
// which would fill the program folder of whoever builds.
#include "Vaultcommon/Config.h"
#include "jxFactory/Archive.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QBuffer>
#include <QTemporaryDir>
#include <cstdio>

using namespace Qt::StringLiterals;
using namespace Vaultcommon;
using zqxml::TXmlNode;

namespace {

// The archive gets this plus one for each update script, whatever its database: with three
// scripts, 103.
constexpr int FirstRevision = 100;

// Collects the archive and the configuration side by side. A database has to be added before its
// update scripts, and finish() comes last, since both the added entities and the knowledge
// revision go into the configuration it writes.
class Maker
{
public:
    Maker(const QString &configuration, const QString &folder)
        : m_folder(folder), m_configuration(zqxml::TXmlDocument::CreateFromFile(configuration))
    {
        // The configuration has been read by now, so an exception there leaves the old archive in
        // place.
        QDir().mkpath(folder);
        QFile::remove(folder + "/Vaultconsole.dat");
        m_archive = NewArchive(folder + "/Vaultconsole.dat", jxFactory::ReadWrite);
        m_archive->BeginUpdate();
    }

    // A file that no entity covers gets a new one if it is a database; otherwise it is left out
    // without an error, and isn't counted as shipped.
    void addShipped(const QString &file, const QString &shippedAs)
    {
        TXmlNode entity = entityOf(shippedAs);
        if (!entity)
            entity = addEntity(shippedAs);
        if (!entity)
            return;
        const QString type = entity.GetAttrValue("TYPE");
        if (type == u"QDB")
            checkDatabase(file);
        addObject(entity, shippedAs, type, platform::readFile(file));
        m_shipped << shippedAs;
    }

    // The script's folder names the database: updates/a.qdb/101.sql belongs to DB/a.qdb, which
    // must have been shipped under just that name. Its schema is a.qdb.sql beside the updates
    // folder, and its revision is "101".
    void addUpdate(const QFileInfo &script)
    {
        const QString database = "DB/" + script.dir().dirName();
        if (!m_shipped.contains(database))
            throw Exception(u"%1 updates %2, which doesn't ship"_s.arg(script.filePath(), database));
        // Only the first script of a database brings the FIRST object, an empty database made from
        // the schema, and it goes in ahead of the scripts.
        if (!m_updated.contains(database)) {
            m_updated << database;
            const QTemporaryDir work;
            const QString first = work.filePath("first");
            platform::Database::create(first);
            // The connection is a temporary and gone at the end of this statement, before the file
            // is read.
            platform::Database(first).executeScript(QString::fromUtf8(platform::readFile(script.path() + "/../../" + script.dir().dirName() + ".sql")));
            addObject(entityOf(database), database, u"FIRST"_s, platform::readFile(first));
        }
        addObject(entityOf(database), database, u"SQL"_s, platform::readFile(script.filePath()))->SetAttrValue("revision", script.baseName());
        ++m_revision;
    }

    void finish()
    {
        m_archive->SetAttrValue("revision", QString::number(m_revision));
        m_archive->EndUpdate();
        // Without a sekb.qdb among the shipped files the revision is empty, and the placeholder is
        // replaced by nothing.
        platform::writeFile(m_folder + "/Vaultconsole.cfg", m_configuration.Dump(true).replace("@DBRevision@", m_knowledgeRevision));
    }

private:
    // The first match in document order wins. The shipped path is put under the program folder to
    // be compared with the masks; an empty node means that no mask fits.
    TXmlNode entityOf(const QString &shippedAs) const
    {
        for (const TXmlNode entity : m_configuration.GetRootNode().Elements("ENTITY"))
            for (const FileMask &mask : FileMask::of(*CreateXmlOptions(entity)))
                if (mask.matches(platform::programFolder() + u'/' + shippedAs))
                    return entity;
        return TXmlNode();
    }

    // DB/a.qdb gets the name "a" and the mask %COREPATH%/DB/a.qdb. As the entity becomes part of
    // m_configuration, addUpdate() finds it through entityOf(), and finish() writes it out.
    TXmlNode addEntity(const QString &shippedAs)
    {
        const QFileInfo file(shippedAs);
        if (file.suffix().toUpper() != u"QDB")
            return TXmlNode();
        TXmlNode entity = m_configuration.GetRootNode().AppendElement("ENTITY");
        entity.SetAttrValue("TYPE", "QDB");
        entity.SetAttrValue("NAME", file.completeBaseName());
        entity.SetAttrValue("FILEMASK", "%COREPATH%/" + shippedAs);
        entity.SetAttrValue("FORMAT", "firebird");
        return entity;
    }

    // Works on a copy: merely opening a database changes its file.
    void checkDatabase(const QString &file)
    {
        // Declared first and so destroyed last: transaction and database are gone before the
        // folder is removed.
        const QTemporaryDir work;
        const QString copy = work.filePath("database");
        QFile::copy(file, copy);
        platform::Database database(copy);
        platform::Transaction transaction(database);
        if (!platform::Query(transaction, "SELECT 1 FROM RDB$EXCEPTIONS WHERE RDB$EXCEPTION_NAME = 'IDENT'").next())
            throw Exception(u"%1 lacks the exception IDENT, with which every schema begins"_s.arg(file));
        // Goes by the path of the source file, not by the name under which it ships.
        if (file.endsWith(u"/sekb.qdb")) {
            platform::Query revision(transaction, "SELECT VARVALUE FROM VARS WHERE VARNAME = 'DBRevision'");
            revision.execute();
            m_knowledgeRevision = revision.bytes(0);
        }
    }

    // A database's template, its FIRST and its SQL objects all bear the entity's name; `item_type`
    // tells them apart. `data` is a copy of its own because QBuffer works on the array it is
    // given, which must last until the load is over.
    Ref<jxFactory::IzqArchiveObject> addObject(TXmlNode entity, const QString &shippedAs, const QString &type, QByteArray data)
    {
        const auto object = m_archive->AddObject(entity.GetAttrValue("NAME"));
        object->SetAttrValue("item_type", type);
        object->SetAttrValue("filename", QFileInfo(shippedAs).fileName());
        object->SetAttrValue("format", entity.GetAttrValue("FORMAT"));
        QBuffer buffer(&data);
        buffer.open(QIODevice::ReadOnly);
        object->LoadFromStream(buffer);
        return object;
    }

    QString m_folder;
    zqxml::TXmlDocument m_configuration;
    Ref<jxFactory::IzqArchive> m_archive;
    QStringList m_shipped, m_updated;
    QByteArray m_knowledgeRevision;
    int m_revision = FirstRevision;
};

} // namespace

int main(int count, char **argv)
{
    try {
        if (count < 3)
            throw Exception(u"MakeVaultry CONFIGURATION FOLDER [FILE=SHIPPED-AS...] [UPDATE...]"_s);
        platform::prepareDatabaseEngine();
        Maker maker(QFile::decodeName(argv[1]), QFile::decodeName(argv[2]));
        // Arguments are worked off in the order given, so each database must stand before its
        // scripts. The last equals sign divides: x=y.qdb=DB/y.qdb ships the file x=y.qdb as
        // DB/y.qdb.
        for (int i = 3; i < count; ++i) {
            const QString argument = QFile::decodeName(argv[i]);
            if (argument.endsWith(u".sql"))
                maker.addUpdate(QFileInfo(argument));
            else
                maker.addShipped(argument.section(u'=', 0, -2), argument.section(u'=', -1));
        }
        maker.finish();
    } catch (const Exception &error) {
        // finish() was not completed, so the exit code tells the build not to use the folder's
        // contents.
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
