// Which tools take part in the journal, as their descriptors tell, with their captions and pictures.
#include "Logbookmgr/Recording.h"
#include "core/Coreinst.h"
#include "zqStSkins/Pictures.h"

namespace Logbookmgr {

namespace {

// Only the constructor, with addTool, fills the two maps; afterwards they are just read, so the
// lookups need no lock.
class TJournalHelper : public Object<IJournalHelper>
{
public:
    TJournalHelper()
    {
        if (const auto plugins = core::PluginManager()) {
            // A tool can offer a window and a task. It then comes to addTool twice, and both
            // extensions end in the one entry under its name.
            for (const Guid &extension : std::array<Guid, 2>{core::IPluginForm::iid, core::ITask::iid}) {
                for (const auto &plugin : plugins->Extensions(extension))
                    addTool(*plugin, extension);
            }
        }
        // These follow the tools and share their index map, so where a tool has the same name, the
        // journal's own picture wins.
        for (const QString name : {"JOURNAL", "JOURNAL_NOTE", "JOURNAL_NOTE_ICON", "REPORT", "PROJECT", "PROJECT_INDEPENDENT", "START_TIME",
                                   "END_TIME", "TOTAL_TIME_SPENT", "DATE_TIME", "FOLDER", "OPEN_FOLDER"})
            m_indexes[name.toLower()] = m_images->add(zqStSkins::icon("plugin/Journal/" + name));
        core::GlobalImageLists()->Register(ImagesName, m_images);
    }

    // Captions, unlike names, are compared with their letter case. If two tools share one, the
    // first by lower-case name is found.
    QString PluginNameByCaption(const QString &caption) const override
    {
        const auto tool = std::ranges::find(m_tools, caption, &Tool::caption);
        return tool == m_tools.end() ? QString() : tool->name;
    }
    QString CaptionByPluginName(const QString &name) const override { return m_tools.value(name.toLower()).caption; }
    int ImageIndex(const QString &name) const override { return m_indexes.value(name.toLower(), -1); }
    int ImageIndexByCaption(const QString &caption) const override { return ImageIndex(PluginNameByCaption(caption)); }
    QIcon GetIcon(const QString &name) const override { return m_images->image(ImageIndex(name)); }

    // The map's order sorts them by lower-case name, but they are returned spelled as in the
    // descriptor.
    QStringList GetPluginNames(Kind kind) const override
    {
        QStringList names;
        for (const Tool &tool : m_tools) {
            if (!tool.extensions(kind).isEmpty())
                names << tool.name;
        }
        return names;
    }
    bool IsExtensionRegistered(const Ref<core::IPluginExtension> &extension, Kind kind) const override
    {
        return extension && isRegistered(extension->GetPluginHelper(), extension->GetIID(), kind);
    }
    bool IsEventRegistered(const IJournalEventInfo &info, Kind kind) const override
    {
        return isRegistered(info.GetPluginHelper(), info.GetExtensionIID(), kind);
    }

private:
    struct Tool
    {
        QString name, caption;
        QList<Guid> tracked, withNotes;
        // What is in `tracked` is in `withNotes` too, since addTool puts it in both.
        const QList<Guid> &extensions(Kind kind) const { return kind == Tracked ? tracked : withNotes; }
    };

    void addTool(const core::IPluginHelper &plugin, const Guid &extension)
    {
        const core::ExtensionAttributes marks = plugin.Extension(extension);
        const bool tracked = marks.Flag("JournalTracking");
        // `JournalTracking` decides first. If set, the extension gets records and notes; if
        // present but off, it gets neither, even with `AllowJournalNotes`. Only when it is absent
        // does `AllowJournalNotes` count, and then for notes alone.
        if (!tracked && (marks.Has("JournalTracking") || !marks.Flag("AllowJournalNotes")))
            return;
        const core::IPluginInfo &info = plugin.Info();
        Tool &tool = m_tools[info.name.toLower()];
        // An empty name means that the entry was created just now. The second extension of a tool
        // finds it filled and adds no second picture.
        if (tool.name.isEmpty())
            m_indexes[info.name.toLower()] = m_images->add(info.Image("default"));
        tool.name = info.name;
        tool.caption = info.shortCaption;
        tool.withNotes << extension;
        if (tracked)
            tool.tracked << extension;
    }
    bool isRegistered(const Ref<core::IPluginHelper> &plugin, const Guid &extension, Kind kind) const
    {
        // An unknown tool gives an empty Tool, hence false. The list belongs to a temporary, so it
        // may be used only within this expression.
        return plugin && m_tools.value(plugin->Info().name.toLower()).extensions(kind).contains(extension);
    }

    QMap<QString, Tool> m_tools; // both by names in lower case
    QHash<QString, int> m_indexes;
    const std::shared_ptr<core::ImageList> m_images = std::make_shared<core::ImageList>();
};

} // namespace

Ref<IJournalHelper> CreateHelper()
{
    return std::make_shared<TJournalHelper>();
}

} // namespace Logbookmgr
