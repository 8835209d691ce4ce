#include "Gradecommon/DocTexts.h"
#include "platform/objects/Text.h"
#include <QMessageBox>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace Gradecommon {

QStringList GetPagesList(const QString &html, const QString &host)
{
    // A path that runs into a colon is the scheme of an address elsewhere.
    const QRegularExpression link(uR"((?:href|src)="(?:(?:ftp|https?)://%1(?=/)|(?!//))([/ \w.\\-]++)(?!:))"_s.arg(QRegularExpression::escape(host)),
                                  QRegularExpression::CaseInsensitiveOption);
    QStringList pages;
    for (const QRegularExpressionMatch &match : link.globalMatch(html)) {
        QString path = match.captured(1);
        if (path == u"." || path == u"../")
            continue;
        if (const qsizetype up = path.indexOf(u"../"); up >= 0)
            path.remove(up, 3);
        pages += path;
    }
    pages.sort(Qt::CaseInsensitive);
    pages.removeDuplicates();
    return pages;
}

QString ParsRe(const QString &rule, QString &text)
{
    if (!rule.contains(u"\",\""))
        return rule;
    const qsizetype first = rule.startsWith(u'"'), last = rule.endsWith(u'"');
    const QStringList parts = rule.mid(first, rule.size() - first - last).split(u"\",\""_s);
    const auto find = [&](int part) {
        const QRegularExpression expression(parts.value(part));
        return expression.pattern().isEmpty() || !expression.isValid() ? -1 : text.indexOf(expression);
    };
    if (const qsizetype start = find(1); start >= 0)
        text.remove(0, start);
    if (const qsizetype end = find(2); end >= 0)
        text.truncate(end);
    return parts.first();
}

QString PrepareCommaText(QString text)
{
    text = text.remove(u'"').replace(u",,"_s, u","_s).trimmed();
    return text.endsWith(u',') ? text.chopped(1).trimmed() : text;
}

QString LongUrlFormater(QString text)
{
    static const QRegularExpression place(uR"([\\/.]\K)"_s);
    return text.replace(place, u"<wbr>"_s);
}

QString DelHttpInUrl(const QString &url)
{
    return url.startsWith(u"http://") ? url.sliced(7) : url;
}

QString GetPageFromURL(const QString &delimiters, const QString &url)
{
    const QString path = url.section(u'?', 0, 0).section(u'#', 0, 0);
    const auto delimiter = std::find_first_of(path.rbegin(), path.rend(), delimiters.begin(), delimiters.end());
    return delimiter == path.rbegin() ? u"/"_s : path.last(delimiter - path.rbegin());
}

bool SaveProfileQuery(QWidget *parent, const QString &profile)
{
    QMessageBox question(QMessageBox::Question, tr("Confirmation"), tr("Profile '%1' was changed.\n\nDo you want to save changes?").arg(profile),
                         QMessageBox::Yes | QMessageBox::No, parent);
    return question.exec() == QMessageBox::Yes;
}

} // namespace Gradecommon
