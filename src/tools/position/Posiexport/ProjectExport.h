#pragma once
// What the online service gets of the user's projects: address, notes, mirrors, and the keywords that were checked lately.
//
//     const auto exporter = core::manager<Posiexport::IProjectExportManager>("expmgr");
//     exporter->Prepare({.days = 30}, stop); // on a worker
//     upload(exporter->GetExportText(projects));
//
// One thread at a time.
#include "core/Sites.h"
#include <stop_token>

namespace Posiexport {

struct TExportOptions
{
    std::optional<int> days{}; // only the scans of so many last days count
    int keywords = 500;        // at most, of a project
    int repeat = 2;            // so often must a keyword have been asked for, on whatever engines and days
};

class IProjectExportManager : public virtual IInterface
{
public:
    static constexpr Iid<IProjectExportManager> iid{"{D559EDD8-EBBF-4E36-A5BE-C6B38B5F70B9}"};
    virtual void Prepare(const TExportOptions &options, std::stop_token stop = {}) = 0; // chooses the keywords of all projects
    virtual void Clear() = 0;
    virtual bool CheckProject(const core::ISiteGeneric &project) const = 0;                     // has it any?
    virtual QByteArray GetExportText(const QList<Ref<core::ISiteGeneric>> &projects) const = 0; // JSON, of those that have
};

} // namespace Posiexport
