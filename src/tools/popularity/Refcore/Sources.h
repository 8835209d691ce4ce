#pragma once
// The providers of back-links, asked on the calling thread. A failure is an ESourceFailed.
#include "Refcore/LinkStore.h"
#include "platform/objects/Exception.h"
#include <stop_token>

namespace Refcore {

class ESourceFailed : public Exception
{
public:
    ESourceFailed(const QString &text, int result) : Exception(text), Result(result) {}
    const int Result; // a TUrlResult
};

struct TReadPage
{
    int Code = 0;
    QString Error{}, Detail{};             // no error: it was read, and the detail tells why its links are unknown all the same
    QString FoundUrl{};                    // after redirects
    QMap<int, QList<TStoredLink>> Links{}; // by phrase id
};

class TSources
{
public:
    TSources(const TDezariScanRecord &record, int hostProjectId, bool hasWindow, std::stop_token stop);

    QMap<int, qint64> Counts(int source) const;                 // by phrase id; those without links are left out
    QMap<int, QList<TStoredLink>> IndexLinks(int source) const; // the same
    QStringList WebmasterPages() const;                         // which phrase they link to shows only when they are read
    void ReadPages(const QStringList &urls, const std::function<void(int index, const TReadPage &)> &take) const;

private:
    const TDezariScanRecord &m_record;
    const int m_hostProjectId;
    const bool m_hasWindow;
    const std::stop_token m_stop;
};

} // namespace Refcore
