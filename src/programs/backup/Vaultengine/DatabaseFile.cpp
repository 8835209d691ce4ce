#include "Vaultengine/Databases.h"
#include "Vaultcommon/Signatures.h"
#include "jxFactory/uPackers.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>
#include <list>

using namespace Qt::StringLiterals;

namespace Vaultengine {

static const QStringList Formats{u""_s, u"firebird"_s}; // by age

static qsizetype ageOf(const QString &format)
{
    const qsizetype age = Formats.indexOf(format.toLower());
    if (age < 0)
        throw Exception(tr("Unknown database format \"%1\"").arg(format));
    return age;
}

TdbmDatabaseFile::TdbmDatabaseFile(TdbmContext &context, const InamedValues &entity)
    : TdbmCustomFileObject(context, entity, u"QDB"_s)
    , m_format(Formats[ageOf(entity.GetValue("format").toString())])
    , m_restoreFrom(entity.GetValue("restorefrom").toString())
    , m_reinstallAlways(IsYes(entity.GetValue("reinstallAlways")))
{
}

// What lacked room, or was in use, is no damage: the data is still there.
static bool isDamage(const Exception &error)
{
    constexpr int SystemFailed = -902; // SQL code; others come from a script that the database doesn't suit
    if (const auto *database = dynamic_cast<const platform::DatabaseError *>(&error))
        return database->isDamage() || !(database->isConflict() || database->sqlCode() == SystemFailed);
    return dynamic_cast<const EKVError *>(&error) || dynamic_cast<const jxFactory::EDamagedData *>(&error) || dynamic_cast<const ENotSigned *>(&error);
}

void TdbmDatabaseFile::ProcessFile(int actions, const QString &file)
{
    bool reinstalling = false;
    const auto makeAnew = [&] {
        reinstalling = true;
        reinstall(file);
    };
    try {
        const bool intoArchive = actions & Backup && !m_reinstallOnError;
        std::optional<TempFile> copy;
        if ((intoArchive || actions & Optimize) && !m_reinstallAlways && QFile::exists(file))
            backUp(file, copy.emplace(*this, file).name(), intoArchive);

        if (actions & (Optimize | Restore)) {
            if (copy)
                optimize(file, copy->name());
            else if (const auto object = m_reinstallAlways ? nullptr : findInBackup(file))
                RestoreObject(file, *object, FromBackup);
            else
                makeAnew();
            if (!(actions & Optimize))
                m_context.MarkGroup(m_group);
        }
        copy.reset();

        if (actions & Update && !QFile::exists(file)) {
            makeAnew();
        } else if (actions & Update) {
            update(file);
        }

        if (actions & Validate) {
            LogText(tr("  validating the database \"%1\"...").arg(ShortName(file)));
            TdbmFirebirdDatabase(*this, file).Validate(file);
            LogOk();
        }
    } catch (const Exception &error) {
        if (reinstalling || !(m_reinstallAlways || (m_reinstallOnError && isDamage(error))))
            throw;
        LogText(tr("error\r\n%1\r\n").arg(error.text()));
        reinstall(file);
    }
}

void TdbmDatabaseFile::update(const QString &file)
{
    const auto scripts = templatesOf(file, u"SQL"_s);
    int newest = 1;
    for (const auto &script : scripts)
        newest = std::max(newest, RevisionOf(*script));
    TdbmFirebirdDatabase database(*this, file);
    const int revision = database.ReadRevision(file);
    if (revision > newest)
        throw EKVError(tr("A newer version of Sorvane has changed the database \"%1\", and this one can't work with it. Please start the newer one, or "
                          "restore a backup from before its installation.").arg(ShortName(file)));
    if (scripts.isEmpty() || revision == newest) // years of scans aren't copied for nothing
        return;
    SaveLiveFile(file);
    database.UpdateByScript(file, scripts);
    platform::syncToDisk(file); // not every database writes through
}

void TdbmDatabaseFile::backUp(const QString &file, const QString &copy, bool intoArchive)
{
    LogText(tr("  backing up the database \"%1\"...").arg(ShortName(file)));
    TdbmFirebirdDatabase(*this, file).Backup(file, copy);
    if (intoArchive)
        AddToArchive(file, copy)->SetAttrValue("format", m_format);
    LogOk();
}

void TdbmDatabaseFile::optimize(const QString &file, const QString &copy)
{
    LogText(tr("  optimizing the database structure..."));
    ReplaceFile(file, [&](const QString &fresh) { TdbmFirebirdDatabase(*this, file).Restore(fresh, copy); });
    LogOk();
    sign(file);
}

Ref<IzqArchiveObject> TdbmDatabaseFile::findInBackup(const QString &file)
{
    auto object = FindArchiveObject(FromBackup, file);
    if (!object && !m_reinstallOnError && !m_restoreFrom.isEmpty())
        object = SelectObjects(m_context.GetArchive(), {{"item_type", "QDB"}, {"filename", RelativeName(m_restoreFrom)}}).value(0);
    if (object)
        LogText(tr("  restoring the database \"%1\" from backup...").arg(ShortName(file)));
    return object;
}

void TdbmDatabaseFile::reinstall(const QString &file)
{
    LogText(tr("  reinstalling the database \"%1\"...").arg(ShortName(file)));
    const auto object = FindArchiveObject(FromTemplates, file);
    if (!object)
        throw Exception(tr("Can't find template data (id \"%1\" file \"%2\")").arg(m_name, RelativeName(file)));
    RestoreObject(file, *object, FromTemplates);
    m_context.MarkGroup(m_group);
}

ArchiveObjects TdbmDatabaseFile::templatesOf(const QString &file, const QString &type)
{
    return SelectObjects(m_context.GetTemplates(), {{"storage_objid", m_name}, {"filename", TemplateName(file)}, {"item_type", type}, {"format", m_format}});
}

void TdbmDatabaseFile::RestoreObject(const QString &file, IzqArchiveObject &object, Source source)
{
    const bool isOld = ageOf(object.GetAttrValue("format")) < ageOf(m_format);
    ReplaceFile(file, [&](const QString &fresh) {
        if (source == FromTemplates) { // ready for use
            Extract(object, fresh);
            return LogOk();
        }
        const TempFile rows(*this, file);
        {
            const TempFile copy(*this, file);
            Extract(object, copy.name());
            TdbmFirebirdDatabase(*this, file).RestoreRows(rows.name(), copy.name());
        }
        LogOk();
        isOld ? convert(file, rows.name(), fresh) : takeRows(file, rows.name(), fresh);
    });
    sign(file);
}

// Anybody may have made the backup, and what a database does runs as the user. So an empty one of ours gets just the rows.
void TdbmDatabaseFile::takeRows(const QString &file, const QString &rows, const QString &fresh)
{
    TdbmFirebirdDatabase database(*this, file);
    // Rows fit the tables of their own revision. Later updates change both.
    ArchiveObjects updates = templatesOf(file, u"SQL"_s), later;
    const auto isLater = [revision = database.ReadRevision(rows)](const auto &script) { return RevisionOf(*script) > revision; };
    std::ranges::copy_if(updates, std::back_inserter(later), isLater);
    updates.removeIf(isLater);
    const auto empty = ((later.isEmpty() ? later : templatesOf(file, u"FIRST"_s)) << templatesOf(file, u"QDB"_s)).value(0);
    if (!empty)
        throw Exception(tr("Can't find template data (id \"%1\" file \"%2\")").arg(m_name, RelativeName(file)));
    Extract(*empty, fresh);
    if (!updates.isEmpty())
        database.UpdateByScript(fresh, updates);
    database.TakeRows(fresh, rows, later);
}

void TdbmDatabaseFile::convert(const QString &file, const QString &old, const QString &fresh)
{
    const auto conversion = templatesOf(file, u"CONVERT"_s);
    if (conversion.isEmpty())
        throw Exception(tr("Unable to find conversion data"));
    TdbmFirebirdDatabase database(*this, file);
    QStringList sources{old};
    std::list<TempFile> merged;
    const QString names = conversion[0]->GetAttrValue("mergewith");
    for (const auto &match : QRegularExpression(uR"-((?|"([^"]+)"|([^;]+)))-"_s).globalMatch(names)) {
        const QString name = match.captured(1).trimmed();
        if (const auto object = SelectObjects(m_context.GetArchive(), {{"filename", RelativeName(name)}}).value(0)) {
            const TempFile copy(*this, file);
            Extract(*object, copy.name());
            sources << merged.emplace_back(*this, file).name();
            database.RestoreRows(sources.last(), copy.name());
            updateOld(sources.last(), name);
        }
    }
    updateOld(old, file);
    LogText(tr("  converting the database \"%1\" to %2 format...").arg(ShortName(file), m_format));
    database.Migrate(fresh, sources, conversion);
    LogOk();
}

// A conversion begins at the old format's last revision.
void TdbmDatabaseFile::updateOld(const QString &old, const QString &name)
{
    const auto update = [&](Attributes scripts) {
        scripts.insert({{"item_type", "SQL"}, {"format", Formats[0]}});
        TdbmFirebirdDatabase(*this, name).UpdateByScript(old, SelectObjects(m_context.GetTemplates(), scripts));
    };
    if (!m_restoreFrom.isEmpty())
        update({{"filename", RelativeName(m_restoreFrom)}});
    update({{"storage_objid", m_name}, {"filename", RelativeName(name)}});
}

void TdbmDatabaseFile::sign(const QString &file)
{
    LogText(tr("  signing up the database..."));
    TdbmFirebirdDatabase(*this, file).Sign(file, SigningIdentity(m_context));
    platform::syncToDisk(file);
    LogOk();
}

} // namespace Vaultengine
