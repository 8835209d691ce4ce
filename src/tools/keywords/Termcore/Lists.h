#pragma once
// Keywords on their way into a basket and out of it.
#include "Termcore/ViewData.h"

namespace jxFactory {
class IjxData;
}

namespace Termcore {

// Between commas and line breaks. A row copied from a table is one keyword with its commas, and so is what stands in quotes.
QStringList ParseKeywordText(const QString &text);
QStringList ReadKeywordFile(const QString &fileName);

// Suggestions or keywords of the current basket, with their figures and visits. Basket 0: the current one.
void CopyToBasket(TDat &dat, const TViewData &view, const QList<int> &ids, int basket = 0);
void ImportFromBasket(TDat &dat, int basket);
bool ImportFromOtherTools(TDat &dat); // shows the import's dialog; false: nothing came
int ImportKeywords(TDat &dat, jxFactory::IjxData &data);

// A line for each, in the given order: the phrase, and with `allColumns` those of its list.
QString ClipboardText(const TViewData &view, const QList<int> &ids, bool allColumns);

QStringList TypedPhrases(const QString &text); // of the search box: sorted, each once
// Names the list of a search. The statistics views have one list a project, whatever the text.
int SearchKey(TView view, const QString &text, int project);

// "Search this phrase with".
constexpr int MostBrowserWindows = 10;
QString ResultPageAddress(int engine, const QString &phrase); // throws for an engine that can't be asked
void OpenInBrowser(const QString &address);                   // http or https; also one without scheme

} // namespace Termcore
