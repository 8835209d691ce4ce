#pragma once
#include <QLocale>
#include <QStringList>

namespace zqUtils {

QString CsvNumber(QString plain, const QLocale &locale = {}); // "1234.5" as the spreadsheet of that locale reads it
QChar CsvDelimiter(const QLocale &locale = {});                // between fields, as spreadsheets write in that country
// A row as the spreadsheet of that locale expects it: UTF-8, ending in CR LF. No text becomes a formula.
QByteArray CsvLine(QStringList fields, const QLocale &locale = {});
void WriteCsv(const QString &fileName, const QByteArray &lines); // marked as UTF-8: Excel would take umlauts for other letters
// Fields may stand in double quotes. Of a line with a slip in its quotes nothing else is lost.
QStringList SplitCsvLine(const QString &line, QChar delimiter);
struct TListedAddress
{
    QString Address, Name, Line; // as far as they are there
};
// Each line that isn't empty. The names may stand before or behind the addresses, and another delimiter than the chosen one between them.
QList<TListedAddress> AddressList(const QString &file, QChar delimiter, int usualColumn = 0);
// What a list is made of: of a table, only that column becomes its lines.
enum class Texts { Any, Phrases, Addresses };
// Rows that were copied from a table become lines with their first such text each, without the figures beside it, and without the
// captions above addresses; a letter's list loses its bullets; an XML sitemap becomes its pages. Other lines stay.
QString TextColumn(const QString &copied, Texts wanted = Texts::Any);
// A CSV file, or a table with captions, as its rows alone would be copied. Other texts stay.
QString CsvAsCopied(const QString &file, Texts wanted);
QString PastedTexts(const QString &copied, Texts wanted = Texts::Any); // into a text that has such lines

} // namespace zqUtils
