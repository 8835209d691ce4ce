#include "Vaultengine/Databases.h"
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
    , m_group(entity.GetValue("group").toString())
    , m_reinstallAlways(IsYes(entity.GetValue("reinstallAlways")))
{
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
            backUp(file, copy.emplace(*this).name(), intoArchive);

        if (actions & (Optimize | Restore)) {
            if (copy)
                optimize(file, copy->name());
            else if (const auto object = m_reinstallAlways ? nullptr : findInBackup(file))
                restoreObject(file, *object);
            else
                makeAnew();
            if (!(actions & Optimize))
                m_context.MarkGroup(m_group);
        }
        copy.reset();

        if (actions & Update && !QFile::exists(file)) {
            makeAnew();
        } else if (actions & Update) {
            const auto scripts = SelectObjects(m_context.GetTemplates(),
                                               {{"storage_objid", m_name}, {"filename", TemplateName(file)}, {"item_type", "SQL"}, {"format", m_format}});
            if (!scripts.isEmpty()) {
                SaveLiveFile(file); // even asking for its revision changes the file
                TdbmFirebirdDatabase(*this, file).UpdateByScript(file, scripts);
                SyncToDisk(file); // not every database writes through
            }
        }

        if (actions & Validate) {
            LogText(tr("  validating the database \"%1\"...").arg(ShortName(file)));
            TdbmFirebirdDatabase(*this, file).Validate(file);
            LogOk();
        }
    } catch (const Exception &error) {
        if (reinstalling || !(m_reinstallOnError || m_reinstallAlways))
            throw;
        LogText(tr("error\r\n%1\r\n").arg(error.text()));
        reinstall(file);
    }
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
    restoreObject(file, *object);
    m_context.MarkGroup(m_group);
}

void TdbmDatabaseFile::restoreObject(const QString &file, IzqArchiveObject &object)
{
    const bool isOld = ageOf(object.GetAttrValue("format")) < ageOf(m_format);
    ReplaceFile(file, [&](const QString &fresh) {
        std::optional<TempFile> old;
        const TempFile copy(*this);
        Extract(object, copy.name());
        TdbmFirebirdDatabase(*this, file).Restore(isOld ? old.emplace(*this).name() : fresh, copy.name());
        LogOk();
        if (isOld)
            convert(file, old->name(), fresh);
    });
    sign(file);
}

void TdbmDatabaseFile::convert(const QString &file, const QString &old, const QString &fresh)
{
    const auto conversion = SelectObjects(m_context.GetTemplates(),
                                          {{"storage_objid", m_name}, {"filename", TemplateName(file)}, {"item_type", "CONVERT"}, {"format", m_format}});
    if (conversion.isEmpty())
        throw Exception(tr("Unable to find conversion data"));
    TdbmFirebirdDatabase database(*this, file);
    QStringList sources{old};
    std::list<TempFile> merged;
    const QString names = conversion[0]->GetAttrValue("mergewith");
    for (const auto &match : QRegularExpression(uR"-((?|"([^"]+)"|([^;]+)))-"_s).globalMatch(names)) {
        const QString name = match.captured(1).trimmed();
        if (const auto object = SelectObjects(m_context.GetArchive(), {{"filename", RelativeName(name)}}).value(0)) {
            const TempFile copy(*this);
            Extract(*object, copy.name());
            sources << merged.emplace_back(*this).name();
            database.Restore(sources.last(), copy.name());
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
    SyncToDisk(file);
    LogOk();
}

} // namespace Vaultengine
