#pragma once
// Texts from one process of the program folder to another, each whole and in their order.
#include "platform/threads/Sync.h"

namespace platform {

// Ready while a text waits.
class PipeServer : public Waitable
{
public:
    explicit PipeServer(const QString &name); // takes the name over; throws
    ~PipeServer() override;
    std::optional<QString> read(); // doesn't wait
    bool take() override;
    int descriptor() const override { return m_socket; }

private:
    QString m_name;
    int m_socket;
};

class PipeClient
{
public:
    explicit PipeClient(const QString &name);
    ~PipeClient();
    Q_DISABLE_COPY(PipeClient)
    bool isOpen() const { return m_socket >= 0; } // false: nobody serves the name
    bool write(const QString &text);              // false: the server is gone

private:
    int m_socket;
};

} // namespace platform
