#pragma once
// The history dialogs of indexed pages, competitors' indexation and snippets. They are modal, and begin with what is named; with
// the first of their choices when that isn't among them.
#include "Posicore/ProjectStore.h"

namespace JXSEIntf {
class IJXSEReportDataAction;
}

namespace Posicore {

struct THistorySource
{
    JXSEIntf::IJXSEReportDataAction &Window;
    TProjectStore Project;
    TSelection Selection;
    QString Ui; // the page's settings key
};

void ShowZaraziIdxMySiteHistorySubReport(const THistorySource &source, const QStringList &urls, int page);
void ShowZaraziIdxCompHistorySubReport(const THistorySource &source, int site);
void ShowZaraziIdxCompHistoryChangesSubReport(const THistorySource &source);
void ShowSnippetHistory(const THistorySource &source, int engine, int keyword);

} // namespace Posicore
