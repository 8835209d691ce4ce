#include "platform/threads/Pipe.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/ProgramFolder.h"
#include <QDir>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform {
namespace {

QString socketsFolder()
{
    return pipesFolder() + QStringLiteral("/locks/pipes");
}

// -1: see errno. A socket's path holds 107 bytes, so the folder is named by a descriptor.
int openSocket(const QString &name, int (*attach)(int, const sockaddr *, socklen_t))
{
    QDir().mkpath(socketsFolder());
    const int folder = open(QFile::encodeName(socketsFolder()).constData(), O_PATH | O_CLOEXEC);
    sockaddr_un address{AF_UNIX, {}};
    qstrncpy(address.sun_path, ("/proc/self/fd/" + QByteArray::number(folder) + '/' + QFile::encodeName(name)).constData(), sizeof address.sun_path);
    const int made = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isAttached = attach(made, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0;
    const int error = errno;
    close(folder);
    if (!isAttached)
        close(made);
    errno = error;
    return isAttached ? made : -1;
}

} // namespace

PipeServer::PipeServer(const QString &name) : m_name(name)
{
    QDir(socketsFolder()).remove(name);
    if (m_socket = openSocket(name, bind); m_socket < 0)
        throw Exception(tr("Unable to create handle") + QStringLiteral(": ") + qt_error_string(errno));
    QFile::setPermissions(QDir(socketsFolder()).filePath(name), QFile::ReadOwner | QFile::WriteOwner);
}

PipeServer::~PipeServer()
{
    close(m_socket);
    QDir(socketsFolder()).remove(m_name);
}

std::optional<QString> PipeServer::read()
{
    const qsizetype size = recv(m_socket, nullptr, 0, MSG_PEEK | MSG_TRUNC | MSG_DONTWAIT);
    if (size < 0)
        return {};
    QString text(size / 2, Qt::Uninitialized);
    recv(m_socket, text.data(), size_t(text.size() * 2), MSG_DONTWAIT);
    return text;
}

bool PipeServer::take()
{
    return Descriptor(m_socket, POLLIN).take();
}

PipeClient::PipeClient(const QString &name) : m_socket(openSocket(name, connect)) {}

PipeClient::~PipeClient()
{
    close(m_socket);
}

bool PipeClient::write(const QString &text)
{
    return send(m_socket, text.constData(), size_t(text.size() * 2), MSG_NOSIGNAL) >= 0;
}

} // namespace platform
