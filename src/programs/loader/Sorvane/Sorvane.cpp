// The program that people start. It takes the host's switches, and these:
//     -skipemergency  no check after a crash       -skipdbident  no check of the databases' identity
//     -skipdbm        no automatic backup          -signdb       the databases are taken as this installation's
//     -uninst         removes the settings, and nothing else
//     -quiet          updates go on without asking -downloadonly a download that waits goes on, and no host is started
// The updater and the connection test start it with -selfupd and -checkconnection.
// Its work is done in a process of its own; then this one becomes the host, as new as if it had been started itself.
#include "Loader/Loader.h"
#include "platform/system/HomeFolder.h"
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

// An update that was cut off has left a copy of the libraries that can finish it: see Patchcommon/Installing.h.
static fs::path loaderLibrary(const fs::path &bin)
{
    const char *own = std::getenv("SORVANE_HOME"), *home = std::getenv("HOME");
    const fs::path programFolder = own && *own ? fs::path(own) : fs::path(home ? home : "/") / ".local/share/sorvane";
    std::error_code missing;
    for (const fs::path &entry : fs::directory_iterator(programFolder, missing)) {
        const fs::path copy = entry / "Libraries/lib/Loader.so";
        if (!strcasecmp(entry.filename().c_str(), "Updates") && fs::exists(copy, missing))
            return fs::absolute(copy);
    }
    return bin / "../lib/Loader.so";
}

static int runLoader(const fs::path &library, int argc, char **argv)
{
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    void *loaded = dlopen(library.c_str(), RTLD_LAZY | RTLD_GLOBAL);
    if (const auto run = reinterpret_cast<Loader::Run *>(loaded ? dlsym(loaded, Loader::RunExport) : nullptr))
        return run(argc, argv);
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
}

static Loader::CallOutcome callExport(const char *name, const char *library)
{
    void *loaded = dlopen(library, RTLD_NOW);
    if (!loaded)
        return std::fputs(dlerror(), stderr), Loader::CannotLoad;
    const auto call = reinterpret_cast<int (*)()>(dlsym(loaded, name));
    return call && call() ? Loader::CallFailed : Loader::Called;
}

int main(int argc, char **argv)
{
    if (argc == 4 && !std::strcmp(argv[1], Loader::CallSwitch))
        return callExport(argv[2], argv[3]);
    if (const char *home = platform::missingHomeFolder())
        setenv("HOME", home, true);
    const fs::path bin = fs::read_symlink("/proc/self/exe").parent_path();
    const pid_t loader = fork();
    if (loader == 0)
        return runLoader(loaderLibrary(bin), argc, argv);
    int status = 0;
    while (loader < 0 || waitpid(loader, &status, 0) < 0) {
        if (errno != EINTR)
            return std::perror("Sorvane"), 1;
    }
    const int outcome = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    if (outcome != Loader::StartHost && outcome != Loader::StartAnew)
        return outcome;

    std::string program = bin / (outcome == Loader::StartHost ? "zqVaxoKrnl" : "Sorvane"), slave = "/slave";
    std::vector<char *> arguments{program.data()};
    if (outcome == Loader::StartHost)
        arguments.push_back(slave.data());
    arguments.insert(arguments.end(), argv + 1, argv + argc + 1);
    execv(program.c_str(), arguments.data());
    std::perror(program.c_str());
    return 1;
}
