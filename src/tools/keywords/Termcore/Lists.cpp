/*
 * Turns text, files, baskets and other tools' tables into keywords, and keywords back into text or
 * web addresses. The ways into a basket gather a list first and pass it to TDat::Add() in one
 * call, so it arrives as one change or not at all. Pasted text is first reduced to one column and
 * then cut into phrases. SearchKey() builds on TypedPhrases(), so that order and repetition of the
 * typed phrases don't matter.
 */
#include "Termcore/Lists.h"
#include "JXSECmn/Tools.h"
#include "JXSECmn/Values.h"
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"
#include "core/Coreinst.h"
#include "framework/contracts/Import.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/Csv.h"
#include <QRegularExpression>

namespace Termcore {
namespace {

// Gives none for text that isn't a whole number and for negative ones: "120" gives 120, but "-",
// "12.5" and "-3" give none.
std::optional<qint64> figureOf(const QVariant &value)
{
    bool isNumber = false;
    const qint64 number = value.toString().toLongLong(&isNumber);
    return isNumber && number >= 0 ? std::optional(number) : std::nullopt;
}

QString clipboardCell(const TViewData &view, TMeasure measure, int id)
{
    const std::optional<double> figure = view.Figure(measure, id);
    if (!figure)
        return {};
    // A ranking of 0 is shown as a dash, to differ from the empty cell of an unknown one.
    if (measure == meRanking && *figure == 0)
        return "-";
    // With 16 digits whole numbers stay readable: 1234567 would become 1.23457e+06 with the usual
    // six.
    return measure == meKei ? FormatKei(*figure) : measure == meSearches ? FormatSearches(qint64(*figure)) : QString::number(*figure, 'g', 16);
}

} // namespace

QStringList ParseKeywordText(const QString &text)
{
    static const QRegularExpression row("[^\r\n]+");
    constexpr auto wanted = zqUtils::Texts::Phrases;
    const QString copied = zqUtils::CsvAsCopied(text, wanted);
    // One non-empty line without a tab is enough to make it no table. This must be asked before
    // TextColumn() takes out a single column.
    const bool isTable = std::ranges::all_of(copied.split(u'\n', Qt::SkipEmptyParts), [](const QString &line) { return line.contains(u'\t'); });
    const QString column = zqUtils::TextColumn(copied, wanted);
    // The first alternative takes a quoted piece with a comma or semicolon inside, if a separator
    // or the end follows; the second runs up to the next separator. So "shoes, red",boots gives
    // shoes, red and boots. Quotes around a piece without such a sign are left to the second
    // alternative, which keeps them. The possessive quantifiers prevent backtracking on long text.
    const QRegularExpression piece(uR"re([ \t]*+"((?:[^",;\r\n]|"")*+[,;](?:[^"\r\n]|"")*+)"[ \t]*+(?=[,;\r\n]|$)|(?:(?!;|%1)[^\r\n])++)re"_qs
                                       .arg(zqUtils::KeywordComma(column)));
    QStringList keywords;
    for (const QRegularExpressionMatch &found : (isTable ? row : piece).globalMatch(column)) {
        const QString phrase = found.hasCaptured(1) ? found.captured(1).replace("\"\"", "\"") : found.captured();
        if (const QString keyword = NormalizeSpaces(phrase); !keyword.isEmpty())
            keywords += keyword;
    }
    return keywords;
}

QStringList ReadKeywordFile(const QString &fileName)
{
    return ParseKeywordText(zqUTF::TextOfFile(platform::readFile(fileName)));
}

void CopyToBasket(TDat &dat, const TViewData &view, const QList<int> &ids, int basket)
{
    QList<TNewKeyword> keywords;
    for (const int id : ids) {
        const TKeyword *keyword = dat.Find(id);
        if (!keyword)
            continue;
        keywords.append({*keyword});
        // Visits are stored apart from the keyword's own fields, so they are fetched by name and
        // go along with their original day.
        if (const TValue visits = dat.DatedValue(id, view.Name(meVisits, id)); visits.Text)
            keywords.last() = {*keyword, {{visits.Name, *visits.Text}}, visits.Found};
    }
    // Comes after the loop because a change invalidates the pointers that Find() gave.
    dat.Add(keywords, basket);
}

void ImportFromBasket(TDat &dat, int basket)
{
    QList<TNewKeyword> keywords;
    for (const TKeyword &keyword : dat.KeywordsOf(basket))
        keywords.append({keyword});
    dat.Add(keywords);
}

bool ImportFromOtherTools(TDat &dat)
{
    const auto service = core::manager<jxImport::IImportManager>("jxImport");
    if (!service)
        return false;
    const auto request = JXSECmn::NewNamedValues();
    request->SetValue("current_project", QString::number(dat.ProjectId()));
    // Keeps the current basket from being offered as a source for itself.
    request->SetValue("exclude_exporter", QString::number(dat.Basket().Id));
    const auto data = service->Import("keywords", request);
    return data && ImportKeywords(dat, *data) > 0;
}

int ImportKeywords(TDat &dat, jxFactory::IjxData &data)
{
    QList<TNewKeyword> keywords;
    const auto table = data.FindTable("data");
    // Reads the column names that TKWExporter writes, except for the visits. A missing table gives
    // no rows, and thus 0.
    for (auto row = table ? table->FirstRow() : nullptr; row; row = row->NextRow()) {
        keywords.append({{.Phrase = row->GetValue("value").toString(),
                          .Searches = figureOf(row->GetValue("keywordcounter")),
                          .Competition = figureOf(row->GetValue("keywordcompetitors"))}});
    }
    return dat.Add(keywords);
}

QString ClipboardText(const TViewData &view, const QList<int> &ids, bool allColumns)
{
    QStringList lines;
    for (const int id : ids) {
        const TKeyword *keyword = view.Dat.Find(id);
        if (!keyword)
            continue;
        QStringList cells{keyword->Phrase};
        // In a view that finds keywords, both kinds can be listed: id 12 belongs to the basket and
        // gets its columns, id -3 is a suggestion and gets the view's own. The frequency goes
        // before the phrase, the others after it in order.
        for (const TMeasure measure : !allColumns ? QList<TMeasure>() : id > 0 && FindsKeywords(view.View) ? view.BasketColumns() : view.Columns())
            cells.insert(measure == meFrequency ? 0 : cells.size(), clipboardCell(view, measure, id));
        lines += cells.join(u'\t');
    }
    return lines.join("\r\n");
}

QStringList TypedPhrases(const QString &text)
{
    // The case-folded key sorts and removes duplicates, and the first spelling stays: "Shoes,
    // boots, SHOES" gives boots, Shoes.
    QMap<QString, QString> phrases;
    for (const QString &part : text.split(QRegularExpression(zqUtils::KeywordComma(text)))) {
        if (const QString phrase = NormalizeSpaces(part); !phrase.isEmpty() && !phrases.contains(phrase.toCaseFolded()))
            phrases[phrase.toCaseFolded()] = phrase;
    }
    return phrases.values();
}

int SearchKey(TView view, const QString &text, int project)
{
    const QString asked = view == vwPomvia ? VisitsParamName(vsPomvia, project) : view == vwAnalytics ? VisitsParamName(vsAnalytics, project) : text;
    // The view's number is part of the key, so equal text has a list of its own in each view.
    // Stored lists are found by this key: another number, order or separator would lose them.
    return int(JXSECmn::CalcCRC32ForString(QString::number(view) + zqUtils::CommaText(TypedPhrases(asked))));
}

QString ResultPageAddress(int engine, const QString &phrase)
{
    JXSEJobCmn::TJXSEKBWork engines;
    const std::optional<QString> rules = engines.GetRules(engine, toolRankings, qmPlain);
    if (!rules)
        throw Exception(tr("The knowledge base doesn't tell how to ask this search engine."));
    return JXSEPars::TSERules(*rules).request({.phrase = phrase, .variable = [&](const QString &name) { return engines.GetVarValue(name); }}).url;
}

void OpenInBrowser(const QString &address)
{
    static const QRegularExpression web("^https?://", QRegularExpression::CaseInsensitiveOption);
    zqHtmlPreview::OpenLink(address.contains(web) ? address : "http://" + address); // a query may hold another address
}

} // namespace Termcore
