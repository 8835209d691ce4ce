#include "platform/network/Logins.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include <QDataStream>
#include <QScopeGuard>
#include <mutex>

namespace platform {

namespace {

const QString storeKey = QStringLiteral("Software\\Sorvane\\Logins");

QString storeName(const SavedLogin &login)
{
    return (login.proxy ? QStringLiteral("407 ") : QStringLiteral("401 ")) + login.server + QStringLiteral("::") + login.realm;
}

bool isSame(const SavedLogin &a, const SavedLogin &b)
{
    return storeName(a).compare(storeName(b), Qt::CaseInsensitive) == 0;
}

struct Known : SavedLogin
{
    std::optional<HttpLogin::Scheme> scheme; // in which the server has asked for it
};

// A question that a window asks just now; whoever has the same waits for its answer.
struct Pending
{
    SavedLogin about;
    Event answered{Event::Manual};
    bool open = false; // of the main thread alone
    bool cancelled = false;
};

struct Logins
{
    std::mutex mutex;
    std::optional<QList<Known>> known; // saved ones and those typed in this process
    QList<std::shared_ptr<Pending>> pending;
    std::function<bool(SavedLogin &, bool &)> prompt;

    QList<Known> &all()
    {
        if (!known) {
            known.emplace();
            for (const SavedLogin &login : savedLogins())
                known->append({login, {}});
        }
        return *known;
    }
    Known *find(const SavedLogin &about)
    {
        const auto found = std::find_if(all().begin(), all().end(), [&](const Known &login) { return isSame(login, about); });
        return found == all().end() ? nullptr : &*found;
    }
    std::shared_ptr<Pending> findPending(const SavedLogin &about) const
    {
        for (const auto &question : pending) {
            if (isSame(question->about, about))
                return question;
        }
        return {};
    }
    void remember(const SavedLogin &login)
    {
        all().removeIf([&](const Known &old) { return isSame(old, login); });
        all().append({login, {}});
    }
};

Logins &logins()
{
    static Logins all;
    return all;
}

HttpLogin toSend(const SavedLogin &login, HttpLogin::Scheme scheme)
{
    const QString domain = scheme == HttpLogin::Basic || login.domain.isEmpty() ? QString() : login.domain.toUpper() + u'\\';
    return {scheme, (domain + login.user).toUtf8(), login.password.toUtf8()};
}

} // namespace

QList<SavedLogin> savedLogins()
{
    QList<SavedLogin> all;
    for (const QString &name : Registry::valueNames(storeKey)) {
        const std::optional<QByteArray> stored = unprotect(Registry::value(storeKey, name).toByteArray());
        if (!stored)
            continue;
        SavedLogin login;
        QDataStream(*stored) >> login.proxy >> login.server >> login.realm >> login.user >> login.password >> login.domain;
        all.append(login);
    }
    return all;
}

void saveLogin(const SavedLogin &login)
{
    QByteArray stored;
    QDataStream stream(&stored, QIODevice::WriteOnly);
    stream << login.proxy << login.server << login.realm << login.user << login.password << login.domain;
    Registry::setValue(storeKey, storeName(login), protect(stored));
    const std::lock_guard lock(logins().mutex);
    logins().remember(login);
}

void removeLogin(const SavedLogin &login)
{
    Registry::removeValue(storeKey, storeName(login));
    const std::lock_guard lock(logins().mutex);
    logins().all().removeIf([&](const Known &old) { return isSame(old, login); });
}

void setLoginPrompt(std::function<bool(SavedLogin &, bool &)> prompt)
{
    const std::lock_guard lock(logins().mutex);
    logins().prompt = std::move(prompt);
}

std::optional<HttpLogin> usualLogin(bool proxy, const QString &server)
{
    const std::lock_guard lock(logins().mutex);
    for (const Known &login : logins().all()) {
        if (login.scheme && login.proxy == proxy && login.server.compare(server, Qt::CaseInsensitive) == 0)
            return toSend(login, *login.scheme);
    }
    return {};
}

std::optional<HttpLogin> findLogin(const LoginQuestion &question, const std::optional<HttpLogin> &refused, bool mayAsk)
{
    SavedLogin login{.proxy = question.proxy, .server = question.server, .realm = question.realm};
    login.user = refused ? QString::fromUtf8(refused->user) : QString();
    Logins &all = logins();
    std::unique_lock lock(all.mutex);
    for (;;) {
        if (Known *known = all.find(login)) {
            const HttpLogin next = toSend(*known, question.scheme);
            if (!refused || next.user != refused->user || next.password != refused->password) {
                known->scheme = question.scheme;
                return next;
            }
            login = *known;
        }
        if (!mayAsk || !all.prompt)
            return {};
        const std::shared_ptr<Pending> pending = all.findPending(login);
        if (!pending)
            break;
        lock.unlock();
        if (isMainThread() && pending->open) // the window stands below us on this stack: it can't close before we return
            return {};
        waitFor(pending->answered);
        lock.lock();
        if (pending->cancelled)
            return {};
    }

    const auto pending = std::make_shared<Pending>();
    pending->about = login;
    pending->cancelled = true;
    all.pending.append(pending);
    const auto prompt = all.prompt;
    lock.unlock();
    const auto end = qScopeGuard([&] {
        const std::lock_guard guard(all.mutex);
        all.pending.removeOne(pending);
        pending->answered.set();
    });
    bool save = false;
    callMain([&] {
        pending->open = true;
        pending->cancelled = !prompt(login, save);
    });
    if (pending->cancelled)
        return {};
    if (save)
        attempt([&] { saveLogin(login); }); // it serves all the same
    lock.lock();
    all.remember(login);
    all.all().last().scheme = question.scheme;
    lock.unlock();
    return toSend(login, question.scheme);
}

} // namespace platform
