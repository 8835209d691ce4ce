#pragma once
// The open tool windows, their projects and their buttons on the task bar. Others reach it as core::PluginFormManager().

namespace zqVaxoKrnl {

void RegisterFormManager(); // before any tool opens a window
void UnregisterFormManager();

} // namespace zqVaxoKrnl
