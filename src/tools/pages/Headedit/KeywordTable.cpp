/*
 * Measures keywords in a text and shows one row for each. count() works out the figures and passes
 * them to setRows(), which can also be given finished ones; both tell whether a keyword is
 * repeated, for the warning made by repeatsWarning(). The columns hold no texts but read m_rows
 * when a cell is filled.
 */
#include "Headedit/KeywordTable.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"

namespace Headedit {

using namespace zqStSkinTree;

constexpr int MostKeywords = 3, FewWords = 25;

KeywordTable::KeywordTable(const QString &prominence, Kind kind)
{
    // A node's data is its index in m_rows, so rows and nodes have to be replaced together, as
    // setRows() does.
    const auto row = [this](const TNode &node) -> const Row & { return m_rows[size_t(node.data)]; };
    const auto percent = [](double value) { return QLocale().toString(value, 'f', 1) + '%'; };
    const auto number = [](const QString &caption, int width, auto fill) {
        return TColumn{.caption = caption, .width = width, .align = Qt::AlignRight, .fill = fill};
    };
    std::vector<TColumn> all{
        {.caption = tr("Keyword"), .stretch = true,
            .fill = [=](const TNode &node, TCell &cell) { cell.text = row(node).keyword; }},
        number(tr("Frequency"), 72, [=](const TNode &node, TCell &cell) { cell.value = row(node).frequency; }),
        number(prominence.isEmpty() ? tr("Prominence") : prominence, 92,
            [=](const TNode &node, TCell &cell) {
                // As a count it is a plain number; otherwise a percentage with one decimal, 12.34
                // as "12.3%" in an English locale.
                cell.text = kind == Counts ? QString::number(row(node).prominence) : percent(row(node).prominence);
            }),
        number(tr("Weight"), 68, [=](const TNode &node, TCell &cell) { cell.text = percent(row(node).weight); }),
    };
    if (kind == WithPlaces) {
        const auto yes = [](bool on) { return on ? tr("Yes") : tr("No"); };
        all.push_back({.caption = tr("In first 25 words"), .width = 120,
            .fill = [=](const TNode &node, TCell &cell) { cell.text = yes(row(node).atBegin); }});
        all.push_back({.caption = tr("In last 25 words"), .width = 120,
            .fill = [=](const TNode &node, TCell &cell) { cell.text = yes(row(node).atEnd); }});
    }
    setColumns(std::move(all));
    setProperty("skin", "table");
    Header().setSorted(false);
    setSelectionMode(NoSelection);
    setFocusPolicy(Qt::NoFocus);
    setRootIsDecorated(false);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // 28 + 3 * 24 + 2 = 102 pixels. With both scroll bars off, a row beyond the third would be out
    // of sight.
    setFixedHeight(28 + MostKeywords * 24 + 2);
}

bool KeywordTable::setRows(const std::vector<Row> &rows)
{
    m_rows = rows;
    Clear();
    addRows(int(rows.size()));
    return std::ranges::any_of(rows, &Row::repeated);
}

QSize KeywordTable::minimumSizeHint() const
{
    constexpr int keyword = 40; // two tables stand side by side, also in a window of 1024 pixels
    // The keyword column stretches, so its present width is taken out; else the minimum would grow
    // with the window and keep it from shrinking. With 72, 92 and 68 pixels for the others it is
    // 40 + 232 = 272.
    return {keyword + Header().length() - Header().sectionSize(0), height()};
}

bool KeywordTable::count(const QStringList &keywords, const QString &text)
{
    // Text and keywords go through the same preparation, so that they can be compared; the row
    // keeps the keyword as it was entered.
    const QString prepared = zqwtool::PrepareText(text);
    const QStringList words = zqwtool::GetWordList(prepared);
    const QString first = zqwtool::JoinWords(words.mid(0, FewWords));
    // Of 60 words this takes those from index 35 on. Of 10 it would start at -15, so the limit of
    // 0 takes them all, and the first and last words are the same.
    const QString last = zqwtool::JoinWords(words.mid(std::max(words.size() - FewWords, qsizetype(0))));
    std::vector<Row> rows;
    for (const QString &keyword : keywords) {
        const QString phrase = zqwtool::PrepareText(keyword);
        const zqwtool::TextParameters found = zqwtool::GetBodyParametersCore(prepared, phrase);
        rows.push_back({keyword, double(found.occurrences), found.prominence, found.density,
            zqwtool::KeyWordPresence(phrase, first), zqwtool::KeyWordPresence(phrase, last), found.repeated});
    }
    return setRows(rows);
}

void showLock(TCell &cell, bool locked)
{
    if (!locked)
        return;
    cell.text = QChar(0x200b); // nothing to see, but to sort by
    cell.pictures = {zqStSkins::icon("editor/dw-locked")};
}

QWidget *repeatsWarning(const QString &name)
{
    using namespace zqStSkinCtrls;
    auto mark = new QLabel;
    mark->setPixmap(zqStSkins::icon("main/warnings").pixmap(16, 16));
    auto text = styled("warning_text", new QLabel(tr("Keyword repeats!")));
    text->setObjectName(name);
    auto line = fill(row({mark, text}));
    line->setSpacing(4);
    QWidget *warning = panel(line);
    warning->hide();
    return warning;
}

} // namespace Headedit
