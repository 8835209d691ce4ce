#pragma once

namespace zqVaxoKrnl {

void SaveLastSession();        // while the tools' windows are still open
bool CheckResumeLastSession(); // true: their restoring has been posted
void ResumeLastSession();      // asks which tools to open again

} // namespace zqVaxoKrnl
