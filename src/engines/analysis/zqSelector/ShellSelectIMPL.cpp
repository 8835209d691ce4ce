/*
 * Implements the selector and the scanner, which share a base that holds their attributes and the
 * table of selections. Execute() turns the table into marks, lets the dialog edit them and returns
 * a new data object, leaving its own table as it was. Scan() reads the attributes afresh, then
 * walks the marks on a worker or on the calling thread and returns when the walk is over.
 * Callbacks can be relayed to the main thread on the way.
 */
#include "Gradecommon/AnData.h"
#include "core/Coreinst.h"
#include "core/Corebase.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "platform/threads/Worker.h"
#include "zqSelector/ShellScan.h"
#include "zqSelector/uSelector.h"
#include <QFileInfo>
#include <atomic>

using namespace Qt::StringLiterals;
using namespace jxFactory;
using zqFileCtrls::FolderMarks;

namespace zqSelector {

// Throws when the manager is missing. The base constructor calls it, so even creating a selector
// or scanner can fail.
static Ref<IjxData> newData()
{
    const auto factory = core::manager<IjxDataFactory>(u"jxFactory"_s);
    if (!factory)
        throw Exception(tr("The data manager is missing"));
    return factory->NewData();
}

template<class I>
class TShellCommon : public Object<I, IShellCommon>
{
public:
    explicit TShellCommon(const QVariantMap &defaults) : m_data(newData()), m_attributes(m_data->Params())
    {
        m_selections = m_data->Table(u"selections"_s);
        m_attributes->SetValue(u"filemask"_s, u"*.html;*.htm;*.?html;*.?htm;*.asp?;*.php;*.jsp"_s);
        // Runs after the file mask is set, so a derived class could replace that too.
        for (auto it = defaults.cbegin(); it != defaults.cend(); ++it)
            m_attributes->SetValue(it.key(), it.value());
    }

    Ref<core::InamedValues> GetAttrs() override { return m_attributes; }
    Ref<IjxTable> GetSelections() override { return m_selections; }
    void SetSelections(const Ref<IjxTable> &table) override { m_selections = table; }

protected:
    QVariant attribute(const QString &name) const { return m_attributes->GetValue(name); }
    FolderMarks marks() const
    {
        Gradecommon::CheckedList list;
        Gradecommon::jxTbl2Lst(list, m_selections);
        return list;
    }

private:
    // Must stay ahead of m_attributes, which is initialized from it.
    const Ref<IjxData> m_data;
    const Ref<core::InamedValues> m_attributes;
    Ref<IjxTable> m_selections;
};

class TShellSelector : public TShellCommon<IShellSelector>
{
public:
    TShellSelector()
        : TShellCommon({{u"c_attr_caption"_s, tr("Folders for scanning")},
                        {u"c_attr_descr"_s, tr("Check the boxes next to the folders and/or files to add pages to the list.")},
                        {u"c_attr_showfiles"_s, false},
                        {u"c_attr_showfilters"_s, true}})
    {
    }

