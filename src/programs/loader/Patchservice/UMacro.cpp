#include "Patchservice/Records.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/threads/Sync.h"
#include <mutex>

namespace Patchservice {
namespace {

const Guid permanentGroup = Guid::parse(u"{70AAF780-19EE-4A35-B10C-317C985CC6E7}");
QStringList temporary; // "name=value", as the permanent ones

auto named(const QString &name)
{
    return [start = QString(name + u'=')](const QString &macro) { return macro.startsWith(start, Qt::CaseInsensitive); };
}

class TUMacro : public Object<IUMacro>
{
public:
    QString GetMacro(const QString &name) override
    {
        Trace trace("UMacro", "GetMacro", name);
        const std::lock_guard lock(m_mutex);
        const QStringList all = temporary + LoadList(permanentGroup);
        const auto found = std::ranges::find_if(all, named(name));
        return trace.Result(found == all.end() ? QString() : found->section(u'=', 1));
    }

    void SetMacro(const QString &name, const QString &value, bool permanent) override
    {
        const Trace trace("UMacro", "SetMacro", name, value, permanent);
        const std::lock_guard lock(m_mutex);
        const QStringList before = LoadList(permanentGroup);
        QStringList after = before;
        after.removeIf(named(name));
        temporary.removeIf(named(name));
        if (!value.isEmpty())
            (permanent ? after : temporary) += name + u'=' + value;
        if (after != before)
            SaveList(permanentGroup, after);
    }

    void DelMacro(const QString &name) override { SetMacro(name, {}, false); }
    bool MacroExists(const QString &name) override { return !GetMacro(name).isEmpty(); }

private:
    platform::NamedMutex m_mutex{classId};
};

const auto entry = Serves<IUMacro, TUMacro>();

} // namespace
} // namespace Patchservice
