#include "zqUtils/Csv.h"

namespace zqUtils {

QString CsvNumber(QString plain, const QLocale &locale)
{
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
    const QString number = text.endsWith(u'%') ? text.chopped(1).trimmed() : text;
    bool isNumber = false;
    number.toDouble(&isNumber);
    if (!isNumber)
        locale.toDouble(number, &isNumber);
    return !isNumber;
}

QByteArray CsvLine(QStringList fields, const QLocale &locale)
{
    for (QString &text : fields) {
        if (text.isEmpty())
            continue;
        if (mayBeFormula(text, locale))
            text.prepend(u'\'');
        text.replace(QLatin1StringView("\r\n"), QLatin1StringView(" ")).replace(u'\r', u' ').replace(u'\n', u' ');
        text = u'"' + text.replace(u'"', QLatin1StringView("\"\"")) + u'"';
    }
    return fields.join(CsvDelimiter(locale)).toUtf8() + "\r\n";
}

QStringList SplitCsvLine(const QString &line, QChar delimiter)
{
    QStringList fields{QString()};
    enum { Plain, Quoted, AfterQuotes } state = Plain;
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
        } else if (state == Plain) {
            if (c == u'"' && fields.last().isEmpty())
                state = Quoted;
            else
                fields.last() += c;
        }
    }
    for (QString &field : fields) {
        if (field.startsWith(u'\'') && mayBeFormula(field.sliced(1), {})) // as CsvLine() writes it
            field.remove(0, 1);
    }
    return fields;
}

// An index of sitemaps has none.
static QString pagesOfSitemap(const QString &xml)
{
    static const QRegularExpression page(QStringLiteral(R"(<loc>(?:\s*+<!\[CDATA\[)?([^<]*))"));
    QStringList pages;
    for (const auto &match : page.globalMatch(xml.contains(u"<urlset") ? xml : QString()))
        pages += match.captured(1).remove(u"]]>"_qs).replace(u"&amp;"_qs, u"&"_qs).trimmed();
    return pages.join(u'\n');
}

QString TextColumn(const QString &copied)
{
    if (copied.contains(u"/schemas/sitemap/"))
        return pagesOfSitemap(copied);
    if (!copied.contains(u'\t'))
        return copied;
    QStringList lines = copied.split(u'\n');
    for (QString &line : lines) {
        const QStringList cells = line.split(u'\t', Qt::SkipEmptyParts);
        const auto text = std::ranges::find_if(cells, [](const QString &cell) { return std::ranges::any_of(cell, [](QChar c) { return c.isLetter(); }); });
        line = text == cells.end() ? cells.value(0) : *text;
    }
    const bool hasCaptions = lines.size() > 1 && lines[1].contains(u"://") && !lines[0].contains(u'.') && !lines[0].contains(u'/');
    if (hasCaptions)
        lines.removeFirst();
    return lines.join(u'\n');
}

// None: the text is no CSV with that delimiter.
static QList<QStringList> csvRows(const QStringList &lines, QChar delimiter)
{
    qsizetype titles = 0; // Google's tools write the report's name and time above the captions
    while (titles < std::min<qsizetype>(3, lines.size()) && SplitCsvLine(lines[titles], delimiter).size() == 1)
        ++titles;
    const qsizetype fewest = titles ? 4 : 2; // a list of phrases may have commas from its second line on
    QList<QStringList> rows;
    for (const QString &line : lines.sliced(titles)) {
        rows += SplitCsvLine(line, delimiter);
        if (rows.last().size() < fewest || rows.last().size() != rows.first().size())
            return {};
    }
    return rows;
}

QString CsvAsCopied(const QString &file)
{
    const QStringList lines = QString(file).remove(u'\r').split(u'\n', Qt::SkipEmptyParts);
    if (const QString captions = lines.value(0); captions.startsWith(u"\"Keyword\"") || captions.startsWith(u"\"Keywords\"")) {
        QStringList copied; // as we write them, maybe without any figures
        for (const QString &line : lines.sliced(1))
            copied += SplitCsvLine(line.trimmed(), u',').first() + u'\t';
        return copied.join(u'\n');
    }
    static const QRegularExpression phrase(QStringLiteral("keyword|search term"), QRegularExpression::CaseInsensitiveOption);
    const auto hasLetters = [](const QString &cell) { return std::ranges::any_of(cell, [](QChar c) { return c.isLetter(); }); };
    // A list of phrases with commas has no column of figures.
    const auto hasFigures = [&](const QList<QStringList> &rows, qsizetype column) {
        QString figures;
        for (const QStringList &row : rows)
            figures += row[column];
        return !hasLetters(figures) && std::ranges::any_of(figures, [](QChar c) { return c.isDigit(); });
    };
    for (const QChar delimiter : {u';', u',', u'\t'}) { // figures may have commas
        const QList<QStringList> all = csvRows(lines, delimiter);
        for (const bool hasCaptions : {true, false}) {
            if (all.size() < 2 || lines[0].contains(hasCaptions ? u"://" : u"/")) // addresses may end in ",12"
                continue;
            const QList<QStringList> rows = all.sliced(hasCaptions);
            for (qsizetype column = 0; column < all[0].size(); ++column) {
                if (hasLetters(all[0][column]) != hasCaptions || !hasFigures(rows, column))
                    continue;
                // Google Ads writes their state before them. Beside addresses it isn't known which are wanted.
                const qsizetype phrases = hasCaptions && !file.contains(u"://") ? all[0].indexOf(phrase) : -1;
                QStringList copied;
                for (const QStringList &row : rows)
                    copied += phrases < 0 ? row.join(u'\t') : row[phrases] + u'\t';
                return copied.join(u'\n');
            }
        }
    }
    return file;
}

} // namespace zqUtils
