/*
 * Finds the login for a site, proxy or mail server: from the registry, from what was typed in this
 * process, or by asking the user. findLogin() looks for the best fit, waits if the same question
 * is already open, and otherwise shows the prompt on the main thread and remembers the answer.
 * Requests through a proxy call mayTryProxyLogin() before they send a login and tellProxyAnswer()
 * afterwards, which limits how often a wrong password is tried. One Logins object holds the state
 * for all threads; its mutex is released while anybody waits or types.
 */
#include "platform/network/Logins.h"
#include "platform/network/Urls.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include <QDataStream>
#include <QScopeGuard>
#include <mutex>

namespace platform {

using Clock = std::chrono::steady_clock;

namespace {

const QString storeKey = QStringLiteral("Software\\Sorvane\\Logins");

// Names the registry value and also decides whether two logins are the same: server "shop" with
// realm "Staff" gives "401 shop::Staff", or "407 shop::Staff" for a proxy.
QString storeName(const SavedLogin &login)
{
    return (login.proxy ? QStringLiteral("407 ") : QStringLiteral("401 ")) + login.server + QStringLiteral("::") + login.realm;
}

bool isSame(const SavedLogin &a, const SavedLogin &b)
{
    return storeName(a).compare(storeName(b), Qt::CaseInsensitive) == 0;
}

// How well it answers the question; 0: not at all. A host that was typed in the settings may be a site's or a proxy's, and nobody knows a
// realm there; a proxy that refuses a tunnel names none either. Mail accounts have nothing in common but their server.
int fit(const SavedLogin &login, const SavedLogin &question)
{
    if (question.server.startsWith(u"smtp"))
        return isSame(login, question);
    const UrlParts own = splitUrl(login.server).value_or(UrlParts()), asked = splitUrl(question.server).value_or(UrlParts());
    const bool typed = own.scheme.isEmpty(), sameRealm = login.realm.compare(question.realm, Qt::CaseInsensitive) == 0;
    // A login without a port fits a site only at 443 for https or 80 otherwise, but a proxy at
    // whatever port it has.
    const bool usualPort = question.proxy || asked.port == (asked.scheme == u"https" ? 443 : 80);
    if (own.host.isEmpty() || readableHost(own.host) != readableHost(asked.host) || !(own.port ? own.port == asked.port : usualPort)
        || !(typed || (own.scheme == asked.scheme && login.proxy == question.proxy))
        || !(sameRealm || login.realm.isEmpty() || question.realm.isEmpty()))
        return 0;
    // From 1 to 4, where the realm outweighs the scheme: a typed host with the same realm gets 3,
    // a full address whose realm is empty on one side only gets 2.
    return 1 + 2 * sameRealm + !typed;
}

// A question that a window asks just now; whoever has the same waits for its answer.
struct Pending
{
    SavedLogin about;
    Event answered{Event::Manual};
    bool open = false; // of the main thread alone
    bool cancelled = false;
};

struct Declined
{
    SavedLogin about;
    Clock::time_point when;
};

// What is known of one login at one proxy. Three refusals use it up until an hour has passed since
// the last of them.
struct ProxyTries
{
    int left = 3;
    Clock::time_point refused{}, accepted{};
    std::optional<Clock::time_point> underWay; // since when one request tries it alone
    QSet<QString> hosts; // that it has opened

    // For ten minutes after it was last accepted, a login counts as right, and requests needn't
    // wait for one another.
    bool isTrusted() const { return !hosts.isEmpty() && Clock::now() - accepted < std::chrono::minutes(10); }
};

// Its methods don't lock: whoever calls them has to hold `mutex`, which isn't recursive.
struct Logins
{
    std::mutex mutex;
    std::optional<QList<SavedLogin>> known; // saved ones and those typed in this process, the newest last
    QHash<QString, HttpLogin> usual;        // what each server has got last
    QList<std::shared_ptr<Pending>> pending;
    QList<Declined> declined;
    QHash<QByteArray, ProxyTries> proxyTries; // of server, user and password
    std::function<bool(SavedLogin &, bool &)> prompt;

