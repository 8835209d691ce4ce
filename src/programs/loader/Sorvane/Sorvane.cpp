// The program that people start. It takes the host's switches, and these:
//     -skipemergency  no check after a crash       -skipdbident  no check of the databases' identity
//     -skipdbm        no automatic backup          -signdb       the databases are taken as this installation's
//     -uninst         removes the settings, and nothing else
// Its work is done in a process of its own; then this one becomes the host, as new as if it had been started itself.
#include "Loader/Loader.h"
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <dlfcn.h>
#include <filesystem>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

static int runLoader(const std::filesystem::path &library, int argc, char **argv)
{
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    void *loaded = dlopen(library.c_str(), RTLD_LAZY | RTLD_GLOBAL);
    if (const auto run = reinterpret_cast<Loader::Run *>(loaded ? dlsym(loaded, Loader::RunExport) : nullptr))
        return run(argc, argv);
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
}

int main(int argc, char **argv)
{
    const std::filesystem::path bin = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const pid_t loader = fork();
    if (loader == 0)
        return runLoader(bin / "../lib/Loader.so", argc, argv);
    int status = 0;
    while (loader < 0 || waitpid(loader, &status, 0) < 0) {
        if (errno != EINTR)
            return std::perror("Sorvane"), 1;
    }
    if (!WIFEXITED(status) || WEXITSTATUS(status) != Loader::StartHost)
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);

    std::string host = bin / "zqVaxoKrnl", slave = "/slave";
    std::vector<char *> arguments{host.data(), slave.data()};
    arguments.insert(arguments.end(), argv + 1, argv + argc + 1);
    execv(host.c_str(), arguments.data());
    std::perror(host.c_str());
    return 1;
}
