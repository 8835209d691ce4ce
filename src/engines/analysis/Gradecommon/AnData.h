#pragma once
// What the tools that analyse pages share: settings in the projects database, and lists of texts with check marks.
#include "jxFactory/Data.h"
#include <QMap>
#include <QStringList>

namespace Gradecommon {

struct TAnSettings
{
    bool UseMorpho = true; // a word's other forms count as the word
    bool AnalyzeBackLinks = true, AnalyzeBLTheme = true, AnalyzeBLPR = true;
    int MaxBackLinksCnt = 20;
    QStringList Dictionaries{QStringLiteral("English")};

    void fields(auto &&field)
    {
        field("UseMorpho", UseMorpho);
        field("AnalyzeBackLinks", AnalyzeBackLinks);
        field("AnalyzeBLTheme", AnalyzeBLTheme);
        field("AnalyzeBLPR", AnalyzeBLPR);
        field("MaxBackLinksCnt", MaxBackLinksCnt);
        field("Dictionaries", Dictionaries);
    }
};

// Any thread. A job takes them once, at its beginning.
TAnSettings GetAnSettings();
void WriteSettingsToDB(const TAnSettings &settings); // throws when they weren't stored

void SubscribeGrammar(); // from now on words are compared as the stored settings say; nothing to release
QString MorphoString();  // "Morpho On" or "Morpho Off"

// Rows with "value" and "checked"; a row that doesn't say is checked.
using CheckedList = QMap<QString, bool>;
void Lst2jxTbl(const CheckedList &list, const Ref<jxFactory::IjxTable> &table); // adds to the table
bool jxRow2Lst(CheckedList &list, jxFactory::IjxRow &row, bool update);         // true: added. Update: also what is there already
int jxTbl2Lst(CheckedList &list, const Ref<jxFactory::IjxTable> &table, bool keep = false); // how many were added

} // namespace Gradecommon