    Ref<IjxData> Execute() override
    {
        FolderMarks before = marks();
        QString start = attribute(u"c_attr_startdir"_s).toString();
        if (start.isEmpty())
            start = before.commonRoot();
        // Folders that are missing aren't shown, so nobody could uncheck them. Those among others, as on a share that isn't connected, are kept. When
        // all are missing, the site has moved, and the new ones would share no root but "/" with them.
        FolderMarks missing;
        before.removeIf([&](const auto &mark) {
            // The order matters: a path that doesn't respond isn't looked up and doesn't count as
            // missing, so its mark goes to the dialog.
            const bool isMissing = platform::responds(mark.key()) && !QFileInfo::exists(mark.key());
            if (isMissing)
                missing.insert(mark.key(), mark.value());
            return isMissing;
        });
        // With marks on /a and a missing /b, the dialog gets /a, and /b is added back after OK.
        // With /b alone nothing is left, so it is forgotten and the dialog checks the start
        // folder.
        if (before.isEmpty())
            missing.clear();
        TfrmSelector dialog({attribute(u"c_attr_caption"_s).toString(), attribute(u"c_attr_descr"_s).toString()}, before, start,
                            attribute(u"filemask"_s).toString());
        dialog.showFiles(attribute(u"c_attr_showfiles"_s).toBool(), attribute(u"c_attr_showfilters"_s).toBool());
        if (!dialog.exec())
            return {};
        FolderMarks all = dialog.marks();
        // Has to come before commonRoot(), so that the root covers the kept folders as well.
        all.insert(missing);
        const auto chosen = newData();
        chosen->Params()->SetValue(u"rootdir"_s, all.commonRoot());
        chosen->Params()->SetValue(u"filemask"_s, dialog.masks());
        Gradecommon::Lst2jxTbl(all, chosen->Table(u"selections"_s));
        return chosen;
    }
};

class TShellScanner : public TShellCommon<IShellScanner>
{
public:
    TShellScanner()
        : TShellCommon({{u"c_attr_objtype"_s, 1}, {u"c_attr_usethread"_s, true}, {u"c_attr_eventincallercontext"_s, false}})
    {
    }

    void Scan(const ScanCalls &calls) override
    {
        const int kinds = attribute(u"c_attr_objtype"_s).toInt();
        // Only the bits 1 and 2 ask for something: kinds of 0 or 4 would find nothing and are
        // refused.
        if (!GetSelections() || !calls.found || !(kinds & 3))
            throw Exception(tr("Not Enough Data To Scan"));
        // Makes the scanner usable again after a Stop(). One that comes before this line is lost.
        m_stop = false;
        const FolderMarks list = marks();
        const bool threaded = attribute(u"c_attr_usethread"_s).toBool();
        // Relaying needs a worker and a caller on the main thread. In other cases callbacks run on
        // whichever thread does the walk.
        const bool relayed = threaded && platform::isMainThread() && attribute(u"c_attr_eventincallercontext"_s).toBool();
        const ScanCalls used = relayed ? onMainThread(calls) : calls;
        TShellScan scan(list, attribute(u"filemask"_s).toString(), kinds, used,
                        [&] { return m_stop || (used.stop && used.stop()); });
        // finish() waits, so the locals the walk refers to outlive it. Serving messages meanwhile
        // gives relayed calls their turn on the main thread, which would otherwise be stuck here.
        if (threaded)
            platform::Worker([&](platform::Worker &) { scan.run(); }).finish(platform::Serve::Messages);
        else
            scan.run();
    }

    void Stop() override { m_stop = true; }

private:
    static ScanCalls onMainThread(const ScanCalls &calls)
    {
        // An empty call must stay empty: a wrapper around it would pass the walk's check for null
        // and then fail when called.
        const auto relay = [](const std::function<void()> &call) {
            return call ? std::function<void()>([call] { platform::callMain(call); }) : nullptr;
        };
        // Refers to the caller's calls without a copy, which holds because Scan() doesn't return
        // before the walk ends.
        ScanCalls relayed{.found = [&calls](const ShellItem &item) { platform::callMain([&] { calls.found(item); }); }};
        if (calls.stop)
            relayed.stop = [&calls] {
                // Read right after callMain(), so this relies on callMain() returning only when
                // the call has run.
                bool stop = false;
                platform::callMain([&] { stop = calls.stop(); });
                return stop;
            };
        relayed.before = relay(calls.before);
        relayed.after = relay(calls.after);
        return relayed;
    }

    // Atomic because Stop() may come from another thread while the walk reads it.
    std::atomic<bool> m_stop = false;
};

class TShellFactory : public core::TBaseManager<IShellFactory>
{
public:
    Ref<IShellSelector> CreateSelector() override { return std::make_shared<TShellSelector>(); }
    Ref<IShellScanner> CreateScanner() override { return std::make_shared<TShellScanner>(); }
};

} // namespace zqSelector

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<zqSelector::TShellFactory>();
}
