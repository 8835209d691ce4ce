#pragma once

namespace AllyscoutProfile {

// Edits how a project writes to its partners: accounts, the automatic cycle, the search for addresses, and the templates.
// True: it was saved.
bool ContactProfile(int projectId);

} // namespace AllyscoutProfile
