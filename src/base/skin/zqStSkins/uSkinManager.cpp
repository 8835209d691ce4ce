/*
 * Keeps one skin in memory and turns its description into skins that controls fetch by class and
 * name. A load reads all files and parses the description before it drops the former skin; then
 * colours, styles, templates and skins are read in that order, since a lookup finds only what is
 * already stored. Skins and slices are handed the manager while they read themselves, and what is
 * wrong gathers in one list, which becomes the result of the load.
 */
#include "zqStSkins/uSkinManager.h"
#include "jxFactory/Archive.h"
#include "platform/system/Application.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/ReadValues.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/cssColors.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QDirIterator>
#include <QFileInfo>

namespace zqStSkins {
namespace {

using zqxml::TXmlNode;

// Keys are relative paths in lower case, as ReadFile() looks them up; of two that differ only in
// case, the later one read stays. One file that can't be opened fails the whole load.
QHash<QString, QByteArray> readFolder(const QString &folder)
{
    QHash<QString, QByteArray> files;
    for (QDirIterator all(folder, QDir::Files, QDirIterator::Subdirectories); all.hasNext();) {
        QFile file(all.next());
        if (!file.open(QIODevice::ReadOnly))
            throw Exception(tr("Cannot read %1: %2").arg(file.fileName(), file.errorString()));
        files.insert(QDir(folder).relativeFilePath(file.fileName()).toLower(), file.readAll());
    }
    return files;
}

// All in memory, so no name in an archive ever becomes a path.
QHash<QString, QByteArray> readArchive(const QString &fileName)
{
    QHash<QString, QByteArray> files;
    const auto archive = NewArchive(fileName, jxFactory::ReadOnly);
    for (auto object = archive->FindObject({}); object; object = object->Next())
        files.insert(object->GetAttrValue("storage_objid").replace('\\', '/').toLower(), object->GetData());
    return files;
}

// The object of a skin's files that describes it.
QByteArray descriptionIn(const QHash<QString, QByteArray> &files, const QString &path)
{
    const QString own = QFileInfo(path).fileName().toLower();
    return files.value(files.contains(own) ? own : "skin");
}

// Class "Button" and name "Green" give "button.green"; within "form.main" the prefix "form.main."
// makes it "form.main.button.green".
QString keyOf(const TXmlNode &skin, const QString &prefix)
{
    return prefix + (skin.GetAttrValue("class") + '.' + skin.GetAttrValue("name")).toLower();
}

// As when they are read, the last one of a name counts.
TXmlNode findNamed(const TXmlNode &templates, const char *element, const QString &name)
{
    TXmlNode found;
    for (const TXmlNode &each : templates.Elements(element))
        if (each.GetAttrValue("name").compare(name, Qt::CaseInsensitive) == 0)
            found = each;
    return found;
}

// Builds the keys of inner skins just as readSkin() does. It goes on after a match, because a
// later skin with the same key replaces the earlier one in m_skins.
TXmlNode findSkin(const TXmlNode &parent, const QString &prefix, const QString &key)
{
    TXmlNode found;
    for (const TXmlNode &skin : parent.Elements("skin")) {
        const QString own = keyOf(skin, prefix);
        if (const TXmlNode inner = own == key ? skin : findSkin(skin, own + '.', key))
            found = inner;
    }
    return found;
}

} // namespace

QString TSkinManager::LoadSkin(const QString &path)
{
    m_problems.clear();
    zqxml::TXmlDocument document;
    try {
        auto files = QFileInfo(path).isDir() ? readFolder(path) : readArchive(path);
        document = zqxml::TXmlDocument::CreateFromDoc(descriptionIn(files, path));
        // Only now, with the files read and the description parsed: if either throws, the former
        // skin stays complete, path included.
        unload();
        m_files = std::move(files);
    } catch (const Exception &error) {
        return tr("Cannot load the skin %1: %2").arg(path, error.text());
    }
    const TXmlNode root = document.GetRootNode();
    m_path = path;
    m_colors.clear();
    for (auto color = root.FirstElement("colors").GetAttributes(); color; color = color.GetNext()) {
        const QColor value(color.GetValue());
        if (value.isValid())
            m_colors.insert(color.GetName(), value);
        else
            Report(tr("%1 is no color.").arg(color.GetValue()), color.GetParent());
    }
    ReLoadPalette(ReadFile("style/default.xcs"));
    ReLoadStyle(QString::fromUtf8(ReadFile("style/default.css")));

    // The order matters: lists may use template slices, and skins may use both. Within a kind,
    // too, an element finds only what stands before it, so a list that names itself in a freshly
    // loaded skin is reported as missing instead of recursing without end.
    const TXmlNode templates = root.FirstElement("templates");
    for (const TXmlNode &slice : templates.Elements("slice"))
        AddSliceTemplate(slice);
    for (const TXmlNode &slices : templates.Elements("slices"))
        AddSlicesTemplate(slices);
    for (const TXmlNode &skin : root.FirstElement("skins").Elements("skin"))
        readSkin(skin, {});
    Q_EMIT Changed();
    if (m_problems.isEmpty())
        return {};
    // The skin is in use all the same, unlike after the failure above. At most ten problems are
    // listed.
    return tr("Parts of the skin %1 are left out:").arg(path) + '\n' + m_problems.mid(0, 10).join('\n');
}

// Leaves the colours, which LoadSkin() replaces itself, and the fillers and events, which callers
// have registered and which outlast a skin.
void TSkinManager::unload()
{
    m_path.clear();
    m_files.clear();
    m_description.reset();
    m_sliceTemplates.clear();
    m_slicesTemplates.clear();
    m_skins.clear();
}

void TSkinManager::Clear()
{
    unload();
    Q_EMIT Changed();
}

const TCustomSkin *TSkinManager::getSkin(const QString &skinClass, const QString &name) const
{
    auto found = m_skins.constFind((skinClass + '.' + (name.isEmpty() ? "default" : name)).toLower());
    if (found == m_skins.constEnd())
        found = m_skins.constFind(skinClass.toLower() + ".default");
    return found == m_skins.constEnd() ? nullptr : &*found;
}

QStringList TSkinManager::getSkinNames(const QString &skinClass) const
{
    const QString prefix = skinClass.toLower() + '.';
    QStringList names;
    // The map is sorted, so the skins of a class stand together from the prefix on. For "form",
    // "form.main" gives "main", while "form.main.button.green" is an inner skin and is passed over
    // for its further dot.
    for (auto skin = m_skins.lowerBound(prefix); skin != m_skins.end() && skin.key().startsWith(prefix); ++skin)
        if (const QString name = skin.key().mid(prefix.size()); !name.contains('.'))
            names << name;
    return names;
}

QColor TSkinManager::getColor(const QString &name) const
{
    // The skin's own names come first, so it can give "red" another value. Their case counts.
    const auto found = m_colors.constFind(name);
    if (found != m_colors.constEnd())
        return *found;
    return QColor::isValidColor(name) ? QColor(name) : QColor();
}

QIcon TSkinManager::ReadPicture(const QString &file, const TXmlNode &description)
{
    const QByteArray data = ReadFile(file);
    if (file.endsWith(".svg", Qt::CaseInsensitive) && !data.isEmpty())
        return PictureFromSvg(data);
    QPixmap bitmap;
    if (!bitmap.loadFromData(data))
        Report(tr("The picture %1 is missing.").arg(file), description);
    return bitmap;
}

// Climbs to the root and puts each name in front, so the text reads from the outside in: "form
// main, button green: ...". Only LoadSkin() empties the list.
void TSkinManager::Report(const QString &problem, const TXmlNode &description)
{
    QStringList names;
    for (TXmlNode node = description; node; node = node.GetParent())
        if (const QString name = node.GetAttrValue("name"); !name.isEmpty())
            names.prepend(node.GetAttrValue("class") + ' ' + name);
    m_problems << names.join(", ") + ": " + problem;
}

TSlices TSkinManager::ReadSlices(const TXmlNode &description)
{
    TSlices slices;
    for (const TXmlNode &element : description.Elements()) {
        // A nested list stands for the whole: what was gathered before it is dropped, and what
        // follows it isn't read.
        if (element.IsElement("slices"))
            return ReadSlices(element);
        if (element.IsElement("slice")) {
            if (auto slice = ReadSlice(element))
                slices.Add(std::move(slice));
        } else if (element.IsElement("template")) {
            if (const TSlices *found = getTemplateSlices(element.GetAttrValue("name")))
                slices.Append(*found);
            else
                Report(tr("The template %1 is missing.").arg(element.GetAttrValue("name")), element);
        }
    }
    return slices;
}

const TSlices *TSkinManager::getTemplateSlices(const QString &name) const
{
    const auto found = m_slicesTemplates.constFind(name.isEmpty() ? "default" : name.toLower());
    return found == m_slicesTemplates.constEnd() ? nullptr : &*found;
}

QStringList TSkinManager::getSliceTemplateNames() const
{
    return m_sliceTemplates.keys();
}

QStringList TSkinManager::getSlicesTemplateNames() const
{
    return m_slicesTemplates.keys();
}

// A slice that can't be made is stored as null. Its name is then listed, but getTemplateSlice()
// returns null, and ReadSlice() turns to the class and drawer of the element that asks for it.
void TSkinManager::AddSliceTemplate(const TXmlNode &slice)
{
    m_sliceTemplates.insert(slice.GetAttrValue("name").toLower(), ReadSlice(slice));
}

void TSkinManager::AddSlicesTemplate(const TXmlNode &slices)
{
    m_slicesTemplates.insert(slices.GetAttrValue("name").toLower(), ReadSlices(slices));
}

// Read anew for whoever asks, since nothing else needs it after loading.
TXmlNode TSkinManager::described()
{
    // Parsed at the first request and kept until unload(). Without a loaded skin the callers
    // search an empty node.
    if (!m_description && !m_path.isEmpty())
        m_description = std::make_shared<zqxml::TXmlDocument>(zqxml::TXmlDocument::CreateFromDoc(descriptionIn(m_files, m_path)));
    return m_description ? m_description->GetRootNode() : TXmlNode();
}

TXmlNode TSkinManager::GetSkinNode(const QString &key)
{
    return findSkin(described().FirstElement("skins"), {}, key.toLower());
}

TXmlNode TSkinManager::GetSliceTemplateNode(const QString &name)
{
    return findNamed(described().FirstElement("templates"), "slice", name);
}

TXmlNode TSkinManager::GetSlicesTemplateNode(const QString &name)
{
    return findNamed(described().FirstElement("templates"), "slices", name);
}

std::unique_ptr<TSlice> TSkinManager::ReadSlice(const TXmlNode &description)
{
    // A template that exists wins over class and drawer. The element is read into a clone, so its
    // values don't reach the template.
    const auto copied = m_sliceTemplates.value(description.GetAttrValue("template").toLower());
    auto slice = copied ? copied->Clone() : CreateSlice(description.GetAttrValue("class"), description.GetAttrValue("drawer"));
    if (!slice) {
        Report(tr("There is no slice %1.").arg(description.GetAttrValue("class") + description.GetAttrValue("template")), description);
        return {};
    }
    slice->ReadXml(description, *this);
    // Runs after the description is read, so it can overrule it. A filler registered later doesn't
    // touch slices that are already read.
    if (const auto filler = m_fillers.value(description.GetAttrValue("filler")))
        filler(*slice);
    return slice;
}

void TSkinManager::readSkin(const TXmlNode &description, const QString &prefix)
{
    const QString key = keyOf(description, prefix);
    const QString inherited = description.GetAttrValue("inherited").toLower();
    if (!inherited.isEmpty() && !m_skins.contains(inherited))
        Report(tr("The skin %1 that it is made from must come before it.").arg(inherited), description);
    // Starts as a copy of the inherited skin, given by its full key such as "button.default", and
    // the description is read over it. For an unknown key it starts from an empty skin.
    TCustomSkin skin = m_skins.value(inherited);
    skin.ReadXml(description, *this);
    for (const TXmlNode &inner : description.Elements("skin"))
        readSkin(inner, key + '.');
    // Stored after its inner skins, so these can't inherit from it.
    m_skins.insert(key, skin);
}

TSkinManager &SkinManager()
{
    static auto &manager = *new TSkinManager; // pictures must not outlive the application, nor widgets their skins
    // What draws asks for the manager itself, so it comes after it.
    static bool drawing = false;
    // The flag is set before the call, so when the factory asks for the manager in turn, it gets
    // it at once and the registration doesn't start again.
    if (!std::exchange(drawing, true))
        platform::exported<void()>("zqStSkinFactory", "RegisterSkinFactory")();
    return manager;
}

} // namespace zqStSkins

#include "moc_uSkinManager.cpp"
