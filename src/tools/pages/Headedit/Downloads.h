#pragma once
// What a window gets from the web: each address once, in the background. Main thread only.
#include "platform/network/Http.h"
#include "platform/threads/Messages.h"
#include <QHash>
#include <QObject>

namespace Headedit {

class Downloads : public QObject
{
    Q_OBJECT

public:
    Downloads() : m_group(platform::handleOf(this)) {}
    explicit Downloads(qintptr jobGroup) : m_group(jobGroup) {}
    ~Downloads() override;

    // None while it is on its way; finished() tells when it is there, or isn't to be had. `sentBy` as in HttpRequest.
    const platform::HttpAnswer *get(const QString &address, const QString &sentBy = {});
    void forgetFailed(); // another time they may be there
    void forget(const QString &address) { m_answers.remove(address); }
    QByteArray body(const QString &address, const QString &sentBy); // of a picture or style sheet; empty unless it is there

Q_SIGNALS:
    void finished(const QString &address);

private:
    const qintptr m_group;
    QHash<QString, std::shared_ptr<platform::HttpAnswer>> m_answers; // null: on its way
};

} // namespace Headedit
