#pragma once

namespace Posicore {

// For a project of the host that is about to be deleted: drops the settings of its views, and the keywords and rankings of its
// site unless another project has the same address.
void CollectGarbage(int hostProjectId);

} // namespace Posicore
