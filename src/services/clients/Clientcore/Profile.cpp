/*
 * Turns a customization profile into the bytes of an archive and back, and makes new, copied and
 * default ones. A stored profile is a row plus an archive file, whose path ProfileFile() derives
 * from the outer name; LoadContents() joins the two. WriteProfileArchive() and
 * ReadProfileArchive() go through the same three tables of names and members, so that what one
 * writes the other finds. The default profile has no archive and is filled from the registry and
 * the program's templates.
 */
#include "Clientcore/Profile.h"
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/OwnFiles.h"
#include <QBuffer>
#include <QDir>
#include <QRegularExpression>
#include <QUuid>

namespace Clientcore {

using jxFactory::IzqArchive;

namespace {

// These names are stored in the archives. After renaming one, the text in existing archives would
// no longer be found.
const std::pair<const char *, QString TProfile::*> Texts[] = {
    {"profile_name", &TProfile::innerName}, {"email", &TProfile::email}, {"company", &TProfile::company},
    {"about", &TProfile::about}, {"report_style", &TProfile::reportStyle}};
// Each name is part of several others: "header" gives "profile_header_mode", "profile_header_file"
// and "report_header".
const std::pair<QString, TProfileText TProfile::*> Sections[] = {{"header", &TProfile::header}, {"footer", &TProfile::footer}};
const std::pair<QString, TPicture TProfile::*> Pictures[] = {
    {"splash", &TProfile::splash}, {"winlogo", &TProfile::windowLogo}, {"replogo", &TProfile::reportLogo}};

// `owned` says whether the archive takes over the stream: true for a buffer made with new, false
// for one on the caller's stack.
Ref<IzqArchive> openArchive(QIODevice *stream, jxFactory::ArchiveMode mode, bool owned)
{
    return core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchiveStream(stream, mode, owned);
}

// 'pomvia=Web Analytics';offline=SEO
QString ServiceNamesText(const QMap<QString, QString> &names)
{
    // A blank, semicolon or quote would break the list apart, so such a pair is quoted whole and
    // its quotes are doubled: common=Bob's becomes 'common=Bob''s'.
    static const QRegularExpression needsQuotes(R"([\s;'])");
    QStringList items;
    for (const auto &[id, name] : names.asKeyValueRange()) {
        QString item = id + u'=' + name;
        items += item.contains(needsQuotes) ? u'\'' + item.replace(u'\'', "''") + u'\'' : item;
    }
    return items.join(u';');
}

QMap<QString, QString> serviceNamesOf(const QString &text)
{
    // The quoted form is tried first, so a semicolon inside quotes doesn't split:
    // 'common=A;B';offline=SEO gives two pairs. The possessive *+ keeps a doubled quote from being
    // taken for the closing one.
    static const QRegularExpression item(R"('((?:[^']|'')*+)'|[^;]+)");
    QMap<QString, QString> names;
    for (const auto &found : item.globalMatch(text)) {
        const QString pair = found.hasCaptured(1) ? found.captured(1).replace("''", "'") : found.captured();
        // Only the first equals sign divides, so a=b=c gives the name "b=c". An item without one
        // is dropped, and of two with the same id the later wins.
        if (pair.contains(u'='))
            names.insert(pair.section(u'=', 0, 0), pair.section(u'=', 1));
    }
    return names;
}

void AddArchivePicture(IzqArchive &archive, const QString &id, const QString &fileName, QByteArray data)
{
    const auto object = archive.AddObject(id);
    object->SetAttrValue("filename", fileName);
    QBuffer stream(&data);
    stream.open(QIODevice::ReadOnly);
    object->LoadFromStream(stream);
}

TProfile withDefaults(TProfile profile)
{
    profile.company = platform::Registry::value(zqBase::RegUserKey(), "DefCompany").toString();
    profile.email = platform::Registry::value(zqBase::RegUserKey(), "Username").toString();
    profile.serviceNames = DefaultServiceNames();
    for (const auto &[id, picture] : Pictures)
        profile.*picture = {id + ".png", platform::readFile(platform::programFile("Templates/Clients/" + id + ".png"))};
    return profile;
}

} // namespace

QMap<QString, QString> DefaultServiceNames()
{
    return {{"pomvia", "Web Analytics"}, {"monitoring", "Site Uptime Monitoring"}, {"offline", "SEO Reports"}, {"common", "Common Reports"}};
}

TProfile NewProfile(const QString &name)
{
    return CopyOfProfile({.serviceNames = DefaultServiceNames()}, name);
}

TProfile CopyOfProfile(const TProfile &loaded, const QString &name)
{
    // The new outer name gives the copy an archive file of its own. NewProfileId stands until
    // UploadProfile() puts the service's id in its place, and the stamp is cleared because it
    // belongs to the original.
    TProfile copy = loaded;
    copy.id = NewProfileId;
    copy.innerName = name;
    copy.outerName = QUuid::createUuid().toString().toUpper();
    copy.stamp.clear();
    return copy;
}

TProfile LoadContents(TProfile row)
{
    if (row.id == DefaultProfileId)
        return withDefaults(row);
    // An outer name that can't be a file name gives an empty path, which doesn't exist either and
    // ends in the same exception.
    const QString file = ProfileFile(row.outerName), name = row.innerName; // which may have been changed here
    if (!QFileInfo::exists(file))
        throw Exception(tr("File of the customization profile \"%1\" not found!").arg(row.outerName));
    ReadProfileArchive(row, platform::readFile(file));
    row.innerName = name;
    return row;
}

QString ProfileCaption(const TProfile &profile)
{
    return profile.id == DefaultProfileId ? tr("Docviewer default profile") : profile.innerName;
}

QMap<QString, QByteArray> PicturesOf(const QString &html, const QString &fileName)
{
    QMap<QString, QByteArray> pictures;
    // Relative sources are looked up from the folder of the HTML file. The key is the source as
    // the HTML has it, so a picture used twice is kept once.
    for (const zqVaxoUtils::TReportPicture &picture : zqVaxoUtils::ReportPictures(html, QFileInfo(fileName).dir()))
        pictures.insert(picture.Source, platform::readFile(picture.File));
    return pictures;
}

QByteArray WriteProfileArchive(const TProfile &profile)
{
    QBuffer stream;
    stream.open(QIODevice::ReadWrite);
    const auto archive = openArchive(&stream, jxFactory::ReadWrite, false);
    archive->BeginUpdate();
    for (const auto &[name, text] : Texts)
        archive->SetAttrValue(name, profile.*text);
    // The default language is written as an empty text, which ReadProfileArchive() turns back into
    // DefaultLanguage.
    archive->SetAttrValue("lang", profile.language == DefaultLanguage ? QString() : profile.language);
    archive->SetAttrValue("report_groups", ServiceNamesText(profile.serviceNames));
    for (const auto &[id, member] : Pictures) {
        // An empty report logo is left out, and reading then gives an empty TPicture. The other
        // two are written even without data.
        if (const TPicture &picture = profile.*member; member != &TProfile::reportLogo || !picture.data.isEmpty())
            AddArchivePicture(*archive, id, picture.fileName, picture.data);
    }
    for (const auto &[name, member] : Sections) {
        const TProfileText &section = profile.*member;
        archive->SetAttrValue("profile_" + name + "_mode", QString::number(section.mode));
        archive->SetAttrValue("profile_" + name + "_file", section.path);
        archive->SetAttrValue("report_" + name, section.text);
        // All pictures of a section share one object id and differ by file name. In mode 0 they
        // are left out, while text and path are still written.
        for (const auto &[source, data] : section.pictures.asKeyValueRange()) {
            if (section.mode != 0)
                AddArchivePicture(*archive, "report_" + name, source, data);
        }
    }
    archive->EndUpdate();
    return stream.data();
}

Ref<IzqArchive> OpenProfileArchive(const QByteArray &bytes)
{
    auto *stream = new QBuffer;
    // The data must be set before opening, since QBuffer ignores setData() while it is open. The
    // buffer belongs to the archive from the last line on.
    stream->setData(bytes);
    stream->open(QIODevice::ReadOnly);
    return openArchive(stream, jxFactory::ReadOnly, true);
}

void ReadProfileArchive(TProfile &profile, const QByteArray &bytes)
{
    // Replaces the contents but leaves id, outer name and stamp alone. An exception can leave the
    // profile half filled, so syncProfiles() builds its damaged row from the stored one instead.
    const auto archive = OpenProfileArchive(bytes);
    for (const auto &[name, text] : Texts)
        profile.*text = archive->GetAttrValue(name);
    profile.language = archive->GetAttrValue("lang").isEmpty() ? DefaultLanguage : archive->GetAttrValue("lang");
    profile.serviceNames = serviceNamesOf(archive->GetAttrValue("report_groups"));
    for (const auto &[id, picture] : Pictures) {
        const auto object = archive->FindObject(id);
        profile.*picture = object ? TPicture{object->GetAttrValue("filename"), object->GetData()} : TPicture();
    }
    for (const auto &[name, member] : Sections) {
        // The assignment also empties the section's pictures, so none of an earlier reading
        // remain. A missing or unreadable mode becomes 0.
        TProfileText &section = profile.*member = {archive->GetAttrValue("report_" + name), archive->GetAttrValue("profile_" + name + "_mode").toInt(),
                                                   archive->GetAttrValue("profile_" + name + "_file")};
        for (auto object = archive->FindObject("report_" + name); object; object = object->Next())
            section.pictures.insert(object->GetAttrValue("filename"), object->GetData());
    }
}

QString ProfileFile(const QString &outerName)
{
    // The name becomes part of a path, so it must have 1 to 200 characters without slashes, colons
    // or control characters, and must not be ".", ".." or "default" in any case. "AB12" gives
    // ".../DB/ClientManager/AB12.dat", "a/b" an empty text, which callers must take as having no
    // file.
    static const QRegularExpression plain(R"(\A(?!(?:\.\.?|default)\z)[^/\\:\x00-\x1f]{1,200}\z)", QRegularExpression::CaseInsensitiveOption);
    return plain.match(outerName).hasMatch() ? platform::programFolder() + "/DB/ClientManager/" + outerName + ".dat" : QString();
}

} // namespace Clientcore
