#pragma once
// What the details of one site show, fetched as far as it is missing, or anew. What no service tells isn't asked.
#include "Allycore/KernelEvaluation.h"
#include "Allycore/Worker.h"

namespace Allycore {

// A number that engines tell about a site.
struct TSiteFigure
{
    enum TPart { Rank, Backlinks, Indexed, Listing } Part;
    int Engine;
    const char *Column;
    QString TSiteInfo::*Shown = nullptr; // the listing is no number
    bool (*Store)(const QString &domain, qint64 count, bool force) = nullptr;
    bool IsOutdated = false; // the first answer replaces it, even by a lower one
};
QList<TSiteFigure> OfferedFigures(); // those that the knowledge base has rules for
int GetBacklinkSeId();

class TScanDetails : public TPartnerWorker
{
    Q_OBJECT

public:
    explicit TScanDetails(const QString &domain, bool renews = false) : m_domain(domain), m_renews(renews) {}
    void ShowError() override;

Q_SIGNALS:
    void OnStored();

private:
    void Execute() override;
    void readHomePage();
    void store(TSiteFigure &figure, const JXSEJobCmn::TSEDataRecord &page);

    const QString m_domain;
    const bool m_renews; // what can't be had again stays
    QList<TSiteFigure> m_figures = OfferedFigures(); // each used by its part's job
    std::array<JXSEJobCmn::TJXSEJobCmp, 4> m_jobs; // by part
};

// The owner of a site, as the service for site details knows him. It is stored.
class TScanContactInfo : public TPartnerWorker
{
public:
    explicit TScanContactInfo(const QString &domain) : m_domain(domain) {}
    static bool IsOffered();

private:
    void Execute() override;

    const QString m_domain;
};

} // namespace Allycore
