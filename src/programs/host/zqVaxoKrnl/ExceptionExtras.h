#pragma once

namespace zqVaxoKrnl {

// Reports of exceptions also tell the revisions, and which tasks and windows were alive. Not while the tool windows close.
void RegisterExceptionExtras();
void UnregisterExceptionExtras();

} // namespace zqVaxoKrnl
