#pragma once
// Reviews agreements: loads the pages that have to carry the links, as each user agent; then the links' targets and the sites'
// robots.txt; and meanwhile asks search engines for the pages.
//
// It saves what it has found before it finishes, also after Stop(). An agreement that it can't judge by then keeps its earlier result.
#include "Allycore/Agreements.h"
#include "Allycore/Worker.h"
#include "Allyfetch/Lookups.h"
#include "Allyfetch/SimplyScanner.h"
#include "jxHtmlAnalyzer/HtmlAnalyzer.h"

namespace Allycore {

class TCheckAgreement : public TPartnerWorker
{
public:
    explicit TCheckAgreement(TjxPartnerAgreements agreements, bool interactive = false); // of these, all that aren't hidden

    void SetAgreementId(const QList<int> &ids); // only those; before the start
    void ShowError() override;
    qsizetype ViolatedCount() const; // this and the next after the end
    QStringList TakeNewlyViolated(); // the partners' domains, each once until it keeps its agreement again

private:
    using TFetchedPage = Allyfetch::TFetchedPage;

    // What an address is loaded for. Its place in the list is its number with the loader.
    struct TRow
    {
        enum { MyPage, PartnerPage, LinkTarget, RobotsTxt } What;
        size_t Agreement;
        qsizetype Index = 0; // PartnerPage: of the check data; LinkTarget: of the link
        QString Page{};      // RobotsTxt: the address that it may forbid; a detour: where it has to end, if not at the agreed page
        bool IsDetour = false; // LinkTarget: counts only if it ends where it should
    };

    void Execute() override;
    void initialize(size_t place);
    void leaveUnreached();
    void connectParts();
    void addRow(Allyfetch::TSimplyScanner &loader, const TRow &row, const Allyfetch::TPageRequest &request);
    void receive(TRow row, const TFetchedPage &page);
    // None: its links are unknown.
    std::optional<jxHtmlAnalyzer::TPageAnalysis> read(size_t place, const TFetchedPage &page, const TjxPartnerLink &like, TFact &isThere);
    void checkMyUrl(size_t place, const TFetchedPage &page);
    void checkHisUrl(size_t place, qsizetype agent, const TFetchedPage &page);
    bool addLinks(size_t place, const jxHtmlAnalyzer::TPageAnalysis &page, const TjxPartnerLink &like);
    QString beforeMove(const QString &url) const;
    bool leadsThere(size_t place, bool isMyLink, const QString &url) const;
    void addDetours(size_t place, const jxHtmlAnalyzer::TPageAnalysis &page, const TjxPartnerLink &like, const QString &target);
    TjxPartnerAgreement &touch(size_t place);
    void tellProgress(const Allyfetch::jxIPartnerProcess &part, const Allyfetch::TTimeProgress &progress);
    std::array<Allyfetch::jxIPartnerProcess *, 4> parts() { return {&m_rank, &m_index, &m_pages, &m_scanner}; }

    const int m_projectId;
    QString m_projectUrl;
    QString m_mySiteNow; // the project's, unless it has moved for good
    std::vector<TjxPartnerAgreement> m_agreements;
    std::set<int> m_keptBefore; // by the last review
    std::vector<TRow> m_rows;
    std::mutex m_results; // for the agreements and the progress, which each part's thread writes
    std::map<const Allyfetch::jxIPartnerProcess *, Allyfetch::TTimeProgress> m_progress;
    QElapsedTimer m_told;
    std::set<QString> m_failed; // addresses, each told once
    std::vector<std::pair<size_t, TFetchedPage>> m_myPages; // by their agreements
    QHash<size_t, QString> m_movedTo; // the sites to which partners' pages have moved, by the agreements
    std::map<QString, std::set<QString>> m_sitesByEnd; // the sites that were asked, by the one whose answer came; empty: none
    std::set<size_t> m_shown; // the hashes of what their pages show
    bool m_isSaved = true;

    Allyfetch::TGetRank m_rank;
    Allyfetch::TGetIndexedPages m_index;
    Allyfetch::TGetAgentCloacking m_pages;
    Allyfetch::TSimplyScanner m_scanner;
};

} // namespace Allycore
