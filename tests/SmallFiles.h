// While it lives, this process' files can't grow beyond a size: as good as a full disk.
#pragma once
#include <csignal>
#include <sys/resource.h>

class SmallFiles
{
public:
    explicit SmallFiles(rlim_t largest)
    {
        getrlimit(RLIMIT_FSIZE, &m_usual);
        const rlimit small{largest, m_usual.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~SmallFiles()
    {
        setrlimit(RLIMIT_FSIZE, &m_usual);
        std::signal(SIGXFSZ, m_handler);
    }

private:
    rlimit m_usual;
    void (*m_handler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};
