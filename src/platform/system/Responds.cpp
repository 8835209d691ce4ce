#include "platform/system/Responds.h"
#include "platform/threads/Sync.h"
#include <QFile>
#include <sys/stat.h>
#include <thread>

namespace platform {

bool responds(const QString &path, std::chrono::milliseconds patience)
{
    // The system's answer can't be given up: a thread of its own may wait on.
    const auto answered = std::make_shared<Event>(Event::Manual);
    std::thread([answered, name = QFile::encodeName(path) + '/'] { // without it a share that mounts itself isn't asked
        struct stat state;
        std::ignore = lstat(name.constData(), &state);
        answered->set();
    }).detach();
    return waitFor(*answered, patience, Serve::Nothing);
}

} // namespace platform
