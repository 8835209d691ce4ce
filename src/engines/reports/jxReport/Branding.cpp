/*
 * Offers a report's branding and pictures as read-only archives held in memory. NewBranding()
 * opens the archive encoded in a profile, or else collects the style name, logo, header and footer
 * from the settings; NewReportImages() builds one from the rows of a table. Texts become
 * attributes of the archive, and pictures become chains of objects under one id. A configured file
 * that is missing or can't be read causes a warning and the rest goes on, whereas calls that would
 * change an archive throw.
 */
#include "jxReport/Branding.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqExport/Logo.h"
#include "zqUTF/EncodingHTML.h"
#include "zqVaxoUtils/OwnFiles.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QBuffer>
#include <QDir>

using jxFactory::IzqArchive;
using jxFactory::IzqArchiveObject;
using jxFactory::IzqArchivePart;

namespace jxReport {
namespace {

void warn(const core::LogText &text)
{
    zqVaxoUtils::MessageToMeX(QStringLiteral("jxReport"), -1, text, core::LogWarning);
}

// An empty result can mean an empty file or a failed read; only the warning tells them apart.
QByteArray readOrWarn(const QString &fileName)
{
    try {
        return platform::readFile(fileName);
    } catch (const Exception &error) {
        warn(tr("Unable to access the file %1\r\n%2").arg(fileName, error.text()));
        return {};
    }
}

// Being noreturn, it can be the whole body of methods that have to return a value.
[[noreturn]] void deny()
{
    throw Exception(tr("This archive can't be changed."));
}

// Holds either a file or the bytes themselves: once fileName is set, data is ignored.
struct Picture
{
    QString name, fileName;
    QByteArray data{};
};

// One link in a forward chain. Each object owns its successor, so holding the first keeps the rest
// alive, and Prior() gives none.
class TpictureObject : public Object<IzqArchiveObject>
{
public:
    TpictureObject(const Picture &picture, const Ref<IzqArchiveObject> &next) : m_picture(picture), m_next(next) {}
    int GetAttrCount() override { return 1; }
    QString GetAttrName(int index) override { return index ? QString() : QStringLiteral("filename"); }
    QString GetAttrValueByIndex(int index) override { return index ? QString() : m_picture.name; }
    QString GetAttrValue(const QString &name) override
    {
        return name.compare(QLatin1StringView("filename"), Qt::CaseInsensitive) ? QString() : m_picture.name;
    }
    void SetAttrValue(const QString &, const QString &) override { deny(); }
    // A picture given by file is read anew at each call, so a file that has vanished since then
    // gives a warning and no bytes.
    QByteArray GetData() override { return m_picture.fileName.isEmpty() ? m_picture.data : readOrWarn(m_picture.fileName); }
    void SaveToStream(QIODevice &stream) override { stream.write(GetData()); }
    void SaveToFile(const QString &fileName) override { platform::writeFile(fileName, GetData()); }
    void LoadFromStream(QIODevice &) override { deny(); }
    Ref<IzqArchiveObject> Prior() override { return {}; }
    Ref<IzqArchiveObject> Next() override { return m_next; }

private:
    const Picture m_picture;
    const Ref<IzqArchiveObject> m_next;
};

// The archive is its own single part: whatever index or id is asked for, the caller gets the same
// object with the same attributes.
class TpictureArchive : public Object<IzqArchive, IzqArchivePart>
{
public:
    void Add(const QString &id, const QList<Picture> &pictures)
    {
        Ref<IzqArchiveObject> first;
        // Built from the back, since an object needs its successor when it is made: for a, b, c
        // first c, then b, then a, which is the one stored.
        for (auto picture = pictures.rbegin(); picture != pictures.rend(); ++picture)
            first = std::make_shared<TpictureObject>(*picture, first);
        // Ids are kept in lower case, and FindObject() converts likewise. An empty list adds
        // nothing; an id added again replaces the earlier chain.
        if (first)
            m_objects.insert(id.toLower(), first);
    }
    void AddAttribute(const QString &name, const QString &value) { m_attributes.append({name, value}); }

