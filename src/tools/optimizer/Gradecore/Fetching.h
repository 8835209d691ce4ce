#pragma once
// Gets pages, and what belongs to them, for a job. The calls return when all is there or the job is stopped; a stopped job's
// pages are incomplete.
#include "Gradecore/Jobs.h"
#include "Gradecore/PageSource.h"

namespace Gradecore {

struct TFetchOptions
{
    bool PageOnly = false; // without robots.txt and style sheets
    bool AskLogin = false; // for the user's own page
    std::function<void()> OnPage{}; // one of them has come or failed; any thread
};
// Leaves what a page has from the cache. Name each page once.
void FetchPages(TJobThread &job, const std::vector<TPageSource *> &pages, const TFetchOptions &options = {});

// Those of the addresses that give a web page, in their order. They aren't worth keeping when as many have failed that may answer next time.
TLinkedPages FetchLinkedPages(TJobThread &job, const QStringList &addresses, const TPageSource &readFor, bool &keep);

class TGetKeywordsFromPageThread : public TJobThread
{
public:
    QString PageAddress; // or path
    bool LocalFile = false;
    std::function<void(const QString &keywords)> OnKeywords; // main thread; without any the log tells why

protected:
    void Execute() override;
};

} // namespace Gradecore
