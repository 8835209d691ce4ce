#pragma once
// "Upload Online": sends projects' keywords to the address that the service has named at log-on.

namespace zqVaxoKrnl {

class THostForm;

void AddOnlineExport(THostForm &form);

} // namespace zqVaxoKrnl
