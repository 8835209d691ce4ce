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
#include <linux/fuse.h>
#include <poll.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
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
        m_memory = {};
        m_over.set_value();
        m_rescue.join();
        platform::longestPatience = std::chrono::milliseconds::max();
        if (isMounted)
            umount2("/mnt", MNT_DETACH);
    }
    SilentShare(const SilentShare &) = delete;

    // What is known of its folder is still told, as by sshfs for 20 seconds and by NFS for a minute after the server has gone.
    void remember()
    {
        m_memory = std::jthread([this](const std::stop_token &stop) {
            while (!stop.stop_requested()) {
                alignas(fuse_in_header) char request[1 << 16];
                pollfd ready{m_connection, POLLIN, 0};
                if (poll(&ready, 1, 20) <= 0 || read(m_connection, request, sizeof request) <= 0)
                    continue;
                const auto &asked = reinterpret_cast<const fuse_in_header &>(request);
                struct
                {
                    fuse_out_header header;
                    union {
                        fuse_init_out init;
                        fuse_attr_out folder;
                        fuse_open_out open;
                    };
                } answer{};
                size_t size = 0;
                if (asked.opcode == FUSE_INIT) {
                    answer.init = {.major = FUSE_KERNEL_VERSION, .minor = FUSE_KERNEL_MINOR_VERSION, .max_write = 4096};
                    size = sizeof answer.init;
                } else if (asked.opcode == FUSE_GETATTR) {
                    answer.folder.attr = {.ino = 1, .mode = S_IFDIR | 0755, .nlink = 2};
                    size = sizeof answer.folder;
                } else if (asked.opcode == FUSE_OPENDIR) {
                    size = sizeof answer.open;
                } else if (asked.opcode == FUSE_STATFS) { // only the server knows its room
                    continue;
                }
                answer.header = {.len = uint32_t(sizeof answer.header + size), .unique = asked.unique};
                [[maybe_unused]] const auto written = write(m_connection, &answer, answer.header.len);
            }
        });
    }

    bool isMounted = false;

private:
    const int m_connection = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    std::jthread m_memory;
    std::promise<void> m_over;
    std::thread m_rescue{[this, over = m_over.get_future()] {
        if (over.wait_for(std::chrono::seconds(20)) == std::future_status::timeout)
            ADD_FAILURE() << "The program hangs until the share's server answers.";
        close(m_connection); // whoever waits gets an error
    }};
};
