#pragma once

namespace radovoz {

// The settings of a scheduled audit.
struct TRadovozSchedCfg
{
    bool ContinueAfterPause = false; // a scan that was stopped goes on, in place of a new one

    void fields(auto &&field) { field("ContinueAfterPause", ContinueAfterPause); }
};

} // namespace radovoz