    int GetAttrCount() override { return int(m_attributes.size()); }
    // value() gives an empty pair for an index out of range, so no check is needed here.
    QString GetAttrName(int index) override { return m_attributes.value(index).first; }
    QString GetAttrValueByIndex(int index) override { return m_attributes.value(index).second; }
    QString GetAttrValue(const QString &name) override
    {
        // Attribute names, unlike object ids, are compared case-sensitively.
        for (const auto &[attribute, value] : std::as_const(m_attributes))
            if (attribute == name)
                return value;
        return {};
    }
    void SetAttrValue(const QString &, const QString &) override { deny(); }
    Ref<IzqArchiveObject> AddObject(const QString &) override { deny(); }
    Ref<IzqArchiveObject> FindObject(const QString &id) override { return m_objects.value(id.toLower()); }
    Ref<IzqArchiveObject> SelectObject(const QString &) override { return {}; }
    bool CheckPassword(const QString &) override { return true; }
    int GetPartCount() override { return 1; }
    Ref<IzqArchivePart> GetPart(int) override { return self<IzqArchivePart>(); }
    Ref<IzqArchivePart> GetPartById(const QString &) override { return self<IzqArchivePart>(); }
    QString GetPartId(int) override { return {}; }
    Ref<IzqArchivePart> AddPart(const QString &) override { deny(); }
    void SetPassword(const QByteArray &) override { deny(); }
    void BeginUpdate() override { deny(); }
    void EndUpdate() override { deny(); }

private:
    QList<std::pair<QString, QString>> m_attributes;
    QHash<QString, Ref<IzqArchiveObject>> m_objects;
};

QVariant setting(const QString &name)
{
    const auto settings = Crawlcfg::ConfigManager();
    // Without a configuration the value is invalid and converts to false, so logo, header and
    // footer all count as disabled.
    return settings ? settings->GetRoot()->GetValue(name) : QVariant();
}

// The text above or below the report: one of the settings' own, or a file.
void addText(TpictureArchive &archive, const QString &part)
{
    // For "Header" the settings are Rpt_Header_Enabled, Rpt_Header and Rpt_Header_File; the last
    // says whether Rpt_Header holds a path instead of the text.
    if (!setting(QStringLiteral("Rpt_%1_Enabled").arg(part)).toBool())
        return;
    QString text = setting(QStringLiteral("Rpt_") + part).toString();
    // The folder that goes to ReportPictures() with the text: BIN for a text from the settings,
    // the file's own folder for one from a file.
    QDir folder(platform::programFolder() + QStringLiteral("/BIN"));
    if (setting(QStringLiteral("Rpt_%1_File").arg(part)).toBool()) {
        const QFileInfo file(text);
        if (!file.isFile())
            return warn(core::withLinks(tr("%1 file \"%2\" is not found. Please open Sorvane settings (<a href=\"settings://general/%3\">Maintenance &gt; "
                           "Settings &gt; General &gt; Reports &gt; %1</a>) and check that the path to the %3 image is correct."),
                                         part, text, part.toLower()));
        text = zqUTF::PageToUnicode(readOrWarn(file.filePath()));
        folder = file.dir();
    }
    // A blank text adds neither an attribute nor pictures.
    if (text.trimmed().isEmpty())
        return;
    // "Header" becomes report_header, which names both the attribute with the text and the chain
    // of its pictures.
    const QString id = QStringLiteral("report_") + part.toLower();
    archive.AddAttribute(id, text);
    QList<Picture> pictures;
    for (const zqVaxoUtils::TReportPicture &picture : zqVaxoUtils::ReportPictures(text, folder))
        pictures.append({picture.Source, picture.File});
    archive.Add(id, pictures);
}

} // namespace

Ref<IzqArchive> NewBranding(const QString &profile)
{
    // A profile takes the place of all the settings; nothing below is mixed into it.
    if (!profile.isEmpty()) {
        auto *stream = new QBuffer;
        // Has to come before open(), as a QBuffer ignores setData() while it is open.
        stream->setData(QByteArray::fromBase64(profile.toLatin1()));
        stream->open(QIODevice::ReadOnly);
        return core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchiveStream(stream, jxFactory::ReadOnly, true);
    }
    const auto archive = std::make_shared<TpictureArchive>();
    // Only the name of the style file is given, without its folder.
    archive->AddAttribute("report_style", QFileInfo(zqVaxoUtils::GetCSSFilename()).fileName());
    const QString logo = setting("Rpt_Logo_Enabled").toBool() ? setting("Rpt_Logo").toString() : QString();
    if (!logo.isEmpty()) {
        if (QFileInfo(logo).isFile()) {
            // The logo is read at once, because what LogoOf() gives may differ from the file's
            // content. The empty fileName below makes GetData() return these bytes.
            const QByteArray picture = zqExport::LogoOf(readOrWarn(logo)).Picture;
            // The name should tell the type of the bytes: if "logo.svg" yields a PNG, the object
            // is called "logo.svg.png".
            const bool isRenamed = picture.startsWith("\x89PNG") && !logo.endsWith(QLatin1StringView(".png"), Qt::CaseInsensitive);
            archive->Add(QStringLiteral("replogo"), {{isRenamed ? logo + QStringLiteral(".png") : logo, {}, picture}});
        } else {
            warn(core::withLinks(tr("File \"%1\" not found.\r\nPlease open Sorvane settings (<a href=\"settings://general\">Maintenance &gt; Settings &gt; "
                    "General &gt; Reports</a>) and check logo, header and footer settings."), logo));
        }
    }
    addText(*archive, QStringLiteral("Header"));
    addText(*archive, QStringLiteral("Footer"));
    return archive;
}

// Each row becomes an archive object of its own, found by its name in any case. Of rows with the
// same name the last one counts, and a row without a name or image cell is passed over.
Ref<IzqArchive> NewReportImages(const Ref<IreportTree> &images)
{
    const auto archive = std::make_shared<TpictureArchive>();
    for (auto row = images->FirstRow(); row; row = row->Next()) {
        const auto name = row->ObjectByRef("name"), image = row->ObjectByRef("image");
        if (name && image)
            archive->Add(name->Value(), {{name->Value(), {}, QByteArray::fromHex(image->Value().toLatin1())}});
    }
    return archive;
}

} // namespace jxReport
