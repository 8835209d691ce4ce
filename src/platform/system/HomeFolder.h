#pragma once
// Without a library, for the program that links none of ours.
#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace platform {

// Services and containers start programs without $HOME, and "/" would count as the user's own folder.
inline void findHomeFolder()
{
    const char *home = std::getenv("HOME");
    if (const passwd *user = home && *home ? nullptr : getpwuid(getuid()))
        setenv("HOME", user->pw_dir, true);
}

} // namespace platform
