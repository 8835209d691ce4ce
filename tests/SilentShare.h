#pragma once
// A share in "/mnt" whose server never answers. Only this thread sees it, and what it starts. Who waits for it fails the test.
// platform::responds() gives it up after half a second.
//
//     const SilentShare share;
//     if (!share.isMounted)
//         GTEST_SKIP() << "only root can mount";
#include "platform/system/Responds.h"
#include <QByteArray>
#include <fcntl.h>
#include <future>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

class SilentShare
{
public:
    explicit SilentShare(const char *kind = "fuse.sshfs")
    {
        platform::longestPatience = std::chrono::milliseconds(500);
        const QByteArray options = "fd=" + QByteArray::number(m_connection) + ",rootmode=40000,user_id=0,group_id=0";
        isMounted = !unshare(CLONE_NEWNS) && !mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr)
            && !mount("nas:", "/mnt", kind, 0, options.constData());
    }
    ~SilentShare()
    {
        m_over.set_value();
        m_rescue.join();
        platform::longestPatience = std::chrono::milliseconds::max();
        if (isMounted)
            umount2("/mnt", MNT_DETACH);
    }
    SilentShare(const SilentShare &) = delete;

    bool isMounted = false;

private:
    const int m_connection = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    std::promise<void> m_over;
    std::thread m_rescue{[this, over = m_over.get_future()] {
        if (over.wait_for(std::chrono::seconds(20)) == std::future_status::timeout)
            ADD_FAILURE() << "The program hangs until the share's server answers.";
        close(m_connection); // whoever waits gets an error
    }};
};