    QList<SavedLogin> &all()
    {
        if (!known)
            known = savedLogins();
        return *known;
    }
    std::optional<SavedLogin> find(const SavedLogin &question)
    {
        int best = 0;
        std::optional<SavedLogin> found;
        for (const SavedLogin &login : std::as_const(all())) {
            // With >= the later of two equal fits wins, which is the newer one. The test for 0 is
            // needed because `best` starts there.
            if (const int fits = fit(login, question); fits && fits >= best) {
                best = fits;
                found = login;
            }
        }
        return found;
    }
    std::shared_ptr<Pending> findPending(const SavedLogin &about) const
    {
        for (const auto &question : pending) {
            if (fit(question->about, about))
                return question;
        }
        return {};
    }
    // Without this the window would come back for each page of a folder.
    bool isDeclined(const SavedLogin &about, Clock::time_point since) const
    {
        // Only a refusal since the given time counts: if the window was cancelled at 10:05, work
        // that began at 10:00 stays without a login, while work that begins at 10:10 may ask
        // again.
        return std::ranges::any_of(declined, [&](const Declined &one) { return one.when >= since && fit(one.about, about) > 0; });
    }
    void forget(const SavedLogin &login)
    {
        all().removeIf([&](const SavedLogin &old) { return isSame(old, login); });
        // Both are emptied for all servers, so that no copy of a replaced or removed login is sent
        // from `usual`.
        usual.clear();
        proxyTries.clear();
    }
    // The reference is good only under the lock and until the table changes. Since the password is
    // part of the key, a corrected one starts with three tries of its own.
    ProxyTries &triesOf(const QString &proxy, const HttpLogin &login)
    {
        ProxyTries &tries = proxyTries[proxy.toUtf8() + '\n' + login.user + '\n' + login.password];
        if (Clock::now() - tries.refused > std::chrono::hours(1))
            tries.left = 3;
        return tries;
    }
    void remember(const SavedLogin &login)
    {
        // Taking the old one out first keeps one entry for each name and puts the new one last,
        // where find() prefers it.
        forget(login);
        all().append(login);
        declined.removeIf([&](const Declined &one) { return fit(login, one.about) > 0; });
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
    return {scheme, (domain + login.user.trimmed()).toUtf8(), login.password.toUtf8()};
}

} // namespace

QList<SavedLogin> savedLogins()
{
    QList<SavedLogin> all;
    for (const QString &name : Registry::valueNames(storeKey)) {
        const std::optional<QByteArray> stored = unprotect(Registry::value(storeKey, name).toByteArray());
        // What can't be unprotected is left out, and the others still load.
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
    // The same order as in savedLogins(); a change to one of them alone would mix up the fields of
    // logins already stored.
    stream << login.proxy << login.server << login.realm << login.user << login.password << login.domain;
    Registry::setValue(storeKey, storeName(login), protect(stored));
    const std::lock_guard lock(logins().mutex);
    logins().remember(login);
}

void removeLogin(const SavedLogin &login)
{
    Registry::removeValue(storeKey, storeName(login));
    const std::lock_guard lock(logins().mutex);
    logins().forget(login);
}

bool hasLogin(const QString &url)
{
    const std::lock_guard lock(logins().mutex);
    return !splitUrl(url).value_or(UrlParts()).user.isEmpty() || logins().find({.server = serverUrl(url)});
}

void setLoginPrompt(std::function<bool(SavedLogin &, bool &)> prompt)
{
    const std::lock_guard lock(logins().mutex);
    logins().prompt = std::move(prompt);
    // Questions that were declined may be put again to the new prompt.
    logins().declined.clear();
}

std::optional<HttpLogin> usualLogin(bool proxy, const QString &server)
{
    const std::lock_guard lock(logins().mutex);
    // Looked up without a realm, as findLogin() files it: a request knows no realm before the
    // server has answered.
    const auto usual = logins().usual.constFind(storeName({.proxy = proxy, .server = server}));
    return usual == logins().usual.cend() ? std::nullopt : std::optional(*usual);
}

// `refused` is the login that the server has just turned down. Nothing comes back if none fits and
// the user may not be asked, or has declined.
std::optional<HttpLogin> findLogin(const LoginQuestion &question, const std::optional<HttpLogin> &refused, bool mayAsk)
{
    SavedLogin login{.proxy = question.proxy, .server = question.server, .realm = question.realm, .refusal = question.refusal};
    login.user = refused ? QString::fromUtf8(refused->user) : QString();
    Logins &all = logins();
    std::unique_lock lock(all.mutex);
    const auto use = [&](const SavedLogin &found) {
        const HttpLogin next = toSend(found, question.scheme);
        if (question.proxy || question.scheme != HttpLogin::Any) // how it is sent to a site, the next request finds out
            all.usual[storeName({.proxy = question.proxy, .server = question.server})] = next;
        return next;
    };
    for (;;) {
        if (const std::optional<SavedLogin> known = all.find(login)) {
            const HttpLogin next = toSend(*known, question.scheme);
            // The same user and password again would only be refused again. They go into the
            // question instead, so that the prompt starts with them.
            if (!refused || next.user != refused->user || next.password != refused->password)
                return use(*known);
            login.user = known->user;
            login.password = known->password;
            login.domain = known->domain;
        }
        if (!mayAsk || !all.prompt || all.isDeclined(login, question.since))
            return {};
        const std::shared_ptr<Pending> pending = all.findPending(login);
        if (!pending)
            break;
        // Whoever asks needs the mutex to store the answer, so it can't be held while waiting.
        // Afterwards the loop searches again and finds what was typed, or asks itself if that was
        // refused here too.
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
    // Counts as cancelled until the prompt says otherwise, so that waiting threads don't take an
    // exception on the way for an answer. It is listed before the lock is released, so that no
    // second window opens for the same question.
    pending->cancelled = true;
    all.pending.append(pending);
    // A copy, because setLoginPrompt() may replace the original once the lock is released.
    const auto prompt = all.prompt;
    lock.unlock();
    // Runs on each way out and wakes those who wait. It takes the mutex itself, so this thread
    // must have released it by then.
    const auto end = qScopeGuard([&] {
        const std::lock_guard guard(all.mutex);
        all.pending.removeOne(pending);
        pending->answered.set();
    });
    // A saved one that is refused would else be tried first at each start, though the right one has been typed.
    bool save = std::ranges::any_of(savedLogins(), [&](const SavedLogin &old) { return fit(old, login) > 0; });
    callMain([&] {
        pending->open = true;
        pending->cancelled = !prompt(login, save);
    });
    if (pending->cancelled) {
        const std::lock_guard guard(all.mutex);
        // Filed under the question as it was put, since the prompt may have changed `login`. The
        // older entry goes, so that the latest time counts.
        all.declined.removeIf([&](const Declined &old) { return isSame(old.about, pending->about); });
        all.declined.append({pending->about, Clock::now()});
        return {};
    }
    if (save)
        attempt([&] { saveLogin(login); }); // it serves all the same
    lock.lock();
    all.remember(login);
    const HttpLogin next = use(login);
    // `end` is destroyed before `lock` and would otherwise wait for a mutex that this very thread
    // holds.
    lock.unlock();
    return next;
}

// Lets one request at a time try a login that isn't proven yet, so that many at once don't use up
// the tries with one wrong password. The others look again every 20 ms until the answer is in or
// their patience ends. False: refused three times, or stopped.
bool mayTryProxyLogin(const QString &proxy, const HttpLogin &login, const std::function<bool()> &stopped, std::chrono::milliseconds patience)
{
    using namespace std::chrono_literals;
    for (;;) {
        {
            const std::lock_guard lock(logins().mutex);
            ProxyTries &tries = logins().triesOf(proxy, login);
            if (!tries.left)
                return false;
            if (!tries.underWay) {
                tries.underWay = Clock::now();
                return true;
            }
            if (tries.isTrusted() || Clock::now() - *tries.underWay > patience) // a silent proxy refuses nobody
                return true;
        }
        if (stopped())
            return false;
        waitFor({}, 20ms, Serve::Calls);
    }
}

void tellProxyAnswer(const QString &proxy, const HttpLogin &login, const QString &host, ProxyAnswer answer)
{
    const std::lock_guard lock(logins().mutex);
    ProxyTries &tries = logins().triesOf(proxy, login);
    // Whatever the answer, even if it is neither of the two below, the next request may now try.
    tries.underWay.reset();
    if (answer == ProxyAnswer::Accepted) {
        // Hosts from a trust that has run out prove nothing about the login today.
        if (!tries.isTrusted())
            tries.hosts.clear();
        tries.hosts += host;
        tries.accepted = Clock::now();
        tries.left = 3;
    } else if (answer == ProxyAnswer::Refused && tries.left && (!tries.isTrusted() || tries.hosts.contains(host))) {
        tries.hosts.clear(); // no longer trusted
        tries.refused = Clock::now();
        --tries.left;
    }
}

} // namespace platform
