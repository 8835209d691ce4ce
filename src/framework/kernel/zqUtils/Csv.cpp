/*
 * Writes CSV for spreadsheets, and turns pasted tables, lists and sitemaps into lines with one
 * phrase or address each. PastedTexts() has CsvAsCopied() rewrite a table with tabs, as if copied
 * from a spreadsheet, and TextColumn() then picks a cell from each row. AddressList() goes its own
 * way and finds the columns of addresses and names by counting. splitLine() takes off the
 * apostrophe that CsvLine() puts before a formula; both ask mayBeFormula().
 */
#include "zqUtils/Csv.h"
#include "platform/objects/Digits.h"
#include "platform/objects/Patterns.h"
#include "platform/system/Files.h"
#include <QXmlStreamReader>

namespace zqUtils {

QString CsvNumber(QString plain, const QLocale &locale)
{
    // Each point is replaced, so plain must have none between its thousands.
    return locale.decimalPoint() == u',' ? plain.replace(u'.', u',') : plain;
}

QChar CsvDelimiter(const QLocale &locale)
{
    // Theirs is the semicolon beside either decimal sign.
    const bool isSwiss = locale.territory() == QLocale::Switzerland || locale.territory() == QLocale::Liechtenstein;
    return isSwiss || locale.decimalPoint() == u',' ? u';' : u',';
}

// To a spreadsheet. A sign alone is a mark, such as a dash for no value.
static bool mayBeFormula(const QString &text, const QLocale &locale)
{
    if (text.size() < 2 || !QStringView(u"=+-@\t\r").contains(text[0]))
        return false;
    // Signed numbers stay numbers: "-12.5%" is read without its percent sign, "-12,5" with a
    // locale that has a decimal comma. "=A1" and "-tea" are read by neither and count as formulas.
    const QString number = text.endsWith(u'%') ? text.chopped(1).trimmed() : text;
    bool isNumber = false;
    number.toDouble(&isNumber);
    if (!isNumber)
        locale.toDouble(number, &isNumber);
    return !isNumber;
}

QByteArray CsvLine(QStringList fields, const QLocale &locale)
{
    static const QRegularExpression date(QStringLiteral("^\\d+\\x{200F}?/\\d+\\x{200F}?/\\d+$"), QRegularExpression::UseUnicodePropertiesOption);
    for (QString &text : fields) {
        if (text.isEmpty())
            continue;
        if (text.contains(date)) // an Arabic or Persian one as spreadsheets take it for a date
            text = platform::latinDigits(text);
        if (mayBeFormula(text, locale))
            text.prepend(u'\'');
        // The pair goes first, or it would leave two blanks. A leading line break or tab was still
        // there for mayBeFormula() to see.
        text.replace(QLatin1StringView("\r\n"), QLatin1StringView(" ")).replace(u'\r', u' ').replace(u'\n', u' ');
        text = u'"' + text.replace(u'"', QLatin1StringView("\"\"")) + u'"';
    }
    return fields.join(CsvDelimiter(locale)).toUtf8() + "\r\n";
}

void WriteCsv(const QString &fileName, const QByteArray &lines)
{
    // The byte order mark tells spreadsheets that the text is UTF-8.
    platform::writeFile(fileName, "\xEF\xBB\xBF" + lines);
}

static QStringList splitLine(const QString &line, QChar delimiter, bool &goesOn)
{
    QStringList fields{QString()};
    // Quotes open a cell only at its beginning, so 5" pipe keeps its own. Within them a doubled
    // quote stands for one. What follows the closing quote is dropped up to the delimiter, except
    // between tabs.
    enum { Plain, Quoted, AfterQuotes } state = Plain;
    qsizetype start = 0;
    for (qsizetype i = 0; i < line.size(); ++i) {
        const QChar c = line[i];
        if (state == Quoted) {
            if (c != u'"')
                fields.last() += c;
            else if (i + 1 < line.size() && line[i + 1] == u'"')
                fields.last() += line[++i];
            else
                state = AfterQuotes;
        } else if (c == delimiter) {
            fields += QString();
            state = Plain;
            start = i + 1;
        } else if (state == Plain) {
            if (c == u'"' && fields.last().isEmpty())
                state = Quoted;
            else
                fields.last() += c;
        } else if (delimiter == u'\t' && !c.isSpace()) { // copied rows have a keyword's own quotes: "loose leaf" tea
            // Takes the cell again from the line, with its quotes, up to this character; the rest
            // is then added as plain text.
            fields.last() = line.sliced(start, i + 1 - start);
            state = Plain;
        }
    }
    for (QString &field : fields) {
        // Only an apostrophe before a formula goes: "'-tea" loses it, "'tis" doesn't.
        if (field.startsWith(u'\'') && mayBeFormula(field.sliced(1), {})) // as CsvLine() writes it
            field.remove(0, 1);
    }
    goesOn = state == Quoted;
    return fields;
}

QStringList SplitCsvLine(const QString &line, QChar delimiter)
{
    bool goesOn;
    return splitLine(line, delimiter, goesOn);
}

static QChar fileDelimiter(const QString &file, QChar chosen)
{
    const QList<QStringView> lines = QStringView(file).split(u'\n');
    // Counts lines, not occurrences, so one line with many commas weighs no more than another. Of
    // equals max() takes the first, which is the chosen one.
    const auto count = [&](QChar each) { return std::ranges::count_if(lines, [=](QStringView line) { return line.contains(each); }); };
    return std::max({chosen, QChar(u'\t'), QChar(u';'), QChar(u',')}, [&](QChar a, QChar b) { return count(a) < count(b); });
}

// The usual one, unless another has more of them: many directories are called after their address.
static qsizetype columnOfAddresses(const QList<QStringList> &rows, int usual)
{
    static const QRegularExpression address(QStringLiteral("^\\s*(https?://\\S+|[^\\s/@]+\\.\\pL{2,}(/\\S*)?)\\s*$"));
    // Has the usual column even where no row reaches it, so that it can be compared below. On
    // equal counts it wins.
    QList<int> counts(usual + 1);
    for (const QStringList &row : rows) {
        counts.resize(std::max(counts.size(), row.size()));
        for (qsizetype column = 0; column < row.size(); ++column)
            counts[column] += row[column].contains(address);
    }
    const auto most = std::ranges::max_element(counts);
    return counts[usual] == *most ? usual : most - counts.begin();
}

static bool hasLetters(const QString &cell)
{
    return std::ranges::any_of(cell, [](QChar c) { return c.isLetter(); });
}

// The first besides them, but lists often begin with numbers, dates or mail addresses, and a spreadsheet's with an empty column.
static qsizetype columnOfNames(const QList<QStringList> &rows)
{
    for (qsizetype column = 0;; ++column) {
        // Empty cells count for neither side, so an empty column is passed over. When no column
        // qualifies, the loop ends at the first that no row reaches, and the names stay empty.
        int cells = 0, names = 0, others = 0;
        for (const QStringList &row : rows) {
            cells += row.size() > column;
            (hasLetters(row.value(column)) && !row.value(column).contains(u'@') ? names : others) += !row.value(column).trimmed().isEmpty();
        }
        if (names > others || !cells)
            return column;
    }
}

QList<TListedAddress> AddressList(const QString &file, QChar delimiter, int usualColumn)
{
    delimiter = fileDelimiter(file, delimiter);
    QList<QStringList> rows;
    QList<TListedAddress> list;
    for (const QString &line : file.split(QRegularExpression(QStringLiteral("[\r\n]+")))) {
        const QStringList fields = SplitCsvLine(line, delimiter);
        if (fields.join(QString()).trimmed().isEmpty())
            continue;
        rows += fields;
        list += TListedAddress{.Line = line.trimmed()};
    }
    const qsizetype column = columnOfAddresses(rows, usualColumn);
    // rows and list have the same indexes, since blank lines were left out of both. Taking the
    // address out keeps it from being found as a name; the column of names is therefore counted
    // without it.
    for (qsizetype i = 0; i < rows.size(); ++i)
        list[i].Address = rows[i].size() > column ? rows[i].takeAt(column).trimmed() : QString();
    const qsizetype names = columnOfNames(rows);
    for (qsizetype i = 0; i < rows.size(); ++i)
        list[i].Name = rows[i].value(names).trimmed();
    return list;
}

// An index of sitemaps has none.
static QString pagesOfSitemap(const QString &xml)
{
    static const QRegularExpression page(QStringLiteral("<loc>(.*?)</loc>"), QRegularExpression::DotMatchesEverythingOption);
    QStringList pages;
    for (const auto &match : page.globalMatch(xml.contains(u"<urlset") ? xml : QString())) {
        // Read as XML for the sake of its entities: "a&amp;b" becomes "a&b".
        QXmlStreamReader element(match.captured());
        element.readNextStartElement();
        const QString address = element.readElementText();
        pages += (element.hasError() ? match.captured(1) : address).trimmed(); // some leave "&" as it is
    }
    return pages.join(u'\n');
}

static bool isAddress(const QString &cell)
{
    return cell.contains(u"://");
}

// As people type them. Among keywords "node.js" is none.
static bool isBareAddress(const QString &cell)
{
    static const QRegularExpression bare(QStringLiteral("^(/|[^\\s/@]+\\.\\pL)\\S*$"));
    return cell.trimmed().contains(bare);
}

QString TextColumn(const QString &copied, Texts wanted)
{
    if (copied.contains(u"/schemas/sitemap/"))
        return pagesOfSitemap(copied);
    // They go first, since one at the beginning of a line would hide a bullet or number from the
    // patterns below.
    static const QRegularExpression invisible{QLatin1StringView(platform::Invisible)}; // of chats, letters, web pages and right-to-left texts
    QStringList lines = QString(copied).remove(invisible).split(u'\n');
    static const QRegularExpression bullet(QStringLiteral("^\\s*+[•·▪◦*–-]\\s+")), sign(QStringLiteral("^\\s*+[•·▪◦]\\s+")),
        number(QStringLiteral("^\\s*+(\\d+)[.)]\\s+"));
    static const QRegularExpression prose(QStringLiteral("^\\s*#+ |^\\s*(?:\\*\\*|\\pL).*[:.!?][^\\pL\\pN]*+$")); // "## Teas", "Here are your keywords:", "Shall I group them?"
    // A trial copy without the sentences around a list. It replaces the lines only if all that
    // remains has bullets or running numbers; otherwise the sentences stay, as they may be
    // phrases.
    QStringList items = lines;
    if (wanted != Texts::Any)
        items.removeIf([](const QString &line) { return line.contains(prose); });
    int count = 0;
    const bool hasBullets = items.size() > 1 && !items.filter(bullet).isEmpty()
        && std::ranges::all_of(items, [](const QString &line) { return line.trimmed().isEmpty() || line.contains(bullet); }); // a letter's list
    // Each line that isn't blank has to bear the next number from 1 on: 1, 2, 3 pass; 1, 3 don't.
    // count is complete only after all_of().
    const bool hasNumbers = !hasBullets && wanted != Texts::Any
        && std::ranges::all_of(items, [&](const QString &line) { return line.trimmed().isEmpty() || number.match(line).capturedView(1).toInt() == ++count; })
        && count > 2; // "1. liga" alone is a keyword
    if (hasBullets || hasNumbers)
        lines = items.replaceInStrings(hasBullets ? bullet : number, {}).replaceInStrings(u"**"_qs, QString());
    else if (wanted != Texts::Any)
        lines.replaceInStrings(sign, {}); // only some have one
    const bool isOfAddresses = wanted == Texts::Addresses && (isAddress(copied) || copied.contains(u"\n/"_qs)); // a keyword without a page is none
    for (QString &line : lines) {
        if (!line.contains(u'\t'))
            continue;
        const QStringList cells = line.split(u'\t', Qt::SkipEmptyParts);
        const auto isWanted = [&](const QString &cell) { return hasLetters(cell) && isAddress(cell) == (wanted == Texts::Addresses); };
        // First a cell of the wanted kind, then a bare address if addresses are wanted, then any
        // cell with letters: "12", "tea", "90" give "tea". For Texts::Any only this last search
        // applies.
        auto text = wanted == Texts::Any ? cells.end() : std::ranges::find_if(cells, isWanted);
        if (text == cells.end() && wanted == Texts::Addresses)
            text = std::ranges::find_if(cells, isBareAddress);
        if (text == cells.end() && !isOfAddresses)
            text = std::ranges::find_if(cells, hasLetters);
        // Where the text has addresses, a row without one leaves an empty line; elsewhere its
        // first cell is taken.
        line = text != cells.end() ? *text : isOfAddresses ? QString() : cells.value(0);
    }
    static const QRegularExpression item(QStringLiteral("^\\*\\w|[./]")); // also a mask, "*tea*"
    // The first line is a caption if it has no point or slash and a full address follows. Above
    // anything else only "url" is one, and only where addresses are wanted.
    const bool hasCaptions = (wanted == Texts::Addresses || copied.contains(u'\t'))
        && lines.size() > 1 && !lines[0].contains(item)
        && (isAddress(lines[1]) || (wanted == Texts::Addresses && lines[0].trimmed().compare(u"url", Qt::CaseInsensitive) == 0));
    if (hasCaptions)
        lines.removeFirst();
    static const QRegularExpression unknown(QStringLiteral("^\\((?:not provided|not set|other)\\)$")); // of Google Analytics
    if (copied.contains(u'\t'))
        lines.removeIf([](const QString &line) { return line.contains(unknown); });
    return lines.join(u'\n');
}

static qsizetype captionOfKeywords(const QStringList &row)
{
    static const QRegularExpression phrase(QStringLiteral(" *(?:(?:(?:target|focus|main|primary|ziel|fokus|haupt)[ -]?)?key[ -]?(?:words?|phrases?)"
                                                          "|(?:customer )?search (?:terms?|phrases?|quer(?:y|ies))|(?:top )?quer(?:y|ies)|suggestions?|questions?|phrases?|(?:such)?begriffe?|(?:häufigste )?suchanfragen?|(?:such|schlüssel|schlag|stich)w(?:ort|örter)"
                                                          "|mots?[ -]clés?|termes? de recherche|requête|palabras? clave|parol[ae] chiave|słow[oa] kluczowe"
                                                          "|(検索)?キーワード"
                                                          "|zoek(?:woord(?:en)?|term(?:en)?)|palavras?-chave|s(?:ök|øge|øke)ord|klíčov[áé] slov[ao]|anahtar kelime(?:ler)?"
                                                          "|λ[έε]ξ(?:η|εις)[ -]κλειδι?[άαίι]|[όο]ρο[ςι] αναζ[ήη]τησης|(?:κορυφα[ίι]α )?ερ[ώω]τ[ήη]μα(?:τα)?"
                                                          "|avainsana(?:t)?|kulcssz(?:ó|avak)|cuv(?:ânt|inte)[ -]cheie|ключов(?:е слово|і слова|а дума|и думи)"
                                                          "|ключев(?:ое слово|ые слова|ая фраза)|фраза|поисковый запрос|关键[词字]|關鍵[詞字]|(?:上位の)?クエリ|热门查询|熱門查詢|คีย์เวิร์ด|คำหลัก|คำค้นหา|키워드)(?:\\s*\\(.*\\))?:?\\s*"), QRegularExpression::CaseInsensitiveOption);
    // indexOf() wants the whole cell to match, so the pattern needs no anchors: "Search term (de)"
    // is a caption, "keywords of May" is none. -1 if there is none.
    return row.indexOf(phrase);
}

static bool hasAddress(const QStringList &row)
{
    return std::ranges::any_of(row, isAddress);
}

// A table as chats write it, without the sentences around it.
static QStringList rowsOfMarkdown(const QString &text)
{
    static const QRegularExpression line(QStringLiteral("^ *\\|(.*)\\| *\r?$"), QRegularExpression::MultilineOption), ruler(QStringLiteral("^[ :|-]+$"));
    QStringList rows;
    for (const auto &match : line.globalMatch(text))
        rows += match.captured(1);
    // The second row has to be the ruler below the captions. With fewer rows value() is empty,
    // which the pattern doesn't match either.
    if (!rows.value(1).contains(ruler))
        return {};
    rows.removeIf([](const QString &row) { return row.contains(ruler); });
    rows.removeDuplicates(); // the captions of more tables
    for (QString &row : rows) {
        QStringList cells = row.remove(u"**"_qs).remove(u'`').split(u'|');
        for (QString &cell : cells)
            cell = cell.trimmed();
        row = cells.join(u'\t');
    }
    return rows;
}

QString PastedTexts(const QString &copied, Texts wanted)
{
    const bool isTable = copied.contains(u'\t') || !rowsOfMarkdown(copied).isEmpty();
    const auto isAnyAddress = [](const QString &cell) { return isAddress(cell) || isBareAddress(cell); };
    // Without any address only phrases can be meant. CsvAsCopied() then compares the columns,
    // which it doesn't do for Texts::Any.
    if (wanted == Texts::Any && isTable && std::ranges::none_of(copied.split(QRegularExpression(QStringLiteral("[\t\r\n]"))), isAnyAddress))
        wanted = Texts::Phrases; // a group may stand before them
    return TextColumn(isTable ? CsvAsCopied(copied, wanted) + (copied.endsWith(u'\n') ? u"\n"_qs : QString()) : copied, wanted);
}

// Those of a table have one width, below up to ten lines of notes. None: the text is no table with that delimiter.
static QList<QStringList> csvRows(const QStringList &lines, QChar delimiter)
{
    QList<QStringList> rows;
    bool isTable = false; // known by its captions: whatever has another width below them belongs to it
    for (qsizetype i = 0; i < lines.size(); ++i) {
        QString whole = lines[i];
        bool goesOn;
        QStringList row = splitLine(whole, delimiter, goesOn);
        const qsizetype width = rows.isEmpty() ? 0 : rows.last().size();
        // An open quote takes in the lines below, joined by blanks, until one closes it. Only
        // lines with a quote are looked at, each as if it began within quotes, so that the growing
        // whole isn't split every time.
        for (qsizetype next = i + 1; goesOn && next < lines.size() && whole.size() < 10'000; ++next) { // a cell of several lines, or a slip
            whole += u' ' + lines[next];
            if (lines[next].contains(u'"'))
                splitLine(u'"' + lines[next], delimiter, goesOn); // it begins within quotes
            if (goesOn)
                continue;
            const QStringList longer = splitLine(whole, delimiter, goesOn);
            // The joined row counts if it has the width of the row before, or if the line alone
            // hasn't it either. Otherwise the quote was a slip and the line stands for itself.
            if (longer.size() == width || row.size() != width) {
                row = longer;
                i = next;
            }
        }
        const bool mayBeginTable = rows.size() <= 10 && row.size() > 1 && !row[1].startsWith(u' ');
        if (mayBeginTable && row.size() == width && !isTable) {
            // Two rows of one width make a table if the upper has a caption of keywords, or if
            // only the lower has an address. From then on the width is fixed.
            isTable = captionOfKeywords(rows.last()) >= 0 || (hasAddress(row) && !hasAddress(rows.last()));
        } else if (isTable) {
            // Rows are cut or filled up to the width. Only a further row of captions among the
            // first, at least as wide, is left as it is and sets a new one.
            if (!mayBeginTable || row.size() < width || captionOfKeywords(row) < 0) // there were notes in columns, too
                row.resize(width);
        } else if (rows.size() > 10) {
            // Ten rows may differ as notes do. After them a wider row speaks against a table, and
            // a narrower one is filled up.
            if (row.size() > width || (delimiter == u',' && row.size() == 1)) // a list, some of it with commas
                return {};
            row.resize(width); // Excel leaves out the last columns where sixteen rows have nothing there
        }
        if (row.count(QString()) < row.size())
            rows += row;
    }
    while (!rows.isEmpty() && rows.last().first().contains(u':') && rows.last().contains(u" --"_qs))
        rows.removeLast(); // Google's totals
    return !rows.isEmpty() && rows.last().size() > 1 ? rows : QList<QStringList>();
}

enum class Column { OfOthers, OfGroups, OfTexts };

// A group, country or campaign stands beside many phrases.
static Column kindOf(const QList<QStringList> &rows, qsizetype column)
{
    QSet<QString> texts;
    qsizetype count = 0;
    const auto sample = rows.first(std::min<qsizetype>(rows.size(), 1000));
    for (const QStringList &row : sample) {
        if (hasLetters(row[column]) && !isAddress(row[column]) && !isBareAddress(row[column]))
            ++count, texts += row[column];
    }
    // Text in half of the rows or fewer makes no column of texts. Otherwise repetition decides: of
    // 90 texts in 100 rows, 60 different ones are groups, 61 are phrases.
    return count * 2 <= sample.size() ? Column::OfOthers : texts.size() * 3 <= count * 2 ? Column::OfGroups : Column::OfTexts;
}

QString CsvAsCopied(const QString &file, Texts wanted)
{
    // Turns "[green tea]" and "+green +tea" into "green tea"; a plus before a digit stays.
    static const QRegularExpression matchType(QStringLiteral(R"re(^(?:\[(.*)\]|"([^"]*)")$|(?<!\S)\+(?=[^\s\d+]))re"));
    static const QRegularExpression excluded(QStringLiteral("^(?:Campaign )?Negative (?:Broad|Phrase|Exact)(?: match)?$"), QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression parameter(QStringLiteral(";\\w+=")), decimal(QStringLiteral("\\d,\\d\\d?(?!\\d)"));
    // The rows have no "|" any more, so the second call goes past this.
    if (const QStringList rows = rowsOfMarkdown(file); !rows.isEmpty())
        return CsvAsCopied(rows.join(u'\n'), wanted);
    QStringList lines = QString(file).remove(u'\r').split(u'\n', Qt::SkipEmptyParts);
    lines.removeIf([](const QString &line) { return line.startsWith(u"sep=") || line.startsWith(u"# ") || line.startsWith(u"\"©"); }); // for Excel; of Google Analytics; of Microsoft Advertising
    static const QRegularExpression trends(QStringLiteral("^[^,\n]+: [^,\n]+\n\\p{Lu}+\n[^\n]+,100(?:\n|$)")); // Google's, below "TOP" and "RISING"
    if (lines.mid(0, 3).join(u'\n').contains(trends)) {
        lines.removeIf([](const QString &line) { return !line.contains(u','); });
        // With this caption the rest is recognized below like any other table of keywords.
        lines.prepend(QStringLiteral("Query,Value"));
    }
    for (const QChar delimiter : {u';', u','}) {
        // Finds how many delimiters all lines have at their end: of "tea;90;;" and "ale;70;5;" one
        // goes from each. An empty first column goes likewise. Each further call gets a shorter
        // text, so this comes to an end.
        qsizetype columns = lines.isEmpty() ? 0 : lines[0].size(); // empty ones of a spreadsheet; Excel writes thousands where a whole row has a colour
        for (const QString &line : std::as_const(lines))
            columns = std::min<qsizetype>(columns, std::find_if_not(line.rbegin(), line.rend(), [=](QChar c) { return c == delimiter; }) - line.rbegin());
        const bool isFirstEmpty = !lines.isEmpty() && std::ranges::all_of(lines, [=](const QString &line) { return line.startsWith(delimiter); });
        if (!columns && !isFirstEmpty)
            continue;
        for (QString &line : lines)
            line = line.chopped(columns).sliced(isFirstEmpty && line.size() > columns);
        return CsvAsCopied(lines.join(u'\n'), wanted);
    }
    const auto beginsTable = [](const QString &line) {
        return std::ranges::any_of(u"\t;,"_qs, [&](QChar delimiter) { return line.contains(delimiter) && captionOfKeywords(SplitCsvLine(line, delimiter)) >= 0; });
    };
    const bool isTitle = std::ranges::any_of(lines.mid(1, 2), beginsTable); // a report's name, "Search terms", above its dates and captions
    // A lone caption above a single column: the lines below are phrases, and their commas belong
    // to them. Splitting at tabs only takes off the quotes, and the tab added marks the line as a
    // table's for TextColumn().
    if (lines.size() > 1 && !isTitle && captionOfKeywords({QString(lines[0]).remove(u'"')}) == 0) {
        for (QString &line : lines)
            line = SplitCsvLine(line, u'\t').first() + u'\t';
        return lines.sliced(1).join(u'\n');
    }
    const auto isPage = [wanted](const QString &cell) { return isAddress(cell) || (wanted == Texts::Addresses && isBareAddress(cell)); };
    const bool hasQuotedCommas = file.contains(u"\",\""_qs) && !file.contains(u"\";\""_qs);
    for (const QChar delimiter : {u'\t', u';', u','}) { // figures may have commas
        if (delimiter == u';' && hasQuotedCommas) // they stand within texts
            continue;
        const QList<QStringList> all = csvRows(lines, delimiter);
        // Counts the rows above the last block of equal width: widths 1, 1, 3, 3, 3 give 2.
        qsizetype notes = all.size();
        while (notes > 0 && all[notes - 1].size() == all.last().size())
            --notes;
        qsizetype top = notes; // a spreadsheet's titles stand in a cell of their own
        while (top < all.size() && all[top].size() - all[top].count(QString()) == 1)
            ++top;
        if (top == all.size()) // no titles, but a single column beside empty ones
            top = notes;
        // Others have several cells, which a spreadsheet makes as wide as the table. Beside a keyword like "keywords" stand figures.
        const auto isCaption = [](const QString &cell) { return cell.isEmpty() || hasLetters(cell); };
        for (qsizetype row = top; row < std::min(top + 10, all.size()); ++row) {
            if (captionOfKeywords(all[row]) >= 0 && std::ranges::all_of(all[row], isCaption)) {
                top = row;
                break;
            }
        }
        // Tried first with captions in row top, then with all rows as data, which is ruled out if
        // there are notes above.
        for (const bool hasCaptions : {true, false}) {
            const QList<QStringList> rows = all.mid(hasCaptions ? top + 1 : 0);
            const QStringList first = all.value(hasCaptions ? top : 0);
            const QString beginning = first.join(QString());
            if (all.size() < 2 || rows.isEmpty() || (hasCaptions ? isAddress(beginning) : notes || (delimiter == u',' && !hasQuotedCommas && first[0].contains(u'/') && !first[0].contains(u' ')))) // addresses may end in ",12"
                continue;
            qsizetype phrases = hasCaptions ? captionOfKeywords(first) : -1;
            // A comma as delimiter would tear "Matratze 1,40" apart; joining the first two cells
            // again shows the decimal.
            const auto isDecimal = [&](const QStringList &row) { return row.mid(0, 2).join(delimiter).contains(decimal); };
            if (hasCaptions ? phrases < 0 && ((notes && first[1].startsWith(u' ')) || isDecimal(first)) : delimiter == u',' && std::ranges::all_of(rows, isDecimal))
                continue; // a list, some of it with commas
            // Stays empty when a caption names the phrases or others than phrases are wanted; then
            // no column is chosen by its contents.
            QList<Column> kinds;
            for (qsizetype column = 0; column < first.size() && phrases < 0 && wanted == Texts::Phrases; ++column)
                kinds += kindOf(rows, column);
            const bool hasGroups = kinds.contains(Column::OfGroups) && kinds.contains(Column::OfTexts);
            const auto hasPages = [&] { return (isAddress(file) || std::ranges::any_of(first, isPage)) && !file.contains(parameter); };
            const auto isBeforePage = [](const QStringList &row) { return !hasAddress(row.first(row.size() - 1)) && (isAddress(row.last()) || row.last().isEmpty()); };
            // Enough by itself is a caption of keywords. Without captions, tabs suffice,
            // semicolons need groups beside texts or pages, and any delimiter will do if addresses
            // stand only in the last cells.
            bool isTable = phrases >= 0 || (!hasCaptions && (delimiter == u'\t' || (delimiter == u';' && (hasGroups || hasPages()))
                                                             || (isAddress(file) && std::ranges::all_of(rows, isBeforePage))));
            for (qsizetype column = 0; column < first.size() && !isTable; ++column) {
                QString cells;
                for (const QStringList &row : rows)
                    cells += row[column];
                // A list of phrases with commas has no column of figures.
                const bool hasFigures = !hasLetters(cells) && std::ranges::any_of(cells, [](QChar c) { return c.isDigit(); });
                // Else one column has to prove it: figures throughout, or pages below a caption.
                // With captions its first cell must have letters, without them none: "Volume"
                // above "90", or "70" above "90".
                isTable = hasLetters(first[column]) == hasCaptions
                    && (hasFigures || (hasCaptions && !isPage(first[column]) && std::ranges::all_of(rows, [&](const QStringList &row) { return isPage(row[column]); })));
            }
            if (!isTable)
                continue;
            const bool isWide = phrases >= 0 && phrases + 1 < first.size() && first[phrases + 1].isEmpty(); // the caption stands above several columns
            // The first column of differing texts; still -1 if there is none, and then whole rows
            // are copied.
            if (phrases < 0)
                phrases = kinds.indexOf(Column::OfTexts);
            const bool hasMarks = notes || first.contains(u"Criterion Type"_qs); // Google Ads and its editor mark exact and whole phrases and words that count
            QStringList copied;
            for (const QStringList &row : rows) {
                // Whole rows leave the choice of a cell to TextColumn(). A known phrase goes alone
                // with a tab behind it, which keeps it recognizable as a table's.
                if (phrases < 0 || wanted == Texts::Addresses || (isWide && row[phrases].isEmpty()))
                    copied += row.join(u'\t');
                else if (!row[phrases].isEmpty() && std::ranges::none_of(row, [](const QString &cell) { return cell.contains(excluded); })) // its editor also writes campaigns and ads into rows
                    copied += (hasMarks ? QString(row[phrases]).replace(matchType, QStringLiteral("\\1\\2")) : row[phrases]) + u'\t';
            }
            return copied.join(u'\n');
        }
    }
    // No delimiter made a table, so the text goes back as this call got it.
    return file;
}

} // namespace zqUtils
