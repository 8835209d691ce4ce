#pragma once
// Asks which local folders and files hold a site, and finds what is in them later:
//
//     const auto factory = core::manager<IShellFactory>("zqSelector");
//     const auto selector = factory->CreateSelector();
//     selector->GetAttrs()->SetValue("c_attr_startdir", folder);
//     const auto chosen = selector->Execute(); // a table "selections", and in its Params "filemask" and "rootdir"
//
//     const auto scanner = factory->CreateScanner();
//     scanner->SetSelections(chosen->Table("selections"));
//     scanner->Scan({.found = [&](const ShellItem &item) { pages += item.path; }});
//
// A row of "selections" has a path as "value" and tells by "checked" whether it and what is below it belong to the site.
// Attributes of both: "filemask". Of the selector: "c_attr_caption", "c_attr_descr", "c_attr_showfiles", "c_attr_showfilters",
// "c_attr_startdir". Of the scanner: "c_attr_objtype" (1: files, 2: folders, 3: both), "c_attr_usethread" and
// "c_attr_eventincallercontext" (calls come on the main thread when it was the one that called Scan()).
#include "jxFactory/Data.h"
#include <functional>

namespace zqSelector {

struct ShellItem
{
    QString path;
    bool isFolder;
    unsigned number; // 1, 2, 3, … within the scan
};

struct ScanCalls
{
    std::function<void(const ShellItem &)> found;
    std::function<bool()> stop{}; // asked before each file and folder
    std::function<void()> before{}, after{};
};

class IShellCommon : public virtual IInterface
{
public:
    static constexpr Iid<IShellCommon> iid{"{7B62E469-2016-49E7-B264-408C2DF197E5}"};
    virtual Ref<core::InamedValues> GetAttrs() = 0;
    virtual Ref<jxFactory::IjxTable> GetSelections() = 0;
    virtual void SetSelections(const Ref<jxFactory::IjxTable> &table) = 0;
};

class IShellSelector : public virtual IShellCommon
{
public:
    static constexpr Iid<IShellSelector> iid{"{63AB3CF1-1CCF-4F78-BDF0-76117ABD0895}"};
    virtual Ref<jxFactory::IjxData> Execute() = 0; // none: cancelled
};

class IShellScanner : public virtual IShellCommon
{
public:
    static constexpr Iid<IShellScanner> iid{"{64E048AE-831E-4747-9BF4-9FF894B4E6C9}"};
    virtual void Scan(const ScanCalls &calls) = 0; // returns when all is done; windows stay alive meanwhile. Throws when a share is away
    virtual void Stop() = 0;                       // the scan that runs; any thread
};

class IShellFactory : public virtual IInterface
{
public:
    static constexpr Iid<IShellFactory> iid{"{89A69D97-570F-4774-9ABD-1D911387AD26}"};
    virtual Ref<IShellSelector> CreateSelector() = 0;
    virtual Ref<IShellScanner> CreateScanner() = 0;
};

} // namespace zqSelector
