#pragma once

namespace zqVaxoKrnl {

void ShowSiteProperties(int project); // OK has saved them

} // namespace zqVaxoKrnl
