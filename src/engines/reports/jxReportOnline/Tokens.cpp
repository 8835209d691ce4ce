/*
 * Keeps a sorted set of account tokens in memory and a protected copy of it in the "GA" storage.
 * The constructor loads that copy, callers then change the set, and Save() or, for unsaved
 * additions, the destructor writes it back. One recursive mutex guards the set and the dirty flag.
 * RequestTokens() only hands a code to the online data source and announces the end of the
 * request.
 */
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxReportOnline/Online.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqUtils/CommaText.h"
#include "zqVaxoUtils/uStorage.h"
#include <set>

namespace jxReportOnline {
namespace {

using Tokens = std::set<QString>;

Tokens tokensOf(const QStringList &lines)
{
    Tokens tokens(lines.begin(), lines.end());
    // The stored text ends with a line break, so split() gives an empty last piece, which must not
    // become a token.
    tokens.erase(QString());
    return tokens;
}

class TGAnalyticsManager : public core::TBaseManager<IGAnalyticsTokenList, IGAnalyticsManager>
{
public:
    TGAnalyticsManager()
    {
        // A backup from another computer brings a list that only that one can read. It stays for the way back, and ours has the next name.
        for (std::optional<QByteArray> stored; (stored = zqVaxoUtils::TZQStorage().ReadStream("GA", m_name)); m_name += u'+') {
            // Success leaves m_name at the entry that was read. After "Tokens" and "Tokens+" have
            // both failed, "Tokens++" is tried, and the first name without an entry is the one to
            // write to.
            if (const auto lines = platform::unprotect(*stored)) {
                m_tokens = tokensOf(QString::fromUtf8(*lines).split("\r\n"));
                break;
            }
        }
    }
    ~TGAnalyticsManager() override
    {
        try {
            if (m_dirty)
                store();
        } catch (const Exception &) { // nobody is there to be told; the account has to be linked again
        }
    }

    void Add(const QString &token) override
    {
        const std::lock_guard lock(m_mutex);
        m_tokens.insert(token);
        m_dirty = true;
    }
    void Save() override
    {
        const std::lock_guard lock(m_mutex);
        if (!store())
            throw Exception(tr("Can't save account data"));
        // Reached only after a successful write: after a failure the flag stays set and the
        // destructor tries once more.
        m_dirty = false;
    }
    void Clear() override
    {
        const std::lock_guard lock(m_mutex);
        m_tokens.clear();
    }
    void Replace(const QStringList &tokens) override
    {
        const std::lock_guard lock(m_mutex);
        m_tokens = tokensOf(tokens);
        m_dirty = true;
        // Save() locks again on this thread, which is why the mutex has to be recursive.
        Save();
    }
    QString GetCommaText() const override
    {
        const std::lock_guard lock(m_mutex);
        return zqUtils::CommaText(QStringList(m_tokens.begin(), m_tokens.end()));
    }
    bool IsEmpty() const override
    {
        const std::lock_guard lock(m_mutex);
        return m_tokens.empty();
    }

    // Without the lock: the request may wait for the main thread's log-on dialog, and that thread for the tokens.
    void RequestTokens(const QString &code, std::stop_token stop) override
    {
        const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
        data->Params()->SetValue("report::id", "GA000");
        data->Params()->SetValue("code", code);
        core::manager<jxReport::IreportManager>("jxReport")->DataSource<IreportDataSourceOnline>()->FillUntil(data, stop);
        core::EventManager()->Channel("notify.services")->Post({}, 1, 0);
    }
    Ref<IGAnalyticsTokenList> GetTokenList() override { return self<IGAnalyticsTokenList>(); }

private:
    // Takes no lock itself; Save() already holds it.
    bool store() const
    {
        QString lines;
        for (const QString &token : m_tokens)
            lines += token + "\r\n";
        return zqVaxoUtils::TZQStorage().WriteStream("GA", m_name, platform::protect(lines.toUtf8()));
    }

    mutable std::recursive_mutex m_mutex;
    QString m_name = "Tokens";
    Tokens m_tokens;
    bool m_dirty = false;
};

} // namespace
} // namespace jxReportOnline

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<jxReportOnline::TGAnalyticsManager>());
}
