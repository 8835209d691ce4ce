#pragma once
// The editor of the link tool's profiles: engines, pages or competitors, and scan rules, as far as the analysis has them.
#include "JXSEDlg/Profframes.h"
#include "Refcore/DezariScanTypesUnit.h"

namespace Refprofile {

struct TProfEditOptions
{
    Refcore::TScanCode Analysis = Refcore::scanMySite;
    int ProjectGlobalId = 0; // the host's
    QString ProjectUrl{};
    JXSEDlg::TProfileRow Profile{}; // OK makes one whose id is 0
    bool Sources = true;            // the services that list back-links are offered beside the engines
    QWidget *Owner = nullptr;
};

int HelpContextOf(Refcore::TScanCode analysis);

// Modal. OK stores the profile with its pages or competitors, all or nothing, and makes it the active one of its report. Gives its id;
// none: nothing has changed. Errors of reading are thrown.
std::optional<int> CreateRefprofile(const TProfEditOptions &options);

} // namespace Refprofile
