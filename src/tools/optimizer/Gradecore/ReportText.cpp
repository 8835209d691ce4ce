/*
 * Makes the pieces of markup that reports are filled with, shortens finished reports for the
 * screen and reads their configuration. Plain text passes through HtmlEscape, directly or by way
 * of BreakableText, before it becomes part of a cell; the cell functions build on these two and
 * return markup, which mustn't be escaped again.
 */
#include "Gradecore/ReportText.h"
#include "Gradecore/PageSource.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqUTF/EncodingUtils.h"
#include <QRegularExpression>
#include <QUrl>

using namespace Qt::StringLiterals;
using namespace Gradecommon;

namespace Gradecore {

// The standard escaping has to come first: it would turn the "&" of "&#95;" into "&amp;", and
// readers would see the code instead of the character.
QString HtmlEscape(QStringView text)
{
    QString html = text.toString().toHtmlEscaped();
    html.replace(u'_', u"&#95;"_s).replace(u'%', u"&#37;"_s).replace(u'\'', u"&#39;"_s);
    // What looks like a link into the program folder is rewritten when a report is opened.
    return html.replace(u'@', u"&#64;"_s).replace(u"res:"_s, u"res&#58;"_s);
}

QString BreakableText(QStringView text)
{
    constexpr qsizetype LongestWord = 16, Piece = 10;
    QStringList words;
    for (QStringView word : text.split(u' ')) {
        QString &html = words.emplaceBack();
        // Whether a word is long is settled once, by its full length: 16 characters stay whole,
        // while 21 become 10 and 11. A rest of up to 11 isn't cut, so no single character is left
        // over. Pieces are escaped after cutting, which keeps entities whole.
        for (const bool isLong = word.size() > LongestWord; isLong && word.size() > Piece + 1;) {
            // Takes one unit more when the cut would fall within a surrogate pair.
            const qsizetype length = Piece + word[Piece].isLowSurrogate();
            html += HtmlEscape(word.first(length)) + u"<wbr>"_s;
            word = word.sliced(length);
        }
        html += HtmlEscape(word);
    }
    return words.join(u' ');
}

QString LocalNumber(const QString &value)
{
    // A sign, a second dot or a missing fraction keeps the text as it is.
    static const QRegularExpression number(u"^\\d+\\.\\d+%?$"_s);
    return value.contains(number) ? QString(value).replace(u'.', QLocale().decimalPoint()) : value;
}

QString LastPathSegment(const QString &address)
{
    const QString last = address.section(u'/', -1);
    return last.isEmpty() ? u"/"_s : last;
}

QString PageLinkCell(const QString &address, const QString &shown)
{
    const bool isWeb = platform::isWebUrl(address);
    // Addresses of other kinds, such as "javascript:", are shown as text and can't be clicked.
    if (!isWeb && !address.startsWith(u'/'))
        return BreakableText(shown);
    const QString target = isWeb ? address : QUrl::fromLocalFile(address).toString(QUrl::FullyEncoded);
    return u"<a href=\"%1\">%2</a>"_s.arg(HtmlEscape(target), BreakableText(isWeb ? zqUTF::ReadableUrl(shown) : shown));
}

QString PageCell(const TPageSource &page, const QString &shown)
{
    QString cell = PageLinkCell(page.URL, shown);
    const QString &loaded = page.LoadedURL;
    if (!loaded.isEmpty() && !page.Local && !TPageSource{page.URL}.IsAt(loaded))
        cell += u"<small>"_s + tr("It redirects to %1.").arg(PageLinkCell(loaded, loaded)) + u"</small>"_s;
    if (!page.Canonical.isEmpty()) {
        cell += u"<small>"_s + tr("Its canonical link names %1, which search engines mostly show in its place.")
                                   .arg(PageLinkCell(page.Canonical, page.Canonical)) + u"</small>"_s;
    }
    if (!page.Unread.isEmpty())
        cell += u"<small>"_s + HtmlEscape(page.Unread) + u"</small>"_s;
    return cell;
}

QString ErrorHelpLink(const QString &code)
{
    // Codes that are words, such as "type", count as 0 and lead to the topic ErrorCodes.
    const QString topic = code.toInt() >= 1000 ? u"WinSockErrors"_s : u"ErrorCodes"_s;
    return HtmlEscape(u"mk:@MSITStore:%1/Help/ErrorCodes.chm::/HTML/%2.htm#p%3"_s.arg(platform::programFolder(), topic, code));
}

QString ErrorCell(const QString &code)
{
    return u"<a class=\"down\" href=\"%1\">%2</a>"_s.arg(ErrorHelpLink(code), code.toInt() ? tr("Error&nbsp;%1").arg(code.toInt()) : tr("Error"));
}

QString Abridged(const QString &report, const QString &wholeLink)
{
    constexpr qsizetype UsualReport = 200'000, MostRows = 200, LongestText = 20'000;
    if (report.size() <= UsualReport)
        return report;
    const QString link = u" <a href=\"%1\">%2</a>"_s.arg(wholeLink, tr("Show the whole report"));
    // The rows of lists are those without a class.
    static const QRegularExpression plainRow(uR"(<tr><td.*?</tr>\s*)"_s, QRegularExpression::DotMatchesEverythingOption);
    QString html;
    qsizetype done = 0, rows = 0, columns = 0;
    // Closes a list: of 250 rows 200 have been copied, and one more row tells of the other 50.
    const auto endList = [&] {
        if (rows > MostRows)
            html += u"<tr><td colspan=\"%1\" style=\"text-align: left\">"_s.arg(columns) + tr("More rows: %1.").arg(rows - MostRows) + link + u"</td></tr>"_s;
        rows = 0;
    };
    for (const QRegularExpressionMatch &match : plainRow.globalMatch(report)) {
        // Anything between two rows, if only a row with a class, ends the list and starts the
        // count anew.
        if (match.capturedStart() > done)
            endList();
        html += QStringView(report).sliced(done, match.capturedStart() - done);
        done = match.capturedEnd();
        if (++rows > MostRows)
            continue;
        const QStringView row = match.capturedView();
        columns = row.count(u"<td");
        if (columns > 1 || row.size() <= LongestText) {
            html += row;
            continue;
        }
        // Cuts at a space or <wbr>, so that no word or entity is torn.
        qsizetype end = std::max(row.lastIndexOf(u' ', LongestText), row.lastIndexOf(u"<wbr>", LongestText));
        // An opening <b after the last </b> means that the cut lies in a marked keyword or in its
        // tag, so it moves before the tag.
        if (const qsizetype mark = row.lastIndexOf(u"<b ", end); mark > row.lastIndexOf(u"</b>", end))
            end = mark; // not within a marked keyword
        html += row.first(end).toString() + u" …"_s + link + u"</td></tr>"_s;
    }
    endList();
    return html + report.sliced(done);
}

void LoadReportConfig(TWideTemplateParser &parser, const QString &fileName)
{
    for (const QString &line : QString::fromUtf8(platform::readFile(fileName)).split(u'\n')) {
        const QStringList words = line.section(u'#', 0, 0).simplified().split(u' ', Qt::SkipEmptyParts);
        if (words.isEmpty())
            continue;
        // A line of one word gets an empty kind and is refused below like an unknown one.
        const QString kind = words.size() > 1 ? words[0] : QString();
        if (kind == u"marker")
            parser.BlocDic = words[1];
        else if (kind == u"block" || kind == u"cycle")
            parser.Blocs.Add(words[1], kind == u"cycle" ? btCycle : btUnknown).LocalVariables = words.mid(2);
        else if (kind == u"choice")
            parser.AlterLists.Add(words[1], words.mid(2));
        else
            throw Exception(tr("%1 has a line that can't be read: %2").arg(fileName, line));
    }
}

} // namespace Gradecore
