// A share in "/mnt" whose server never answers. Only this thread sees it, and what it starts.
//
//     SilentShare share;
//     if (!share.isMounted)
//         GTEST_SKIP() << "only root can mount";
#pragma once
#include <QByteArray>
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

class SilentShare
{
public:
    SilentShare()
    {
        const QByteArray options = "fd=" + QByteArray::number(m_connection) + ",rootmode=40000,user_id=0,group_id=0";
        isMounted = !unshare(CLONE_NEWNS) && !mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr)
            && !mount("nas:", "/mnt", "fuse.sshfs", 0, options.constData());
    }
    ~SilentShare()
    {
        close(m_connection);
        if (isMounted)
            umount2("/mnt", MNT_DETACH);
    }
    SilentShare(const SilentShare &) = delete;

    bool isMounted = false;

private:
    const int m_connection = open("/dev/fuse", O_RDWR | O_CLOEXEC);
};
