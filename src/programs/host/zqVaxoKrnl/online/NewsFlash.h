#pragma once

namespace zqVaxoKrnl {

void ShowNewsFlash(); // modal; marks and deletions are stored at once

} // namespace zqVaxoKrnl
