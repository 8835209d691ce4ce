#pragma once
// The editor's lists of the project's pages and of its competitors.
#include "JXSEPhrases/uPhraseFrame.h"
#include "Refprofile/uRefprofile.h"

namespace Refprofile {

// The page as a path below the project's folder; empty for what lies elsewhere.
QString NormalizePage(const QString &projectUrl, const QString &entered);

class TStoredPhrases
{
public:
    TStoredPhrases(const TProfEditOptions &options, const JXSECmn::ReportStore &store);

    JXSEPhrases::TPhraseFrame *const List; // belongs to its parent
    void Load(const QList<int> &checked);

    struct TSaved
    {
        bool Changed;
        QList<int> Checked; // ascending
    };
    TSaved Save(JXSECmn::TFib &fib) const; // inside the caller's transaction; the list stays as it is

private:
    const JXSECmn::ReportStore m_store;
    const int m_kind;
};

} // namespace Refprofile
