#pragma once
// Numbers that search engines tell about addresses. An engine without rules for the question isn't asked.
#include "Allyfetch/PartnerProcess.h"
#include "JXSEJobCmn/Job.h"
#include <set>

namespace Allyfetch {

class TCountLookup : public jxIPartnerProcess
{
public:
    TCountLookup(int toolId, int mode, bool interactive);
    ~TCountLookup() override { Abandon(); }

    // Every address is asked of all engines that any was added with. The phrase is the address without its scheme.
    void AddURL(int id, const QString &url, const QList<int> &engines);

    std::function<void(int id, int engine, qint64 count, const QString &phrase)> OnCount;
    std::function<void(int id, const QString &phrase)> OnError;

    int Count() const override { return int(m_ids.size()); }
    bool HasErrors() const override { return m_hasErrors; }
    void ShowError() const override;

private:
    void Execute(const std::stop_token &stop) override;
    bool canAsk(int engine);

    JXSEJobCmn::TSEWorkStartData m_start;
    std::map<QString, std::set<int>> m_ids; // by phrase
    std::map<int, bool> m_canAsk;
    JXSEJobCmn::TJXSEJobCmp m_job;
    std::atomic<bool> m_hasErrors = false;
};

class TGetRank : public TCountLookup // traffic ranks
{
public:
    static constexpr int Engine = -10299;
    explicit TGetRank(bool interactive) : TCountLookup(-1658, 0, interactive) {}
    static bool CanAsk();
    void AddURL(int id, const QString &url) { TCountLookup::AddURL(id, url, {Engine}); }
};

class TGetIndexedPages : public TCountLookup
{
public:
    explicit TGetIndexedPages(bool interactive) : TCountLookup(-1662, 9, interactive) {}
};

} // namespace Allyfetch
