#pragma once
#include "JXSECmn/Fib.h"

namespace Refcore {

void DeleteResults(JXSECmn::TFib &fib, const QList<int> &phraseIds); // of all analyses and days

void RememberSite(int hostProjectId, const QString &siteUrl);
// Drops the profiles, filters, pages, competitors and results of a deleted project, unless another project has the same address.
void CollectGarbage(int hostProjectId);

} // namespace Refcore
