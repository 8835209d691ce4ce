#pragma once
// Without a library, for the program that links none of ours.
#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace platform {

// Services and containers start programs without $HOME, and "/" would count as the user's own folder. Null: nothing is to be set.
inline const char *missingHomeFolder()
{
    const char *home = std::getenv("HOME");
    const passwd *user = home && *home ? nullptr : getpwuid(getuid());
    return user ? user->pw_dir : nullptr;
}

} // namespace platform
