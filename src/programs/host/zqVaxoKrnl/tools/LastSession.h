#pragma once

namespace zqVaxoKrnl {

void SaveLastSession();        // while the tools' windows are still open
bool CheckResumeLastSession(); // true: their restoring has been posted
bool ResumeLastSession();      // true: it has asked the user which tools to open again
void ReopenClosedTools();      // those of SaveLastSession(), when the program stays open after all

} // namespace zqVaxoKrnl
